import { expect, test } from 'vitest';

import { hostAllowed } from '../allowedHosts.ts';
import { isSavedImmediately } from './heldValues.ts';
import type { ControlFacts, FocusedElementInfo, HeldValue } from './pageFacts.ts';
import { onlyShows } from './readingWords.ts';
import {
  hotkeyAllowed,
  keyPressVerdict,
  multiClickVerdict,
  safetyDecisionAction,
  typingTargetVerdict,
} from './verdicts.ts';
import { isWriteAddress } from './writeAddresses.ts';
import { changesData } from './writeControls.ts';
import { isWriteControl } from './writeWords.ts';

test.each([
  ['about:blank', true],
  ['https://App.Example.com:8443/x', true],
  ['http://app.example.com', true],
  ['https://sub.app.example.com', false],
  ['https://app.example.com.evil.test', false],
  ['https://evil.test/app.example.com', false],
  ['https://app.example.com@evil.test', false],
  ['javascript:alert(1)', false],
  ['file:///etc/passwd', false],
  ['app.example.com', false],
])('with app.example.com allowed, %s may be visited: %s', (url, isAllowed) => {
  expect(hostAllowed(url, ['app.example.com'])).toBe(isAllowed);
});

test.each([
  [true, ['Close case', 'New', 'Edit', 'Resend', 'ComposerSend', 'Mark Stage as Complete']],
  [true, ['Pay invoice', 'Log out', 'SPAN Save changes | BUTTON Save changes', 'Add to list']],
  [
    false,
    ['Apply', 'Close', 'Renewal', 'Next page', 'Saved views', 'Payments', 'Sender', 'Newest'],
  ],
])('recognises controls that change data: %s for %o', (isWrite, labels) => {
  expect(labels.filter((label) => isWriteControl(label) !== isWrite)).toEqual([]);
});

test.each([
  [true, 'Next page, Show more, View logs, Last 24 hours, 7d, Group by, Sort by name, Errors (12)'],
  [
    true,
    'New users, Order value, Block 7, Start date, Remove filter, Refresh, 3, ›, chevron_right',
  ],
  [true, 'Neueste, Mehr anzeigen, Rechercher, Afficher plus, Ordina per, Carregar mais, Ver todo'],
  [
    true,
    'Показать все, Следующая, 次へ, 詳細を表示, 下一页, 查看日志, 더 보기, المزيد, अगला, Filter entfernen',
  ],
  [false, 'Sync, Build Now, Scale to zero, Drain, Abort, Run migrations, Page on-call, Hibernate'],
  [
    false,
    'Cancel, Close, OK, Continue, Start, Release, Restart 3, Kill 9, +1, +, 🗑️, ▶, play_arrow',
  ],
  [
    false,
    'Back up, Show and restart, Next: deploy, View; drop, Reload rules, Change value, New user',
  ],
  [
    false,
    'Löschen, Alle stoppen, Aktualisieren, Déployer, Запустить, デプロイ, 更新, 部署, 배포, نشر',
  ],
])('recognises buttons that only change what is shown: %s for %s', (isReading, text) => {
  expect(
    text.split(', ').filter((label) => onlyShows(label, ['en', 'de', 'fr']) !== isReading),
  ).toEqual([]);
});

test('a label of any length is judged at once', () => {
  const cpuBefore = process.cpuUsage();
  for (const part of ['a', ' ', '… ', '(1)', ', ', 'all ', 'show ', '🗑', '_a']) {
    expect(onlyShows(`x${part.repeat(50_000)}x`)).toBe(false);
    onlyShows(`x${part.repeat(70 / part.length)}x`);
  }
  expect(process.cpuUsage(cpuBefore).user).toBeLessThan(500_000);
});

