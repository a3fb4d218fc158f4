/*
 * Builds the settings page for a phone or a second browser: two ways of pairing, and the list of
 * what was asked there. Both ways get a code for the account from createPairingCodes, which waits
 * in the background and reports when the newest code is used or has expired. One code is handed to
 * the bridge to be shown, the other appears in the page itself. The list refreshes itself while it
 * is visible.
 */
import { readContents } from '../../../src/data/memory/cardContents.ts';
import type { StoredCard } from '../../../src/data/memory/cardStore.ts';
import { textField } from '../../../src/shared/input.ts';
import { el, fill, quiet, renew } from '../../../src/ui/elements.ts';
import { note, toast } from '../../../src/ui/messages.ts';
import { taskButton } from '../../../src/ui/tasks.ts';
import { call, NotAvailable } from '../bridge.ts';
import { contentViews } from '../cards/cardParts.ts';
import { MODELS } from '../problems.ts';
import type { Session } from '../session.ts';
import { group, type Group } from '../ui.ts';
import { newPairingCode, waitForPairing } from '../webApp.ts';
import type { SettingsPage } from './settingsPage.ts';

export const phonePage: SettingsPage = {
  id: 'phone',
  name: 'Phone',
  groups: (context) => [companionApp(context), anyBrowser(context), exchanges(context)],
};

/** Pairs the companion app. The program shows the code in a separate window. */
function companionApp({ bridge, account }: Session): Group {
  const hide = () => call(bridge.mobilePairing.closeQr());
  const newCode = createPairingCodes(account, (isPaired) => {
    hide().catch(note);
    if (isPaired) toast('Your phone is paired.');
  });
  return group('Phone', 'Ask Kelvo from the companion app.', async () => {
    // NotAvailable goes on to whoever draws the group. All other failures are taken to mean that
    // there is no key for the chosen model, so the page offers the link for adding one.
    const info = await call(bridge.mobilePairing.getInfo()).catch((error: unknown) => {
      if (error instanceof NotAvailable) throw error;
      return undefined;
    });
    if (!info) {
      return [
        quiet(
          'The app needs your own key, and there is none for the model you chose. ',
          el('a', { href: '#settings/models' }, 'Add your key'),
        ),
      ];
    }
    return [
      el('p', {}, `The code gives your ${MODELS[info.provider]} key to the phone that scans it.`),
      el(
        'div',
        { className: 'row' },
        taskButton('Show the code', async () => {
          const pairingCode = await newCode();
          await call(bridge.mobilePairing.showQr({ pairingCode, displayName: account.name }));
        }),
        taskButton('Hide the code', hide, { className: 'plain' }),
      ),
    ];
  });
}

/** Pairs a browser that shows the phone's page. */
function anyBrowser({ account }: Session): Group {
  // Created once, outside the drawing callback, so a pairing that ends after a redraw still writes
  // to the paragraph on the page.
  const status = el('p', { role: 'status' });
  const newCode = createPairingCodes(account, (isPaired) =>
    renew(
      status,
      isPaired ? 'Paired: the page in that browser now shows your day.' : 'The code has expired.',
    ),
  );
  const show = async (): Promise<void> => {
    const code = await newCode();
    // Resolved against the current address, so the last part of the path is replaced and query and
    // fragment are dropped. The code goes into the fragment, which browsers don't send to the
    // server.
    const page = new URL('phone', location.href).href;
    fill(
      status,
      'Open ',
      el('a', { href: `${page}#${code}`, target: '_blank' }, page),
      ', or enter ',
      // In two halves, which are easier to read.
      el('strong', {}, `${code.slice(0, 5)} ${code.slice(5)}`),
      ' there in another browser on this machine.',
    );
  };
  return group(
    'Without the companion app',
    'You can use a small page in any browser instead. It needs no key.',
    async () => {
      fill(status);
      return [taskButton('Pair a browser', show), status];
    },
  );
}

/**
 * Returns a function that requests a new code. `onOver` is called when the latest one has been used or has
 * expired, and must not stay on the screen.
 */
function createPairingCodes(
  account: Session['account'],
  onOver: (isPaired: boolean) => void,
): () => Promise<string> {
  // If code A is followed by code B, the end of A no longer matches and is ignored, so an old code
  // can't clear the screen while the new one is shown.
  let latest: string | undefined;
  return async () => {
    const code = await newPairingCode(account);
    latest = code;
    // Not awaited, so the code is returned and can be shown while the wait goes on.
    waitForPairing(account, code)
      .then((isPaired) => code === latest && onOver(isPaired))
      .catch(note);
    return code;
  };
}

const MAX_SHOWN = 50;
const REFRESH_MS = 5000;

function exchanges({ bridge, account }: Session): Group {
  const asked = group('Asked on the phone', '', async () => {
    const { groups } = await call(bridge.mobileQa.list(account.id));
    // Turns round the cards within each day but keeps the order of the days: [a, b] and [c, d]
    // become b, a, d, c. The limit then counts cards over all days.
    const cards = groups.flatMap((day) => day.cards.toReversed()).slice(0, MAX_SHOWN);
    return cards.length > 0 ? cards.map(exchangeView) : [quiet('Nothing yet.')];
  });
  // Questions are asked elsewhere while this page is open. An answer that is being read stays.
  setInterval(() => {
    const { element } = asked;
    if (element.checkVisibility() && !element.querySelector('[open], :focus')) void asked.refresh();
  }, REFRESH_MS);
  return asked;
}

function exchangeView({ card }: StoredCard): HTMLElement {
  const question = textField(card, 'requestedQuery') ?? '';
  // A dictated question may be pages long.
  const title = textField(card, 'title') ?? question;
  return el(
    'details',
    {},
    el('summary', {}, title),
    ...(title === question ? [] : [quiet(question)]),
    ...contentViews(readContents(card)),
  );
}
