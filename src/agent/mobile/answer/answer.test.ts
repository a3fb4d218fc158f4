/** Questions from the phone, on every provider. Vendors and work tools are stand-ins. */
import { setTimeout as sleep } from 'node:timers/promises';

import { afterAll, expect, test, vi } from 'vitest';

import type { ModelAnswer } from '../../../../standins/models/answers.ts';
import { anthropicAnswer, anthropicStream } from '../../../../standins/models/anthropic.ts';
import { HANG } from '../../../../standins/models/scriptedServer.ts';
import { MODEL_KEYS, startTestModels } from '../../../../standins/models/testModels.ts';
import { phoneAnswers } from '../../../../standins/sampleMeeting/phoneAnswers.ts';
import { fetchFrom } from '../../../../standins/services/sampleConnectors.ts';
import { SAMPLE_KEYS } from '../../../../standins/services/sampleKeys.ts';
import { startServiceStandins } from '../../../../standins/services/serviceStandins.ts';
import { createConnectorClients } from '../../../core/connectors/connectors.ts';
import { newTestContext } from '../../../core/context/testContext.ts';
import { newTestArchive } from '../../../core/meetings/testArchive.ts';
import { resolveEngine } from '../../../core/run/engine.ts';
import type { ServiceKey } from '../../../data/secureStore/serviceKeys.ts';
import { PROVIDER_IDS, type ProviderId } from '../../../models/providerIds.ts';
import { MODEL_REGISTRY } from '../../../models/roleModels.ts';
import type { UnknownRecord } from '../../../shared/input.ts';
import { newTestFolder } from '../../../shared/testFolder.ts';
import { holdTimers } from '../../../shared/testTimers.ts';
import type { BrowseToolDeps } from '../../browse/browseTool.ts';
import type { MobileQuestionV1 } from '../relay/protocol.ts';
import { createMobileAnswerRunAnswer } from './answerQuestion.ts';
import { runMobileAnswer } from './runMobileAnswer.ts';

// Several tests provoke failures on purpose, so console.error stays silent for the whole file.
vi.spyOn(console, 'error').mockImplementation(() => undefined);

/**
 * What the models say next, whichever is asked. `emit` is the name of the tool that delivers the
 * answer.
 */
const script: ((emit: string) => ModelAnswer)[] = [];

/**
 * Each request takes one step off the shared script. An empty script returns undefined, as in the
 * first test, whose replies come from phoneAnswers instead. A step that one test leaves over would
 * answer a request of the next, so a test must push exactly as many as its run uses. The
 * delivering tool is found by its ending, because a prefix may stand before it.
 */
const models = await startTestModels(
  ({ tools }) => script.shift()?.(tools.find((name) => name.endsWith('_mobile_answer')) ?? ''),
  phoneAnswers,
);
/**
 * One set of services is shared by the tests, so it is closed only after the last of them.
 */
const services = await startServiceStandins();
afterAll(() => services.close());

const QUESTION: MobileQuestionV1 = {
  id: 'q1',
  at: '2026-06-02T08:00:00.000Z',
  question: 'What did we decide about the retries?',
  briefDate: '2026-06-02',
};

/**
 * Builds a desk with its own archive, folder and events, so that tests share only the script, the
 * models and the services. `ask` takes the whole path of a question, while `askWithin` calls the
 * run directly, without connectors or warmed context, because only there can the time limit be
 * set.
 */
