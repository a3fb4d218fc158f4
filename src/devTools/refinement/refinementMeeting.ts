/*
 * Scripts one refinement meeting as plain data, along with the listener, the time zone and the
 * repository around it. The replay takes the steps of MEETING in order and adds their lines to one
 * growing transcript, so a line may refer back to what was said earlier. The summary of the checks
 * walks the same array to find steps that failed or weren't reached.
 */
import { TICKET } from './refinementTicket.ts';

/** Where the world's team works, so that "today at ten" doesn't depend on the machine. */
export const TIME_ZONE = 'Australia/Sydney';

export const ENGINEER = { userId: 'zarn', userName: 'Zarn Brenlow' } as const;

/**
 * Node's file functions don't expand ~, so openRefinementSources puts the home directory in its
 * place before it looks for the code.
 */
export const DEFAULT_REPO = '~/Kelvo/test-world/storefront';
export const REPO_NAME = 'storefront';

interface MeetingStep {
  /** The state of the ticket on the shared screen. */
  readonly frame: 'before' | 'after';
  /** The ticket is edited just before this step. */
  readonly edit?: true;
  readonly lines: readonly string[];
}

/**
 * Steps 1 to 3 show the old ticket, steps 4 and 5 the edited one. The summary splits the meeting
 * at the first step with edit, so that step must also be the first with the frame 'after'.
 * Otherwise the drawn ticket and the verdict would disagree about when the text changed.
 */
export const MEETING: readonly MeetingStep[] = [
  {
    frame: 'before',
    lines: [
      `Priya Nair: Next is ${TICKET.key}, quick view: product, price and ratings. I share it.`,
      'Priya Nair: Whoever clicks Quick view on a tile gets a panel over the listing, with image, name, price and stars.',
    ],
  },
  {
    frame: 'before',
    lines: [
      'Priya Nair: The criteria: the panel matches the product page. Ratings are display only and not tappable.',
      'Priya Nair: There’s a link to the full details, and products without reviews show no rating.',
    ],
  },
  {
    frame: 'before',
    lines: [
      'Henrik Dahl: The price should come from the same place as on the product page.',
      'Priya Nair: The API side is another ticket, and that one is done.',
    ],
  },
  {
    frame: 'after',
    edit: true,
    lines: [
      'Priya Nair: Wait. I talked to Callum this morning: a tap on the rating should open the reviews drawer. I fix that line.',
      'Priya Nair: It reads now: tapping the rating opens the full reviews drawer.',
    ],
  },
  { frame: 'after', lines: ['Priya Nair: Good, that’s the ticket. Any questions?'] },
];

/** What the engineer learnt from the phone before the meeting. */
export const PHONE_BRIEF = {
  question: `Brief me on ${TICKET.key} before refinement.`,
  spokenAnswer: `${TICKET.key} is the quick view that you refine at ten. It says that ratings can't be tapped, but the reviews drawer in ${TICKET.siblingKey} opens by a tap on them. Ask Priya which one holds.`,
  answerMarkdown: `${TICKET.key}, quick view, is up for refinement today at 10:00.\n\n- It says "Ratings are display only and are not tappable", which contradicts ${TICKET.siblingKey}: there a tap on the rating opens the reviews drawer.\n- Worth asking: which one holds?`,
} as const;
