/** Models that misbehave, services that are down, and runs that get in each other's way. */
import { expect, test, vi } from 'vitest';

import type { PreparedAnswer } from '../../../standins/models/answers.ts';
import {
  anthropicAnswer,
  anthropicFailures,
  anthropicStream,
} from '../../../standins/models/anthropic.ts';
import { geminiFailures } from '../../../standins/models/gemini.ts';
import { openaiFailures } from '../../../standins/models/openai.ts';
import { ASKED, TOPIC } from '../../../standins/sampleMeeting/verdicts.ts';
import { fetchFrom } from '../../../standins/services/sampleConnectors.ts';
import { createConnectorClients } from '../../core/connectors/connectors.ts';
import { newTestArchive } from '../../core/meetings/testArchive.ts';
import { DEFAULT_BUNDLE } from '../../data/config/builtInBundle.ts';
import { listCards } from '../../data/memory/cardStore.ts';
import type { MemoryManager } from '../../data/memory/memoryManager.ts';
import { PROVIDER_IDS } from '../../models/providerIds.ts';
import type { UserId } from '../../shared/ids.ts';
import type { SurfacingEnvelope } from './surfacingEvents.ts';
import { openMeeting, useSampleWorld } from './testMeeting.ts';

const world = await useSampleWorld();

test.each(PROVIDER_IDS)(
  'on %s, a model that has nothing to say isn’t forced to deliver',
  async (id) => {
    const meeting = openMeeting(world, id);
    const why = 'the card on it says all that.';
    // The marker stands at the start and in quotes for one provider, and at the end after some
    // prose for the others. Both must count as "no topic".
    world.sayInstead = () => ({
      text: id === 'google' ? `"NO_TOPIC": ${why}` : `${why} NO_TOPIC.`,
    });
    expect(await meeting.run({ detect: TOPIC })).toEqual({ ok: true, topicDetected: false });
    expect(meeting.pushedTypes().slice(-2)).toEqual(['no_topic', 'complete']);
    // The verdict came with the request, so no model was asked to find a topic. A second ask would
    // mean that the refusal was followed by another attempt.
    expect(world.asks).toHaveLength(1);
    expect(meeting.stored()).toEqual([]);
  },
);

test.each(PROVIDER_IDS)(
  'on %s, a question without an answer isn’t reported as "nothing found"',
  async (id) => {
    const meeting = openMeeting(world, id);
    // An empty text is neither a card nor the NO_TOPIC marker, so a question that gets one must
    // end in an error.
    world.sayInstead = () => ({ text: '' });
    await meeting.ask('Who owns the ledger?');
    expect(meeting.pushedTypes().slice(-2)).toEqual(['error', 'complete']);
  },
);

/**
 * Builds a delivery call. A blank title makes the card invalid, which the tests below use. The
 * items claim a source that no run here has searched.
 */
const card = (title: string) => ({
  name: 'emit_surfacing_card',
  args: { type: 'context', title, sections: [{ items: ['x'], source: 'slack' }] },
});

test.each(PROVIDER_IDS)(
  'on %s, a question is answered even if the model sees no topic',
  async (id) => {
    const meeting = openMeeting(world, id);
    // It delivers only when it has no other choice.
    world.sayInstead = ({ tools, forcedTool }) => {
      // The name is taken from the offered tools because it may carry a prefix, depending on the
      // provider.
      const [name = ''] = tools.filter((tool) => tool.endsWith('emit_surfacing_card'));
      // Delivery can be forced in two ways: by naming the tool, or by offering no other. Either
      // one gets the card; until then the model answers NO_TOPIC.
      if (forcedTool || tools.length === 1) return { calls: [{ ...card('After all'), name }] };
      return { text: 'NO_TOPIC' };
    };
    await meeting.ask('Who owns the ledger?');
    await meeting.run({ detect: ASKED });
    const title = 'After all';
    // A card's id is a prefix for the kind of run plus the request's id: `a1` gives `ask_a1`, `r1`
    // gives `srf_r1`.
    expect(meeting.stored()).toMatchObject([
      { id: 'ask_a1', title },
      { id: 'srf_r1', title },
    ]);
  },
);

