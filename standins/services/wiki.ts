/*
 * Answers requests under `/wiki/rest/api/` from the fixed spaces and pages. After the path and
 * account checks, the segments lead to the spaces, a CQL search or one page by id. Both the search
 * and the single page build their replies with `content`, while `searchable` gives the query a
 * flat view of the same page.
 */
import type { HttpReply, SeenRequest } from '../models/scriptedServer.ts';
import { isAtlassianAccount } from './atlassianAccount.ts';
import { MIRA } from './people.ts';
import { parseQuery, type Searchable } from './queries.ts';
import { SPACES, WIKI_PAGES, type WikiPage } from './wikiPages.ts';

const ROOT = '/wiki/rest/api/';
const FIELDS = 'id,title,text,type,space,creator,contributor,created,lastmodified,label'.split(',');

/** The wiki: search by CQL, single pages, and spaces. */
export function answerWiki(request: SeenRequest): HttpReply | undefined {
  if (!request.path.startsWith(ROOT)) return undefined;
  if (!isAtlassianAccount(request)) return { status: 401, body: 'Basic authentication failed' };
  const [resource, id] = request.path.slice(ROOT.length).split('/').map(decodeURIComponent);
  // Holds for spaces and searches alike; 25 when the request names none.
  const limit = Number(request.query.get('limit') ?? 25);
  if (resource === 'space') {
    const results = SPACES.slice(0, limit).map(({ key, name, description }) => ({
      key,
      name,
      type: 'global',
      description: { plain: { value: description, representation: 'plain' } },
    }));
    return { status: 200, body: { results, start: 0, limit, size: results.length } };
  }
  // Here `search` stands where a page's id would be, so this comes before the lookup by id.
  if (resource === 'content' && id === 'search') {
    return search(request.query.get('cql') ?? '', limit);
  }
  const page = WIKI_PAGES.find((each) => each.id === id);
  if (resource === 'content' && page) return { status: 200, body: content(page) };
  return { status: 404, body: { statusCode: 404, message: `No content found with id: ${id}` } };
}

function search(cql: string, limit: number): HttpReply {
  try {
    const query = parseQuery(cql, FIELDS, MIRA.name);
    const found = WIKI_PAGES.filter((page) => query.matches(searchable(page)));
    // Sorted first, then cut. `size` counts this page of results and `totalSize` all matches: six
    // matches with a limit of 2 give 2 and 6.
    const results = query.sort(found, searchable).slice(0, limit).map(content);
    const body = { results, start: 0, limit, size: results.length, totalSize: found.length };
    return { status: 200, body };
  } catch (error) {
    const message = `Could not parse cql : ${cql} (${(error as Error).message})`;
    return { status: 400, body: { statusCode: 400, message } };
  }
}

function content(page: WikiPage) {
  return {
    id: page.id,
    type: 'page',
    status: 'current',
    title: page.title,
    space: SPACES.find(({ key }) => key === page.space),
    version: { by: { displayName: page.author }, when: page.updated.toISOString() },
    body: { storage: { value: page.html, representation: 'storage' } },
    _links: { webui: `/spaces/${page.space}/pages/${page.id}` },
  };
}

/**
 * The pattern replaces tags with spaces, so that words on both sides stay apart, but it spares the
 * opening of a CDATA section. Otherwise it would take everything up to the next `>` for a tag: in
 * the runbook's SQL, that would swallow `order_attempts` up to `created_at >`. A page has a single
 * date and a single author, which serve for creation and last change alike.
 */
function searchable(page: WikiPage): Searchable {
  return {
    id: page.id,
    title: page.title,
    text: [page.title, page.html.replace(/<(?!!\[CDATA\[)[^>]*>/g, ' ')],
    type: 'page',
    space: page.space,
    creator: page.author,
    contributor: page.author,
    created: page.updated.toISOString(),
    lastmodified: page.updated.toISOString(),
  };
}
