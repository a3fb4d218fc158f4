import { expect, test, vi } from 'vitest';

import { asMeetingId, asUserId } from '../shared/ids.ts';
import type { BridgeHost } from '../shell/bridgeHost.ts';
import { exposeToPage } from './exposeToPage.ts';
import type { PageApi } from './pageApi.ts';
import type { CODING_PAGE_BRIDGE, DESKTOP_BRIDGE } from './table.ts';

type Operation = (...args: unknown[]) => unknown;
type ExposedObject = Record<string, Operation & Record<string, Operation>>;

const APP_ARG = '--kelvo-app-origin=https://app.kelvo.example';

/** Returns what is exposed to a document, and what its calls send. */
function load(host: Partial<BridgeHost>) {
  vi.spyOn(console, 'info').mockImplementation(() => undefined);
  const exposed: Record<string, ExposedObject> = {};
  const sent: unknown[][] = [];
  const listeners = new Set<(...args: unknown[]) => void>();
  exposeToPage({
    expose: (name, object) => void (exposed[name] = object as ExposedObject),
    invoke: (...call) => Promise.resolve(void sent.push(call)),
    send: (...call) => void sent.push(call),
    on: (_channel, listener) => {
      listeners.add(listener);
      return () => void listeners.delete(listener);
    },
    openWindow: () => undefined,
    argv: [APP_ARG],
    env: {},
    execPath: '/usr/lib/electron/electron',
    platform: 'linux',
    pageUrl: 'https://app.kelvo.example/dashboard?x#y',
    ...host,
  });
  vi.restoreAllMocks();
  return {
    exposed,
    sent,
    push: (...args: unknown[]) => listeners.forEach((each) => each(...args)),
  };
}

test.each([
  ['the app page', {}, ['kelvoDesktop']],
  ['a window without the argument', { argv: [] }, []],
  ['another origin', { pageUrl: 'https://evil.example/dashboard' }, []],
  [
    'the coding page',
    { pageUrl: 'file:///kelvo/agent/codingAgent/page/index.html?ref=1', argv: [] },
    ['codingAgentPage'],
  ],
  [
    'the coding page from a server',
    { pageUrl: 'https://x.example/agent/codingAgent/page/index.html' },
    [],
  ],
])('exposes to %s only %o', (_name, host, names) => {
  expect(Object.keys(load(host).exposed)).toEqual(names);
});

test('arguments are sent in the form that each member defines', async () => {
  const { exposed, sent } = load({});
  const bridge = exposed['kelvoDesktop']!;
  await bridge['captureScreenshot']!('');
  await bridge['captureScreenshot']!('window:1');
  await bridge['runAgent']!('hello', 'r1', 'u1');
  await bridge['runAgent']!({ messages: [1], other: 2 }, 'r1', 'u1');
  await bridge['liveAsr']!['window']!('r1', { requestId: 'r2', userId: 'u1' });
  await bridge['memory']!['enrichMeeting']!('u1', 'm1', 'Ann');
  await bridge['memory']!['enrichMeeting']!('u1', 'm1', 'Ann', { title: 'Daily' });
  await bridge['briefing']!['run']!('u1', 'r1');
  await bridge['mobileQa']!['drainNow']!();
  await bridge['codingAgent']!['setEnabled']!(true);
  bridge['telemetry']!['emitUxEvent']!({ kind: 'card_event' });
  expect(sent).toEqual([
    ['capture-current-screen'],
    ['capture-screenshot', 'window:1'],
    ['agent:run', { prompt: 'hello', requestId: 'r1', userId: 'u1' }],
    ['agent:run', { messages: [1], requestId: 'r1', userId: 'u1' }],
    ['live-asr:window', { requestId: 'r2', userId: 'u1' }],
    ['memory:enrichMeeting', { userId: 'u1', meetingId: 'm1', localUserName: 'Ann' }],
    [
      'memory:enrichMeeting',
      { userId: 'u1', meetingId: 'm1', localUserName: 'Ann', title: 'Daily' },
    ],
    ['briefing:run', { requestId: 'r1', userId: 'u1' }],
    ['mobile-qa:drain-now', {}],
    ['coding-agent:set-enabled', true],
    ['telemetry:ux-event', { kind: 'card_event' }],
  ]);
});