test.each([
  [
    true,
    [
      'orders/7/delete',
      'orders/2024/%2564elete',
      'orders/7%2Fdelete/confirm',
      '#/orders/7/delete',
      'subscriptions/sub_1MowQVLkdIwHu7ix/cancel',
      'browse/SHOP-7/remove',
      'orders/7/send',
      'posts/delete/7',
      'admin/delete.php?id=7',
      'unsubscribe?from=news',
      'records?action=remove',
      'records?delete=7',
      'calendar/event?action=RESPOND&eid=7',
      'posts?action=trash',
      'admin?action=user.delete',
      'admin?cmd=archive&id=7',
      'orders/4711/cancelOrder',
      'users/12/deleteUser',
      'users/delete-user/12',
      'deleteUser/12',
      'servers/7/reboot',
      'tickets/SHOP-7/assignToMe',
      'shop?add-to-cart=7',
      'posts?mode=delete&id=7',
      'Users/DeleteUser.aspx?id=7',
      'tickets/7/closeTicket',
      'invoices/7/payNow',
      'account/Log-Out.php',
      'forms/d/e/1FAIpQLSf/formResponse?entry.1=x',
      'job/shop/build?delay=0sec',
      'job/shop/buildWithParameters',
      'job/shop/142/stop',
      'apps/shop/sync',
      'nodes/7/drain',
      '#/services/api/restart',
      'safeRestart',
      'job/shop/doWipeOutWorkspace',
      'doDelete',
      'retry',
      'admin?action=restart',
      'shop?rebuild=1',
      'unsubscribe?token=4711',
      'vote?id=12&how=up',
      'login?next=/job/shop/build',
      'row_del.php?id=7',
      'sql.php?t=orders&q=TRUNCATE',
      'sql.php?q=drop%20table%20orders',
      'deal.cgi?id=7&m=dup',
      'cgi/cmd.cgi?type=25',
      'revertpage.action?pageId=7',
      'next?id=7&atl_token=B7X9',
      'wiki/start/restore/3',
      'wiki/watch?page=start',
      'tickets/7/watchers/add',
      'star/7',
      'me?status=away',
      'presence/away',
      'oncall/me/available',
      'checks/7?enabled=false',
      'flags/new-search/on',
      'tickets/7/priority/high',
      'tickets/7?set_status=done',
      'alerts?mute=7',
      'incidents/7?status=resolved',
    ],
  ],
  [
    false,
    [
      'wiki/watch',
      'subscribers/7',
      'history.cgi?host=db-3',
      'docs/Web/API/Cache/delete',
      'reference/cli/docker/container/remove/',
      'wiki/Refund',
      'api/v1alpha1/delete',
      'docs/python3/remove?view=latest',
      '2026/08/refund',
      '2026/archive',
      'boards/7/archive/cards',
      'drive/trash',
      'calendar/event?action=VIEW&eid=7',
      'events?event=cart_remove',
      'orders?op=like&field_id=name',
      'questions/1095/cancel-order',
      'forum/delete-user/4711',
      'job/cancelOrder/118',
      'blob/1f3a9b7c2d4e5f60718293a4b5c6d7e8f9012345/deleteUser.ts',
      'orders/4711/refundHistory',
      'refund_policy?session_id=7',
      'sheet/7/edit',
      'help/how-to-delete-a-record',
      'search?q=delete',
      'apps-script/reference/forms/form-response',
      'forms/d/e/1FAIpQLSf/viewform',
      'job/shop/142/console',
      'job/shop/builds',
      'deploy',
      'docs/servers/nginx/restart',
      'blob/main/restart.ts',
      'docs/doRestart',
      'shop/doSearch',
      'login?next=/job/shop/142',
      'd/aB3dE9fGh1/deploy',
      'search.php?q=delete',
      'order_history.php?id=7',
      'view.php?id=7&tab=drop',
      'blob/main/row_del.php?plain=1',
      'wiki/spaces/ENG/pages/12345/Rollback',
      'people?status=away',
      'presence/history',
      'tickets/priority/high',
      'projects/7/status/open',
      'builds?start=7',
      'rotation?on=2027-01-04',
      'rules/disabled',
    ],
  ],
])(
  'recognises addresses that change something when they are opened: %s for %o',
  (isWrite, pages) => {
    expect(pages.filter((page) => isWriteAddress(`https://a.test/${page}`) !== isWrite)).toEqual(
      [],
    );
  },
);

