/*
 * Shows the lasting facts the program holds about the project, grouped by section, and offers to
 * bring in more from the account. The card reads them through the bridge each time the panel comes
 * into view, and again after an import, so the page holds no copy that could grow old.
 */
import { call } from '../bridge.ts';
import type { Panel } from '../panel.ts';
import { card, dayAndTime, el, quiet, taskButton, toast } from '../ui.ts';

/**
 * Headings by section key. A section that isn't listed here is shown under its own key, so a new
 * one still appears.
 */
const LABELS: Readonly<Record<string, string>> = {
  summary: 'The project',
  architecture: 'Architecture',
  decisions: 'Decisions',
  team: 'Team',
  user: 'About you',
  meetingTypes: 'Kinds of meetings',
  codebase: 'Code',
  activeWork: 'Under way',
  themes: 'Recurring themes',
};

export const projectPanel: Panel = {
  id: 'project',
  label: 'Project',
  icon: 'project',
  mount(root, { bridge, account }) {
    const known = card(
      'What Kelvo knows',
      'Lasting facts from your meetings. They help it understand the next one.',
      async () => {
        const { data } = await call(bridge.projectMemory.get(account.id));
        // Sections without entries are dropped, so no heading stands alone; if none is left, a
        // single line says so.
        const filled = Object.entries(data.sections).filter(([, entries]) => entries.length > 0);
        if (filled.length === 0) return [quiet('Nothing yet.')];
        return filled.flatMap(([section, entries]) => [
          el('h3', {}, LABELS[section] ?? section),
          el(
            'ul',
            { className: 'facts' },
            ...entries.map((entry) =>
              el(
                'li',
                { title: dayAndTime(Date.parse(entry.createdAt)) },
                entry.content,
                entry.reason !== '' && el('small', {}, entry.reason),
              ),
            ),
          ),
        ]);
      },
    );

    const bringIn = taskButton(
      'Bring in facts from my account',
      async () => {
        const { imported, skipped } = await call(bridge.memory.migrateProjectMemory(account.id));
        // The number is shown only if the import really ran. The card is refreshed in both cases.
        toast(skipped ? 'That was done before.' : `${imported} facts came over.`);
        await known.refresh();
      },
      'button small',
    );
    root.append(known.element, el('p', {}, bringIn));
    return () => void known.refresh();
  },
};
