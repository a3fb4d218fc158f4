/*
 * Checks how project memory is built from the record log: which entries are stored, which are
 * shown, and how they read in a prompt. Each test fills its own in-memory store and reads it back
 * by section. Entries are added one at a time or as a list of facts, and the two ways treat
 * repeats differently. A list skips a fact that is already shown, whereas a single entry takes the
 * place of the earlier one.
 */
import { describe, expect, it } from 'vitest';

import { openDatabase } from './database.ts';
import { createLocalStore } from './localStore.ts';
import {
  addNewFacts,
  addProjectMemoryEntry,
  emptyProjectMemorySections,
  formatProjectMemoryForPrompt,
  getProjectMemory,
  readProjectMemory,
} from './projectMemory.ts';

const newStore = () => createLocalStore(openDatabase(':memory:'));

describe('project memory', () => {
  it('stores entries by section, without empty fields', async () => {
    const store = newStore();
    expect(getProjectMemory(store)).toEqual({ sections: emptyProjectMemorySections() });
    expect(formatProjectMemoryForPrompt(getProjectMemory(store))).toBe('');
    // Fills in the required fields, so each call names only what matters to it. `entry` is typed
    // loosely, so the compiler doesn't check its fields.
    const add = (...[section, entry]: [Parameters<typeof addProjectMemoryEntry>[2], object]) =>
      addProjectMemoryEntry(store, 'u', section, { content: 'c', reason: '', ...entry });
    await add('team', { content: 'Ana leads', sourceMeetingId: '  ', kind: '' });
    const content = 'Use queues:\n- two of them';
    await add('decisions', { content, reason: 'load', sourceMeetingId: 'm1' });
    await add('decisions', { content: 'No cron', origin: 'qa-context-note', kind: 'correction' });
    // Appended directly to the log, as the typed function wouldn't accept them: an unknown
    // section, a missing reason and no entry at all. Reading must skip them without losing the
    // valid ones.
    for (const payload of [
      { section: 'hobbies', content: 'c', reason: '' },
      { section: 'team', content: 'c' },
      null,
    ]) {
      store.append({ recordType: 'project_memory_entry', userId: 'u', payload });
    }
    store.append({ recordType: 'debug', userId: 'u', payload: { section: 'team', content: 'c' } });

    const memory = getProjectMemory(store);
    const stored = { id: expect.any(String) as string, createdAt: expect.any(String) as string };
    expect(memory.sections).toEqual({
      ...emptyProjectMemorySections(),
      team: [{ ...stored, content: 'Ana leads', reason: '' }],
      decisions: [
        { ...stored, content, reason: 'load', sourceMeetingId: 'm1' },
        {
          ...stored,
          content: 'No cron',
          reason: '',
          origin: 'qa-context-note',
          kind: 'correction',
        },
      ],
    });
    // Sections have a fixed order, so decisions come before the team entry that was added first.
    // Empty sections get no heading and empty reasons no line. Further lines of an entry are
    // indented to stay within its bullet.
    expect(formatProjectMemoryForPrompt(memory)).toBe(
      [
        '# Project Memory',
        '',
        '## Key Decisions',
        '- Use queues:',
        '  - two of them',
        '  _Why: load_',
        '- No cron',
        '',
        '## Team',
        '- Ana leads',
      ].join('\n'),
    );
  });

  it('shortens a memory with years of meetings to its newest entries for prompts', () => {
    const entries = (name: string, count: number) =>
      Array.from({ length: count }, (_, index) => ({
        id: `${name}${index}`,
        createdAt: '',
        content: `${name} ${index} `.padEnd(1000, '.'),
        reason: '',
      }));
    const text = formatProjectMemoryForPrompt({
      sections: {
        ...emptyProjectMemorySections(),
        decisions: entries('decision', 5000),
        team: entries('person', 10),
      },
    });
    const shown = [...text.matchAll(/^- (\w+ \d+)/gm)].map(([, name]) => name);
    // The 10 people all fit, which leaves 90 places for decisions. These go to the newest, 4910 to
    // 4999, still listed oldest first.
    expect(shown).toHaveLength(100);
    expect([shown[0], shown[89], shown[90], shown[99]]).toEqual([
      'decision 4910',
      'decision 4999',
      'person 0',
      'person 9',
    ]);
  });

  // Every case starts with "Use Redis" and "No cron" already stored. The first spelling is kept.
  // In the last case "No cron" has been replaced by "B" and is no longer shown, so it counts as
  // new and is added again.
  it.each<[string, [content: string, supersedes?: string][], string[]]>([
    ['in another spelling', [['use  redis.']], ['Use Redis', 'No cron']],
    ['twice in one call', [['A'], ['A.']], ['Use Redis', 'No cron', 'A']],
    ['as its own replacement', [['Use Redis', 'Use Redis']], ['Use Redis', 'No cron']],
    ['as the replacement of another', [['Use Redis', 'No cron']], ['Use Redis']],
    ['after its correction', [['B', 'No cron'], ['No cron']], ['Use Redis', 'B', 'No cron']],
  ])('adds no fact that it already has: %s', async (_, entries, shown) => {
    const store = newStore();
    const add = (facts: [content: string, supersedes?: string][]) =>
      addNewFacts(
        store,
        'u',
        facts.map(([content, supersedes]) => ({
          section: 'decisions',
          content,
          reason: '',
          supersedes,
        })),
      );
    expect(await add([['Use Redis'], ['No cron']])).toBe(2);
    await add(entries);
    const { decisions } = getProjectMemory(store).sections;
    expect(decisions.map(({ content }) => content)).toEqual(shown);
  });

  // Case, runs of spaces and a final full stop don't matter in a comparison, but "A ." differs
  // from "A". An entry replaces only what came before it: in the fourth case the second "A" stays
  // although "B" replaced the first. In the chain, "A" stays hidden even though "B", which
  // replaced it, is hidden too.
  it.each<[string, [content: string, supersedes?: string][], string[]]>([
    ['another spelling', [['We use  Redis.'], ['B', ' we USE\tredis ']], ['B']],
    ['a space before the full stop', [['A'], ['B', 'A .']], ['A', 'B']],
    ['a chain', [['A'], ['B', 'A'], ['C', 'B']], ['C']],
    ['the same fact again later', [['A'], ['B', 'A'], ['A']], ['B', 'A']],
    ['the same fact in another spelling', [['A.'], ['B'], [' a']], ['B', ' a']],
    [
      'a correction before the fact, and of itself',
      [
        ['A', 'B'],
        ['B', 'B'],
      ],
      ['A', 'B'],
    ],
  ])('hides what a later entry replaces: %s', async (_, entries, shown) => {
    const store = newStore();
    // The same text in another section. It must survive every case, because replacing works within
    // one section.
    await addProjectMemoryEntry(store, 'u', 'team', { content: 'A', reason: '' });
    for (const [content, supersedes] of entries) {
      await addProjectMemoryEntry(store, 'u', 'codebase', { content, reason: '', supersedes });
    }
    const { codebase, team } = getProjectMemory(store).sections;
    expect(codebase.map(({ content }) => content)).toEqual(shown);
    expect(team).toHaveLength(1);
    // The asynchronous reader works from the database alone and must agree with the synchronous
    // one.
    expect(await readProjectMemory(store.db)).toEqual(getProjectMemory(store));
  });
});
