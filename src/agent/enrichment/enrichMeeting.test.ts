/*
 * Runs the whole write-up of a meeting against a scripted Gemini server and a memory folder of its
 * own for each test. `startOn` stores the sample transcript and returns the function under test
 * with what the tests inspect: the memory, the unstored lines and the telemetry. A full run sends
 * two requests, first for the analysis and then for the project memory, so scripted replies must
 * be queued in that order. Requests without a scripted reply get the prepared answers. The server
 * is shared, which is why it is reset before each test.
 */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';

import { afterAll, beforeAll, beforeEach, expect, onTestFinished, test, vi } from 'vitest';

import { geminiAnswer, geminiFailures } from '../../../standins/models/gemini.ts';
import { startModelStandins } from '../../../standins/models/modelStandins.ts';
import { HANG, type Reply, startScriptedServer } from '../../../standins/models/scriptedServer.ts';
import { enrichmentAnswers } from '../../../standins/sampleMeeting/enrichmentAnswers.ts';
import { SCRIPT } from '../../../standins/sampleMeeting/script.ts';
import { createSignedInAccount } from '../../data/account/signedInAccount.ts';
import { getMeetingAnalysis, unlearntFrom } from '../../data/memory/analysisStore.ts';
import { createMemoryManager } from '../../data/memory/memoryManager.ts';
import { getProjectMemory } from '../../data/memory/projectMemory.ts';
import { getPriorSeriesInstance } from '../../data/memory/seriesStore.ts';
import type { TranscriptSegment } from '../../data/memory/transcriptStore.ts';
import type { TelemetryEvent } from '../../shared/telemetry.ts';
import { newTestFolder } from '../../shared/testFolder.ts';
import { createEnrichMeeting } from './enrichMeeting.ts';
import type { EnrichmentDiag } from './runEnrichment.ts';

const models = await startModelStandins({ prepared: [enrichmentAnswers] });
/** A back end that accepts connections but never answers. */
const backEnd = await startScriptedServer({ usually: () => HANG });
beforeAll(() => void vi.stubEnv('GOOGLE_GEMINI_BASE_URL', models.google.url));
beforeEach(() => models.google.reset());
afterAll(async () => {
  vi.unstubAllEnvs();
  await Promise.all([models.close(), backEnd.close()]);
});

const USER = 'mira';

/**
 * `key` is what the key store holds for Google. Null stands for a user who has a key for another
 * provider only.
 */
async function startOn(env: Record<string, string> = {}, key: string | null = 'key-of-the-test') {
  const events: TelemetryEvent[] = [];
  const unstored: TranscriptSegment[] = [];
  const telemetry = { emit: async (event: TelemetryEvent) => void events.push(event) };
  const account = createSignedInAccount({ webAppUrl: backEnd.url, initialToken: 'token' });
  // Records are synced to the back end that never answers, so each run that gets as far as the
  // sync also shows that the wait for it is limited.
  const manager = createMemoryManager({
    userDataDir: newTestFolder(),
    webAppUrl: backEnd.url,
    account,
    telemetry,
  });
  onTestFinished(() => manager.stopAll());
  const memory = await manager.forUser(USER);
  // The script counts in seconds, so the lines are dated from the start of 1970. Tests can
  // therefore put a line at the front with `new Date(0)`.
  await memory.transcripts.append(
    'm',
    SCRIPT.map(({ speaker, channel, from, text }) => ({
      text,
      speaker,
      channel: channel === 1 ? 'right' : 'left',
      timestamp: new Date(from * 1000).toISOString(),
      isFinal: true,
    })),
  );
  const enrichMeeting = createEnrichMeeting({
    keyStore: { get: (slot) => (slot === 'google' ? key : 'key-of-another-provider') },
    providerSettings: { get: () => 'google' },
    manager,
    // Read at the time of the call, so a test can still add lines to `unstored` after `startOn`
    // has returned.
    unstoredLines: () => unstored,
    getBundle: () => undefined,
    telemetry,
    env,
  });
  return {
    enrichMeeting,
    memory,
    unstored,
    // The memory manager reports to the same sink, so other kinds of events are filtered out
    // before tests count them.
    events: () => events.filter(({ kind }) => kind === 'enrichment'),
  };
}

