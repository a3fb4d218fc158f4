/*
 * Checks how a context note gets into the project memory, through the same function that a run
 * calls and a test archive's store. One test follows a fact and its correction up to what readers
 * of the memory see; the other covers the refusals, which must leave the store empty.
 */
import { expect, test } from 'vitest';

import { getProjectMemory } from '../../data/memory/projectMemory.ts';
import { recordContextNoteImpl } from './contextNotes.ts';
import { newTestArchive } from './testArchive.ts';

test('a correction replaces what was believed before', async () => {
  const { deps } = newTestArchive();
  const fact = { kind: 'project_fact', section: 'team', content: 'Ana leads the team' };
  await recordContextNoteImpl(fact, deps);
  // The old fact is quoted with a full stop that the stored one lacks, and it must still be found.
  // The number given as sourceMeetingId isn't text, so the entry below has no source meeting.
  const correction = {
    kind: 'correction',
    section: ' team ',
    content: ' Bea leads the team. ',
    supersedes: 'Ana leads the team.',
    sourceMeetingId: 5,
  };
  expect(await recordContextNoteImpl(correction, { ...deps, sourceQuestionId: 'q1' })).toEqual({
    ok: true,
    text: 'Noted to the "team" section of your private memory — it will inform future answers and briefs.',
    note: { section: 'team', content: 'Bea leads the team.', kind: 'correction' },
  });
  // Two notes were recorded, but one entry remains. The old belief survives in reason and
  // supersedes, not in content.
  expect(getProjectMemory(deps.store).sections.team).toEqual([
    {
      id: expect.any(String) as string,
      createdAt: expect.any(String) as string,
      content: 'Bea leads the team.',
      reason: 'User correction during Q&A (previously: Ana leads the team.).',
      origin: 'qa-context-note',
      kind: 'correction',
      supersedes: 'Ana leads the team.',
      sourceQuestionId: 'q1',
    },
  ]);
});

// The rows follow the order of the checks: kind, section, then content. A blank section is
// reported as "(empty)", since it is trimmed first.
test.each([
  [{ kind: 'opinion' }, 'Invalid kind: opinion. Use one of: correction, user_fact, project_fact.'],
  [
    { kind: 'user_fact', section: 'codebase' },
    'Invalid section: codebase. Use one of: team, user, decisions, meetingTypes, activeWork, summary.',
  ],
  [{ kind: 'user_fact', section: ' ' }, /^Invalid section: \(empty\)\./],
  [{ kind: 'user_fact', section: 'user', content: ' ' }, /^record_context_note needs non-empty/],
])('stores nothing for %j', async (args, text) => {
  const { deps } = newTestArchive();
  const result = await recordContextNoteImpl(args, deps);
  expect(result.ok).toBe(false);
  expect(result.text).toMatch(text);
  expect(deps.store.count().total).toBe(0);
});