function openDesk(provider: ProviderId, browse?: BrowseToolDeps) {
  const archive = newTestArchive();
  const { db, store, userId } = archive.deps;
  // The context and the returned desk hold this same object, so a test can delete a key later and
  // the next question notices. It is a fresh copy, which leaves the shared sample keys as they
  // are.
  const keys: Partial<Record<ServiceKey, string>> = { ...MODEL_KEYS, ...SAMPLE_KEYS };
  const { context, events, interactions } = newTestContext(newTestFolder(), provider, keys, {
    connectorClients: createConnectorClients(fetchFrom(services.url)),
    getSelfName: (asked) => (asked === userId ? 'Mira Solberg' : undefined),
  });
  const started: string[] = [];
  // A desk with browsing plays a phone that has stopped waiting, and a desk without it one that
  // still waits.
  const hooks = {
    onToolStart: (tool: string) => void started.push(tool),
    isCancelled: () => browse !== undefined,
  };
  const onMemoryChanged = vi.fn(async () => undefined);
  const answer = createMobileAnswerRunAnswer(context, {
    calendarWarmer: { read: async () => undefined },
    repoWarmer: { read: () => ({ manifest: '', compactRepoMap: '' }) },
    getCodingSessions: () => undefined,
    getBrowse: () => browse,
    onMemoryChanged,
  });
  return {
    archive,
    keys,
    events,
    interactions,
    started,
    onMemoryChanged,
    ask: (more: Partial<MobileQuestionV1> = {}) =>
      answer({ ...QUESTION, ...more }, { userId, db, store }, hooks),
    askWithin: (timeLimitMs: number) =>
      runMobileAnswer(QUESTION, {
        engine: resolveEngine('cardChat', context),
        role: 'cardChat',
        env: {},
        sources: {
          ...context,
          connectors: {},
          meetings: archive.deps,
          memory: archive.deps,
        },
        warmed: {},
        telemetry: context.telemetry,
        interactions: context.interactions,
        hooks,
        timeLimitMs,
      }),
  };
}

test.each(PROVIDER_IDS)('on %s, a question is looked up and answered', async (provider) => {
  const desk = openDesk(provider);
  // The meeting has to be stored and analysed before the question, since the expected answer
  // quotes its decision and its date.
  await desk.archive.inSeries('m1', 'Order service', '2026-06-01T10:00:00.000Z');
  await desk.archive.analyse('m1', {
    summary: 'The retries of orders.',
    decisions: [{ decision: 'Each order gets an idempotency key' }],
  });
  const result = await desk.ask();
  expect(result).toMatchObject({
    ok: true,
    answer: {
      spokenAnswer: expect.stringContaining('Each order gets an idempotency key. The ticket is'),
      answerMarkdown: expect.stringMatching(/^\*\*Order service\*\*, 1 June\n\n- Each order/),
      answeredAt: expect.stringMatching(/Z$/),
    },
  });
  // The mark is expected on the local provider and must be absent, not merely false, on the
  // others.
  expect(result.ok && 'localOnly' in result.answer).toBe(provider === 'local');
  const tools = ['search_past_meetings', 'search_jira', 'get_meeting_detail'].map(
    (name) => `mcp__kelvo__${name}`,
  );
  // The trace holds the three lookups but not the delivery, while the phone's hook hears of all
  // four tools. Sets are compared, so the order in which a provider calls them doesn't matter.
  expect(result.ok && new Set(result.trace.map(({ tool }) => tool))).toEqual(new Set(tools));
  expect(new Set(desk.started)).toEqual(new Set([...tools, 'mcp__kelvo__emit_mobile_answer']));

  // Four calls are the three lookups and the delivery, which the event counts too although the
  // trace leaves it out.
  expect(desk.events.filter(({ kind }) => kind === 'mobile_answer_run')).toMatchObject([
    {
      dispatchClientId: 'q1',
      ok: true,
      toolCalls: 4,
      turns: expect.any(Number),
      groundingStatus: 'grounded',
      questionCategory: 'past_meeting',
    },
  ]);
  // The event must carry no words of the question, the answer or the meeting. The interaction
  // record below does carry the question.
  expect(JSON.stringify(desk.events)).not.toMatch(/idempotency|retries|Order service/);
  expect(desk.interactions).toMatchObject([
    { surface: 'mobile_voice', questionText: QUESTION.question, provider, ok: true },
  ]);
});

/**
 * Returns a script step that delivers an answer at once. The empty freshness note lets a test see
 * the default that takes its place.
 */
const said = (spokenAnswer: string) => (emit: string) => ({
  calls: [{ name: emit, args: { spokenAnswer, answerMarkdown: 'Yes.', freshnessNote: '' } }],
});

