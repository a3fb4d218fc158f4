/*
 * Calls the registered tools by short name with plain arguments, and checks the text, error flag
 * and product that come back. `call` looks a tool up in `TOOLS` and separates its first text block
 * from the other blocks, which the expectations rely on. The tests go from calls without
 * dependencies, through one long run with a repository, an archive and a local server for the work
 * tools, to the tools that deliver a product through a callback. That server is shared by all
 * tests here, so it starts before the first and closes after the last.
 */
import { afterAll, beforeAll, expect, test } from 'vitest';

import type { ScriptedServer } from '../../../standins/models/scriptedServer.ts';
import { sampleConnectors } from '../../../standins/services/sampleConnectors.ts';
import { startServiceStandins } from '../../../standins/services/serviceStandins.ts';
import { createDefaultRepositories } from '../../data/localRepoServer/repositories.ts';
import { getProjectMemory } from '../../data/memory/projectMemory.ts';
import type { UnknownRecord } from '../../shared/input.ts';
import { newTestFolder } from '../../shared/testFolder.ts';
import { newTestRepository } from '../../shared/testRepository.ts';
import type { ContextNote } from '../meetings/contextNotes.ts';
import { handoffWriter } from '../meetings/handoffWriter.ts';
import { newTestArchive } from '../meetings/testArchive.ts';
import { createRepoServices } from './localRepoServices.ts';
import { KELVO_TOOLS } from './registry.ts';
import { type RegistryDeps, shortToolName } from './toolTypes.ts';

let server: ScriptedServer;

beforeAll(async () => {
  server = await startServiceStandins();
});
afterAll(() => server.close());

const TOOLS = new Map(KELVO_TOOLS.map((tool) => [shortToolName(tool.name), tool]));

/** Returns the result of one call with its text. */
async function call(name: string, args: UnknownRecord, deps?: RegistryDeps) {
  // A name that isn't registered rejects the call with a type error, because `!` checks nothing at
  // run time. Keys that a tool leaves out, such as `isError`, stay missing in the result.
  const { content, ...result } = await TOOLS.get(name)!.execute(args, deps);
  const [first, ...others] = content;
  return { ...result, text: first?.type === 'text' ? first.text : '', others };
}

test('without any dependencies, every tool answers in words, unless its product would be lost', async () => {
  for (const [name] of TOOLS) {
    if (name.startsWith('emit_')) {
      // The missing callback is reported by throwing, with the tool's own name in the message. An
      // omitted `deps` and an empty one must end the same way.
      const missing = new RegExp(`^${name}: ctx\\.on\\w+ not provided by runner$`);
      await expect(call(name, {})).rejects.toThrow(missing);
      await expect(call(name, {}, {})).rejects.toThrow(missing);
    } else {
      // For these two, having nothing to show counts as an answer with `isError: false`, while the
      // other tools in this branch must report an error.
      const isOnlyNews = name === 'get_compact_repo_map' || name === 'get_coding_session';
      const { text, isError } = await call(name, {});
      // The name is part of the compared list so that a failure shows which tool of the loop
      // caused it.
      expect([name, isError, text]).toEqual([name, !isOnlyNews, expect.stringMatching(/\w+.+\.$/)]);
    }
  }
  expect(await call('browse_business_tool', {})).toMatchObject({ errorCode: 'BROWSE_UNAVAILABLE' });
});

