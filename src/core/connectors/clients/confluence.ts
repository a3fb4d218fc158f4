/*
 * Turns CQL or plain keywords into a search of a Confluence site, and reads single pages and the
 * list of global spaces. Requests go through `askSite`, which takes the site and the login from
 * the credentials passed with each call. Searches and page reads reject on failure, while the list
 * of spaces reports it in its result. Pages arrive as storage markup and leave as plain text,
 * shortened for search results and whole for a single page.
 */
import { recordsOf, textField, type UnknownRecord, asRecord } from '../../../shared/input.ts';
import {
  askSite,
  type AtlassianCreds,
  discover,
  type DiscoveryFailure,
  escapeQuoted,
  siteOf,
} from './atlassianSite.ts';
import type { HttpFetch } from './http.ts';
import { htmlToSummary } from './storageText.ts';

const EXCERPT_CHARS = 200;

/** One search result. Models read its fields in this order. */
interface ConfluenceDocument {
  readonly id: string;
  readonly title: string;
  readonly spaceKey: string;
  readonly url: string;
  readonly excerpt?: string | undefined;
}

interface ConfluenceSearchResult {
  /** How many there are, if the service says so; otherwise how many were returned. */
  readonly total: number;
  readonly documents: readonly ConfluenceDocument[];
}

interface ConfluencePage {
  readonly id: string;
  readonly title: string;
  readonly spaceKey: string;
  readonly url: string;
  /** The whole page as plain text. */
  readonly body: string;
}

interface ConfluenceSpace {
  readonly key: string;
  readonly name: string;
  readonly description: string;
}

/**
 * `spaces` is there in both cases, so a caller can go through it without looking at `ok` first.
 */
type ConfluenceSpacesResult =
  | { readonly ok: true; readonly spaces: readonly ConfluenceSpace[] }
  | ({ readonly ok: false; readonly spaces: readonly [] } & DiscoveryFailure);

/** Reads an engineer's wiki. It never writes, and stores nothing between calls. */
export interface ConfluenceService {
  /** Takes CQL or plain keywords. */
  searchContent(
    creds: AtlassianCreds,
    query: string,
    limit: number,
  ): Promise<ConfluenceSearchResult>;
  getPage(creds: AtlassianCreds, id: string): Promise<ConfluencePage>;
  /** Never rejects. */
  getMySpaces(creds: AtlassianCreds, limit?: number): Promise<ConfluenceSpacesResult>;
}

/** "and" and "or" alone don't make a query: "terms and conditions" is the title of a page. */
export function isCql(query: string): boolean {
  // One sign from the first pattern is enough, such as `=`, `~` or `order by`. `<` and `>` also
  // occur in plain text, so they count only together with "and" or "or": "latency > 200" stays a
  // keyword search.
  return (
    /[=~]|\bin\s*\(|\border\s+by\b|\bcurrentuser\s*\(/i.test(query) ||
    (/[<>]/.test(query) && /\b(?:and|or)\b/i.test(query))
  );
}

/** Returns a search for pages with the keywords in one field. */
export function pagesWith(field: 'title' | 'text', keywords: string): string {
  // The keywords are escaped because a quote in them would otherwise end the CQL string early.
  return `${field} ~ "${escapeQuoted(keywords)}" AND type = "page"`;
}

/** Returns the query as CQL. Plain keywords become a search of the pages' text. */
export function buildPageCql(query: string): string {
  return isCql(query) ? query : pagesWith('text', query);
}

export function createConfluenceService(fetchImpl: HttpFetch): ConfluenceService {
  // For calls that may reject. `getMySpaces` goes through `discover` instead and so has to spell
  // out the whole path.
  const read = (creds: AtlassianCreds, failure: string, path: string) =>
    askSite(fetchImpl, creds, failure, `/wiki/rest/api/${path}`);

  return {
    async searchContent(creds, query, limit) {
      const cql = encodeURIComponent(buildPageCql(query));
      const expand = 'body.storage,space,version,history,metadata.labels';
      const answer = await read(
        creds,
        'Confluence search failed: ',
        `content/search?cql=${cql}&limit=${limit}&expand=${expand}`,
      );
      // The limit is applied again here, so an answer with more results than requested is still
      // cut.
      const documents = recordsOf(answer['results'])
        .slice(0, limit)
        .map((content) => {
          // An empty summary becomes undefined below, and `JSON.stringify` then leaves the field
          // out.
          const excerpt = htmlToSummary(storageOf(content), EXCERPT_CHARS);
          return {
            id: textField(content, 'id') ?? '',
            ...headOf(siteOf(creds), content),
            excerpt: excerpt || undefined,
          };
        });
      const { totalSize } = answer;
      return { total: typeof totalSize === 'number' ? totalSize : documents.length, documents };
    },

    async getPage(creds, id) {
      // The id is encoded so that a slash or question mark in it can't change the path or the
      // query.
      const path = `content/${encodeURIComponent(id)}?expand=body.storage,space`;
      const content = await read(creds, 'Confluence API error: ', path);
      // If the answer has no id, the requested one is returned, whereas a search result gets an
      // empty string.
      return {
        id: textField(content, 'id') ?? id,
        ...headOf(siteOf(creds), content),
        body: htmlToSummary(storageOf(content), Infinity),
      };
    },

    async getMySpaces(creds, limit = 25) {
      // Keeps the page size between 1 and 250: 0 becomes 1, and 1000 becomes 250.
      const count = Math.min(Math.max(limit, 1), 250);
      // `discover` catches whatever is thrown, including by `siteOf` for an address outside
      // Atlassian. A 401 or 403 becomes `AUTH_FAILED`, anything else `CONNECTOR_ERROR`.
      const found = await discover(
        fetchImpl,
        creds,
        'Confluence API error: ',
        `/wiki/rest/api/space?type=global&limit=${count}&expand=description.plain`,
        (answer) =>
          recordsOf(answer['results']).flatMap((space) => {
            // A space without a key or a name is dropped, but one without a description stays,
            // with an empty text.
            const [key, name] = [textField(space, 'key'), textField(space, 'name')];
            if (key === undefined || name === undefined) return [];
            const { plain } = asRecord(space['description']);
            return [{ key, name, description: textField(plain, 'value') ?? '' }];
          }),
      );
      if ('errorCode' in found) return { ok: false, spaces: [], ...found };
      return { ok: true, spaces: found.items };
    },
  };
}

function headOf(site: string, content: UnknownRecord) {
  return {
    title: textField(content, 'title') ?? '',
    spaceKey: textField(content['space'], 'key') ?? '',
    url: `${site}/wiki${textField(content['_links'], 'webui') ?? ''}`,
  };
}

/**
 * Filled only if the request expanded `body.storage`, as both callers do; otherwise the text is
 * empty.
 */
function storageOf(content: UnknownRecord): string {
  return textField(asRecord(content['body'])['storage'], 'value') ?? '';
}