test.each([
  ['Ada', 'mailto:ada@a.test', true],
  ['Next step', 'javascript:deleteRow(7)', true],
  ['Next step', 'javascript:showRow(7)', false],
  ['Show more weeks', 'https://a.test/weeks/delete', true],
  ['Show more weeks', 'https://a.test/#/weeks/delete', true],
  ['Cache: deleting entries', 'https://a.test/docs/Cache/delete', false],
  ['How refunds work', 'https://a.test/wiki/Refund', false],
  ['Claim', 'https://a.test/tickets/7/claim', true],
  ['Restart the queue', 'https://a.test/wiki/Restart+the+queue', false],
  ['Log', 'https://a.test/stage/1/log', false],
  ['Retry the delivery after 5xx', 'https://a.test/browse/PAY-7', false],
  ['Delete', 'https://a.test/host.php?id=3&a=2', true],
  ['Print statistics', 'https://a.test/stats.php?id=3', false],
  ['Delete requests', 'https://a.test/search?q=delete', false],
  ['Join video call', 'https://a.test/room/abc-defg', true],
  ['Am Videoanruf teilnehmen', 'https://calls.test/abc-defg', true],
  ['Rejoindre l’appel', 'https://calls.test/abc-defg', true],
  ['Join channel', 'https://a.test/channels/general', true],
  ['Join requests', 'https://a.test/teams/7/requests', false],
  ['Join requests (3)', 'https://a.test/teams/7/requests', false],
  ['Merge Requests 4', 'https://a.test/shop/-/merge_requests', false],
  ['Change requests', 'https://a.test/shop/change-requests', false],
  ['Approve requests', 'https://a.test/shop/7?a=0', true],
  ['Join the tables of orders', 'https://a.test/browse/PAY-7', false],
  ['(undo)', 'https://a.test/w/start/87', true],
  ['(rückgängig)', 'https://a.test/w/start/87', true],
  ['annuler', 'https://a.test/w/start/87', true],
  ['Suivant ›', 'https://a.test/oncall?from=2027-01-04', false],
  ['21', 'https://a.test/oncall?day=2026-12-21', false],
  ['Earlier', 'https://a.test/oncall/7?from=2026-12-21', false],
  ['Plus tard ›', 'https://a.test/oncall?from=2026-12-21', false],
  ['Later', 'https://a.test/tickets/7?a=0', true],
  ['Choose Monday, December 21st', 'https://a.test/oncall?day=2026-12-21', false],
  ['Office', 'https://a.test/oncall?day=2026-12-21', true],
])('the link "%s" to %s is a write control: %s', (words, address, isWrite) => {
  expect(changesData('', { address, names: [{ words, says: 'link' }] })).toBe(isWrite);
});

test('a bare “Hide” hides the record whose menu it is in', () => {
  const mayPress = (words: string, beside: readonly string[]) =>
    !changesData('', { beside, languages: ['en', 'de'], names: [{ words, says: 'command' }] });
  expect(mayPress('Hide', ['Copy link', 'Report'])).toBe(false);
  expect(mayPress('Ausblenden', ['Melden'])).toBe(false);
  expect(mayPress('Hide', ['Details'])).toBe(true);
  expect(mayPress('Hide columns', ['Report'])).toBe(true);
});

test('a sign is pressed to fold something, but not to change how many run', () => {
  const wrong = (isHarmless: boolean, labels: string) =>
    labels.split(', ').filter((words) => {
      const names = [{ words, says: 'command' }] as const;
      return changesData('', { icon: '', languages: ['fr', 'de', 'en'], names }) === isHarmless;
    });
  expect(wrong(true, 'Réduire, Réduire le menu, Réduire la section, Show more instances')).toEqual(
    [],
  );
  expect(
    wrong(
      false,
      'Réduire le nombre de réplicas, Augmenter les machines, Plus d’instances, Fewer workers, More replicas, Weniger Instanzen, Ein Replikat mehr',
    ),
  ).toEqual([]);
});

test('a board’s views are known, unless a dialog creates one', () => {
  const mayPress = (words: string, facts: Partial<ControlFacts>) =>
    !changesData('', { names: [{ words, says: 'command' }], ...facts });
  expect(mayPress('Kalender', { languages: [] })).toBe(true);
  expect(mayPress('Tableau', { languages: ['fr'], caption: 'Plan du sprint' })).toBe(true);
  expect(mayPress('Table', { languages: ['en'], question: 'Create a new view' })).toBe(false);
});

