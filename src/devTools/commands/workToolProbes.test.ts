import { join } from 'node:path';

import { expect, test } from 'vitest';

import { SERVICES_VARIABLE } from '../../../standins/services/sampleKeys.ts';
import { startServiceStandins } from '../../../standins/services/serviceStandins.ts';
import { runTool } from '../toolkit/testTool.ts';

const STANDINS = join(import.meta.dirname, '../../../standins');
const CREDS = join(STANDINS, 'testWorld', 'workTools.json');

test('credentials are tried on the tracker and the wiki before anybody pays', async () => {
  const services = await startServiceStandins();
  const run = (tool: string, args: readonly string[]) =>
    runTool(tool, args, {
      [SERVICES_VARIABLE]: services.url,
    });
  const smoke = await run('smokeConnectors', [CREDS, 'idempotency', 'nothing-has-this']);
  expect(smoke).toMatchObject({ code: 0, stderr: '' });
  // The total must not start with 0, so this term needs at least one hit.
  expect(smoke.stdout).toMatch(/\[jira\] {7}"idempotency": total=[1-9]\d* returned=\d+ ORD-/);
  expect(smoke.stdout).toContain('[confluence] "nothing-has-this": total=0 returned=0');
  // Guards against credentials being printed with the results.
  expect(smoke.stdout).not.toContain('token');

  const catalog = await run('catalogJira', [CREDS]);
  expect(catalog.stdout).toMatch(/ {2}ORD-\d+ \[.+\] .+\n {6}↳ matches: .*order/);

  // One refusal for each of the two searches, tracker and wiki, that a single term causes.
  services.script(...Array.from({ length: 2 }, () => ({ status: 401, body: 'no' })));
  expect(await run('smokeConnectors', [CREDS, 'idempotency'])).toMatchObject({
    code: 1,
    stderr: expect.stringContaining('every search failed'),
  });
  await services.close();
});
