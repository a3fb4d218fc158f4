/** The chat about a card as a page sees it, on every provider. Vendors and work tools are stand-ins. */
import { afterAll, expect, test, vi } from 'vitest';

import { anthropicFailures } from '../../../standins/models/anthropic.ts';
import { geminiAnswer, geminiFailures } from '../../../standins/models/gemini.ts';
import { NO_MODEL_SECTION } from '../../../standins/models/preparedAnswers.ts';
import type { Reply } from '../../../standins/models/scriptedServer.ts';
import { MODEL_KEYS, startTestModels } from '../../../standins/models/testModels.ts';
import { cardChatAnswers } from '../../../standins/sampleMeeting/cardChatAnswers.ts';
import { fetchFrom } from '../../../standins/services/sampleConnectors.ts';
import { SAMPLE_KEYS } from '../../../standins/services/sampleKeys.ts';
import { startServiceStandins } from '../../../standins/services/serviceStandins.ts';
import { createTestRouter } from '../../bridge/testRouter.ts';
import { createConnectorClients } from '../../core/connectors/connectors.ts';
import { newTestContext } from '../../core/context/testContext.ts';
import { newTestArchive } from '../../core/meetings/testArchive.ts';
import { getCard, getThread } from '../../data/memory/cardStore.ts';
import type { MemoryManager } from '../../data/memory/memoryManager.ts';
import { PROVIDER_IDS, type ProviderId } from '../../models/providerIds.ts';
import type { UserId } from '../../shared/ids.ts';
import type { UnknownRecord } from '../../shared/input.ts';
import { newTestFolder } from '../../shared/testFolder.ts';
import { registerCardChatIpc } from './cardChatChannel.ts';
import { registerCardCorrectionIpc } from './channels.ts';

const models = await startTestModels(cardChatAnswers);
const services = await startServiceStandins();
afterAll(() => services.close());
/**
 * Keeps expected failures out of the test output and records them, so that the test of provider
 * failures can search them for keys.
 */
const logged = vi.spyOn(console, 'error').mockImplementation(() => undefined);

/**
 * The handler's prompt doesn't use `ofThePage`, but the page's whole card is stored. The detail
 * test therefore also checks that such extra fields survive.
 */
const CARD = {
  id: 'srf_1',
  type: 'comparison',
  title: 'Longer delay or idempotency key',
  sections: [{ heading: 'Why', items: ['The shops decided it'], source: 'archive' }],
  ofThePage: 1,
};
const QUESTION = 'Which orders would break the constraint?';

/**
 * Gives each test its own archive, context and router, with both card channels registered. A test
 * sends requests as a page would, then reads the database, the events and the recorded
 * interactions directly.
 */
function openPage(provider: ProviderId) {
  const { deps } = newTestArchive();
  const memory = {
    async forUser(userId: UserId) {
      // The handler turns this error into a QUERY_THREW result, and the last test expects exactly
      // this wording.
      if (userId !== deps.userId) throw new Error(`no user ${userId}`);
      return deps;
    },
  } as unknown as MemoryManager;
  // A copy, so that a test can delete a key without affecting the others. The context gets this
  // same object, and the tests rely on it noticing later changes.
  const keys: Partial<typeof MODEL_KEYS> = { ...MODEL_KEYS, ...SAMPLE_KEYS };
  const { context, events, interactions } = newTestContext(newTestFolder(), provider, keys, {
    connectorClients: createConnectorClients(fetchFrom(services.url)),
    getMemory: () => memory,
    getSelfName: () => 'Mira Solberg',
  });
  const router = createTestRouter();
  registerCardChatIpc(router, context);
  registerCardCorrectionIpc(router, { manager: memory });
  const ids = { userId: deps.userId, meetingId: 'm1' };
  // The request is spread last, so a test can replace any default, for example the card or the
  // user.
  const run = (request: UnknownRecord) =>
    router.request('card-chat:run', { card: CARD, ...ids, requestId: 'r1', ...request });
  return {
    keys,
    db: deps.db,
    events,
    interactions,
    run,
    ask: (userMessage: string, more: UnknownRecord = {}) =>
      run({ mode: 'thread', userMessage, priorTurns: [], ...more }),
    correct: (correction: string) =>
      router.request('cards:correct', { ...ids, cardId: CARD.id, correction }),
    card: () => getCard(deps.db, deps.userId, CARD.id),
    thread: () => getThread(deps.db, deps.userId, CARD.id),
  };
}

