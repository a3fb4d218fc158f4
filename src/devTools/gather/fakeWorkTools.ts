/*
 * Replaces the connectors of a tracker and a wiki with fixed answers from memory. The key store
 * hands out credentials for these two services, searches return the whole list whatever was asked,
 * and a lookup finds a single entry by its key or id. An unknown key or id gets the first entry,
 * so a model that makes one up still receives an answer.
 */
import type { ConnectorDeps } from '../../core/connectors/connectorDeps.ts';

/**
 * The .example domain is reserved, so the links built from this lead to no real site.
 */
const SITE = 'https://work.example';
/**
 * One string serves both services. The fake lookups below ignore it.
 */
const CREDENTIALS = JSON.stringify({
  apiKey: 'placeholder',
  serviceUrl: 'placeholder',
  serviceEmail: 'nobody@work.example',
});

const ticket = (key: string, summary: string, status: string, assignee: string | null) => ({
  key,
  summary,
  status,
  url: `${SITE}/browse/${key}`,
  assignee,
});
/**
 * "as const" makes this a tuple, so the compiler knows that TICKETS[0] exists and can be the
 * fallback for an unknown key.
 */
const TICKETS = [
  ticket('APP-231', 'Orders arrive twice after a time-out', 'In Progress', 'Ines Duarte'),
  ticket('APP-245', 'Export of monthly reports is slow', 'In Progress', 'Tomas Lind'),
  ticket('APP-252', 'Agree on the new sign-in flow', 'To Do', null),
] as const;

const page = (id: string, title: string, excerpt: string) => ({
  id,
  title,
  spaceKey: 'APP',
  url: `${SITE}/wiki/pages/${id}`,
  excerpt,
});
const PAGES = [
  page('48213', 'How orders travel', 'Orders pass three services before they are packed, and…'),
  page(
    '48377',
    'Decisions of the quarter',
    'We agreed on the order in which the old parts go, but…',
  ),
] as const;

/**
 * A tracker and a wiki whose search results invite further reading, but don't contain the answer. None
 * of the developer's own services is contacted.
 */
export const FAKE_WORK_TOOLS: ConnectorDeps = {
  keyStore: {
    // Any other service gets null, so it has no credentials here.
    get: (service) => (service === 'jira' || service === 'confluence' ? CREDENTIALS : null),
  },
  jira: {
    // The total equals the number of tickets returned, so there is nothing more to fetch.
    searchTickets: () => Promise.resolve({ total: TICKETS.length, tickets: TICKETS }),
    // All tickets share one description. For an unknown key such as APP-999, the reply is APP-231
    // under its own key.
    getTicket: (_creds, key) =>
      Promise.resolve({
        ...(TICKETS.find((one) => one.key === key) ?? TICKETS[0]),
        description:
          'Done when: a repeated request changes nothing; the log tells both attempts apart; the old behaviour can be switched back on for a week.',
      }),
    getTicketComments: () => Promise.resolve([]),
    getMyProjects: () =>
      Promise.resolve({ ok: true, projects: [{ key: 'APP', name: 'Application' }] }),
  },
  confluence: {
    searchContent: () => Promise.resolve({ total: PAGES.length, documents: PAGES }),
    getPage(_creds, id) {
      // Leaves out the excerpt, which belongs to search results, since the page's body is added in
      // its place.
      const { excerpt: _, ...found } = PAGES.find((one) => one.id === id) ?? PAGES[0];
      const body = `${found.title}. Full body: the first service checks the request, the second one prices it, the third reserves the goods. Each may be asked again with the same id. Only the third has a state of its own, which is kept for thirty days.`;
      return Promise.resolve({ ...found, body });
    },
    getMySpaces: () =>
      Promise.resolve({ ok: true, spaces: [{ key: 'APP', name: 'Application', description: '' }] }),
  },
};
