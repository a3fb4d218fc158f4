/*
 * Describes the settings page that shows and hides the pairing code. It first asks the program for
 * the pairing info, and offers the buttons only if that succeeds; otherwise the reason takes their
 * place.
 */
import { call, NotAvailable } from '../bridge.ts';
import { el, group, quiet, reasonOf, taskButton } from '../ui.ts';
import { newPairingCode } from '../webApp.ts';
import type { SettingsPage } from './settingsPage.ts';

/** Pairing the companion app: the program shows the code in a window of its own. */
export const phonePage: SettingsPage = {
  id: 'phone',
  name: 'Phone',
  groups: ({ bridge, account }) => [
    group('Phone', 'Ask Kelvo from the companion app.', async () => {
      // Only `NotAvailable` is passed on to the group. Another failure becomes a string, which the
      // check below tells apart from real info.
      const info = await call(bridge.mobilePairing.getInfo()).catch((error: unknown) => {
        if (error instanceof NotAvailable) throw error;
        return reasonOf(error);
      });
      if (typeof info === 'string') return [quiet(info)];
      return [
        el('p', {}, `The code hands your ${info.provider} key to the phone that scans it.`),
        el(
          'div',
          { className: 'row' },
          taskButton('Show the code', async () => {
            // Each press asks for a new code, so an earlier one isn't shown again.
            const pairingCode = await newPairingCode(account);
            await call(bridge.mobilePairing.showQr({ pairingCode, displayName: account.name }));
          }),
          taskButton('Hide the code', () => call(bridge.mobilePairing.closeQr()), {
            className: 'plain',
          }),
        ),
      ];
    }),
  ],
};