test.each(PROVIDER_IDS)('on %s, a question is looked up, answered and stored', async (provider) => {
  const page = openPage(provider);
  const message = {
    content: 'Duplicates are attempts that share their request.',
    sections: [
      { heading: 'Count them', items: [expect.stringContaining('having count(*) > 1')] },
      { items: ['It is step 2 of “Runbook: orders sent to the warehouse twice”.'] },
      NO_MODEL_SECTION,
    ],
  };
  // The exact match also rules out a `notKept` note, which would mean that the answer was shown
  // but not stored.
  expect(await page.ask(QUESTION)).toEqual({ ok: true, mode: 'thread', message });
  const turns = [
    { seq: 1, role: 'user', content: QUESTION },
    { seq: 2, role: 'assistant', content: message },
  ];
  expect(page.thread()).toEqual(turns);

  const reported = page.events.find(({ kind }) => kind === 'card_chat');
  expect(reported).toMatchObject({
    runId: 'r1',
    meetingId: 'm1',
    cardId: 'srf_1',
    ok: true,
    groundingStatus: 'grounded',
    questionCategory: 'connector',
  });
  // Events may say that something happened, but not what was written. The three words come from
  // the card's title, the question and the answer.
  expect(JSON.stringify(page.events)).not.toMatch(/idempotency|constraint|attempts/);
  // Interactions, unlike events, do hold the full question and answer. The match also requires
  // that there is exactly one.
  expect(page.interactions).toMatchObject([
    { surface: 'card_thread', questionText: QUESTION, answerText: message.content, provider },
  ]);

  // What is stored counts, not the thread that the page remembers.
  await page.ask('Is there a ticket?', { priorTurns: [{ role: 'user', content: 'Forgotten' }] });
  const prompt = page.interactions[1]?.userPrompt;
  // The user appears under the name from getSelfName. The sections of an earlier answer follow its
  // bubble, so the model can refer back to them.
  expect(prompt).toContain(
    `Thread history (oldest first):\nMira Solberg: ${QUESTION}\nKelvo: ${message.content}\nCount them\n- `,
  );
  expect(prompt).not.toContain('Forgotten');
  // Two stored turns plus the new question and its answer make four. The turn that the page made
  // up isn't among them.
  expect(page.thread().map(({ role }) => role)).toEqual(['user', 'assistant', 'user', 'assistant']);
});

test('a detail is worked out once, and a correction is shown next to it and included in every later prompt', async () => {
  const page = openPage('google');
  const first = await page.run({ mode: 'detail' });
  expect(first).toMatchObject({ ok: true, mode: 'detail', detail: { sections: [{}, {}] } });
  // Asking for a detail stores the card, although no thread was started. The correction below
  // needs that stored card.
  expect(page.card()).toMatchObject({ card: CARD });

  expect(await page.correct(' The shops were asked:\nonce. ')).toEqual({ ok: true });
  // Without a key, a run that needs the model fails with NO_KEY. The next request can therefore
  // succeed only with the stored detail.
  delete page.keys.google;
  // The outer spaces of the correction are trimmed, while the line break inside it stays.
  const correctedByUser = { note: 'The shops were asked:\nonce.', at: expect.any(String) };
  expect(await page.run({ mode: 'detail' })).toEqual({ ...(first as object), correctedByUser });
  // Two detail requests but one interaction: the model was asked only the first time.
  expect(page.interactions).toHaveLength(1);

  page.keys.google = 'a-google-key';
  await page.ask(QUESTION);
  // The correction stands directly below the card's sections, and each of its lines gets its own
  // quote mark, so two lines give two quoted ones.
  expect(page.interactions[1]?.userPrompt).toMatch(
    /- The shops decided it\nThe engineer corrected this card\..+\n> The shops were asked:\n> once\.\n/,
  );
});

test('if the disk is full, the answer is still shown, with a note that it isn’t stored', async () => {
  const warned = vi.spyOn(console, 'warn').mockImplementation(() => undefined);
  const page = openPage('google');
  // The triggers make every insert into the two tables fail with the message of a full disk, while
  // reading still works. That message must reach the page as `notKept`.
  page.db.exec(`CREATE TRIGGER one BEFORE INSERT ON surfacing_cards
                BEGIN SELECT raise(ABORT, 'database or disk is full'); END;
                CREATE TRIGGER two BEFORE INSERT ON card_threads
                BEGIN SELECT raise(ABORT, 'database or disk is full'); END`);
  const given = { ok: true, notKept: 'database or disk is full' };
  expect(await page.run({ mode: 'detail' })).toMatchObject({
    ...given,
    detail: { sections: [{}, {}] },
  });
  expect(await page.ask(QUESTION)).toMatchObject({ ...given, message: { sections: [{}, {}, {}] } });
  // The answers above were shown, yet neither the card nor a single turn was stored.
  expect([page.card(), page.thread()]).toEqual([null, []]);
  warned.mockRestore();
});