// Each row has the model's behavior, its answer to every ask, the titles stored in the end and the
// turns used. Talking costs one turn, and a second one asks again. A card that stays invalid uses
// up all 7 turns. For the corrected card, the first ask has no tool results, so the title is
// blank; the rejection comes back as a result, and turn 2 delivers "Better". Of two cards in one
// turn, the later one wins. Endless tool calls end when turn 7 forces the delivery.
test.each<[string, PreparedAnswer, { cards: string[]; turns: number }]>([
  ['talks instead of delivering', () => ({ text: 'Well…' }), { cards: [], turns: 2 }],
  ['delivers an invalid card', () => ({ calls: [card(' ')] }), { cards: [], turns: 7 }],
  [
    'corrects an invalid card',
    ({ toolResults }) => ({ calls: [card(toolResults.length > 0 ? 'Better' : ' ')] }),
    { cards: ['Better'], turns: 2 },
  ],
  [
    'delivers twice',
    () => ({ calls: [card('First'), card('Second')] }),
    { cards: ['Second'], turns: 1 },
  ],
  [
    'calls the same tool forever',
    ({ forcedTool }) => ({ calls: [forcedTool ? card('At last') : { name: 'list_repositories' }] }),
    { cards: ['At last'], turns: 7 },
  ],
])('copes with a model that %s', async (_name, answer, { cards, turns }) => {
  const meeting = openMeeting(world);
  world.sayInstead = answer;
  await meeting.run({ detect: TOPIC });
  const ending = cards.length > 0 ? 'surfaced' : 'no_topic';
  expect(meeting.pushedTypes().slice(-2)).toEqual([ending, 'complete']);
  // The last event recorded for a run sums it up, including its number of turns.
  expect(meeting.events.at(-1)).toMatchObject({ numTurns: turns });
  // Nobody had searched the team's chat.
  const sections = [{ items: ['x'] }];
  // The card is stored without the source it claimed, but keeps the item. With no titles, the
  // expected list is empty, so nothing may be stored.
  expect(meeting.stored()).toEqual(
    cards.map((title) => ({ id: 'srf_r1', type: 'context', title, sections, affectsUser: true })),
  );
});

test.each([
  ['google', geminiFailures],
  ['openai', openaiFailures],
  ['anthropic', anthropicFailures],
] as const)(
  'on %s, topics are found even if their model is unknown there',
  async (id, failures) => {
    // Only the model for finding topics is replaced, and only for this provider. The card itself
    // is still made by the usual one.
    const meeting = openMeeting(world, id, {
      getBundle: () => ({
        ...DEFAULT_BUNDLE,
        models: { surfacingDetect: { [id]: 'gone' } },
        pricing: {},
        tunables: {},
      }),
    });
    world.models[id].script(failures.unknownModel('gone'));
    // No verdict is passed here, so the run has to look for the topic itself and meets the unknown
    // model.
    expect(await meeting.run()).toEqual({ ok: true, topicDetected: true });
    expect(meeting.events).toContainEqual(expect.objectContaining({ kind: 'model_fallback' }));
  },
);

test('a card is shown and stored even if its run fails afterwards', async () => {
  const meeting = openMeeting(world, 'anthropic');
  const { name, args } = card('Early');
  // The agent SDK's tool server uses the full tool name, prefix included.
  const calls = [{ name: `mcp__kelvo__${name}`, args }];
  const { outOfCredits } = anthropicFailures;
  // The agent SDK retries.
  const failures = Array.from({ length: 5 }, outOfCredits);
  // The first answer delivers the card, and the requests after it fail. There must be enough
  // failures for all retries, or a usual answer would end the run normally.
  world.models.anthropic.script(anthropicStream(anthropicAnswer({ calls })), ...failures);
  expect(await meeting.run({ detect: TOPIC })).toEqual({ ok: true, topicDetected: true });
  const shown = [{ type: 'surfaced' }, { type: 'complete', data: { card: { title: 'Early' } } }];
  expect(meeting.pushed.slice(-2)).toMatchObject(shown);
  expect(meeting.stored()).toMatchObject([{ title: 'Early' }]);
  // The run counts as successful because its card was delivered, but its record keeps the reason
  // why it broke off.
  expect(meeting.events.at(-1)).toMatchObject({ ok: true, errorCode: 'CREDITS' });
});

test('a rejected key stops the live runs until a question shows that it works', async () => {
  const meeting = openMeeting(world);
  const { google } = world.models;
  google.script(geminiFailures.invalidKey());
  await meeting.run({ detect: TOPIC });
  const failed = [{ type: 'error', data: { errorCode: 'AUTH' } }, { type: 'complete' }];
  expect(meeting.pushed.slice(-2)).toMatchObject(failed);
  // The topic is remembered as failed, so that it isn't taken for one that already has its card.
  expect([...meeting.context.failedTopics]).toEqual([TOPIC.topic]);

  // Emptied in place, because the page's listener keeps pushing to this same array.
  meeting.pushed.length = 0;
  google.reset();
  await meeting.run({ detect: TOPIC, requestId: 'r2' });
  // The model would answer again, but the run doesn't ask it. The page gets exactly these two
  // events, without even `detecting_topic`.
  expect(meeting.pushed).toMatchObject(failed);
  expect(google.requests).toEqual([]);

  const question = 'Is there a ticket for the duplicates?';
  // A question is tried in spite of the stop. The spaces around it are trimmed before it is stored
  // as `requestedQuery`.
  expect(await meeting.ask(` ${question} `)).toEqual({ ok: true, topicDetected: true });
  // The answer has lifted the stop, so the topic that failed in `r1` gets its card now. `r2` has
  // left none.
  await meeting.run({ detect: TOPIC, requestId: 'r3' });
  expect(meeting.stored()).toMatchObject([
    { id: 'ask_a1', isRequested: true, requestedQuery: question },
    { id: 'srf_r3' },
  ]);
  expect([...meeting.context.failedTopics]).toEqual([]);
});