test('the tools reach the run’s code, archive, memory, notes and work tools', async () => {
  const repository = await newTestRepository();
  await repository.commit('Retry twice', { 'src/retry.ts': 'export const RETRIES = 2;\n' });
  const repositories = createDefaultRepositories(newTestFolder());
  await repositories.repoConfigService.addRepo(repository.folder);
  const archive = newTestArchive();
  await archive.analyse('m1', { summary: 'Retries are limited to two.' });
  const notes: ContextNote[] = [];
  const deps: RegistryDeps = {
    repoServices: createRepoServices(repositories),
    compactRepoMap: ' src/: everything \n',
    connectors: sampleConnectors(server.url),
    handoffsDir: newTestFolder(),
    handoffWriter,
    meetings: archive.deps,
    memory: archive.deps,
    onContextNote: (note) => notes.push(note),
    // This result is a success that also has an error code, so the browse check below can see that
    // both reach the caller.
    browse: async ({ url }) => ({ ok: true, text: `read ${String(url)}`, errorCode: 'PARTIAL' }),
    codingSessions: { read: async ({ ticketKey }) => `session ${ticketKey}` },
  };
  // Where this is spread into an expectation, `others: []` also requires that no image or second
  // text block follows the first.
  const success = { isError: false, others: [] };

  const found = await call('grep', { pattern: 'RETRIES', output_mode: 'content' }, deps);
  expect(found).toEqual({
    ...success,
    resultCount: 1,
    text: 'Matching lines (1 shown):\nsrc/retry.ts:1:export const RETRIES = 2;',
  });
  // The map was passed with spaces around it and a line break at the end, and the tool returns it
  // trimmed.
  expect((await call('get_compact_repo_map', {}, deps)).text).toBe('src/: everything');
  const past = await call('search_past_meetings', { query: 'retry' }, deps);
  expect(past).toMatchObject({ ...success, resultCount: 1 });

  // An empty result must not count as an answer, whatever its text looks like.
  const nothing = 'zebra';
  // Each pair holds a tool and the argument that receives the text, because the tools don't share
  // one argument name.
  for (const [name, query] of [
    ['glob', 'pattern'],
    ['slack_search', 'query'],
    ['list_figma_frame_candidates', 'query'],
    ['git_log', 'path'],
  ] as const) {
    const empty = await call(name, { [query]: nothing }, deps);
    expect([name, empty.isError, empty.resultCount]).toEqual([name, false, 0]);
  }
  expect(await call('render_figma_frame', { nodeId: '1:14' }, deps)).toMatchObject({
    isError: false,
    others: [{ type: 'image', mimeType: 'image/png' }],
  });
  // A node that can't be found gives an error result with a code, not an exception, and no image.
  expect(await call('render_figma_frame', { nodeId: '9:99' }, deps)).toMatchObject({
    isError: true,
    errorCode: 'FIGMA_NODE_NOT_FOUND',
    others: [],
  });

  // The order matters, because `update` edits the file that `write_handoff` made. Replacing `Once`
  // in `Once.` leaves the full stop, so the file ends up as `Twice.`.
  await call('write_handoff', { filename: 'retries.md', content: 'Once.' }, deps);
  const edit = { filename: 'retries.md', old_string: 'Once', new_string: 'Twice' };
  expect(await call('update', edit, deps)).toMatchObject(success);
  expect(await handoffWriter.readFile(`${deps.handoffsDir}/retries.md`)).toBe('Twice.');

  const fact = { kind: 'user_fact', section: 'user', content: 'Mira leads the desk.' };
  expect(await call('record_context_note', fact, deps)).toMatchObject(success);
  // The same fact under another section is refused. `notes` still holds one entry afterwards, so
  // the callback doesn't hear of a refused note.
  const wrong = await call('record_context_note', { ...fact, section: 'codebase' }, deps);
  expect(wrong.isError).toBe(true);
  expect(notes).toEqual([fact]);
  expect(getProjectMemory(archive.deps.store).sections.user).toMatchObject([
    { content: fact.content },
  ]);

  // The model still gets something to read, and telemetry records that it was incomplete.
  expect(await call('browse_business_tool', { url: 'a' }, deps)).toEqual({
    ...success,
    text: 'read a',
    errorCode: 'PARTIAL',
  });
  expect((await call('get_coding_session', { ticketKey: 'ORD-1' }, deps)).text).toBe(
    'session ORD-1',
  );
});

