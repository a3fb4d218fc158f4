/*
 * Lists the code folders that were added, with buttons to add and remove them. Each draw gets the
 * entries from the bridge, then refreshes them all at the same time to show path and branch.
 * Adding and removing change the list through the bridge first and then draw the group again.
 */
import type { RepoListEntry } from '../../../src/data/localRepoServer/repoList.ts';
import { el, quiet } from '../../../src/ui/elements.ts';
import { reasonOf } from '../../../src/ui/messages.ts';
import { taskButton } from '../../../src/ui/tasks.ts';
import { call } from '../bridge.ts';
import { icon } from '../icons.ts';
import type { Session } from '../session.ts';
import { group, type Group, state } from '../ui.ts';

/** The folders of code that Kelvo may read. */
export function repositories({ bridge }: Session): Group {
  // A folder that can't be refreshed becomes a row with the reason and the path from the list. The
  // error must not leave this function, or the Promise.all below would reject and no row would be
  // shown.
  const row = async (entry: RepoListEntry): Promise<HTMLElement> => {
    // The branch may have changed since the last time, and the folder may be gone.
    const shown = await call(bridge.repos.refresh(entry.id)).then(
      ({ repo: { path, currentBranch } }) =>
        el('span', { className: 'quiet' }, path, currentBranch && `, branch ${currentBranch}`),
      (error: unknown) => el('div', {}, state(false, reasonOf(error)), quiet(entry.path)),
    );
    return el(
      'li',
      {},
      el('strong', {}, entry.name),
      shown,
      taskButton(
        'Remove',
        async () => {
          await call(bridge.repos.remove(entry.id));
          await repos.refresh();
        },
        { className: 'plain', ariaLabel: `Remove ${entry.name}` },
      ),
    );
  };

  const add = taskButton('Add a folder', async () => {
    await call(bridge.repos.pick());
    await repos.refresh();
  });
  add.prepend(icon('folder'));

  const repos = group(
    'Repositories',
    'Kelvo reads them in place and never changes your files. If you use the coding agent, it adds branches of its own.',
    async () => {
      const { repos: entries } = await call(bridge.repos.list());
      if (entries.length === 0) {
        return [
          quiet('Add your code folders, and Kelvo will answer from what the code really does.'),
        ];
      }
      // Keeps the order of the list, whichever refresh ends first.
      return [el('ul', { className: 'things' }, ...(await Promise.all(entries.map(row))))];
    },
    add,
  );
  return repos;
}
