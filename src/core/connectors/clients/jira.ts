import { asRecord, recordsOf, textField, type UnknownRecord } from '../../../shared/input.ts';
import { adfToText } from './adfText.ts';
import {
  askSite,
  type AtlassianCreds,
  discover,
  type DiscoveryFailure,
  escapeQuoted,
  siteOf,
} from './atlassianSite.ts';
import type { HttpFetch } from './http.ts';
import {
  type JiraTicketRef,
  type JiraTicketView,
  parseTicket,
  parseTicketRef,
  RELATED_FIELDS,
  SEARCH_FIELDS,
  TICKET_FIELDS,
} from './jiraTicket.ts';

const FAILURE = 'JIRA API error: ';
const JIRA_SIBLING_FETCH_MAX = 50;

interface JiraTicketDetail extends JiraTicketView {
  readonly description: string;
  readonly parent?: JiraTicketRef | undefined;
  /** The parent's other children. Missing if they couldn't be looked up. */
  readonly siblings?: readonly JiraTicketRef[] | undefined;
}

interface JiraSearchResult {
  /** How many tickets this answer contains, not how many there are. */
  readonly total: number;
  readonly tickets: readonly JiraTicketView[];
}

interface JiraComment {
  readonly author: string;
  readonly created: string;
  readonly body: string;
}

interface JiraProject {
  readonly key: string;
  readonly name: string;
}

type JiraProjectsResult =
  | { readonly ok: true; readonly projects: readonly JiraProject[] }
  | ({ readonly ok: false; readonly projects: readonly [] } & DiscoveryFailure);

/** Reads an engineer's issue tracker. It never writes, and stores nothing between calls. */
export interface JiraService {
  /** Takes JQL or plain keywords. */
  searchTickets(
    creds: AtlassianCreds,
    query: string,
    maxResults: number,
  ): Promise<JiraSearchResult>;
  getTicket(creds: AtlassianCreds, key: string): Promise<JiraTicketDetail>;
  getTicketComments(
    creds: AtlassianCreds,
    key: string,
    max: number,
  ): Promise<readonly JiraComment[]>;
  /** Returns the projects that the engineer has used most recently. Never rejects. */
  getMyProjects(creds: AtlassianCreds, recentN?: number): Promise<JiraProjectsResult>;
}

/** Returns the query as JQL. Plain keywords become a full-text search. */
export function buildJql(query: string): string {
  const isJql = /[=~]|\border\s+by\b|\bin\s*\(|\bis\s+(?:not\s+)?empty\b/i.test(query);
  return isJql ? query : `text ~ "${escapeQuoted(query)}" ORDER BY updated DESC`;
}

export function createJiraService(fetchImpl: HttpFetch): JiraService {
  const read = (creds: AtlassianCreds, path: string) =>
    askSite(fetchImpl, creds, FAILURE, `/rest/api/3/${path}`);

  const search = async (
    creds: AtlassianCreds,
    jql: string,
    fields: readonly string[],
    maxResults: number,
  ): Promise<readonly UnknownRecord[]> => {
    const searchBody = { jql, fields, maxResults };
    const answer = await askSite(fetchImpl, creds, FAILURE, '/rest/api/3/search/jql', searchBody);
    return recordsOf(answer['issues']);
  };

  const fetchSiblings = async (
    creds: AtlassianCreds,
    parentKey: string,
    ownKey: string,
  ): Promise<readonly JiraTicketRef[]> => {
    const [parent, own] = [escapeQuoted(parentKey), escapeQuoted(ownKey)];
    const jql = `parent = "${parent}" AND key != "${own}" ORDER BY key ASC`;
    const issues = await search(creds, jql, RELATED_FIELDS, JIRA_SIBLING_FETCH_MAX);
    return issues.map(parseTicketRef).filter((sibling) => sibling !== undefined);
  };

  return {
    async searchTickets(creds, query, maxResults) {
      const issues = await search(creds, buildJql(query), SEARCH_FIELDS, maxResults);
      const tickets = issues.map((issue) => parseTicket(siteOf(creds), issue));
      return { total: tickets.length, tickets };
    },

    async getTicket(creds, key) {
      const path = `issue/${encodeURIComponent(key)}?fields=${TICKET_FIELDS.join(',')}`;
      const issue = await read(creds, path);
      const fields = asRecord(issue['fields']);
      const ticket = parseTicket(siteOf(creds), issue, key);
      const parent = parseTicketRef(fields['parent']);
      return {
        ...ticket,
        description: adfToText(fields['description']),
        parent,
        // These only help the reader, so the ticket is worth having without them.
        siblings:
          parent && (await fetchSiblings(creds, parent.key, ticket.key).catch(() => undefined)),
      };
    },

    async getTicketComments(creds, key, max) {
      const path = `issue/${encodeURIComponent(key)}/comment?orderBy=created&maxResults=${max}`;
      const { comments } = await read(creds, path);
      return recordsOf(comments).map((comment) => ({
        author: textField(comment['author'], 'displayName') ?? 'Unknown',
        created: textField(comment, 'created') ?? '',
        body: adfToText(comment['body']),
      }));
    },

    async getMyProjects(creds, recentN = 20) {
      const recent = Math.min(Math.max(recentN, 1), 50);
      const found = await discover(
        fetchImpl,
        creds,
        FAILURE,
        `/rest/api/3/project/search?recent=${recent}`,
        (answer) =>
          recordsOf(answer['values']).flatMap((project) => {
            const [key, name] = [textField(project, 'key'), textField(project, 'name')];
            return key === undefined || name === undefined ? [] : [{ key, name }];
          }),
      );
      if ('errorCode' in found) return { ok: false, projects: [], ...found };
      return { ok: true, projects: found.items };
    },
  };
}
