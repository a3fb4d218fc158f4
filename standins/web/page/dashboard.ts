/*
 * Starts the page inside the desktop app and builds what the user sees. Without a bridge it stops
 * at a notice. Otherwise it fetches the accounts and either signs one in directly or lets the user
 * pick, and both ways lead to the same sign-in. That step hands the token to the program, mounts
 * the panels side by side and lets the address hash decide which one is visible. The chosen
 * account's id in local storage is what carries over a reload, and signing out removes it.
 */
import type { Account } from '../accounts.ts';
import { call, type DesktopBridge, findBridge } from './bridge.ts';
import type { Panel, PanelContext } from './panel.ts';
import { livePanel } from './panels/live.ts';
import { meetingsPanel } from './panels/meetings.ts';
import { projectPanel } from './panels/project.ts';
import { settingsPanel } from './panels/settings.ts';
import { voicesPanel } from './panels/voices.ts';
import { el, icon, reasonOf, taskButton, toast } from './ui.ts';
import { standinsInfo } from './webApp.ts';

/** The places of the dashboard, in the order of the navigation. */
const PANELS: readonly Panel[] = [
  livePanel,
  meetingsPanel,
  projectPanel,
  voicesPanel,
  settingsPanel,
];

/**
 * Holds the id of the chosen account, not its token. The token is looked up again among the
 * accounts on each load.
 */
const ACCOUNT_KEY = 'kelvo.account';

async function main(): Promise<void> {
  const bridge = findBridge();
  if (!bridge) {
    showOutside();
    return;
  }
  const { accounts, isUnattended } = await standinsInfo();
  // A stored id that matches no account counts as no choice. An unattended run then takes the
  // first account, and with an empty list even that is undefined, so the sign-in page appears.
  const account =
    accounts.find((each) => each.id === localStorage.getItem(ACCOUNT_KEY)) ??
    (isUnattended ? accounts[0] : undefined);
  if (account) await signIn({ bridge, account, isUnattended });
  else showSignIn(bridge, accounts);
}

/** The page in an ordinary browser, where nothing is lent to it. */
function showOutside(): void {
  welcome(
    'Kelvo lives in its own window',
    el(
      'p',
      { className: 'quiet' },
      'This page is the inside of the Kelvo desktop app. Open it there, and your meetings are here.',
    ),
    el('a', { className: 'button', href: '/download' }, 'Get the app'),
  );
}

function showSignIn(bridge: DesktopBridge, accounts: readonly Account[]): void {
  welcome(
    'Who is working today?',
    ...accounts.map((account) => {
      const button = el(
        'button',
        { type: 'button', className: 'person' },
        el('span', { className: 'avatar', ariaHidden: 'true' }, initials(account.name)),
        el('strong', {}, account.name),
        el('span', {}, account.email),
      );
      button.addEventListener('click', () => {
        localStorage.setItem(ACCOUNT_KEY, account.id);
        // By the time of a click, `main` has already finished, so its own `catch` can't see this
        // failure.
        signIn({ bridge, account, isUnattended: false }).catch(showFailure);
      });
      return button;
    }),
    el(
      'p',
      { className: 'quiet' },
      'These are sample accounts. By signing in you accept the ',
      el('a', { href: '/terms', target: '_blank' }, 'terms'),
      '.',
    ),
  );
}

/**
 * Replaces the whole body, so it can follow any state of the page, including a dashboard that was
 * only half built.
 */
function welcome(title: string, ...children: Node[]): void {
  document.body.replaceChildren(
    el('main', { className: 'welcome' }, logo(), el('h1', {}, title), ...children),
  );
}

/**
 * The token goes first, before any panel is mounted and can use the bridge. If handing it over
 * fails, the user gets a toast and the dashboard is built all the same.
 */
