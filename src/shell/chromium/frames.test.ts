/*
 * Feeds a frame table with handmade protocol events, without a browser, and checks which address a
 * calling script is given.
 */
import { expect, test } from 'vitest';

import { createFrameTable } from './frames.ts';
import type { ProtocolEvent } from './protocol.ts';

const APP = 'https://app.kelvo.example';

// Each row holds the document's address, the origin of its script and the address expected. For
// `/live` with the origin "://", the two disagree, so the address becomes "null".
test.each([
  ['the web app', `${APP}/live`, APP, `${APP}/live`],
  ['a sandboxed document of the web app', `${APP}/live`, '://', 'null'],
  ['a sandboxed document of a local server', 'http://127.0.0.1:4002/', '://', 'null'],
  ['a local page', 'file:///page.html', 'file://', 'file:///page.html'],
  ['a sandboxed local page', 'file:///page.html', '://', 'null'],
])('%s has the address of its true origin', (_name, url, origin, expected) => {
  const frames = createFrameTable('top');
  const follow = (method: string, params: object) =>
    frames.follow({ method, params } as ProtocolEvent);
  follow('Page.frameNavigated', { frame: { id: 'top', url } });
  const context = { id: 1, uniqueId: 'world', name: '', origin, auxData: { frameId: 'top' } };
  follow('Runtime.executionContextCreated', { context });
  // The origin is passed on as reported, even where the address is withheld.
  expect(frames.callerOf(1)?.frame).toEqual({ url: expected, origin, parent: null });
});
