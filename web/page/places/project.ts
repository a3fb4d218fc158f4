/*
 * Shows what the project memory knows, as groups of facts with the newest first. Each visit reads
 * the memory again through refresh(), which gives every entry the title of its group and then
 * builds one section per title that has entries. A button in the bar imports facts from the
 * account and refreshes the page afterwards.
 */
import type {
  ProjectMemoryEntry,
  ProjectMemorySection,
} from '../../../src/data/memory/projectMemory.ts';
import { el, quiet } from '../../../src/ui/elements.ts';
import { toast } from '../../../src/ui/messages.ts';
import { taskButton } from '../../../src/ui/tasks.ts';
import { call } from '../bridge.ts';
import type { Place } from '../place.ts';
import { dayOf } from '../times.ts';
import { filler } from '../ui.ts';

/**
 * The order of these keys is the order of the groups on the page. The type demands a title for
 * each section, so a new section can't be forgotten here.
 */
const TITLES: Readonly<Record<ProjectMemorySection, string>> = {
  summary: 'In short',
  activeWork: 'In progress',
  decisions: 'Decisions',
  architecture: 'Architecture',
  codebase: 'Code',
  team: 'Team',
  user: 'About you',
  meetingTypes: 'Kinds of meetings',
  themes: 'Recurring themes',
};

/** Whatever they are about, the program stores them with what it knows about the engineer. */
const CORRECTIONS = 'Corrections';

export const projectPlace: Place = {
  id: 'project',
  name: 'Project',
  icon: 'project',
  open({ bar, log, stage }, { bridge, account, readProjectMemory }) {
    const sections = el('div', { className: 'read' });
    log.hidden = true;
    stage.append(sections);

    const refresh = filler(sections, async () => {
      const known = await readProjectMemory();
      // The title decides the group. A correction of a card gets its own title whatever section it
      // is stored in, so it leaves that section's group and appears under the last heading.
      const entries = Object.entries(TITLES).flatMap(([section, title]) =>
        known.sections[section as ProjectMemorySection].map((entry) => ({
          ...entry,
          title: isCardCorrection(entry) ? CORRECTIONS : title,
        })),
      );
      if (entries.length === 0) {
        return [
          quiet(
            'Lasting facts from your meetings will appear here. They help Kelvo in the next one.',
          ),
        ];
      }
      // Sorted once for all groups: the filter below keeps this order within each of them.
      const newestFirst = entries.toSorted(
        (one, other) => Date.parse(other.createdAt) - Date.parse(one.createdAt),
      );
      return [
        quiet('Lasting facts from your meetings. They help Kelvo in the next one.'),
        ...[...Object.values(TITLES), CORRECTIONS].map((title) => {
          const learnt = newestFirst.filter((entry) => entry.title === title);
          return (
            learnt.length > 0 &&
            el(
              'section',
              { className: 'group' },
              el('h2', {}, title),
              el('ul', { className: 'learnt' }, ...learnt.map(fact)),
            )
          );
        }),
      ];
    });

    const importButton = taskButton(
      'Import facts from my account',
      async () => {
        // When the import is skipped, the number means nothing to the user, so the message leaves
        // it out.
        const { imported, skipped } = await call(bridge.memory.migrateProjectMemory(account.id));
        toast(
          skipped
            ? 'They’re already here.'
            : `${imported === 1 ? 'One fact' : `${imported} facts`} imported.`,
        );
        await refresh();
      },
      { className: 'push' },
    );
    bar.append(importButton);
    return () => void refresh();
  },
};

/** A note from the phone has the id of the question during which it was made. */
function isCardCorrection({ kind, sourceQuestionId }: ProjectMemoryEntry): boolean {
  return kind === 'correction' && sourceQuestionId === undefined;
}

/** These notes are stored with a reason that is meant for models. */
function reasonOf(entry: ProjectMemoryEntry): string {
  // A correction without a question's id came from a card. Any entry with such an id came from the
  // phone, even if it is a correction. The stored reason is shown for the rest.
  if (isCardCorrection(entry)) return 'You corrected a card';
  return entry.sourceQuestionId === undefined ? entry.reason : 'You said so on your phone';
}

/** Returns a fact with the day on which Kelvo learnt it, and why it matters. */
function fact(entry: ProjectMemoryEntry): HTMLElement {
  // An empty reason adds no second paragraph.
  const reason = reasonOf(entry);
  return el(
    'li',
    {},
    el('p', {}, entry.content),
    el('span', { className: 'time' }, dayOf(Date.parse(entry.createdAt))),
    reason !== '' && el('p', { className: 'quiet small' }, reason),
  );
}
