/** The chat as a page sees it, on every provider. Vendors and work tools are stand-ins. */
import {
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  utimesSync,
  writeFileSync,
} from 'node:fs';
import { join } from 'node:path';

import { afterAll, beforeAll, expect, onTestFinished, test, vi } from 'vitest';

import type { ModelAnswer } from '../../../standins/models/answers.ts';
import { anthropicAnswer, anthropicStream } from '../../../standins/models/anthropic.ts';
import { geminiAnswer, geminiFailures } from '../../../standins/models/gemini.ts';
import { openaiAnswer, openaiRefusal } from '../../../standins/models/openai.ts';
import type { HttpReply } from '../../../standins/models/scriptedServer.ts';
import { MODEL_KEYS, startTestModels } from '../../../standins/models/testModels.ts';
import { chatAnswers } from '../../../standins/sampleMeeting/chatAnswers.ts';
import { fetchFrom } from '../../../standins/services/sampleConnectors.ts';
import { SAMPLE_KEYS } from '../../../standins/services/sampleKeys.ts';
import { startServiceStandins } from '../../../standins/services/serviceStandins.ts';
import { createTestRouter } from '../../bridge/testRouter.ts';
import { createConnectorClients } from '../../core/connectors/connectors.ts';
import type { AgentContext } from '../../core/context/agentContext.ts';
import { newTestContext } from '../../core/context/testContext.ts';
import { newTestArchive } from '../../core/meetings/testArchive.ts';
import type { MemoryManager } from '../../data/memory/memoryManager.ts';
import { PROVIDER_IDS, type ProviderId } from '../../models/providerIds.ts';
import type { UserId } from '../../shared/ids.ts';
import { asRecord, type UnknownRecord } from '../../shared/input.ts';
import { localDay } from '../../shared/localTime.ts';
import { newTestFolder } from '../../shared/testFolder.ts';
import { TestPage } from '../../shell/testPage.ts';
import { registerChatIpc } from './channels.ts';

const models = await startTestModels(chatAnswers);
const services = await startServiceStandins();
afterAll(() => services.close());
// Failed runs are part of these tests, so whatever reaches console.error is swallowed.
vi.spyOn(console, 'error').mockImplementation(() => undefined);

/** A page that talks to the program. It answers each of the program's questions with `decide`. */
function openPage(provider: ProviderId, keys = { ...MODEL_KEYS, ...SAMPLE_KEYS }, more = {}) {
  // Every page gets a new folder and context, so handoff files, remembered failures and events
  // don't leak from one test into the next. `more` is spread last and can therefore replace
  // anything set here, the connector clients included.
  const { context, events } = newTestContext(newTestFolder(), provider, keys, {
    connectorClients: createConnectorClients(fetchFrom(services.url)),
    ...more,
  });
  const page = new TestPage();
  const router = createTestRouter(page.shellPage);
  registerChatIpc(router, context);
  const asked: UnknownRecord[] = [];
  const said: string[] = [];
  const opened = {
    page,
    context,
    events,
    asked,
    said,
    // The empty object is truthy, so by default a question gets an answer without a verdict. A
    // test that returns undefined here leaves the question open until it calls `answer` itself.
    decide: (): UnknownRecord | undefined => ({}),
  };
  page.on('pushed', (channel: string, payload: UnknownRecord) => {
    // Chunks of every kind end up here, error texts as well as the "Calling …" lines, so tests
    // filter or look at the last one.
    if (channel === 'agent:chunk') said.push(String(asRecord(payload['chunk'])['text']));
    if (channel !== 'agent:permission-request') return;
    // The question is stored before `decide` runs, so `decide` can tell from `asked.length` which
    // question it is answering.
    asked.push(payload);
    const decision = opened.decide();
    if (decision) answer(payload, decision);
  });
  // This is a message and not a request: the page gets no reply, so a test sees the effect of an
  // answer only in the result of the run or on disk.
  const answer = ({ permissionId }: UnknownRecord, decision: UnknownRecord): void =>
    router.message('agent:permission-response', { permissionId, ...decision });
  // The request is spread last, so a test can give its own `requestId`. Runs that overlap need
  // different ones.
  const ask = async (request: UnknownRecord) =>
    asRecord(await router.request('agent:run', { requestId: 'r1', ...request }));
  // Object.assign returns `opened` itself. With a copy, a test that sets `chat.decide` would
  // change the copy, while the push handler went on calling the old function.
  return Object.assign(opened, { answer, ask });
}

const archive = newTestArchive();
// The meeting must be analysed before the first question, because the expected answer quotes its
// idempotency key.
beforeAll(() =>
  archive.analyse('m1', {
    summary: 'Each order gets an idempotency key.',
    shortSummary: 'Orders get an idempotency key.',
  }),
);
/**
 * Only `forUser` exists here. It throws for anybody but the archive's user, so the first answer
 * also shows that the `userId` of the request arrives where the meetings are read.
 */