// Each row holds the tool, its callback, valid arguments, the product they become, invalid
// arguments and the rejection. The products differ from the arguments: the card loses its `jira`
// source, because the evidence lists only `grep`; the briefing puts `context` first and `headsUp`
// last, drops the blank bullet and then keeps three, so `d` is cut; the mobile answer is trimmed
// and gets an empty `freshnessNote`.
test.each<[string, keyof RegistryDeps, UnknownRecord, unknown, UnknownRecord, string]>([
  [
    'emit_surfacing_card',
    'onCard',
    { type: 'context', title: ' Retries ', sections: [{ items: ['Twice'], source: 'jira' }] },
    { type: 'context', title: 'Retries', sections: [{ items: ['Twice'] }] },
    { type: 'banner', title: 'Retries' },
    'Card rejected: needs a type, a title, and at least one section.',
  ],
  [
    'emit_briefing',
    'onBriefing',
    { headsUp: ['Mira is away', ' ', 'b', 'c', 'd'], context: ['Planning'] },
    [['Planning'], [], [], [], ['Mira is away', 'b', 'c']],
    { context: [], keyItems: 'none' },
    'Briefing rejected: needs at least one bullet in at least one section.',
  ],
  [
    'emit_mobile_answer',
    'onMobileAnswer',
    { spokenAnswer: ' Twice. ', answerMarkdown: '**Twice**' },
    { spokenAnswer: 'Twice.', answerMarkdown: '**Twice**', freshnessNote: '' },
    { spokenAnswer: ' ', answerMarkdown: 'Twice' },
    'Answer rejected: needs a non-empty spokenAnswer and answerMarkdown.',
  ],
])('%s delivers valid arguments and rejects invalid ones', async (...given) => {
  const [name, callback, good, product, bad, rejection] = given;
  const taken: unknown[] = [];
  const cardEvidence = { calledTools: ['grep'], frameAttached: false };
  const deps = { cardEvidence, [callback]: (one: unknown) => taken.push(one) };
  // The invalid call comes first, so the empty `taken` shows that a rejected product never reaches
  // the callback.
  expect(await call(name, bad, deps)).toEqual({ text: rejection, isError: true, others: [] });
  expect(taken).toEqual([]);
  const delivered = await call(name, good, deps);
  // A successful delivery has no `isError` at all, so `toEqual` would fail if the tool set it to
  // false.
  expect(delivered).toEqual({ text: expect.stringMatching(/\. Stop now\.$/), others: [] });
  expect(taken).toEqual([product]);
});

test('a card needs more than its title, and a diagram is enough', async () => {
  const taken: unknown[] = [];
  const deps = { onCard: (one: unknown) => taken.push(one) };
  // The only section has no bullets, so it doesn't count as content. With a drawing the card is
  // accepted, and the empty section is removed from it, which leaves `sections: []`.
  const titled = { type: 'context', title: 'Retries', sections: [{ items: [] }] };
  expect(await call('emit_surfacing_card', titled, deps)).toMatchObject({ isError: true });
  const drawings = [
    { diagrams: [{ content: 'a -> b' }] },
    { sideBySideDiagrams: { left: { content: 'a' }, right: { content: 'b' } } },
  ];
  for (const drawing of drawings) {
    await call('emit_surfacing_card', { ...titled, ...drawing }, deps);
  }
  expect(taken).toEqual(drawings.map((drawing) => ({ ...titled, ...drawing, sections: [] })));
});

test('the run decides about a card reply, because it knows the question', async () => {
  const args = { sections: 'as written' };
  const taken: unknown[] = [];
  // The comma expression records the arguments first and then returns `accepts` as the run's
  // verdict.
  const run = (accepts: boolean) =>
    call('emit_card_reply', args, { onReply: (given) => (taken.push(given), accepts) });
  expect(await run(true)).toEqual({ text: 'Reply delivered. Stop now.', others: [] });
  expect(await run(false)).toMatchObject({
    isError: true,
    text: expect.stringMatching(/^Reply rejected: needs at least one section/) as string,
  });
  // `sections` is a plain string here and still arrives unchanged both times, so the tool leaves
  // the judgement to `onReply`.
  expect(taken).toEqual([args, args]);
});