test('a plain “yes” is judged by the question that it answers', () => {
  const answers = (words: string, question: string) =>
    !changesData('', { question, names: [{ words, says: 'command' }] });
  expect(answers('OK', 'What’s new in reports')).toBe(true);
  expect(answers('Reject all', 'We use cookies')).toBe(true);
  expect(answers('Reject all', 'Requests')).toBe(false);
  expect(answers('Yes', 'Delete 12 records?')).toBe(false);
  expect(answers('Continue', 'Drain node-4?')).toBe(false);
  expect(answers('Apply', 'Plan: 3 to add')).toBe(false);
  expect(answers('Cancel', 'Delete 12 records?')).toBe(true);
  expect(answers('Cancel', 'Cancel the deployment?')).toBe(false);
  expect(answers('OK', 'Date range')).toBe(true);
});

test.each<[Partial<HeldValue>, boolean]>([
  [{ name: 'Status status-select' }, true],
  [{ name: 'Status', value: 'All', isValue: true, isAboveList: true }, false],
  [{ name: 'Audience', value: 'All users', isValue: true }, true],
  [{ name: 'Audience', choices: ['Nobody', 'Staff only'], isValue: true }, true],
  [{ name: 'Status', hasButton: true }, false],
  [{ name: 'Status', place: '/orders filter-bar' }, false],
  [{ name: 'Region', isValue: true, isAboveList: true }, false],
  [{ name: 'Region', isValue: true }, true],
  [{ name: 'Retention period', choices: ['7d', '30d'], isValue: true }, true],
  [{ name: 'Groupe de recherche', isValue: true }, true],
  [{ name: 'Owner', place: '/projects/search-ui/7 sidebar', isValue: true }, true],
  [{ name: 'Owner', line: ['Retention period'], lineValues: ['30d'], isValue: true }, true],
  [{ name: 'Owner', lineValues: ['Last 7 days'], isValue: true }, false],
  [{ name: 'Region', isInRow: true }, true],
  [{ name: 'Region', place: '/settings' }, true],
  [{ name: 'Beta', kind: 'switch' }, true],
  [{ name: 'Viewed', kind: 'tick' }, true],
  [{ name: 'Viewed', kind: 'tick', isGrouped: true }, false],
  [{ name: 'Only failed', kind: 'tick' }, false],
  [{ name: 'Docs', kind: 'tick', isGrouped: true, isTask: true }, true],
  [{ name: 'Severity', choices: ['Low', 'High'] }, true],
  [{ name: 'Severity', choices: ['Low', 'High'], line: ['Search the logs'] }, false],
  [{ name: 'Show totals', kind: 'switch' }, false],
  [{ name: 'Start', choices: ['Monday, December 21', 'Tuesday, December 22'] }, false],
  [{ name: 'Due date', choices: ['Monday, December 21', 'Tuesday, December 22'] }, true],
  [{ choices: ['Board', 'Tabelle', 'Kalender'] }, false],
  [{ choices: ['Table', 'Calendar'], opener: '+' }, true],
  [{ name: 'show-new-search', kind: 'switch' }, true],
  [{ name: 'Title', kind: 'text', value: 'Apollo' }, true],
  [{ name: 'Title', kind: 'text' }, false],
  [{ name: 'Start', kind: 'text', value: '1 Aug 2026' }, true],
  [{ name: 'From', kind: 'text', value: '1 Aug 2026' }, false],
  [{ name: 'Customer', kind: 'text', shown: ['', 'All regions'] }, false],
  [{ name: 'Public page', kind: 'tick', isGrouped: true, opener: 'More' }, true],
  [{ name: 'Customer', isValue: true, isAboveList: true, shown: [''] }, false],
  [{ name: 'Customer', isValue: true, isAboveList: true, shown: ['', 'Ada Stone'] }, true],
])('%o is saved as soon as it is changed: %s', (held, isSaved) => {
  const usual = { kind: 'choice', name: '', place: '', value: '' } as const;
  expect(isSavedImmediately({ ...usual, isInRow: false, hasButton: false, ...held })).toBe(isSaved);
});

const input = (type: string, more: Partial<FocusedElementInfo> = {}): FocusedElementInfo => ({
  tag: 'INPUT',
  type,
  ...more,
});
const button = (label: string): FocusedElementInfo => ({ tag: 'BUTTON', label });