const memory = {
  forUser: async (userId: UserId) => {
    if (userId !== archive.deps.userId) throw new Error('no such user');
    return archive.deps;
  },
} as unknown as MemoryManager;

const QUESTION = 'What did we decide about the retries, and is there a ticket?';

test.each(PROVIDER_IDS)(
  'on %s, the chat answers from its sources, and writes a file only once that is approved',
  async (id) => {
    // Passing undefined selects the default keys, which leaves the third argument free for the
    // memory.
    const chat = openPage(id, undefined, {
      getMemory: () => memory,
    } satisfies Partial<AgentContext>);
    const answer = await chat.ask({ prompt: QUESTION, userId: 'mira' });
    // The `s` flag lets `.+` cross line breaks. The decision from the meeting has to come before
    // the ticket, so the answer must draw on both sources.
    expect(answer).toEqual({ ok: true, text: expect.stringMatching(/idempotency key.+ORD-421/s) });
    // The order matters: both searches come before the details. The filter drops the chunks that
    // carry anything else.
    expect(chat.said.filter((text) => text.startsWith('Calling'))).toEqual([
      'Calling search_past_meetings…',
      'Calling search_jira…',
      'Calling get_meeting_detail…',
      'Calling get_jira_ticket…',
    ]);
    expect(chat.asked).toEqual([]);

    // This time the whole conversation is sent in place of a single `prompt`; its last message is
    // the question.
    const messages = [
      { role: 'user', text: QUESTION },
      { role: 'assistant', text: answer['text'] },
      { role: 'user', text: 'Write that up for Callum.' },
    ];
    // The edited input replaces the model's entirely, file name included. That is why the folder
    // holds only mine.md afterwards and not the name that the model chose.
    chat.decide = () => ({
      verdict: 'edit',
      updatedInput: { filename: 'mine.md', content: 'My own words' },
    });
    expect(await chat.ask({ messages, requestId: 'r2' })).toMatchObject({ ok: true });
    // A permission id is the id of the request, `:perm:` and a number. The first run asked
    // nothing, so this is number 1.
    expect(chat.asked).toMatchObject([{ requestId: 'r2', permissionId: 'r2:perm:1' }]);
    // With Anthropic the tool arrives under its full name, with the others under the short one.
    // The page is shown the name as it arrived.
    const isFullName = id === 'anthropic';
    expect(chat.asked[0]?.['tool']).toBe(`${isFullName ? 'mcp__kelvo__' : ''}write_handoff`);
    const { handoffsDir } = chat.context;
    expect(readdirSync(handoffsDir)).toEqual(['mine.md']);
    expect(readFileSync(join(handoffsDir, 'mine.md'), 'utf8')).toBe('My own words');

    // No file had the name that the model suggested, so there was no date to show. The next lines
    // create one.
    expect(chat.asked[0]?.['oldFileChangedAt']).toBeUndefined();
    const theirs = join(handoffsDir, 'order-retries.md');
    writeFileSync(theirs, 'Edited by hand');
    // utimesSync takes seconds and the request reports milliseconds, so 1_800_000_000 comes back
    // as 1_800_000_000_000. A fixed time makes the comparison exact.
    utimesSync(theirs, 1_800_000_000, 1_800_000_000);

    chat.decide = () => ({ verdict: 'decline', message: 'Not now.' });
    const declined = await chat.ask({ prompt: 'Write that up for Callum.' });
    expect(chat.asked[1]).toMatchObject({ oldFileChangedAt: 1_800_000_000_000 });
    // The engineer's words go back to the model as the result of the call, and its answer repeats
    // them.
    expect(declined['text']).toContain('Not now.');
    expect(readFileSync(theirs, 'utf8')).toBe('Edited by hand');
    // A page says `decline`, but telemetry calls the same decision `deny`.
    const decisions = chat.events.filter(({ kind }) => kind === 'permission');
    expect(decisions).toMatchObject([{ decision: 'edit' }, { decision: 'deny' }]);
  },
);

