/*
 * Describes a settings page with a single text field, filled from the bridge when the group's
 * content is made and stored when its button is pressed.
 */
import { call } from '../bridge.ts';
import { el, group } from '../ui.ts';
import { saveRow } from './saveRow.ts';
import type { SettingsPage } from './settingsPage.ts';

export const projectPage: SettingsPage = {
  id: 'project',
  name: 'Your project',
  groups: ({ bridge }) => [
    group(
      'Your project',
      'One line about what you work on. Leave it empty, and Kelvo works it out from your meetings.',
      async () => {
        const { identity } = await call(bridge.projectIdentity.get());
        const line = el('input', {
          className: 'field',
          type: 'text',
          value: identity,
          maxLength: 200,
          ariaLabel: 'Your project in one line',
          placeholder: 'The ORDERS board: the order service and its mobile apps',
        });
        return [
          line,
          saveRow('Save the line', async () => {
            // The returned text appears next to the button. If the call fails, `saveRow` shows the
            // reason there instead, so nothing is caught here.
            await call(bridge.projectIdentity.set(line.value));
            return 'Saved.';
          }),
        ];
      },
    ),
  ],
};