test('simultaneous runs stay separate, each for the user who requested it', async () => {
  const memories = new Map(['mira', 'tomas'].map((userId) => [userId, newTestArchive().deps]));
  // Each user has an archive here. The default memory of `openMeeting` would give everyone the
  // same one and hide a mix-up.
  const forUser = async (userId: UserId) => memories.get(userId)!;
  const getMemory = () => ({ forUser }) as unknown as MemoryManager;
  const meeting = openMeeting(world, 'google', { getMemory });
  const mirasNotes = { head: 'Notes of hers', consultHead: '', repoMap: '', identity: null };
  // Only Mira has notes, so a prompt that contains them belongs to one of her runs.
  meeting.context.warmed.begin('mira')(mirasNotes);
  const envelopes: SurfacingEnvelope[] = [];
  // `meeting.pushed` drops the request ids, which are needed here to tell the runs apart.
  meeting.page.on('pushed', (_channel, envelope: SurfacingEnvelope) => envelopes.push(envelope));
  await Promise.all([
    meeting.run({ detect: TOPIC }),
    meeting.run({ detect: ASKED, requestId: 'r2', userId: 'tomas' }),
    meeting.ask('Is there a ticket?'),
  ]);

  const cardsOf = (userId: UserId) =>
    listCards(memories.get(userId)!.db, userId, 'm1').map(({ card: { id } }) => id);
  // Compared as sets, because either of her two runs may finish first.
  expect(new Set(cardsOf('mira'))).toEqual(new Set(['ask_a1', 'srf_r1']));
  expect(cardsOf('tomas')).toEqual(['srf_r2']);
  for (const id of ['r1', 'r2', 'a1']) {
    // The events of the three runs are interleaved, so their order means something only within one
    // id.
    const types = envelopes.flatMap(({ requestId, event }) => (requestId === id ? event.type : []));
    expect([types[0], ...types.slice(-2)]).toEqual(['detecting_topic', 'surfaced', 'complete']);
  }
  // A run repeats its first text on every turn; the set reduces that to one prompt. Two prompts
  // have the notes, those of `r1` and `a1`. The question put to the engineer belongs to the other
  // user's run and must not appear in them.
  const prompts = new Set(world.asks.flatMap(({ userTexts }) => userTexts[0] ?? []));
  const withNotes = [...prompts].filter((prompt) => prompt.includes(mirasNotes.head));
  expect(withNotes).toHaveLength(2);
  expect(withNotes.join()).not.toContain('just asked the engineer');
});

test('a card is still shown if the disk is full', async () => {
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => undefined);
  const meeting = openMeeting(world);
  // SQLite doesn't go below the current size, so this limit merely keeps the database from
  // growing.
  meeting.archive.deps.db.pragma('max_page_count = 1');
  // The title has 200,000 characters, too many for the space left in the existing pages.
  world.sayInstead = () => ({ calls: [card('Long'.repeat(50_000))] });
  await meeting.run({ detect: TOPIC });
  const last = meeting.pushed.at(-1);
  expect(last).toMatchObject({ type: 'complete', data: { card: { type: 'context' } } });
  // The missing id tells the page that the card isn't stored.
  expect(last).not.toHaveProperty('data.cardId');
  expect(meeting.stored()).toEqual([]);
  expect(warn.mock.calls.flat().join()).toContain('database or disk is full');
  warn.mockRestore();
});

test('a tracker that doesn’t answer is skipped after two runs of the meeting', async () => {
  const connectorClients = createConnectorClients(async (url, request) => {
    // Only the wiki answers. Other requests fail after 20 ms, which stands for a timeout without
    // the long wait.
    if (url.includes('/wiki/')) return await fetchFrom(world.services.url)(url, request);
    await new Promise((resolve) => setTimeout(resolve, 20));
    throw new Error('no answer within 20 seconds');
  });
  const meeting = openMeeting(world, 'google', { connectorClients });
  // One after the other, since the third run depends on the failures of the first two.
  for (const requestId of ['r1', 'r2', 'r3']) await meeting.run({ detect: TOPIC, requestId });
  const codes = meeting.events.flatMap((event) =>
    event.kind === 'tool_call' && event.errorCode ? event.errorCode : [],
  );
  // The first two runs each try the tracker and fail. The third gets a different code, because the
  // tracker is now skipped.
  expect(codes).toEqual(['CONNECTOR_ERROR', 'CONNECTOR_ERROR', 'CONNECTOR_UNAVAILABLE']);
  // All three runs still deliver a card, and none names the tracker as a source.
  expect(meeting.stored()).toHaveLength(3);
  expect(JSON.stringify(meeting.stored())).not.toContain('"jira"');
});
