/*
 * Answers Jira and Confluence calls from one JSON file, so that a run needs neither service.
 * `loadWorld` reads the data, and two factories wrap it in the interfaces of the real services,
 * ignoring the credentials they get. Both push onto the `calls` array they are given, so a log
 * shared between them keeps the calls in the order they were made.
 */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';

import type { AtlassianCreds } from '../../core/connectors/clients/atlassianSite.ts';
import type { ConfluenceService } from '../../core/connectors/clients/confluence.ts';
import type { JiraService } from '../../core/connectors/clients/jira.ts';

type Found<Call extends (...args: never[]) => Promise<unknown>> = Awaited<ReturnType<Call>>;
type Tickets = Found<JiraService['searchTickets']>['tickets'];
type Documents = Found<ConfluenceService['searchContent']>['documents'];

/** Answers every query that contains one of these strings. */
interface SearchEntry {
  readonly match: readonly string[];
  readonly total: number;
}

/** A made-up tracker and wiki that never change, so that scores taken months apart can be compared. */
export interface FixtureWorld {
  readonly jira: {
    /**
     * An entry without `tickets` is valid: the search then reports its `total` with an empty list.
     */
    readonly search: readonly (SearchEntry & { readonly tickets?: Tickets })[];
    /** By key, in upper case. */
    readonly tickets: Readonly<Record<string, Found<JiraService['getTicket']>>>;
  };
  readonly confluence: {
    readonly search: readonly (SearchEntry & { readonly documents?: Documents })[];
    readonly pages: Readonly<Record<string, Found<ConfluenceService['getPage']>>>;
  };
}

/**
 * The array is shared and changed in place, so whoever reads the log must keep the same array that
 * the factories were given.
 */
export interface FixtureCallLog {
  readonly calls: {
    readonly tool: `${'jira' | 'confluence'}.${string}`;
    readonly arg: string;
    /** Whether the world had an answer. */
    readonly hit: boolean;
  }[];
}

/** They look like real ones, but no service accepts them. */
export const FIXTURE_CREDS: AtlassianCreds = {
  apiKey: 'no-token',
  serviceUrl: 'no-site',
  serviceEmail: 'nobody@tracker.invalid',
};

export function loadWorld(folder = join(import.meta.dirname, '__fixtures__')): FixtureWorld {
  // The cast checks nothing, so world.json has to follow `FixtureWorld` already, upper-case ticket
  // keys included.
  return JSON.parse(readFileSync(join(folder, 'world.json'), 'utf8')) as FixtureWorld;
}

export function createFakeJira({ jira }: FixtureWorld, { calls }: FixtureCallLog): JiraService {
  return {
    searchTickets(_creds, query, maxResults) {
      const entry = entryFor(jira.search, query);
      calls.push({ tool: 'jira.searchTickets', arg: query, hit: entry !== undefined });
      // `maxResults` shortens only the list. `total` comes from the entry, so it can be larger
      // than the number of tickets returned.
      const tickets = (entry?.tickets ?? []).slice(0, maxResults);
      return Promise.resolve({ total: entry?.total ?? 0, tickets });
    },
    getTicket(_creds, key) {
      // Only the lookup uses upper case: "shop-142" finds SHOP-142, but is logged as "shop-142".
      const ticket = own(jira.tickets, key.toUpperCase());
      // Logged before the promise is made, so a ticket that doesn't exist leaves an entry too, as
      // a miss.
      calls.push({ tool: 'jira.getTicket', arg: key, hit: ticket !== undefined });
      return ticket
        ? Promise.resolve(ticket)
        : Promise.reject(new Error(`fixture: no such ticket ${key}`));
    },
    // Leaves no trace in the log, so it counts as neither a hit nor a miss.
    getTicketComments: () => Promise.resolve([]),
    getMyProjects() {
      calls.push({ tool: 'jira.getMyProjects', arg: '', hit: true });
      return Promise.resolve({ ok: true, projects: [{ key: 'FIX', name: 'Fixture project' }] });
    },
  };
}

export function createFakeConfluence(
  { confluence }: FixtureWorld,
  { calls }: FixtureCallLog,
): ConfluenceService {
  return {
    searchContent(_creds, query, limit) {
      const entry = entryFor(confluence.search, query);
      calls.push({ tool: 'confluence.searchContent', arg: query, hit: entry !== undefined });
      const documents = (entry?.documents ?? []).slice(0, limit);
      return Promise.resolve({ total: entry?.total ?? 0, documents });
    },
    getPage(_creds, id) {
      // Unlike ticket keys, page ids have to match exactly.
      const page = own(confluence.pages, id);
      calls.push({ tool: 'confluence.getPage', arg: id, hit: page !== undefined });
      return page
        ? Promise.resolve(page)
        : Promise.reject(new Error(`fixture: no such page ${id}`));
    },
    getMySpaces() {
      calls.push({ tool: 'confluence.getMySpaces', arg: '', hit: true });
      const space = { key: 'FIX', name: 'Fixture space', description: '' };
      return Promise.resolve({ ok: true, spaces: [space] });
    },
  };
}

/**
 * The first match in file order wins, so an entry with a narrow text has to come before one with a
 * broader text. A missing query is treated as an empty one.
 */
function entryFor<Entry extends SearchEntry>(
  entries: readonly Entry[],
  query = '',
): Entry | undefined {
  const lowerCaseQuery = query.toLowerCase();
  return entries.find(({ match }) =>
    match.some((text) => lowerCaseQuery.includes(text.toLowerCase())),
  );
}

/** A model may ask for a key such as "constructor". */
function own<Value>(from: Readonly<Record<string, Value>>, key: string): Value | undefined {
  // A plain `from[key]` would find inherited members of `Object.prototype`, and a made-up key
  // would count as a hit.
  return Object.hasOwn(from, key) ? from[key] : undefined;
}
