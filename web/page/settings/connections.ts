/*
 * Puts the repository and work tool groups on one settings page, in that order.
 */
import { repositories } from './repositories.ts';
import type { SettingsPage } from './settingsPage.ts';
import { workTools } from './workTools.ts';

export const connectionsPage: SettingsPage = {
  id: 'connections',
  name: 'Connections',
  groups: (context) => [repositories(context), workTools(context)],
};
