import { el } from '../../../src/ui/elements.ts';
import { runTask, taskButton } from '../../../src/ui/tasks.ts';
import { call } from '../bridge.ts';
import { icon } from '../icons.ts';
import type { Session } from '../session.ts';
import { group, type Group } from '../ui.ts';
import { checkRow } from './checkRow.ts';
import type { SettingsPage } from './settingsPage.ts';

export const codingAgentPage: SettingsPage = {
  id: 'coding',
  name: 'Coding agent',
  groups: (context) => [agent(context), folders(context)],
};

/** Whether the engineer lets Kelvo write code, and a link to its sessions. */
function agent({ bridge }: Session): Group {
  const open = taskButton('Open its page', () => call(bridge.codingAgent.open()));
  return group(
    'Coding agent',
    'It works on copies of your repositories, on its own branches, and only after you’ve read its plan. It never pushes. But its commands can reach the internet, so they could send what they read anywhere. Google’s model sees the code, using your Google key.',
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

/** Where the code of each Jira project is. */
function folders({ bridge }: Session): Group {
  const row = ([key, path]: [string, string]): HTMLElement =>
    el(
      'li',
      {},
      el('strong', {}, key),
      el('span', { className: 'quiet' }, path),
      taskButton(
        'Remove',
        async () => {
          await call(bridge.codingAgent.removeRepo(key));
          await projects.refresh();
        },
        { className: 'plain', ariaLabel: `Remove ${key}` },
      ),
    );

  const form = (): HTMLElement => {
    const key = el('input', {
      className: 'field',
      required: true,
      autocomplete: 'off',
      spellcheck: false,
      placeholder: 'QPX',
      ariaLabel: 'Key of the Jira project',
    });
    const choose = el('button', { className: 'button' }, icon('folder'), 'Choose its folder');
    const hint = el(
      'span',
      { className: 'quiet' },
      'Enter a project’s key, then choose its folder.',
    );
    const line = el('form', {}, key, hint, choose);
    line.addEventListener('submit', (event) => {
      event.preventDefault();
      void runTask(choose, async () => {
        const reply = await bridge.codingAgent.pickRepoFolder(key.value);
        // If the dialog was closed without a choice, there is nothing to say.
        if (!reply.ok && !('error' in reply)) return;
        await call(Promise.resolve(reply));
        await projects.refresh();
      });
    });
    return el('li', {}, line);
  };

  const projects = group(
    'Repositories by Jira project',
    'For a ticket, Kelvo works in its project’s folder. Otherwise, you say which one.',
    async () => {
      const { repoMap } = await call(bridge.codingAgent.getSettings());
      return [el('ul', { className: 'things' }, ...Object.entries(repoMap).map(row), form())];
    },
  );
  return projects;
}
