/** Files that have changed and need one of the engineer's filters. Without it, one may contain a secret. */
import type { Checkout } from './checkout.ts';

/**
 * Prints which filter each file has. What the first run found also counts, because later commits may
 * change that.
 */
const FIND_FILTERS = `
first=$dir/kelvo-attributes
[ -f "$first" ] || GIT_INDEX_FILE=$first git add -- ':(glob)**/.gitattributes' 2> /dev/null
paths=$(cat)
[ "$paths" ] || exit 0
printf '%s\\n' "$paths" | git check-attr --stdin filter &&
  printf '%s\\n' "$paths" | GIT_INDEX_FILE=$first git check-attr --cached --stdin filter
`;

/** Returns those of the paths whose files have a filter. */
export async function findFiltered(
  { run, filters }: Checkout,
  paths: readonly string[],
): Promise<ReadonlySet<string>> {
  if (filters.length === 0) return new Set();
  const found = await run(FIND_FILTERS, { input: paths.join('\n') });
  return new Set(
    Array.from(found.matchAll(/^(.+): filter: (.*)$/gm)).flatMap(([, path = '', name = '']) =>
      filters.includes(name) ? [path] : [],
    ),
  );
}
