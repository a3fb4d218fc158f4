/*
 * Drives the handlers of the coding agent's page and settings without Electron. `setUp` registers
 * them on a router that merely stores them, and calls them as if a frame with a chosen address had
 * sent the request. Sessions come from the shared test set-up, where a test can reach into a run
 * to make it ask something; the actions outside the program are mocks. The tests cover who may
 * call, what input is refused, and which answer or session belongs to whom.
 */
import type { IpcMainInvokeEvent } from 'electron';
import { beforeEach, expect, test, vi } from 'vitest';

import type { RequestChannel } from '../../bridge/contract.ts';
import type { MessageRouter } from '../../bridge/router.ts';
import type { UserId } from '../../shared/ids.ts';
import { registerCodingAgentIpc } from './channels.ts';
import { setUpSessions } from './sessions/testSetUp.ts';

const PAGE = 'file:///kelvo/agent/codingAgent/page/index.html';

beforeEach(() => void vi.spyOn(console, 'log').mockReturnValue());

async function setUp() {
  const world = await setUpSessions();
  const actions = {
    pickFolder: vi.fn(async (_repoId?: string): Promise<string | undefined> => undefined),
    openPage: vi.fn(),
    backToApp: vi.fn(),
    openSettings: vi.fn(),
    popOut: vi.fn(),
    openIn: vi.fn(async () => undefined),
  };
  // The handlers are kept by channel, so that a test can call them directly.
  const handlers = new Map<string, Parameters<MessageRouter['handle']>[1]>();
  const router: MessageRouter = {
    handle: (channel, handler) => void handlers.set(channel, handler),
    on: () => undefined,
  };
  const { sessions, store } = world;
  // `currentUser` reads this object at each call, so a test changes who is signed in by setting
  // `account.user`.
  const account = { user: 'aase' as UserId | null };
  const currentUser = () => account.user;
  const parts = {
    sessions,
    store,
    actions,
    pageUrl: PAGE,
    currentUser,
    onSettings: () => undefined,
  };
  registerCodingAgentIpc(router, parts);
  // The sender's address is the only part of the event that is filled in, as the handlers judge a
  // caller by it.
  const from =
    (url: string) =>
    async (channel: RequestChannel, ...args: unknown[]) =>
      await handlers.get(channel)!({ senderFrame: { url } } as IpcMainInvokeEvent, ...args);
  // A query and a fragment don't matter: this address still counts as the local page.
  return { ...world, account, actions, from, ask: from(`${PAGE}?ref=s1#top`) };
}

test('only the local page drives sessions, and its mistakes are answered with an error', async () => {
  const { from, ask, actions, run } = await setUp();
  const forbidden = { ok: false, error: 'forbidden' };
  // A web page, a longer file name that merely begins with the right address, and a frame without
  // an address. The second would pass a check that only compares the beginning.
  for (const url of ['https://kelvo.example/dashboard', `${PAGE}.html`, '']) {
    expect(await from(url)('coding-agent-page:state')).toEqual(forbidden);
  }
  expect(await ask('coding-agent-page:state')).toMatchObject({ ok: true, enabled: true });
  // Shape is checked before state: 'vim' is an invalid payload, while 'finder' gets as far as the
  // unknown session. In the same way the string 'true' is no yes, and an approval without the id
  // of its question is refused.
  const wrong = [
    ['prepare', [' '], 'Say what Kelvo should do.'],
    ['start', [], 'ref required'],
    ['start', ['s1'], 'That confirm card has expired. Ask again.'],
    ['resume', ['s1'], 'Unknown session.'],
    ['send-text', ['s1', 7], 'Invalid payload'],
    ['send-text', ['s1', 'The first', 'an earlier question'], 'already answered'],
    ['answer-permission', ['s1', 'true', 'a1'], 'Invalid payload'],
    ['answer-permission', ['s1', true], 'Invalid payload'],
    ['answer-permission', ['s1', true, 'a1'], 'already answered'],
    ['open-in', ['s1', 'vim'], 'Invalid payload'],
    ['open-in', ['s1', 'finder'], 'Unknown session.'],
  ] as const;
  for (const [channel, args, error] of wrong) {
    expect(await ask(`coding-agent-page:${channel}`, ...args)).toEqual({ ok: false, error });
  }

  // The request is trimmed, and a blank ticket becomes null.
  const prepared = await ask('coding-agent-page:prepare', ' Fix it ', '  ', 'qpx');
  const { confirm } = prepared as { confirm: { ref: string; request: string } };
  expect(confirm).toMatchObject({ request: 'Fix it', ticketKey: null, problem: null });
  expect(await ask('coding-agent-page:start', confirm.ref)).toEqual({ ok: true });
  const work = await run(0);
  // The worktree is the engineer's, also while a run works.
  expect(await ask('coding-agent-page:open-in', confirm.ref, 'claude')).toEqual({ ok: true });
  expect(actions.openIn).toHaveBeenCalledWith(work.worktree, 'claude');
});