test('an empty reply can be corrected, and leaves nothing behind', async () => {
  const page = openPage('google');
  // The call has a section but no `content`, the text of the chat bubble, so it doesn't count as a
  // reply.
  const empty = { name: 'emit_card_reply', args: { sections: [{ items: ['no bubble'] }] } };
  const script = (times: number) =>
    models.google.script(...Array.from({ length: times }, () => geminiAnswer({ calls: [empty] })));
  // Nine such replies use up the whole run, which is why the event below reports nine turns.
  script(9);
  const error = 'The agent finished without producing a reply. Try again.';
  expect(await page.ask(QUESTION)).toMatchObject({ ok: false, error, errorCode: 'EMIT_MISSING' });
  // The user's question isn't stored either, so a failed run leaves no unanswered turn in the
  // thread.
  expect([page.card(), page.thread()]).toEqual([null, []]);
  expect(page.events.at(-1)).toMatchObject({ ok: false, errorCode: 'EMIT_MISSING', numTurns: 9 });

  // After a single empty reply the run goes on, and the next reply is accepted.
  script(1);
  expect(await page.ask(QUESTION)).toMatchObject({ ok: true });
});

// Each row holds the provider, the expected error code, the expected class and the scripted
// failure. The class names the cause even where the code is only QUERY_THREW.
test.each<[ProviderId, string, string, Reply]>([
  ['anthropic', 'CREDITS', 'CREDITS', anthropicFailures.outOfCredits()],
  ['anthropic', 'AUTH', 'AUTH', anthropicFailures.invalidKey()],
  // The other providers' failures all share one code here.
  ['google', 'QUERY_THREW', 'AUTH', geminiFailures.invalidKey()],
])(
  '%s fails with %s and class %s, without quoting the key',
  async (provider, errorCode, errorClass, reply) => {
    const page = openPage(provider);
    // Repeated, so that another attempt within the run would meet the same failure instead of a
    // prepared answer.
    models[provider].script(...Array.from({ length: 5 }, () => reply));
    const error = 'The local agent run failed. Try again.';
    expect(await page.ask(QUESTION)).toEqual({ ok: false, error, errorCode, errorClass, provider });
    expect(page.events.at(-1)).toMatchObject({ kind: 'card_chat', ok: false, errorCode });
    expect(page.thread()).toEqual([]);
    // Joins the arguments of the recorded console.error calls into one text, so a key is found
    // wherever it was logged.
    expect(logged.mock.calls.flat().join()).not.toMatch(/a-(?:claude|google)-key/);
  },
);

test('invalid requests are refused before any model is asked', async () => {
  const page = openPage('google');
  const asked = { mode: 'thread', userMessage: QUESTION, priorTurns: [] };
  // Each entry changes one thing. The card is checked before the mode, so the first three can
  // leave the mode out and still get the card's message.
  const refusals: [UnknownRecord, string][] = [
    [{ card: { ...CARD, title: ' ' } }, 'A valid card is required.'],
    [{ card: { ...CARD, type: 'summary' } }, 'A valid card is required.'],
    [{ card: { ...CARD, sections: undefined } }, 'A valid card is required.'],
    [{ mode: 'summary' }, 'mode must be "detail" or "thread".'],
    [{ ...asked, userMessage: ' ' }, 'userMessage is required in thread mode.'],
    [{ ...asked, priorTurns: undefined }, 'priorTurns must be an array in thread mode.'],
  ];
  for (const [request, error] of refusals) {
    expect(await page.run(request)).toEqual({ ok: false, error, errorCode: 'BAD_REQUEST' });
  }
  // The request itself is valid here, and the failure comes from looking up the user's memory. No
  // model was involved, so there is no `errorClass`.
  const unknown = { ok: false, error: 'no user eve', errorCode: 'QUERY_THREW' };
  expect(await page.run({ ...asked, userId: 'eve' })).toEqual(unknown);
  // The same valid request now fails only because the key is gone.
  delete page.keys.google;
  expect(await page.run(asked)).toMatchObject({
    ok: false,
    error: 'No Google API key is configured. Add it in Settings.',
    errorCode: 'NO_KEY',
    errorClass: 'NO_KEY',
  });
  // None of the eight requests above reached the model or was recorded as an interaction.
  expect(models.google.requests).toEqual([]);
  expect(page.interactions).toEqual([]);
});
