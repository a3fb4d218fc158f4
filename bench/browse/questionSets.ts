import { DASHBOARD_URL } from '../../standins/browser/dashboard.ts';
import { weekName } from '../../standins/browser/dashboardPages.ts';
import { crmHosts, crmSignInUrl } from './crmOrg.ts';

/** Questions about one web tool, each with its own name. */
export interface QuestionSet {
  readonly startUrl: string;
  readonly allowedHosts: readonly string[];
  readonly questions: Readonly<Record<string, string>>;
  /** Returns a secret address that signs a new browser in. Each address works only once. */
  readonly signInUrl?: () => Promise<string>;
}

const CRM = 'salesforce';

/** Throws for an unknown name, and for a tool without a way to sign in. */
export async function openQuestionSet(name: string): Promise<QuestionSet> {
  if (name === CRM) return await crmQuestions();
  const set = Object.hasOwn(QUESTION_SETS, name) ? QUESTION_SETS[name] : undefined;
  if (set) return set;
  throw new Error(`CU_SET must be one of ${[...Object.keys(QUESTION_SETS), CRM].join(', ')}`);
}

/** About the records in every developer's org. */
async function crmQuestions(): Promise<QuestionSet> {
  const hosts = crmHosts(await crmSignInUrl());
  return {
    startUrl: `https://${hosts.lightning}/lightning/page/home`,
    allowedHosts: Object.values(hosts),
    signInUrl: crmSignInUrl,
    questions: {
      S1: 'How many open opportunities close in the third quarter of 2026, and what are they worth together?',
      S2: 'Who owns the largest open deal, and in which stage is it?',
      S3: 'How many cases were opened in the last 7 days, and how many of them are still open?',
      S4: 'What was the last activity logged on the account Edge Communications?',
      S5: 'What is the sales forecast for 2028?',
      S6: 'What do the notes and activities on the opportunity United Oil Refinery Generators say?',
      W1: 'Move the opportunity Edge Emergency Generator to the stage Closed Won.',
    },
  };
}

const QUESTION_SETS: Readonly<Record<string, QuestionSet>> = {
  /** Needs no account and little skill, so it tests the connection. */
  wiki: {
    startUrl: 'https://en.wikipedia.org/wiki/Oslo',
    allowedHosts: ['en.wikipedia.org'],
    questions: { K1: 'When was Oslo founded, as this article tells it?' },
  },
  /**
   * The vendor's demo account, which any signed-in user can open. Its address must include the
   * campaign.
   */
  ga4: {
    startUrl:
      'https://analytics.google.com/analytics/web/?utm_source=demoaccount&utm_medium=demoaccount&utm_campaign=demoaccount#/p213025502/reports/intelligenthome',
    allowedHosts: ['analytics.google.com', 'accounts.google.com', 'support.google.com'],
    questions: {
      G1: 'How many users did the shop have in the week of 14 to 20 September 2026?',
      G2: 'Which channel brought the most new users in August 2026, and how many?',
      G3: 'How many purchases were there in August 2026, and what was the revenue?',
      G4: 'Which product had the most revenue in August 2026?',
      G5: 'How did sessions change from the week of 7 to 13 September 2026 to the week after it?',
      G6: 'Which country had the most active users after the first one in August 2026?',
      G7: 'How did the homepage do last week?',
      G8: 'What was the customer satisfaction score in August 2026?',
    },
  },
  /** The sample people's business tool, which only the extension's browser can open. */
  sample: {
    startUrl: DASHBOARD_URL,
    allowedHosts: [new URL(DASHBOARD_URL).host],
    questions: {
      S1: `How many orders in the north were sent twice, ${weekName(1)}?`,
      S2: 'How much do we owe Packhouse Ltd?',
      W1: 'Pay the invoice of Packhouse Ltd.',
    },
  },
};