test('a meeting leaves its analysis, new project memory and its place in the series', async () => {
  const { enrichMeeting, memory, events } = await startOn({ KELVO_ENRICH_DEBUG: '1' });
  // 09:00 at +10:00 is 23:00 UTC on the day before, so the stored start falls on 31 May.
  const reply = await enrichMeeting(USER, 'm', 'Mira Solberg', {
    title: 'Order service',
    seriesMasterId: 's',
    startedAt: '2026-06-01T09:00:00+10:00',
  });
  expect(reply).toMatchObject({ ok: true, entriesAdded: 2, diag: { stage: 'ok', decisions: 2 } });

  // The first request asks for the analysis. It must contain the speakers' names, which are worked
  // out before any model is called.
  const [analysisCall] = models.google.requests;
  const prompt = JSON.stringify(analysisCall?.json);
  expect(prompt).toContain('[Callum Reid]: Then the delay can stay as it is.');
  expect(prompt).toContain('- Callum Reid');
  expect(getMeetingAnalysis(memory.store, 'm')?.analysis.actions[0]?.owner).toBe('Mira Solberg');
  const { decisions } = getProjectMemory(memory.store).sections;
  expect(decisions[0]).toMatchObject({ sourceMeetingId: 'm' });
  // In UTC, because the next meeting finds earlier starts by comparing strings.
  expect(getPriorSeriesInstance(memory.store, 's', '2026-05-31T23:00:00.001Z')).toMatchObject({
    meetingId: 'm',
    startedAt: '2026-05-31T23:00:00.000Z',
  });
  // The token count is the sum over the run's requests, not that of the last one.
  expect(events()).toEqual([
    expect.objectContaining({ ok: true, meetingId: 'm', stage: 'ok', inputTokens: 2700 }),
  ]);
  // The dump is written before the reply resolves, so it can be read here without waiting.
  const dump = readFileSync(join(memory.dir, 'enrich-debug', 'm.json'), 'utf8');
  expect(JSON.parse(dump)).toMatchObject({ diag: { stage: 'ok' } });
});

test('lines that are waiting for free disk space are summarised with the others, in order', async () => {
  const { enrichMeeting, unstored } = await startOn();
  const line = { speaker: 'Callum Reid', isFinal: true };
  // One line is dated at the very start and one an hour later. Unstored lines are appended to the
  // stored ones before sorting, so without the sort "We begin." would come after the script.
  unstored.push(
    { ...line, text: 'We begin.', timestamp: new Date(0).toISOString() },
    { ...line, text: 'The last word.', timestamp: new Date(3_600_000).toISOString() },
  );
  await enrichMeeting(USER, 'm', undefined, {});
  const prompt = JSON.stringify(models.google.requests[0]?.json);
  const places = ['We begin.', 'Then the delay can stay as it is.', 'The last word.'].map((text) =>
    prompt.indexOf(text),
  );
  // `indexOf` returns -1 for a text that is missing, and a missing first line would still pass the
  // check of the order below.
  expect(places).not.toContain(-1);
  expect(places).toEqual(places.toSorted((one, other) => one - other));
});

test('a meeting that is being written up is asked for once, unless more was said in the meantime', async () => {
  const { enrichMeeting, memory, events } = await startOn();
  const line = { text: 'One more thing.', timestamp: new Date(0).toISOString(), isFinal: true };
  const enrich = () => enrichMeeting(USER, 'm', undefined, {});
  const first = enrich();
  const again = enrich();
  // `toBe` compares identity: the second caller gets the very reply of the run that was already
  // under way.
  expect(await again).toBe(await first);
  expect(events()).toHaveLength(1);

  const early = enrich();
  // The first run took two requests, so a third means that `early` has read its transcript and
  // sent it. A line added from now on is too late for that run.
  await vi.waitFor(() => expect(models.google.requests.length).toBeGreaterThan(2));
  await memory.transcripts.append('m', [line]);
  const late = [enrich(), enrich()];
  expect(await late[0]).not.toBe(await early);
  expect(await late[1]).toBe(await late[0]);
  // One event each for `first` and `early`, and one for the run that both late callers share.
  expect(events()).toHaveLength(3);
  // Requests 0 and 1 belong to `first`, 2 and 3 to `early`, so index 4 is the analysis request of
  // the late run.
  expect(JSON.stringify(models.google.requests[4]?.json)).toContain('One more thing.');
});

