/*
 * Builds a settings page with a single text line, which savedText loads through the bridge and
 * saves on every change.
 */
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
          ariaLabel: 'Your project in one line',
          placeholder: 'The ORDERS board: the order service and its mobile apps',
        }),
        async () => (await call(bridge.projectIdentity.get())).identity,
        async (text) => {
          await call(bridge.projectIdentity.set(text));
          // Reads the line back, because it may be stored shortened. If 300 characters were typed
          // and 200 come back, the message names the first 200. Spaces around the text don't count
          // as lost.
          const { identity } = await call(bridge.projectIdentity.get());
          const isWhole = identity.length >= text.trim().length;
          return isWhole ? 'Saved.' : `Saved, but only the first ${identity.length} characters.`;
        },
      ),
    ),
  ],
};