test('a question that is open when the page reloads is declined, as are all later ones of that run', async () => {
  const chat = openPage('google');
  chat.decide = () => undefined;
  // Each reply uses up one step: the call for a.md, the call for b.md once the first was declined,
  // and then the closing text.
  models.google.script(
    ...['a.md', 'b.md'].map((filename) =>
      geminiAnswer({ calls: [{ name: 'write_handoff', args: { filename, content: '' } }] }),
    ),
    geminiAnswer({ text: 'Nothing is written.' }),
  );
  const run = chat.ask({ prompt: 'Write two files.' });
  // The reload must come while the question is open. Without this wait it could happen before the
  // run has asked anything.
  await vi.waitFor(() => expect(chat.asked).toHaveLength(1));
  // Counted before the reload, to show further down that the rest of this run pushes nothing to
  // the new document.
  const pushedCount = chat.page.pushed.length;
  chat.page.emit('did-navigate');
  expect(await run).toEqual({ ok: true, text: 'Nothing is written.' });
  // The last request to the model holds the results of both calls. Both were declined with the
  // same words, though the engineer only ever saw the first question.
  expect(JSON.stringify(models.google.requests.at(-1)?.json.contents)).toMatch(
    /The window was closed\..+The window was closed\./,
  );
  // A late yes to the old question has no effect. The folder is only created for a first file, so
  // its absence proves that nothing was written.
  chat.answer(chat.asked[0]!, { verdict: 'approve' });
  expect(chat.page.pushed).toHaveLength(pushedCount);
  expect(existsSync(chat.context.handoffsDir)).toBe(false);

  // The new document gets its own questions.
  const next = chat.ask({ prompt: 'Write that up.' });
  // Two and not three, because the question about b.md never reached the page.
  await vi.waitFor(() => expect(chat.asked).toHaveLength(2));
  chat.answer(chat.asked[1]!, { verdict: 'approve' });
  expect(await next).toMatchObject({ ok: true });
  expect(readdirSync(chat.context.handoffsDir)).toHaveLength(1);
});

test('the model knows who “I” am and when “yesterday” was', async () => {
  const chat = openPage('google', undefined, { getSelfName: () => 'Mira Solberg' });
  await chat.ask({ prompt: 'What did I say yesterday?' });
  // JSON.stringify turns each line break into a backslash and an n, so the expected text has
  // `\\n\\n` for the blank line between the introduction and the question.
  expect(JSON.stringify(models.google.requests[0]?.json.contents)).toContain(
    `${localDay(new Date())}. The user is Mira Solberg.\\n\\nWhat did I say`,
  );
});

test('two simultaneous runs each wait for their own decision', async () => {
  const chat = openPage('google');
  chat.decide = () => undefined;
  const runs = ['one', 'two'].map((requestId) => chat.ask({ prompt: 'Write it up.', requestId }));
  await vi.waitFor(() => expect(chat.asked).toHaveLength(2));
  // Which run asks first isn't fixed. The questions are therefore found by their request, and
  // either number is accepted in the ids.
  const [first, second] = ['one', 'two'].map((id) =>
    chat.asked.find(({ requestId }) => requestId === id),
  );
  expect(first!['permissionId']).toMatch(/^one:perm:[12]$/);
  expect(second!['permissionId']).toMatch(/^two:perm:[12]$/);
  // An unknown verdict counts as a decline. It brings no message, so the gate's own "You declined
  // this action." reaches the model.
  chat.answer(second!, { verdict: 'no such verdict' });
  expect(await runs[1]).toMatchObject({ text: expect.stringContaining('You declined') });
  // The second question is already settled, so this approval does nothing. The first run is still
  // waiting, hence no folder yet.
  chat.answer(second!, { verdict: 'approve' });
  expect(existsSync(chat.context.handoffsDir)).toBe(false);
  chat.answer(first!, { verdict: 'approve' });
  expect(await runs[0]).toMatchObject({ text: expect.stringContaining('order-retries.md') });
});

test('a file that was changed while the engineer was asked is only replaced after another yes', async () => {
  const chat = openPage('google');
  const notes = join(chat.context.handoffsDir, 'order-retries.md');
  // The first question finds no file. While it is open, this writes one by hand and then answers
  // with an edit, so the file is newer than what the engineer was shown. That leads to a second
  // question, which is approved as it stands.
  chat.decide = () => {
    if (chat.asked.length === 2) return { verdict: 'approve' };
    mkdirSync(chat.context.handoffsDir, { recursive: true });
    writeFileSync(notes, 'Written by hand');
    const updatedInput = { filename: 'order-retries.md', content: 'My own words' };
    return { verdict: 'edit', updatedInput };
  };
  await chat.ask({ prompt: 'Write that up.' });
  // The second question carries the engineer's edited text and not the model's, so a plain
  // approval is enough to write "My own words".
  expect(chat.asked).toMatchObject([
    { oldFileChangedAt: undefined },
    { isAskedAgain: true, input: { content: 'My own words' } },
  ]);
  expect(readFileSync(notes, 'utf8')).toBe('My own words');
});

