import type { UnknownRecord } from '../../shared/input.ts';
import type { ToolResult } from '../../shared/toolResult.ts';
import { badQueryAdvisory, callService } from './callService.ts';
import type { ConnectorDeps } from './connectorDeps.ts';
import { resolveJiraCreds } from './credentials.ts';
import { clipSummary, renderJiraSearch, renderPmFields } from './renderTickets.ts';
import { capBody, success, textArgument } from './results.ts';

const JIRA_BAD_QUERY = badQueryAdvisory('JIRA', 'JQL');
const MAX_TICKETS = 10;
const MAX_SIBLINGS = 15;
const TICKET_TEXT_CHARS = 160;
const TICKET_BUDGET = {
  maxLinks: 10,
  maxList: 25,
  textChars: TICKET_TEXT_CHARS,
  moreLinksHint: 'open the url for the full link list',
};

export function searchJiraImpl(input: UnknownRecord, deps: ConnectorDeps): Promise<ToolResult> {
  return callService(
    'jira',
    resolveJiraCreds(deps.keyStore),
    deps.jira,
    async (creds, jira) => {
      const query = textArgument(input, 'query');
      const { total, tickets } = await jira.searchTickets(creds, query, MAX_TICKETS);
      return { ok: true, resultCount: tickets.length, text: renderJiraSearch(total, tickets) };
    },
    JIRA_BAD_QUERY,
  );
}

export function getJiraTicketImpl(input: UnknownRecord, deps: ConnectorDeps): Promise<ToolResult> {
  return callService(
    'jira',
    resolveJiraCreds(deps.keyStore),
    deps.jira,
    async (creds, jira) => {
      const ticket = await jira.getTicket(creds, textArgument(input, 'key'));
      const { parent, siblings = [] } = ticket;
      const more = siblings.length - MAX_SIBLINGS;
      // The description comes last, because that is what may be cut.
      const shown = {
        key: ticket.key,
        summary: ticket.summary,
        status: ticket.status,
        assignee: ticket.assignee,
        updatedAt: ticket.updatedAt,
        url: ticket.url,
        ...renderPmFields(ticket, TICKET_BUDGET),
        parent: parent && clipSummary(parent, TICKET_TEXT_CHARS),
        siblings:
          siblings.length > 0
            ? siblings
                .slice(0, MAX_SIBLINGS)
                .map((sibling) => clipSummary(sibling, TICKET_TEXT_CHARS))
            : undefined,
        moreSiblings: more > 0 ? `+${more} more — search_jira parent = ${parent?.key}` : undefined,
        description: ticket.description,
      };
      const text = capBody(JSON.stringify(shown), 'ticket description');
      return { ok: true, resultCount: 1, text };
    },
    JIRA_BAD_QUERY,
  );
}

export function getMyJiraProjectsImpl(
  _input: UnknownRecord,
  deps: ConnectorDeps,
): Promise<ToolResult> {
  return callService('jira', resolveJiraCreds(deps.keyStore), deps.jira, async (creds, jira) => {
    const found = await jira.getMyProjects(creds);
    if (!found.ok) return { ok: false, errorCode: found.errorCode, text: found.text };
    return success({ projects: found.projects }, found.projects.length);
  });
}