test.each(PROVIDER_IDS)(
  'on %s, the model can try again after a rejected answer',
  async (provider) => {
    // The blank spoken answer is rejected, and the second step is the new try. The trace stays
    // empty, because both calls went to the delivering tool.
    script.push(said(' '), said('Yes.'));
    expect(await openDesk(provider).ask()).toMatchObject({
      ok: true,
      answer: { spokenAnswer: 'Yes.', freshnessNote: 'answered live from your desktop' },
      trace: [],
    });
  },
);

test.each(PROVIDER_IDS)('on %s, a run whose model is silent ends in time', async (provider) => {
  const desk = openDesk(provider);
  // Four silent replies are queued, so that a request that is sent again meets silence as well.
  models[provider].script(...Array.from({ length: 4 }, () => HANG as typeof HANG));
  // The timers are real here, so this takes about 800 ms for each provider.
  expect(await desk.askWithin(800)).toEqual({ ok: false, errorCode: 'WALL_CLOCK_CAP' });
  expect(desk.events.at(-1)).toMatchObject({ ok: false, groundingStatus: 'timeout' });
});

test('an answer delivered before the time was up counts', async () => {
  const desk = openDesk('anthropic');
  // From here on the clock moves only when the test moves it, so the limit can't pass too early on
  // a slow machine.
  holdTimers();
  const limitMs = 4000;
  models.anthropic.script(
    anthropicStream(anthropicAnswer(said('Yes.')('mcp__kelvo__emit_mobile_answer'))),
    // On Anthropic, the model still says something after the answer. The time runs out before that.
    () => {
      // Jumps over the whole limit of 4000 ms while the second request is open, when the first
      // reply has already delivered the answer.
      vi.advanceTimersByTime(limitMs);
      return HANG;
    },
  );
  expect(await desk.askWithin(limitMs)).toMatchObject({
    ok: true,
    answer: { spokenAnswer: 'Yes.' },
  });
  // The run succeeded, and the event still says that the time ran out.
  expect(desk.events.at(-1)).toMatchObject({ ok: true, errorCode: 'WALL_CLOCK_CAP' });
});

test('prose is an answer too, and a run that says nothing is a failure', async () => {
  const desk = openDesk('google');
  const prose = { text: '## Retries\n- **Thirty** seconds apart.' };
  // One run uses both steps, as prose is accepted only after the model was asked again. Had one
  // been left over, it would answer the second question below, which must fail.
  script.push(
    () => prose,
    () => prose,
  );
  // The heading and list marks and the asterisks are gone from the spoken text, while the markdown
  // is kept as the model wrote it.
  expect(await desk.ask()).toMatchObject({
    ok: true,
    degraded: true,
    answer: { spokenAnswer: 'Retries Thirty seconds apart.', answerMarkdown: prose.text },
  });
  expect(desk.events.at(-1)).toMatchObject({ ok: true, errorCode: 'NO_EMIT' });
  script.push(
    () => ({ text: '' }),
    () => ({ text: '' }),
  );
  expect(await desk.ask()).toEqual({ ok: false, errorCode: 'NO_ANSWER' });
});

test('each question uses the settings at the moment when it arrives', async () => {
  const desk = openDesk('google');
  await desk.ask();
  // The source alone selects the other role, and with it the other model.
  await desk.ask({ source: 'conversation' });
  // The model's name is in the last part of the request's path. A set is enough, because one
  // question makes several requests.
  const asked = new Set(models.google.requests.map(({ path }) => path.split('/').at(-1)));
  const { chat, conversationAnswer } = MODEL_REGISTRY;
  const expected = [chat.google, conversationAnswer.google];
  expect(asked).toEqual(new Set(expected.map((model) => `${model}:generateContent`)));

  // Empties the list of requests, so that the check below proves that none was sent without a key.
  models.google.reset();
  delete desk.keys.google;
  expect(await desk.ask()).toEqual({ ok: false, errorCode: 'NO_KEY' });
  expect(models.google.requests).toEqual([]);
  const event = desk.events.at(-1);
  expect(event).toMatchObject({ dispatchClientId: 'q1', ok: false, errorCode: 'NO_KEY' });
  // A run that never reached a model has no grounding to report and leaves no interaction record,
  // so the count stays at the two earlier questions.
  expect(event).not.toHaveProperty('groundingStatus');
  expect(desk.interactions).toHaveLength(2);
});

