/*
 * Builds the account settings: who is signed in, whether the questions may be read, and the
 * program's version. A change of consent is stored first, and then the account's token is handed
 * to the program again. The box itself and its reset after a failure come from checkRow.
 */
import { el, quiet } from '../../../src/ui/elements.ts';
import { taskButton } from '../../../src/ui/tasks.ts';
import { call } from '../bridge.ts';
import { group } from '../ui.ts';
import { getQuestionConsent, setQuestionConsent } from '../webApp.ts';
import { checkRow } from './checkRow.ts';
import type { SettingsPage } from './settingsPage.ts';

export const accountPage: SettingsPage = {
  id: 'account',
  name: 'Account',
  // Only the consent group has something to fetch. The others wrap finished elements in a resolved
  // promise to give group the same kind of function.
  groups: ({ account, bridge, signOut }) => [
    group('Account', '', () =>
      Promise.resolve([
        el(
          'ul',
          { className: 'things' },
          el(
            'li',
            {},
            el('strong', {}, account.name),
            el('span', { className: 'quiet' }, account.email),
            taskButton('Sign out', signOut),
          ),
        ),
      ]),
    ),
    group(
      'Your questions',
      'Kelvo’s developers see how it’s used, but never what’s said in a meeting.',
      async () => [
        checkRow(
          'They may also read the questions I ask Kelvo',
          await getQuestionConsent(account),
          async (isAllowed) => {
            // Has to succeed first: if it throws, no token is sent and the box goes back.
            await setQuestionConsent(account, isAllowed);
            // With the token, the program asks again. Otherwise a "no" that is soon taken back would not
            // count for what was asked in between.
            await call(bridge.setAuthToken(account.token));
          },
        ),
      ],
    ),
    group('This program', '', () =>
      Promise.resolve([
        quiet(
          `Kelvo ${bridge.appVersion}. Once installed, it updates itself, and never during a meeting. `,
          el('a', { href: 'download', target: '_blank' }, 'Download it manually'),
        ),
      ]),
    ),
  ],
};
