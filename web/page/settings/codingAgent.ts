/*
 * Builds the settings for the coding agent: a switch that allows it to work, and a list that maps
 * short keys to the folders of repositories. Both are read from the program through the bridge,
 * and each change is sent there at once. After a repository is added or removed, the list is
 * loaded again instead of being patched, so the rows, the check for duplicates and the suggested
 * folder all follow from the same stored map.
 */
import type { CodingSettings } from '../../../src/agent/codingAgent/record/codingSession.ts';
import type { RepoConfig } from '../../../src/data/localRepoServer/services/repoConfig.ts';
import { el } from '../../../src/ui/elements.ts';
import { runTask, taskButton } from '../../../src/ui/tasks.ts';
import { call } from '../bridge.ts';
import type { Session } from '../session.ts';
import { group, type Group } from '../ui.ts';
import { checkRow } from './checkRow.ts';
import type { SettingsPage } from './settingsPage.ts';

export const codingAgentPage: SettingsPage = {
  id: 'coding',
  name: 'Coding agent',
  groups: (context) => [agent(context), repositories(context)],
};

/** Whether the engineer lets Kelvo write code, and a link to its sessions. */
function agent({ bridge }: Session): Group {
  const open = taskButton('Open its page', () => call(bridge.codingAgent.open()));
  return group(
    'Coding agent',
    'It works in worktrees of your repositories, on its own branches, and only after you’ve read its plan. It never pushes. But its commands can reach the internet, so they could send what they read anywhere. Google’s model sees the code, using your Google key.',
    async () => {
      const { enabled } = await call(bridge.codingAgent.getSettings());
      return [
        checkRow('Kelvo may work on code when you ask it to', enabled, (isEnabled) =>
          call(bridge.codingAgent.setEnabled(isEnabled)),
        ),
      ];
    },
    open,
  );
}

/** The repositories that the agent may work in, by their keys. */
function repositories({ bridge }: Session): Group {
  const row = ([key, path]: [string, string]): HTMLElement =>
    el(
      'li',
      {},
      el('strong', {}, key),
      el('span', { className: 'quiet' }, path),
      taskButton(
        'Remove',
        async () => {
          // The refresh comes after the removal has succeeded. If the program refuses, the row
          // stays, because the repository is still in the map.
          await call(bridge.codingAgent.removeRepo(key));
          await repos.refresh();
        },
        { className: 'plain', ariaLabel: `Remove ${key}` },
      ),
    );

  const form = (
    repoMap: CodingSettings['repoMap'],
    connected: readonly RepoConfig[],
  ): HTMLElement => {
    // The pattern tolerates spaces around the key because they are trimmed on submit. A single
    // letter is turned down, since at least one more character has to follow the first.
    const name = el('input', {
      className: 'field',
      required: true,
      autocomplete: 'off',
      spellcheck: false,
      placeholder: 'Key or name',
      ariaLabel: 'Key of the Jira project, or a short name',
      pattern: '\\s*[A-Za-z][A-Za-z0-9_]+\\s*',
      title: 'Two or more of the letters A to Z, digits and _, starting with a letter',
    });
    // The map holds paths, while the options carry ids, so the comparison below has to go by path.
    const added = new Set(Object.values(repoMap));
    const folder = el(
      'select',
      { className: 'field', ariaLabel: 'Repository' },
      ...connected.map((repo) => new Option(`${repo.name}: ${repo.path}`, repo.id)),
      new Option('Another folder …', ''),
    );
    // Suggests the first connected repository that isn't in the map yet. With A and B connected
    // and only A added, B is selected.
    folder.value = connected.find(({ path }) => !added.has(path))?.id ?? '';
    const add = el('button', { className: 'button' }, 'Add');
    const line = el('form', {}, name, folder, add);
    // Listening for the submission rather than a click also covers the Enter key, and the browser
    // checks the required field and its pattern before this runs.
    line.addEventListener('submit', (event) => {
      event.preventDefault();
      void runTask(add, async () => {
        // Keys are compared and sent in upper case, so “ shop ” becomes “SHOP” and collides with
        // an existing “SHOP”.
        const key = name.value.trim().toUpperCase();
        if (Object.hasOwn(repoMap, key)) {
          throw new Error(
            `${key} is already in the list. Choose another name, or remove it first.`,
          );
        }
        // Not wrapped in call right away, because a closed dialog also gives a reply that isn't
        // ok. It is told apart by having no error.
        const reply = await bridge.codingAgent.pickRepoFolder(key, folder.value);
        // If the dialog was closed without a choice, there is nothing to say.
        if (!reply.ok && !('error' in reply)) return;
        await call(Promise.resolve(reply));
        await repos.refresh();
      });
    });
    return el('li', {}, line);
  };

  const repos = group(
    'Where it may work',
    'Add the repositories that Kelvo may work in. It finds a ticket’s repository by the key of the Jira project. Without Jira, any short name will do.',
    async () => {
      // Neither request needs the other's result, so they run side by side. If one fails, the
      // whole group fails to load.
      const [{ repoMap }, { repos: connected }] = await Promise.all([
        call(bridge.codingAgent.getSettings()),
        call(bridge.repos.list()),
      ]);
      return [
        el(
          'ul',
          { className: 'things' },
          ...Object.entries(repoMap).map(row),
          form(repoMap, connected),
        ),
      ];
    },
  );
  return repos;
}