test('the next question knows what the engineer said about their work', async () => {
  const desk = openDesk('google');
  const note = { kind: 'correction', section: 'team', content: 'Callum leads the warehouse team.' };
  // The note is stored in the first turn and the answer is delivered in the second.
  script.push(() => ({ calls: [{ name: 'record_context_note', args: note }] }), said('Noted.'));
  const { content } = note;
  expect(await desk.ask()).toMatchObject({ ok: true, answer: { contextNotes: [content] } });
  expect(desk.onMemoryChanged).toHaveBeenCalledExactlyOnceWith('mira');
  await desk.ask();
  // The second prompt must name the person first and list the stored note further down. `[^]+`
  // also matches line breaks, and `\S+` accepts whatever mark precedes the note.
  expect(desk.interactions[1]?.userPrompt).toMatch(
    /^## You \(the person asking\)\n\nYou are answering Mira Solberg\.[^]+\n- \[\S+\] Callum leads/,
  );
});

test.each(PROVIDER_IDS)(
  'on %s, what a guest said in a meeting is never noted as the engineer’s words',
  async (provider) => {
    const desk = openDesk(provider);
    // Derives a tool's name from the delivering tool's, which keeps the provider's prefix:
    // `mcp__kelvo__emit_mobile_answer` becomes `mcp__kelvo__record_context_note`.
    const call = (emit: string, name: string, args: UnknownRecord) => ({
      name: emit.replace('emit_mobile_answer', name),
      args,
    });
    const note = (content: string) => ({ kind: 'project_fact', section: 'activeWork', content });
    // The first note is made in the same turn as the search, before the model has read any result,
    // so it counts. The second comes a turn later, when a guest's words may be its origin, and is
    // refused.
    script.push(
      (emit) => ({
        calls: [
          call(emit, 'search_past_meetings', { query: 'build' }),
          call(emit, 'record_context_note', note('The engineer’s own.')),
        ],
      }),
      (emit) => ({ calls: [call(emit, 'record_context_note', note('The guest’s.'))] }),
      said('Noted.'),
    );
    expect(await desk.ask()).toMatchObject({ answer: { contextNotes: ['The engineer’s own.'] } });
  },
);

test('pages are browsed twice at most, and never for a phone that has stopped waiting', async () => {
  let isConnected = false;
  // The bridge connects only after 50 ms, so the tool is offered only if the answer waits for
  // `ready`.
  const desk = openDesk('google', {
    // The question was waiting when the program started.
    ready: sleep(50).then(() => (isConnected = true)),
    bridge: () => ({ connected: () => isConnected }) as ReturnType<BrowseToolDeps['bridge']>,
    googleApiKey: () => 'a-google-key',
    settings: () => ({ mode: 'read', allowedHosts: ['shop.example'] }),
    allowAlways: () => undefined,
  });
  const browse = { name: 'browse_business_tool', args: { question: 'Sales?' } };
  // Three calls against a budget of two: the first two reach the browser tool and end as
  // cancelled, the third is stopped by the budget.
  for (let call = 0; call < 3; call += 1) script.push(() => ({ calls: [browse] }));
  script.push(said('No.'));
  const result = await desk.ask();
  expect(result.ok && result.trace.map(({ errorCode }) => errorCode)).toEqual([
    'BROWSE_CANCELLED',
    'BROWSE_CANCELLED',
    'SEARCH_BUDGET_EXHAUSTED',
  ]);
  // The allowed host shows that the tool was offered with a description made from the current
  // settings.
  expect(JSON.stringify(models.google.requests[0]?.json.tools)).toContain('shop.example');
  expect(desk.events.at(-1)).toMatchObject({
    questionCategory: 'business_tool',
    groundingStatus: 'not_found',
  });
});
