/*
 * Shows the lasting facts of the project twice: the latest ones by day in the log, and all of them
 * by section on the page. One `refresh` reads them from the bridge and fills both, each time the
 * place comes into view and after an import. Corrections of cards are taken out of their section
 * and gathered under a title of their own.
 */
import type {
  ProjectMemoryEntry,
  ProjectMemorySection,
} from '../../../../src/data/memory/projectMemory.ts';
import { call } from '../bridge.ts';
import { byDay } from '../days.ts';
import { facts } from '../facts.ts';
import type { Place } from '../place.ts';
import { el, fill, filler, quiet, taskButton, toast } from '../ui.ts';

/**
 * The order here is the order on the page, and a section without a title would not compile.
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

/** How many of the latest facts are in the log. */
const LATEST = 50;

export const projectPlace: Place = {
  id: 'project',
  name: 'Project',
  icon: 'project',
  open({ bar, log, stage }, { bridge, account }) {
    const latest = el('div', { className: 'days' });
    const page = el('article', { className: 'read' });
    log.ariaLabel = 'Learnt recently';
    log.append(latest);
    stage.append(page);

    const refresh = filler(page, async () => {
      const { data } = await call(bridge.projectMemory.get(account.id));
      // The title is settled once per entry, so the page can group by it below.
      const entries = Object.entries(TITLES).flatMap(([section, title]) =>
        data.sections[section as ProjectMemorySection].map((entry) => ({
          ...entry,
          title: isCardCorrection(entry) ? CORRECTIONS : title,
        })),
      );
      // Newest first, in a copy: `entries` keeps the stored order, in which the page shows each
      // section's facts.
      const all = entries.toSorted(
        (one, other) => Date.parse(other.createdAt) - Date.parse(one.createdAt),
      );
      fill(
        latest,
        ...byDay(all.slice(0, LATEST), ({ createdAt }) => Date.parse(createdAt), learnt),
      );
      log.hidden = all.length === 0;
      if (all.length === 0) {
        return [
          quiet(
            'Lasting facts from your meetings will appear here. They help Kelvo in the next one.',
          ),
        ];
      }
      return [
        facts(
          [...Object.values(TITLES), CORRECTIONS].map((title) => ({
            title,
            points: entries.filter((entry) => entry.title === title).map(({ content }) => content),
          })),
        ),
      ];
    });

    const importButton = taskButton(
      'Import facts from my account',
      async () => {
        // `skipped` means that nothing was imported this time; otherwise 1 gives "One fact
        // imported." and 4 gives "4 facts imported."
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
  // Both conditions count: a correction with a question's id stays under its section and is put
  // down to the phone.
  return kind === 'correction' && sourceQuestionId === undefined;
}

/** These notes are stored with a reason that is meant for models. */
function reasonOf(entry: ProjectMemoryEntry): string {
  if (isCardCorrection(entry)) return 'You corrected a card';
  return entry.sourceQuestionId === undefined ? entry.reason : 'You said so on your phone';
}

function learnt(entry: ProjectMemoryEntry): HTMLElement {
  // May be empty when the entry's own reason is; then the second line is left out.
  const reason = reasonOf(entry);
  return el(
    'li',
    {},
    el('p', {}, entry.content),
    reason !== '' && el('p', { className: 'quiet small' }, reason),
  );
}