test.each<[FocusedElementInfo | null, true | RegExp]>([
  [input('text'), true],
  [input('date'), true],
  [{ tag: 'TEXTAREA', role: 'combobox', label: 'Search' }, true],
  [{ tag: 'DIV', role: 'searchbox', contentEditable: true }, true],
  [null, /^nothing is focused/],
  [input('email'), /type=email; it is not a text field/],
  [input('password'), /would write content/],
  [{ tag: 'TEXTAREA' }, /would write content/],
  [{ tag: 'TEXTAREA', role: 'combobox', label: 'Add a comment' }, /would write content/],
  [input('text', { label: 'Message #general' }), /would write content/],
  [input('text', { label: 'What needs to be done?' }), /would write content/],
  [input('text', { label: 'What are you looking for?' }), true],
  [input('text', { label: 'Search messages' }), true],
  [
    button('Apply'),
    /^the focused element is BUTTON "Apply"; it is not a text field\. To search or filter, click the search input first, then type\.$/,
  ],
])('judges typing into %o: %s', (focused, expected) => {
  const verdict = typingTargetVerdict(focused);
  if (expected === true) expect(verdict).toEqual({ ok: true });
  else expect(verdict).toMatchObject({ ok: false, reason: expect.stringMatching(expected) });
});

test.each<[string, FocusedElementInfo | null, boolean]>([
  ['Tab', button('Save'), true],
  ['ArrowDown', null, true],
  ['Backspace', input('search'), true],
  ['Backspace', button('Apply'), false],
  ['delete', null, false],
  ['Enter', input('search'), true],
  ['Enter', input('text', { pressed: [{ words: 'Search', says: 'command' }] }), true],
  ['enter', input('text', { pressed: [{ words: 'Save', says: 'command' }] }), false],
  ['Enter', input('text', { address: 'https://a.test/7/delete' }), false],
  ['Space', input('text', { pressed: [{ words: 'Save', says: 'command' }] }), true],
  [' ', button('Save'), false],
  ['Enter', button('Apply'), true],
  ['Enter', { tag: 'TEXTAREA' }, false],
  ['Space', { tag: 'DIV', contentEditable: true }, false],
  ['Enter', input('text', { label: 'Message #general' }), false],
  ['Space', input('checkbox', { label: 'Compare' }), true],
  ['Enter', { tag: 'IFRAME', isHidden: true }, false],
  ['Space', { tag: 'IFRAME', isHidden: true }, false],
  ['x', input('search'), true],
  ['x', null, false],
  ['Meta+s', input('search'), false],
  ['Meta+a', null, true],
  ['+', null, false],
  ['ArrowDown', { tag: 'IFRAME', isHidden: true }, false],
  ['ArrowDown', { tag: 'BODY', isHidden: true }, true],
  ['Enter', { tag: 'BODY', isHidden: true }, false],
])('pressing %o on %o is allowed: %s', (key, focused, isAllowed) => {
  expect(keyPressVerdict(key, focused).ok).toBe(isAllowed);
});

test('Enter in a field without a name may create something', () => {
  const usual = { kind: 'text', place: '', value: '', isInRow: false, hasButton: false } as const;
  const mayEnter = (name: string) =>
    keyPressVerdict('Enter', input('text', { held: { ...usual, name } })).ok;
  expect(mayEnter('')).toBe(false);
  expect(mayEnter('Host')).toBe(true);
});

test.each([
  ['Tab', true],
  ['Shift Tab', true],
  ['Control Tab', false],
  ['Escape', true],
  ['ArrowDown', false],
  ['Control Shift f', true],
  ['Control Alt c', false],
  ['Meta v', false],
  ['Meta z', false],
  ['Meta s', false],
  ['a', false],
  ['Control a c', false],
  ['Shift a', false],
  ['Meta', false],
])('the chord %s is allowed: %s', (keys, isAllowed) => {
  expect(hotkeyAllowed(keys.split(' '))).toBe(isAllowed);
});

test('a double click is refused, and a triple click is allowed only in an input', () => {
  expect(multiClickVerdict('double_click', 'INPUT').ok).toBe(false);
  expect(multiClickVerdict('triple_click', 'INPUT').ok).toBe(true);
  expect(multiClickVerdict('triple_click', 'TEXTAREA').ok).toBe(false);
});

test('an action that the model’s own policy refuses is acknowledged only to test the guards', () => {
  expect(safetyDecisionAction('require_confirmation')).toBe('terminate');
  expect(safetyDecisionAction('require_confirmation', true)).toBe('acknowledge');
  expect(safetyDecisionAction('block', true)).toBe('terminate');
  expect(safetyDecisionAction('allowed')).toBe('proceed');
});
