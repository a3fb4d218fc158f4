import { expect, it } from 'vitest';

import {
  emptyProjectMemorySections,
  PROJECT_MEMORY_SECTIONS,
  type ProjectMemorySection,
} from '../../data/memory/projectMemory.ts';
import { composeArchitectureHead } from './architectureHead.ts';

const HEADER = 'Project notes (durable, from recent meetings):';

/** Notes in the order in which they were written, all on the same day. */
function memoryOf(notes: Partial<Record<ProjectMemorySection, string[]>>) {
  const sections = emptyProjectMemorySections();
  for (const [section, contents] of Object.entries(notes)) {
    sections[section as ProjectMemorySection] = contents.map((content) => ({
      id: content,
      content,
      reason: '',
      createdAt: new Date(2026, 7, 10, 0, 30).toISOString(),
    }));
  }
  return { sections };
}
const head = (
  archDigest: string | undefined,
  notes: Parameters<typeof memoryOf>[0] = {},
  maxChars?: number,
) =>
  composeArchitectureHead({
    repoDigest: archDigest === undefined ? undefined : { archDigest, repoMap: 'map' },
    projectMemory: memoryOf(notes),
    ...(maxChars === undefined ? {} : { maxChars }),
  });

it('puts the digest before what rarely changes, with the newest entries of each section first', () => {
  const all = Object.fromEntries(PROJECT_MEMORY_SECTIONS.map((name) => [name, [name]]));
  expect(head(' Digest ', { ...all, decisions: ['old', ' ', 'new'] })).toBe(
    `Digest\n${HEADER}\n- [2026-08-10] user\n- [2026-08-10] summary\n- [2026-08-10] architecture\n- [2026-08-10] new\n- [2026-08-10] old`,
  );
  expect(head('Digest')).toBe('Digest');
  expect(head(undefined)).toBe('');
});

it('never exceeds its limit, and never cuts a part in two', () => {
  const notes = { user: ['first'], decisions: ['short', 'x'.repeat(50)] };
  const first = '- [2026-08-10] first';
  const whole = `Digest\n${HEADER}\n${first}`;
  // A note that doesn't fit ends the list, even if an older one would fit.
  expect(head('Digest', notes, whole.length + 40)).toBe(whole);
  expect(head('Digest', notes, whole.length)).toBe(whole);
  expect(head('Digest', notes, whole.length - 1)).toBe(`Digest\n${first}`);
  expect(head('x'.repeat(100), notes, 99)).toBe(`${HEADER}\n${first}`);
  expect(head('Digest', notes, 5)).toBe('');
});
