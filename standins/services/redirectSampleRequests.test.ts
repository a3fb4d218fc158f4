import { execFile } from 'node:child_process';
import { join } from 'node:path';
import { promisify } from 'node:util';

import { expect, test } from 'vitest';

import { startScriptedServer } from '../models/scriptedServer.ts';
import { SAMPLE_TOKENS, SERVICES_VARIABLE } from './sampleKeys.ts';

const PRELOADED = join(import.meta.dirname, 'redirectSampleRequests.ts');

test('only requests with a sample token go to the stand-ins', async () => {
  const answer = (name: string) =>
    startScriptedServer({ usually: ({ path }) => ({ status: 200, body: `${name} ${path}` }) });
  const [services, vendor] = await Promise.all([answer('stand-in'), answer('vendor')]);
  const account = (token: string) => Buffer.from(`mira@kelvo.example:${token}`).toString('base64');
  // The first two address the vendors' hosts with a sample token, once within an encoded account
  // and once in a plain header. The others have a different token or none, and must reach the host
  // they name.
  const calls = [
    [
      'https://acme.atlassian.net/a',
      { authorization: `Basic ${account(SAMPLE_TOKENS.atlassian)}` },
    ],
    ['https://api.figma.com/b', { 'X-Figma-Token': SAMPLE_TOKENS.figma }],
    [`${vendor.url}/c`, { authorization: `Basic ${account('a-real-token')}` }],
    [`${vendor.url}/d`, {}],
  ];
  const script = `
    const replies = ${JSON.stringify(calls)}.map(([url, headers]) => fetch(url, { headers }));
    Promise.all(replies.map(async (reply) => (await reply).text())).then((texts) => {
      console.log(texts.join());
      process.exit();
    });`;
  const { stdout } = await promisify(execFile)(
    process.execPath,
    ['--import', 'tsx', '--import', PRELOADED, '--eval', script],
    { env: { ...process.env, [SERVICES_VARIABLE]: services.url } },
  );
  await Promise.all([services.close(), vendor.close()]);
  expect(stdout.trim()).toBe('stand-in /a,stand-in /b,vendor /c,vendor /d');
});