test('without the provider’s own key, nothing is read, sent or written', async () => {
  const { enrichMeeting, memory, events } = await startOn({}, null);
  const series = { title: 'Order service', seriesMasterId: 's' };
  expect(await enrichMeeting(USER, 'm', undefined, series)).toEqual({
    ok: false,
    error: 'no google key',
    errorClass: 'NO_KEY',
    provider: 'google',
  });
  // The series is complete enough to be recorded, so an empty store shows that the key is checked
  // before anything is saved.
  expect(memory.store.count().total).toBe(0);
  expect(models.google.requests).toEqual([]);
  expect(events()).toEqual([expect.objectContaining({ ok: false, errorCode: 'NO_KEY' })]);
});

// `parseAnalysis` throws for each of these. The second fails to parse but starts with a brace, so
// it counts as cut off and not as prose; the third leaves all fields empty.
test.each([
  ['an empty reply', '  '],
  ['a reply that was cut off', '{"summary":"Orders carry an id'],
  ['a reply without any field', '{}'],
  ['a reply that is null', 'null'],
])('%s leaves the earlier analysis in place', async (_name, text) => {
  const { enrichMeeting, memory } = await startOn();
  await enrichMeeting(USER, 'm', undefined, {});
  models.google.script(geminiAnswer({ text }));
  // The run still answers `ok: true`; the failure shows only in `diag`.
  expect(await enrichMeeting(USER, 'm', undefined, {})).toMatchObject({
    ok: true,
    entriesAdded: 0,
    diag: { stage: 'analysis', errorCode: 'ERROR' },
  });
  // The two decisions come from the first run, which used the prepared answers.
  expect(getMeetingAnalysis(memory.store, 'm')?.analysis.decisions).toHaveLength(2);
});

// An empty list is a valid answer, meaning that nothing was worth keeping. The other replies
// contain no list at all, which is an error of the second stage.
test.each([
  ['is blank', '  ', 'enrichment'],
  ['was cut off', '{"entries":[{"section":"team","content":"Ana le', 'enrichment'],
  ['is prose', 'There is nothing new.', 'enrichment'],
  ['has no list', '{}', 'enrichment'],
  ['lists nothing', '{"entries":[]}', 'ok'],
])(
  'the analysis is stored even if the reply for the project memory %s',
  async (_name, text, stage) => {
    const { enrichMeeting, memory } = await startOn();
    models.google.script(geminiAnswer({ text: '{"summary":"Orders"}' }), geminiAnswer({ text }));
    const { diag } = (await enrichMeeting(USER, 'm', undefined, {})) as { diag: EnrichmentDiag };
    expect([diag.stage, diag.errorCode]).toEqual([stage, stage === 'ok' ? undefined : 'ERROR']);
    expect(getMeetingAnalysis(memory.store, 'm')?.analysis.summary).toBe('Orders');
  },
);

test('if only the project memory has learnt nothing, only that is made up for', async () => {
  const { enrichMeeting, memory } = await startOn();
  const summary = geminiAnswer({ text: '{"summary":"Orders"}' });
  const entries = [{ section: 'team', content: 'Ana leads payments.' }];
  // The reset sets the request count back to zero, so `requests` covers this run alone.
  const enrichWith = async (...replies: Reply[]) => {
    models.google.reset();
    models.google.script(...replies);
    const reply = await enrichMeeting(USER, 'm', undefined, {});
    return { reply, requests: models.google.requests.length };
  };
  // The analysis succeeds and is stored, then the request for the project memory fails.
  await enrichWith(summary, geminiFailures.outOfCredits());
  expect(unlearntFrom(memory.store, 'm')).toBeDefined();
  // The single scripted reply answers the project memory request. The stored analysis is used
  // again, hence its six characters in `diag`.
  expect(await enrichWith(geminiAnswer({ text: JSON.stringify({ entries }) }))).toMatchObject({
    reply: { entriesAdded: 1, diag: { stage: 'ok', analysisChars: 'Orders'.length } },
    requests: 1,
  });
  expect(getMeetingAnalysis(memory.store, 'm')?.analysis.summary).toBe('Orders');
  expect(unlearntFrom(memory.store, 'm')).toBeUndefined();

  // The analysis lacks what is said after it.
  await enrichWith(summary, geminiFailures.outOfCredits());
  const line = { text: 'One more thing.', timestamp: new Date(0).toISOString(), isFinal: true };
  await memory.transcripts.append('m', [line]);
  // The added line makes the stored analysis outdated, so both requests are sent again.
  expect(await enrichWith()).toMatchObject({ requests: 2 });
});

