/*
 * Bundles each entry of the browser table in memory, and waits for all of them so that one run
 * shows every failure.
 */
import { expect, test } from 'vitest';

import { BROWSER_BUNDLES, bundleForBrowser } from '../bundles/bundle.ts';

test('what runs in a browser uses nothing that only Node has', async () => {
  const names = Object.keys(BROWSER_BUNDLES) as (keyof typeof BROWSER_BUNDLES)[];
  const results = await Promise.allSettled(names.map((name) => bundleForBrowser(name)));
  const failures = results.flatMap((result) =>
    result.status === 'rejected' ? String(result.reason) : [],
  );
  expect(failures).toEqual([]);
});
