/*
 * Checks with two scripted servers that a model call follows a redirect within its own host and
 * refuses one that leads elsewhere.
 */
import { expect, onTestFinished, test } from 'vitest';

import { startScriptedServer } from '../../../../standins/models/scriptedServer.ts';
import { createInteractions, type InteractionRequest } from './interactions.ts';

test('neither the key nor the text of a page is sent to another host', async () => {
  const [vendor, elsewhere] = await Promise.all([startScriptedServer(), startScriptedServer()]);
  onTestFinished(async () => {
    await Promise.all([vendor.close(), elsewhere.close()]);
  });
  const sent: InteractionRequest = {
    model: 'gemini-3.9-flash',
    system_instruction: 'Read it.',
    input: [],
    tools: [{ type: 'computer_use', environment: 'browser' }],
    generation_config: { thinking_level: 'low' },
  };
  const ask = () => createInteractions('a-key', vendor.url)(sent, new AbortController().signal);

  // A 307 makes the client repeat the same method and body, so following it would hand the page's
  // text to the second server.
  vendor.script({ status: 307, headers: { location: `${elsewhere.url}/take` }, body: '' });
  await expect(ask()).rejects.toThrow();
  expect(elsewhere.requests).toEqual([]);

  vendor.script(
    { status: 307, headers: { location: '/there' }, body: '' },
    { status: 200, body: {} },
  );
  // A relative location stays on the same host, so the whole request is posted again there.
  await ask();
  expect(vendor.requests.at(-1)).toMatchObject({ method: 'POST', path: '/there', json: sent });
});
