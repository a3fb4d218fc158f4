/*
 * Fetches a capped list of tickets and turns it into snapshots for the phone's bundle. Credentials
 * are read again on every call, so connecting the tracker later needs no new fetcher. Missing
 * credentials, a failed search and a slow one all come out as `undefined`, whereas an empty list
 * means that the search worked and found nothing.
 */
import { setTimeout as wait } from 'node:timers/promises';

import type { JiraService } from '../../../core/connectors/clients/jira.ts';
import type { JiraTicketView } from '../../../core/connectors/clients/jiraTicket.ts';
import type { CredentialSource } from '../../../core/connectors/connectorDeps.ts';
import { resolveJiraCreds } from '../../../core/connectors/credentials.ts';
import type { JiraTicketSnapshotV1 } from '../relay/bundle.ts';

const MY_OPEN_TICKETS_JQL =
  'assignee = currentUser() AND statusCategory != Done ORDER BY updated DESC';
const MY_OPEN_TICKETS_CAP = 15;
const JIRA_SNAPSHOT_TIMEOUT_MS = 8000;

/**
 * Returns the engineer's own open tickets, most recently changed first, or undefined if they aren't
 * available. Never rejects.
 */
export type FetchMyOpenTickets = () => Promise<readonly JiraTicketSnapshotV1[] | undefined>;

export function createMyOpenTicketsFetcher({
  jira,
  keyStore,
  timeoutMs = JIRA_SNAPSHOT_TIMEOUT_MS,
  now = () => new Date(),
}: {
  readonly jira: Pick<JiraService, 'searchTickets'>;
  readonly keyStore: CredentialSource | undefined;
  readonly timeoutMs?: number;
  readonly now?: () => Date;
}): FetchMyOpenTickets {
  return async () => {
    const creds = resolveJiraCreds(keyStore);
    if (!creds) return undefined;
    const search = jira.searchTickets(creds, MY_OPEN_TICKETS_JQL, MY_OPEN_TICKETS_CAP);
    // The `catch` sits inside the race, so a search that fails after the timeout causes no
    // unhandled rejection. With `ref: false`, the losing timer doesn't keep the process alive.
    const found = await Promise.race([
      search.catch(() => undefined),
      wait(timeoutMs, undefined, { ref: false }),
    ]);
    return found?.tickets
      .slice(0, MY_OPEN_TICKETS_CAP)
      .map((ticket) => toTicketSnapshot(ticket, now()));
  };
}

function toTicketSnapshot(
  { key, summary, status, assignee, updatedAt = '', url }: JiraTicketView,
  now: Date,
): JiraTicketSnapshotV1 {
  // The tracker writes time-zone offsets without a colon, which isn't ISO 8601.
  const updated = new Date(updatedAt.replace(/([+-]\d{2})(\d{2})$/, '$1:$2'));
  // An absent date becomes '' and parses as invalid, on which `toISOString` would throw, hence the
  // fallback to `now`.
  return {
    key,
    summary,
    status,
    assignee,
    updatedAt: (Number.isNaN(updated.getTime()) ? now : updated).toISOString(),
    url,
  };
}