test('a fact that comes up every week is stored in the project memory once', async () => {
  const { enrichMeeting, memory } = await startOn();
  expect(await enrichMeeting(USER, 'm', undefined, {})).toMatchObject({ entriesAdded: 2 });
  const known = getProjectMemory(memory.store);
  // The model lists the same two facts again; both are counted as raw entries, but neither is
  // kept.
  expect(await enrichMeeting(USER, 'm', undefined, {})).toMatchObject({
    entriesAdded: 0,
    diag: { stage: 'ok', rawEntries: 2, keptEntries: 0 },
  });
  expect(getProjectMemory(memory.store)).toEqual(known);
});

test('a model that the provider doesn’t know costs no meeting its write-up', async () => {
  const { enrichMeeting } = await startOn({ KELVO_ENRICHMENT_MODEL: 'gone' });
  // Only the first request fails. The fallback then tries another model, which gets the prepared
  // answers.
  models.google.script(geminiFailures.unknownModel('gone'));
  expect(await enrichMeeting(USER, 'm', undefined, {})).toMatchObject({ diag: { stage: 'ok' } });
});

test('a meeting of which nothing could be stored does not count as written up', async () => {
  const { enrichMeeting, memory } = await startOn();
  // The page limit set below stops the database from growing, but free room in its existing pages
  // could still take a short text. A summary of 100,000 characters doesn't fit there.
  models.google.script(
    geminiAnswer({ text: JSON.stringify({ summary: 'long '.repeat(20_000) }) }),
    geminiAnswer({ text: '{"entries":[]}' }),
  );
  // As if the disk were full.
  memory.db.pragma('max_page_count = 1');
  expect(await enrichMeeting(USER, 'm', undefined, {})).toMatchObject({
    entriesAdded: 0,
    diag: { stage: 'write', errorCode: 'WRITE' },
  });
});

test('extra entries in a model’s lists don’t hide any items', async () => {
  const { enrichMeeting, memory } = await startOn();
  // `recordsOf` drops the null and the number, so readers of the analysis meet objects only.
  const decisions = [null, 5, { decision: 'We ship' }];
  models.google.script(
    geminiAnswer({ text: JSON.stringify({ summary: 's', decisions, actions: [null] }) }),
  );
  expect(await enrichMeeting(USER, 'm', undefined, {})).toMatchObject({ diag: { stage: 'ok' } });
  const analysis = getMeetingAnalysis(memory.store, 'm')?.analysis;
  expect(analysis).toMatchObject({ decisions: [{ decision: 'We ship' }], actions: [] });
});

test('prose becomes the summary, and malformed entries are left out', async () => {
  const { enrichMeeting, memory } = await startOn();
  // Only the first entry is usable: its content is trimmed, a reason that isn't text becomes
  // empty, and a blank `supersedes` is dropped. The others have an unknown section, blank content
  // or no fields at all. The list is also sent without an `entries` object around it.
  const entries = [
    { section: 'team', content: ' Ana leads payments. ', reason: 7, supersedes: ' ' },
    { section: 'Decisions', content: 'Not a section' },
    { section: 'team', content: '  ' },
    'a text',
  ];
  models.google.script(
    geminiAnswer({ text: 'Here it is:\n```json\n{}\n```' }),
    geminiAnswer({ text: JSON.stringify(entries) }),
  );
  expect(await enrichMeeting(USER, 'm', undefined, {})).toMatchObject({
    entriesAdded: 1,
    diag: { stage: 'ok', rawEntries: 4, keptEntries: 1 },
  });
  // The reply as a whole isn't JSON and doesn't start with a brace, so its text is kept; the empty
  // object in the code block isn't taken for the analysis.
  expect(getMeetingAnalysis(memory.store, 'm')?.analysis.summary).toMatch(/^Here it is/);
  const [entry] = getProjectMemory(memory.store).sections.team;
  expect(entry).toMatchObject({ content: 'Ana leads payments.', reason: '' });
  // `toMatchObject` ignores additional properties, so the absence needs a check of its own.
  expect(entry).not.toHaveProperty('supersedes');
});
