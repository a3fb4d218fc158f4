/*
 * Searches the connected repositories for text and for file names over HTTP. The text search asks
 * the search service about one repository at a time, so that hits can be grouped by repository,
 * and one shared allowance limits the matches across them. These routes catch their own failures
 * instead of using `endpoint`.
 */
import { errorText } from '../../../shared/errors.ts';
import { asRecord, textField } from '../../../shared/input.ts';
import { errorReply, jsonReply, type LoopbackRoute } from '../../../shared/loopbackServer.ts';
import { escapePattern } from '../../../shared/text.ts';
import type { Repositories } from '../repositories.ts';

export function searchRoutes({
  repoConfigService,
  searchService,
}: Pick<Repositories, 'repoConfigService' | 'searchService'>): LoopbackRoute[] {
  /** Returns the matching lines of each repository, with the lines around them. */
  async function searchCode(query: string, body: Readonly<Record<string, unknown>>) {
    const repoIds = listOf(body['repoIds']);
    // Accepts types with or without the dot: `.ts` and `js` lead to the glob `*.{ts,js}`.
    const fileTypes = listOf(body['fileTypes']).map((type) => type.replace(/^\./, ''));
    // How many matches may still be returned, counted down over the repositories.
    let room = limitOf(body['maxResults'], 200, 50);
    const results = [];
    for (const { id, name } of await repoConfigService.listRepos()) {
      // An empty or missing list of ids means every repository.
      if (repoIds.length > 0 && !repoIds.includes(id)) continue;
      const { lines } = await searchService
        .grep({
          repoIds: [id],
          pattern: toPattern(query, Boolean(body['regex']), Boolean(body['wholeWord'])),
          caseInsensitive: !body['caseSensitive'],
          context: limitOf(body['contextLines'], 10, 2),
          glob: fileTypes.length > 0 ? `*.{${fileTypes.join(',')}}` : undefined,
        })
        .catch((error: NodeJS.ErrnoException) => {
          // A repository whose folder is gone must not hide the others.
          if (error.code === 'ENOENT') return { lines: [] };
          throw error;
        });
      // Only matches use up the allowance; lines around them pass for free while some is left.
      // With `maxResults` 1, the first match lowers `room` to 0, and everything after it is
      // dropped, including its trailing context.
      const shown = lines.filter((line) => room > 0 && (!isMatch(line) || room-- > 0));
      if (shown.length > 0) results.push({ repoId: id, repoName: name, lines: shown });
      // Spares the remaining repositories a search whose lines would all be dropped.
      if (room <= 0) break;
    }
    return { results };
  }

  return [
    {
      method: 'POST',
      path: '/api/search',
      async answer({ body }) {
        const query = textField(body, 'query')?.trim();
        if (!query) {
          const message = 'Query is required and must be a non-empty string';
          return errorReply(400, 'INVALID_REQUEST', message);
        }
        try {
          return jsonReply(await searchCode(query, asRecord(body)));
        } catch (error) {
          const text = errorText(error);
          console.error('Error searching code:', text);
          // A timeout is recognised only by that word in the message.
          return text.includes('timeout')
            ? errorReply(408, 'SEARCH_TIMEOUT', 'Search took too long and was cancelled')
            : errorReply(500, 'SEARCH_ERROR', 'Failed to search code', text);
        }
      },
    },
    {
      method: 'POST',
      path: '/api/search/files',
      async answer({ body }) {
        const pattern = textField(body, 'pattern')?.trim();
        if (!pattern) {
          const message = 'Pattern is required and must be a non-empty string';
          return errorReply(400, 'INVALID_REQUEST', message);
        }
        const { repoIds, maxResults } = asRecord(body);
        try {
          const options = { repoIds: listOf(repoIds), maxResults: limitOf(maxResults, 500, 100) };
          return jsonReply(await searchService.glob({ pattern, ...options }));
        } catch (error) {
          console.error('Error searching files:', errorText(error));
          return errorReply(500, 'SEARCH_ERROR', 'Failed to search files');
        }
      },
    },
  ];
}

function toPattern(query: string, isRegex: boolean, isWholeWord: boolean): string {
  const pattern = isRegex ? query : escapePattern(query);
  // The group makes the boundaries apply to the whole query. For `a|b`, a pattern without it would
  // be `\ba|b\b`, which also matches inside longer words.
  return isWholeWord ? String.raw`\b(?:${pattern})\b` : pattern;
}

/** Lines around a match have "-" on both sides of their number. */
const isMatch = (line: string) => /:\d+:/.test(line);

/**
 * Anything but an array counts as an empty list, and elements become text, so 1 matches an id `1`.
 */
const listOf = (value: unknown): string[] => (Array.isArray(value) ? value.map(String) : []);

/**
 * Only the upper end is limited: with a maximum of 200, 1000 gives 200 and 0 stays 0. A number
 * sent as text gives the usual value.
 */
const limitOf = (value: unknown, max: number, usual: number): number =>
  typeof value === 'number' ? Math.min(value, max) : usual;
