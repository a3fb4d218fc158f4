import { shortenText } from '../../shared/text.ts';
import type { JiraPmFields, JiraTicketRef, JiraTicketView } from './clients/jiraTicket.ts';
import { MAX_CONNECTOR_BODY_CHARS } from './results.ts';

/** How many of a ticket's planning fields are shown. */
interface PmBudget {
  readonly maxLinks: number;
  /** The most versions, and the most labels. */
  readonly maxList: number;
  readonly textChars: number;
  /** Where the model can find what is left out. */
  readonly moreLinksHint: string;
}

/** What is dropped to save space: nothing, links, or links, versions and labels. */
type Degrade = 0 | 1 | 2;

/** Shown as `renderPmFields` returns them. All other fields of a ticket are passed on unchanged. */
const PM_FIELDS: readonly string[] = [
  'priority',
  'resolution',
  'fixVersions',
  'labels',
  'issueLinks',
] satisfies (keyof JiraPmFields)[];

const SEARCH_BUDGET = { maxLinks: 5, maxList: 10, textChars: 80 };

/** Returns the reference with its summary cut to a reasonable length. */
export function clipSummary<Ref extends Pick<JiraTicketRef, 'summary'>>(ref: Ref, max: number) {
  return ref.summary === undefined ? ref : { ...ref, summary: shortenText(ref.summary, max) };
}

export function renderPmFields(
  { priority, resolution, fixVersions, labels, issueLinks = [] }: JiraPmFields,
  { maxLinks, maxList, textChars, moreLinksHint }: PmBudget,
  degrade: Degrade = 0,
) {
  const links = degrade === 0 ? issueLinks.slice(0, maxLinks) : [];
  const hidden = issueLinks.length - links.length;
  const isShed = degrade === 2;
  return {
    priority,
    resolution,
    fixVersions: isShed
      ? undefined
      : fixVersions
          ?.slice(0, maxList)
          .map((version) => ({ ...version, name: shortenText(version.name, textChars) })),
    labels: isShed
      ? undefined
      : labels?.slice(0, maxList).map((label) => shortenText(label, textChars)),
    links: links.length > 0 ? links.map((link) => clipSummary(link, textChars)) : undefined,
    moreLinks: hidden > 0 ? `+${hidden} more links — ${moreLinksHint}` : undefined,
    omitted:
      isShed && (fixVersions || labels)
        ? `fixVersions/labels omitted for size — ${moreLinksHint}`
        : undefined,
  };
}

/**
 * Returns the tickets of a search as JSON. Drops details until they fit the budget, but never cuts the
 * list: half of it would look like all of it.
 */
export function renderJiraSearch(total: number, tickets: readonly JiraTicketView[]): string {
  const render = (degrade: Degrade): string =>
    JSON.stringify({
      totalResults: total,
      tickets: tickets.map((ticket) => {
        const budget = { ...SEARCH_BUDGET, moreLinksHint: `use get_jira_ticket ${ticket.key}` };
        const others = Object.entries(ticket).filter(([name]) => !PM_FIELDS.includes(name));
        return { ...Object.fromEntries(others), ...renderPmFields(ticket, budget, degrade) };
      }),
    });
  const fits = (text: string) => text.length <= MAX_CONNECTOR_BODY_CHARS;
  return [render(0), render(1)].find(fits) ?? render(2);
}
