import { el } from '../../../src/ui/elements.ts';
import { call } from '../bridge.ts';
import { group } from '../ui.ts';
import { savedText } from './savedText.ts';
import type { SettingsPage } from './settingsPage.ts';

export const projectPage: SettingsPage = {
  id: 'project',
  name: 'Your project',
  groups: ({ bridge }) => [
    group(
      'Your project',
      'One line about what you work on. Leave it empty, and Kelvo works it out from your meetings.',
      savedText(
        el('input', {
          className: 'field',
          type: 'text',
          maxLength: 200,
          ariaLabel: 'Your project in one line',
          placeholder: 'The ORDERS board: the order service and its mobile apps',
        }),
        async () => (await call(bridge.projectIdentity.get())).identity,
        async (identity) => {
          await call(bridge.projectIdentity.set(identity));
          return 'Saved.';
        },
      ),
    ),
  ],
};