test('a second click doesn’t answer the next question, or approve the same command again', async () => {
  const { ask, start, sessions } = await setUp();
  const work = await start();
  const push = { command: 'git push', reason: 'it leaves the worktree' };
  // Two questions and two identical commands wait at once. The page is shown the first of each,
  // and the second only once that is answered.
  const answers = [work.ask({ question: 'Which table?' }), work.ask({ question: 'Which column?' })];
  const taps = [work.approve(push), work.approve(push)];
  const { question, permission } = (await sessions.view('s1'))!;
  const clicks = [
    ['send-text', 's1', 'The first', question?.id],
    ['answer-permission', 's1', true, permission?.id],
  ] as const;
  // Each click is sent twice with the same id. The second must fail, although by then another
  // question, or the very same command, is waiting for an answer.
  for (const [channel, ...args] of clicks) {
    expect(await ask(`coding-agent-page:${channel}`, ...args)).toEqual({ ok: true });
    expect(await ask(`coding-agent-page:${channel}`, ...args)).toEqual({
      ok: false,
      error: 'already answered',
    });
  }
  expect([await answers[0], await taps[0]]).toEqual(['The first', true]);
  // The second question and command are still open. The empty queue shows that the repeated text
  // wasn't kept for later either.
  expect(await sessions.view('s1')).toMatchObject({
    question: { text: 'Which column?' },
    permission: push,
    queued: [],
  });
});

test('the next person to sign in can neither see nor touch somebody else’s sessions', async () => {
  const { ask, account, run } = await setUp();
  const prepared = await ask('coding-agent-page:prepare', 'Fix it', '', 'qpx');
  const { ref } = (prepared as { confirm: { ref: string } }).confirm;
  await ask('coding-agent-page:start', ref);
  await run(0);
  // Yields the number of listed sessions and whether the known one can be attached to, since
  // hiding it from the list alone would not be enough.
  const seen = async () => [
    ((await ask('coding-agent-page:state')) as { sessions: unknown[] }).sessions.length,
    ((await ask('coding-agent-page:attach', ref)) as { ok: boolean }).ok,
  ];
  account.user = 'bo';
  expect(await seen()).toEqual([0, false]);
  // 'finder' is the text for `send-text` and the target for `open-in`. The error is the same as
  // for a session that doesn't exist, so it doesn't reveal that there is one.
  for (const channel of ['send-text', 'stop', 'delete', 'open-in'] as const) {
    expect(await ask(`coding-agent-page:${channel}`, ref, 'finder')).toEqual({
      ok: false,
      error: 'Unknown session.',
    });
  }
  // With nobody signed in, the session can be seen again, so it also survived the attempts to stop
  // and delete it.
  account.user = null;
  expect(await seen()).toEqual([1, true]);
});

test('the settings report what can’t be stored, but not that a dialog was closed', async () => {
  const { ask, actions, store, folder, repository } = await setUp();
  const path = repository.folder;
  const pick = (key: unknown, id?: string) => ask('coding-agent:pick-repo-folder', key, id);
  // The mock returns undefined, as when the dialog is closed: the answer is not ok, but has no
  // `error` to show.
  expect(await pick('web')).toEqual({ ok: false });
  for (const [chosen, error] of [
    [folder, /not a git repository/],
    [`${folder}/moved`, /is missing/],
  ] as const) {
    actions.pickFolder.mockResolvedValue(chosen);
    expect(await pick('web')).toEqual({ ok: false, error: expect.stringMatching(error) });
  }
  // Only the id 'r1' yields a folder, so a success proves that the id was passed on to the dialog.
  actions.pickFolder.mockImplementation(async (id) => (id === 'r1' ? path : undefined));
  expect(await pick('web', 'r1')).toEqual({ ok: true, path });
  // The folder is fine here, but '1' is not accepted as a key.
  expect(await pick('1', 'r1')).toMatchObject({
    ok: false,
    error: expect.stringMatching(/^Invalid JIRA/),
  });
  // Only a boolean may switch the agent on or off; the settings below are unchanged by this.
  expect(await ask('coding-agent:set-enabled', 'yes')).toMatchObject({ ok: false });
  await ask('coding-agent:remove-repo', 'qpx');
  // The key 'web' is stored in capitals. None of the refused folders or keys left a trace, and the
  // removed 'qpx' is gone.
  expect(store.settings()).toEqual({ enabled: true, repoMap: { WEB: path } });
});
