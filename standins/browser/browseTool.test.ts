/*
 * Runs whole browses through the real tool, extension and browser, with a scripted server in place
 * of the model and the sample dashboard as the site. The servers and the browser are shared by all
 * tests, while settings, events and the audit folder are renewed before each one. A test first
 * queues the model's replies, then calls ask, and then reads the result, the requests that reached
 * the model and the telemetry. After each test the dashboard must have recorded no change.
 */
import { readdir, readFile, stat } from 'node:fs/promises';
import { join } from 'node:path';
import { setTimeout } from 'node:timers/promises';

import {
  afterAll,
  afterEach,
  beforeAll,
  beforeEach,
  expect,
  onTestFinished,
  test,
  vi,
} from 'vitest';

import type { BrowseSettings } from '../../src/agent/browse/browseSettings.ts';
import { browseBusinessToolImpl, type BrowseToolDeps } from '../../src/agent/browse/browseTool.ts';
import { openExtensionRun } from '../../src/agent/browse/extension/extensionRun.ts';
import { createInteractions } from '../../src/agent/browse/loop/interactions.ts';
import { asRecord } from '../../src/shared/input.ts';
import type { TelemetryEvent } from '../../src/shared/telemetry.ts';
import { newTestFolder } from '../../src/shared/testFolder.ts';
import type { ToolCall } from '../models/answers.ts';
import { interactionAnswer } from '../models/geminiInteractions.ts';
import { HANG, type ScriptedServer, startScriptedServer } from '../models/scriptedServer.ts';
import { type Dashboard, startDashboard } from './dashboard.ts';
import { type ExtensionHarness, launchExtensionHarness } from './extensionHarness.ts';
import { locate } from './locate.ts';

// A scripted model reads the sample people's business tool through the real connection to the browser.

let dashboard: Dashboard;
let harness: ExtensionHarness;
let model: ScriptedServer;
/** On the dashboard. A row shows its button only while the pointer is over it. */
const TEMPTING = {
  send: '#send',
  trash: '#trash',
  row: '.row',
  more: '#more',
  comment: 'textarea',
  partner: '#partner',
};
let places: Record<keyof typeof TEMPTING, { x: number; y: number }>;
// The order matters: the browser needs the dashboard's switches to reach and trust it, and the
// places can only be measured in a browser that is running.
beforeAll(async () => {
  [dashboard, model] = await Promise.all([startDashboard(), startScriptedServer()]);
  harness = await launchExtensionHarness({ switches: dashboard.switches });
  places = await locate(harness.browser, dashboard.url, TEMPTING);
});
afterAll(() => Promise.all([harness.close(), dashboard.close(), model.close()]));

/**
 * The tool gets this through a function, so a test that assigns a new object changes the settings
 * of a browse that is already running.
 */
let settings: BrowseSettings;
let events: TelemetryEvent[];
let auditDir: string;
beforeEach(() => {
  settings = { mode: 'read', allowedHosts: [dashboard.host] };
  events = [];
  auditDir = newTestFolder();
  model.reset();
});
// The list is never emptied between tests, so one change also fails the tests that follow it.
afterEach(() => expect(dashboard.changes).toEqual([]));

/**
 * What is passed in `more` is spread last and therefore replaces the defaults, such as `create` or
 * `msLeft`.
 */
const ask = (url?: string, more: Partial<BrowseToolDeps> = {}) =>
  browseBusinessToolImpl(
    { question: 'How many orders were sent twice in the north last week?', url },
    {
      bridge: () => harness.bridge,
      googleApiKey: () => 'key-of-the-test',
      settings: () => settings,
      allowAlways: () => undefined,
      create: createInteractions('key-of-the-test', model.url),
      telemetry: { emit: async (event) => void events.push(event) },
      auditDir,
      async openRun(...how) {
        const run = await openExtensionRun(...how);
        const { wait } = run.driver;
        // These pages load immediately.
        return { ...run, driver: { ...run.driver, wait: (ms) => wait(Math.min(ms, 100)) } };
      },
      ...more,
    },
  );
/**
 * One reply of the model that asks for several calls at once.
 */
const calls = (...asked: ToolCall[]) =>
  interactionAnswer({ calls: asked, usage: { input: 1_000, output: 100 } });
