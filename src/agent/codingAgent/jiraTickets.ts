/*
 * Wraps a Jira client as a ticket lookup that reports missing credentials or a failed request as a
 * result with an error text, so callers check `ok`.
 */
import type { JiraService } from '../../core/connectors/clients/jira.ts';
import type { CredentialSource } from '../../core/connectors/connectorDeps.ts';
import { resolveJiraCreds } from '../../core/connectors/credentials.ts';
import type { FetchTicket } from './sessions/devTickets.ts';

/**
 * Fetches tickets from the engineer's issue tracker, with the account that is connected at the time.
 */
export function jiraTickets(
  jira: Pick<JiraService, 'getTicket'>,
  keyStore: CredentialSource | undefined,
): FetchTicket {
  return async (key) => {
    const creds = resolveJiraCreds(keyStore);
    if (!creds) return { ok: false, error: 'JIRA is not connected in Kelvo.' };
    try {
      const ticket = await jira.getTicket(creds, key);
      const { summary, description } = ticket;
      // An empty key in the answer falls back to the requested one, and `comments` is always empty
      // here.
      return { ok: true, ticket: { key: ticket.key || key, summary, description, comments: [] } };
    } catch {
      // Whatever made `getTicket` reject, the caller gets this one text.
      return { ok: false, error: `Couldn't find ${key} in JIRA.` };
    }
  };
}