async function signIn(context: PanelContext): Promise<void> {
  const { bridge, account } = context;
  // The program keeps the token in memory only, so each load hands it over.
  await call(bridge.setAuthToken(account.token)).catch((error: unknown) =>
    toast(reasonOf(error), 'error'),
  );

  const main = el('main', { tabIndex: -1 });
  const links = el('nav', { ariaLabel: 'Places' });
  // Each panel is mounted once and stays in the page, hidden or not, so changing places keeps its
  // state. `mount` runs before its root is in the document, so nothing can be measured there yet.
  // What it returns is kept as `shown`.
  const places = PANELS.map((panel) => {
    const root = el('div', { className: `panel ${panel.id}`, hidden: true });
    const link = el('a', { href: `#${panel.id}` }, icon(panel.icon), el('span', {}, panel.label));
    const shown = panel.mount(root, context);
    main.append(root);
    links.append(link);
    return { id: panel.id, root, link, shown };
  });

  document.body.replaceChildren(
    el(
      'aside',
      {},
      el('div', { className: 'top' }, logo(), windowControls(bridge)),
      links,
      accountLine(bridge, account),
      el(
        'p',
        { className: 'program', title: 'This page is connected to the program' },
        `Kelvo ${bridge.appVersion} on ${bridge.platform}`,
      ),
    ),
    main,
  );

  // An empty or unknown hash leads to the first place. `shown` is optional and runs on each hash
  // change for the place that is current then, not just the first time.
  const show = (): void => {
    const wanted = places.find(({ id }) => `#${id}` === location.hash) ?? places[0];
    for (const place of places) {
      const current = place === wanted;
      place.root.hidden = !current;
      place.link.ariaCurrent = current ? 'page' : null;
      if (current) place.shown?.();
    }
  };
  addEventListener('hashchange', show);
  // The browser sends no `hashchange` for the hash the page was loaded with, and until this call
  // all panels are hidden.
  show();
}

function accountLine(bridge: DesktopBridge, account: Account): HTMLElement {
  const leave = taskButton(
    'Sign out',
    async () => {
      // The order matters: if the program doesn't take the empty token, the two lines below don't
      // run, and the user stays signed in on both sides. The reload then drops the mounted panels
      // and their listeners, and `main` finds no stored id.
      await call(bridge.setAuthToken(''));
      localStorage.removeItem(ACCOUNT_KEY);
      location.reload();
    },
    'button small plain',
  );
  return el(
    'div',
    { className: 'account' },
    el('span', { className: 'avatar', ariaHidden: 'true' }, initials(account.name)),
    el('strong', {}, account.name),
    leave,
  );
}

function windowControls(bridge: DesktopBridge): HTMLElement {
  // The name serves as the icon and, with a capital, as the title: 'close' gives "Close the
  // window". The button has no text, so the label repeats the title for screen readers.
  const control = (name: 'minimise' | 'maximise' | 'close', run: () => Promise<unknown>) => {
    const button = taskButton('', () => call(run()), 'control');
    button.title = `${name.charAt(0).toUpperCase()}${name.slice(1)} the window`;
    button.ariaLabel = button.title;
    button.append(icon(name));
    return button;
  };
  return el(
    'div',
    {},
    control('minimise', () => bridge.minimizeWindow()),
    control('maximise', () => bridge.maximizeWindow()),
    control('close', () => bridge.closeWindow()),
  );
}

function logo(): HTMLElement {
  return el('div', { className: 'logo' }, icon('live'), el('span', {}, 'Kelvo'));
}

/**
 * "Ada Lovelace" gives "AL". A double space yields an empty word, which adds nothing.
 */
const initials = (name: string): string =>
  name
    .split(' ')
    .map((word) => word.charAt(0))
    .join('');

function showFailure(error: unknown): void {
  welcome('Something is wrong', el('p', { className: 'problem' }, reasonOf(error)));
}

// Covers the start up to the sign-in page, and the sign-in too when the account was already known.
main().catch(showFailure);