test('the engineer’s tickets stay out of web searches', async () => {
  const chat = openPage('google');
  const queries = ['ORD-421 retries', 'retries'];
  // One reply holds both calls. The query that names a ticket has to be blocked without stopping
  // the other.
  models.google.script(
    geminiAnswer({ calls: queries.map((query) => ({ name: 'web_search', args: { query } })) }),
  );
  await chat.ask({ prompt: 'Hi' });
  const codes = chat.events.flatMap((event) =>
    event.kind === 'tool_call' ? [event.errorCode ?? 'fine'] : [],
  );
  // Sorted, so that the test doesn't depend on which call is recorded first; capitals sort before
  // small letters.
  expect(codes.toSorted()).toEqual(['QUERY_BLOCKED', 'fine']);
  // The blocked query never left the program: the search service saw a single request.
  expect(services.requests.filter(({ path }) => path.includes('web/search'))).toHaveLength(1);
});

// The rows cover the ways in which a reply can be empty: no content, a stop by the provider's
// filter, a refusal, and text that is only white space. The engineer reads the same sentence for
// all of them, even where the refusal has words of its own.
test.each<[ProviderId, string, HttpReply]>([
  ['google', 'silence', geminiAnswer({})],
  ['google', 'a filtered reply', geminiAnswer({ ending: 'SAFETY' })],
  ['openai', 'a refusal', openaiRefusal('I can’t help with that.')],
  ['local', 'blank lines', openaiAnswer({ text: ' \n' })],
  ['anthropic', 'silence', anthropicStream(anthropicAnswer({}))],
  ['anthropic', 'a refusal', anthropicStream(anthropicAnswer({ ending: 'refusal' }))],
])('on %s, %s counts as no answer', async (provider, _what, reply) => {
  // The agent SDK does its own retries.
  models[provider].script(reply, reply);
  const answer = await openPage(provider).ask({ prompt: 'Hi' });
  expect(answer).toMatchObject({ ok: false, error: 'The model gave no answer. Ask again.' });
});

test('a chat on OpenAI may take several minutes', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'performance'] });
  // Registered before anything can fail, so the real timers return even if the test doesn't pass.
  onTestFinished(() => void vi.useRealTimers());
  const afterAMinute = (answer: ModelAnswer) => () => {
    vi.advanceTimersByTime(60_000);
    return openaiAnswer(answer);
  };
  const lookUp = afterAMinute({ calls: [{ name: 'list_repositories' }] });
  // Eight look-ups and the answer make nine minutes in nine steps, which stays below the limit of
  // 12 steps.
  models.openai.script(...Array(8).fill(lookUp), afterAMinute({ text: 'Found it.' }));
  expect(await openPage('openai').ask({ prompt: 'Hi' })).toEqual({ ok: true, text: 'Found it.' });
});

test('failures are explained in words, and a permanent one is remembered until a run succeeds', async () => {
  // The context keeps this very object, so the key that is added to it further down counts for the
  // next question.
  const keys: Partial<typeof MODEL_KEYS> = {};
  const chat = openPage('google', keys as typeof MODEL_KEYS);
  const noKey = 'No Google API key available (BYOK). Connect your key in settings.';
  expect(await chat.ask({ prompt: 'Hi' })).toEqual({
    ok: false,
    error: noKey,
    errorClass: 'NO_KEY',
    provider: 'google',
  });
  // The missing key is noticed before a run begins: the page gets the sentence as a chunk, and
  // telemetry records nothing.
  expect([chat.said, chat.events]).toEqual([[noKey], []]);

  keys.google = 'a-google-key';
  // Only one failure is queued. The question after it gets a normal reply, and that success
  // removes the remembered failure.
  models.google.script(geminiFailures.invalidKey());
  const { ok, error, errorClass } = await chat.ask({ prompt: 'Hi' });
  expect([ok, errorClass]).toEqual([false, 'AUTH']);
  // The page's chunk has a prefix that the returned `error` lacks.
  expect(chat.said.at(-1)).toBe(`Agent loop failed: ${String(error)}`);
  expect(chat.context.statusStore.getAll()).toMatchObject({ google: { errorCode: 'AUTH' } });
  expect(await chat.ask({ prompt: 'Hi' })).toMatchObject({ ok: true });
  expect(chat.context.statusStore.getAll()).toEqual({});

  const again = { calls: [{ name: 'list_repositories' }] };
  // Thirteen look-ups are one more than the 12 steps allowed, so the run can only end at its limit
  // and not because the model finished.
  models.google.script(...Array.from({ length: 13 }, () => geminiAnswer(again)));
  expect(await chat.ask({ prompt: 'Hi' })).toEqual({
    ok: false,
    error: 'No answer after 12 steps. Ask for less at once.',
    errorClass: 'ERROR',
    provider: 'google',
  });
});
