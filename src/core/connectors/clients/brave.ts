/*
 * Sends one query to Brave's web search and reduces the answer to a title, address and description
 * for each hit. The caller passes the token with every call, and nothing is kept between calls.
 */
import { asRecord, recordsOf, textField } from '../../../shared/input.ts';
import { fetchRecord, type HttpFetch } from './http.ts';

interface WebSearchHit {
  readonly title: string;
  readonly url: string;
  readonly description: string;
}

/** Searches the public web. Only queries that have passed the egress scrub may be sent. */
export interface WebSearchService {
  search(
    token: string,
    query: string,
    options?: { readonly count?: number | undefined },
  ): Promise<readonly WebSearchHit[]>;
}

const MAX_RESULTS = 20;

export function createBraveService(fetchImpl: HttpFetch): WebSearchService {
  return {
    async search(token, query, { count = 5 } = {}) {
      // Rounds down and keeps the count between 1 and 20: 7.9 becomes 7, 0 becomes 1 and 50
      // becomes 20.
      const results = Math.min(Math.max(Math.floor(count), 1), MAX_RESULTS);
      const answer = await fetchRecord(
        fetchImpl,
        'Brave Search API error: ',
        `https://api.search.brave.com/res/v1/web/search?q=${encodeURIComponent(query)}&count=${results}`,
        { headers: { 'X-Subscription-Token': token, Accept: 'application/json' } },
      );
      // A hit that lacks a field is kept, with an empty string in its place.
      return recordsOf(asRecord(answer['web'])['results']).map((hit) => ({
        title: textField(hit, 'title') ?? '',
        url: textField(hit, 'url') ?? '',
        description: textField(hit, 'description') ?? '',
      }));
    },
  };
}
