import { call, NotAvailable } from '../bridge.ts';
import type { PanelContext } from '../panel.ts';
import { type Card, card, el, quiet, reasonOf, taskButton } from '../ui.ts';
import { newPairingCode } from '../webApp.ts';

/** Pairing the companion app: the program shows the code in a window of its own. */
export function phoneCard({ bridge, account }: PanelContext): Card {
  return card('Phone', 'Ask Kelvo from the companion app.', async () => {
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
          const pairingCode = await newPairingCode(account);
          await call(bridge.mobilePairing.showQr({ pairingCode, displayName: account.name }));
        }),
        taskButton(
          'Hide it',
          async () => {
            await call(bridge.mobilePairing.closeQr());
          },
          'button plain',
        ),
      ),
    ];
  });
}