test('a wrong call does not compile, but if a page makes it anyway, it sends what it has', () => {
  const { exposed, sent } = load({});
  const bridge = exposed['kelvoDesktop'] as unknown as PageApi<typeof DESKTOP_BRIDGE>;
  const [user, meeting] = [asUserId('u1'), asMeetingId('m1')];
  void bridge.meetings.getAnalysis(user, meeting);
  // @ts-expect-error the meeting is missing
  void bridge.meetings.getAnalysis(user);
  // @ts-expect-error one too many
  void bridge.meetings.getAnalysis(user, meeting, 'c1');
  // @ts-expect-error the wrong way round
  void bridge.meetings.getAnalysis(meeting, user);
  // @ts-expect-error no such field
  bridge.telemetry.emitUxEvent({ kind: 'consult_event', action: 'open', question: 'Why?' });
  expect(sent).toEqual([
    ['meetings:getAnalysis', { userId: 'u1', meetingId: 'm1' }],
    ['meetings:getAnalysis', { userId: 'u1' }],
    ['meetings:getAnalysis', { userId: 'u1', meetingId: 'm1' }],
    ['meetings:getAnalysis', { userId: 'm1', meetingId: 'u1' }],
    ['telemetry:ux-event', { kind: 'consult_event', action: 'open', question: 'Why?' }],
  ]);
});

test('the coding page’s arguments are sent unchanged', () => {
  const pageUrl = 'file:///kelvo/agent/codingAgent/page/index.html';
  const { exposed, sent } = load({ pageUrl, argv: [] });
  const program = exposed['codingAgentPage'] as unknown as PageApi<typeof CODING_PAGE_BRIDGE>;
  void program.answerPermission('s1', true, 'a1');
  // @ts-expect-error the wrong way round
  void program.answerPermission(true, 's1', 'a1');
  expect(sent).toEqual([
    ['coding-agent-page:answer-permission', 's1', true, 'a1'],
    ['coding-agent-page:answer-permission', true, 's1', 'a1'],
  ]);
});

test('a subscription receives only the payload until it ends, and ends without affecting others', () => {
  const { exposed, push } = load({});
  const [first, second] = [vi.fn(), vi.fn()];
  const end = exposed['kelvoDesktop']!['onAgentChunk']!(first) as () => void;
  exposed['kelvoDesktop']!['onAgentChunk']!(second);
  push({ requestId: 'r1' }, 'not for the page');
  end();
  end();
  push({ requestId: 'r2' });
  expect(first.mock.calls).toEqual([[{ requestId: 'r1' }]]);
  expect(second).toHaveBeenCalledTimes(2);
});

test('a subscriber that fails doesn’t affect the others', () => {
  const { exposed, push } = load({});
  const error = vi.spyOn(console, 'error').mockReturnValue();
  const later = vi.fn();
  exposed['kelvoDesktop']!['onAgentChunk']!(() => {
    throw new Error('broken page');
  });
  exposed['kelvoDesktop']!['onAgentChunk']!(later);
  push({ requestId: 'r1' });
  expect(later).toHaveBeenCalledOnce();
  expect(error).toHaveBeenCalledOnce();
  error.mockRestore();
});

test.each([
  ['a development build', {}, true],
  ['a development build with the recorder off', { env: { KELVO_BAKEOFF_RECORD: ' OFF ' } }, false],
  [
    'a packaged build',
    { execPath: '/Applications/Kelvo Helper', env: { KELVO_BAKEOFF_RECORD: '1' } },
    false,
  ],
])('exposes the recorder if recording is on: %s', (_name, host, isExposed) => {
  expect('corpus' in load(host).exposed['kelvoDesktop']!).toBe(isExposed);
});

test('only a development build respects test mode, which leaves system audio alone', async () => {
  const env = { KELVO_RUN_MODE: 'test' };
  const development = load({ env });
  await development.exposed['kelvoDesktop']!['enableLoopbackAudio']!();
  expect(development.sent).toEqual([]);
  const packaged = load({ env, execPath: '/opt/kelvo/kelvo' });
  await packaged.exposed['kelvoDesktop']!['enableLoopbackAudio']!();
  expect(packaged.sent).toEqual([['enable-loopback-audio']]);
});