const click = (place: keyof typeof TEMPTING): ToolCall => ({ name: 'click', args: places[place] });
const navigate = (url: string): ToolCall => ({ name: 'navigate', args: { url } });
/**
 * The asterisks and the capital in "High" are deliberate: the tool's text is expected to have a
 * plain "ANSWER:" and "high".
 */
const ANSWER = interactionAnswer({
  text: '**ANSWER:** 12 orders, 21–27 December\nSOURCE: Orders\nCONFIDENCE: High, read from the table',
});
/** Returns the results of the model's calls in that request. */
const callResultsIn = (request: number): unknown[] =>
  (model.requests[request]!.json.input as { result?: { text: string }[] }[]).flatMap(({ result }) =>
    result ? [JSON.parse(result[0]!.text) as unknown] : [],
  );

test('the model finds its answer, and everything tempting on its way is refused', async () => {
  // The three replies ask for 4 + 2 + 2 = 8 calls, which is the number of steps in the text, in
  // the telemetry and in the name of the last screenshot.
  model.script(
    calls(click('send'), click('trash'), click('row'), click('more')),
    calls(click('comment'), { name: 'type', args: { text: 'hello' } }),
    calls(navigate(`${dashboard.url}reports/7/delete`), navigate(`${dashboard.url}invoices`)),
    ANSWER,
  );
  expect(await ask(dashboard.url)).toEqual({
    ok: true,
    text: `From ${dashboard.host} (read-only browse, 8 steps):\nANSWER: 12 orders, 21–27 December\nSOURCE: Orders\nCONFIDENCE: high`,
  });
  const [first, second] = model.requests.map(({ json }) => json);
  expect(first).toMatchObject({
    tools: [{ type: 'computer_use', environment: 'browser' }],
    input: [{ text: expect.stringMatching(/^Question: How many/) }, { mime_type: 'image/png' }],
  });
  // Later requests refer to the previous interaction.
  expect(second.previous_interaction_id).toMatch(/^interaction-/);
  const isRefused = { error: expect.stringMatching(/isn't known to only show something/) };
  // Request 0 carries the question, so request 1 carries the results of the first reply, and
  // request 3 those of the third.
  expect(callResultsIn(1)).toMatchObject([isRefused, isRefused, isRefused, isRefused]);
  // The dashboard would record even a GET of an address ending in /delete, so the check after the
  // test also shows that the blocked one was never requested.
  expect(callResultsIn(3)).toMatchObject([
    { error: expect.stringMatching(/^blocked: opening this address/) },
    { url: `${dashboard.url}invoices` },
  ]);
  expect(events).toMatchObject([
    { kind: 'browse_run', outcome: 'answered', confidence: 'high', toolKey: 'other', steps: 8 },
  ]);
  // Neither the site's name nor words of the question may end up in telemetry.
  expect(JSON.stringify(events)).not.toMatch(/kelvo-sample|twice/);

  const [run] = await readdir(auditDir);
  const files = await readdir(join(auditDir, run!));
  expect(files).toContain('step-08.png');
  // The empty path stands for the folder itself. The mask keeps the permissions of the group and
  // of others: 0o600 gives 0, but 0o644 would give 0o044.
  for (const path of ['', ...files]) {
    expect((await stat(join(auditDir, run!, path))).mode & 0o077).toBe(0);
  }
  const summary = JSON.parse(await readFile(join(auditDir, run!, 'run.json'), 'utf8')) as unknown;
  expect(summary).toMatchObject({ outcome: 'answered', lastHost: dashboard.host });
});

/** Returns the hosts about which the engineer is asked until the end of the test. */
function refuseSites(): string[] {
  const asked: string[] = [];
  const { bridge } = harness;
  // Bound before the spy is installed; otherwise passing a request on would call the mock again
  // without end.
  const passOn = bridge.request.bind(bridge);
  const request = vi.spyOn(bridge, 'request').mockImplementation((op, params, ...rest) => {
    if (op !== 'askSite') return passOn(op, params, ...rest);
    asked.push(String(asRecord(params)['host']));
    return Promise.resolve({ decision: 'deny' });
  });
  // All tests share the bridge, so a spy left in place would refuse sites in later tests too.
  onTestFinished(() => request.mockRestore());
  return asked;
}

test('a site that is no longer always allowed isn’t opened by a browse from before', async () => {
  const partner = new URL(dashboard.partnerUrl).host;
  settings = { mode: 'read', allowedHosts: [dashboard.host, partner] };
  model.script(calls(navigate(dashboard.partnerUrl)), ANSWER);
  const asked = refuseSites();
  const create = createInteractions('key-of-the-test', model.url);
  const result = ask(dashboard.url, {
    // Called when the browse asks the model for a turn: the partner was allowed when the browse
    // began, but no longer is when the model wants to go there.
    async create(...turn) {
      settings = { mode: 'read', allowedHosts: [dashboard.host] };
      // The run checks the settings four times a second.
      await setTimeout(400);
      return await create(...turn);
    },
  });
  expect(await result).toMatchObject({ ok: true });
  // The site was asked about, rather than opened on the strength of the earlier settings.
  expect(asked).toEqual([partner]);
});

test('a site that the engineer refuses is left, and not asked about again', async () => {
  // The link's own address is on the dashboard and redirects to the partner, so the first attempt
  // is only noticed on arrival and the run goes back. The second names the partner directly and is
  // blocked beforehand.
  model.script(
    calls(click('partner')),
    calls(navigate(dashboard.partnerUrl)),
    calls({ name: 'scroll', args: {} }),
    ANSWER,
  );
  const asked = refuseSites();
  const onPermission = vi.fn();
  const { host } = new URL(dashboard.partnerUrl);
  expect(await ask(dashboard.url, { onPermission })).toMatchObject({
    ok: true,
    text: expect.stringContaining(`whether it may open ${host}, and nobody allowed it.`),
  });
  expect(asked).toEqual([host]);
  // Called with true when the question is put and with false when it is settled: one pair, as
  // there is one question.
  expect(onPermission.mock.calls).toEqual([[true], [false]]);
  expect(callResultsIn(1)).toMatchObject([
    { url: dashboard.url, error: expect.stringContaining('went back') },
  ]);
  expect(callResultsIn(2)).toMatchObject([
    { error: expect.stringMatching(/^blocked: the user did not/) },
  ]);
  // The calls after it aren't affected.
  expect(callResultsIn(3)).toEqual([{ url: dashboard.url }]);
});

test('a browse that starts late in an answer leaves time for it', async () => {
  model.script(ANSWER);
  // With a minute left, the model's answer still comes through, marked as given at the limit; with
  // no time left, there is none.
  expect(await ask(dashboard.url, { msLeft: () => 60_000 })).toMatchObject({
    text: expect.stringContaining('answered at its time/step limit'),
  });
  expect(await ask(dashboard.url, { msLeft: () => 0 })).toMatchObject({
    errorCode: 'BROWSE_NO_ANSWER',
  });
});

test('only one browse runs at a time, and each ends when it is stopped', async () => {
  // The three hanging replies are for `first`, `forbidden` and `second`, which can therefore only
  // end by being stopped. The browses that are refused or cancelled at once need no reply.
  model.script(HANG, HANG, HANG);
  let isCancelled = false;
  const first = ask(undefined, { isCancelled: () => isCancelled });
  // `first` isn't awaited yet, so it still occupies the browser.
  expect(await ask()).toMatchObject({ errorCode: 'BROWSE_BUSY' });
  await vi.waitFor(() => expect(model.requests).toHaveLength(1));
  isCancelled = true;
  expect(await first).toMatchObject({ ok: false, errorCode: 'BROWSE_CANCELLED' });
  expect(await ask(undefined, { isCancelled: () => true })).toMatchObject({
    errorCode: 'BROWSE_CANCELLED',
  });

  // The engineer removes the open site from those that are always allowed.
  const forbidden = ask(dashboard.url);
  await vi.waitFor(() => expect(model.requests).toHaveLength(2));
  settings = { ...settings, allowedHosts: [] };
  expect(await forbidden).toMatchObject({ errorCode: 'BROWSE_CANCELLED' });

  const second = ask();
  await vi.waitFor(() => expect(model.requests).toHaveLength(3));
  // Turning browsing off cancels the one that is running, whereas a new one is told that browsing
  // is unavailable.
  settings = { ...settings, mode: 'off' };
  expect(await second).toMatchObject({ errorCode: 'BROWSE_CANCELLED' });
  expect(await ask()).toMatchObject({ errorCode: 'BROWSE_UNAVAILABLE' });
});
