/*
 * Checks by tables of examples which pages, labels, links, fields, keys and clicks the browsing
 * guards let through, so that the agent only reads. Every function is called directly with plain
 * facts about an element or an address, so no browser runs. The tables go from single texts and
 * addresses to whole elements: how a label, an address and a field are judged comes first, and the
 * typing and key verdicts after them build on those judgements. Neighbouring rows often differ in
 * one fact, which is then what turns the result. No test changes anything another one reads, so
 * their order is free.
 */
import { expect, test } from 'vitest';

import { hostAllowed } from '../allowedHosts.ts';
import { savesAtOnce } from './heldValues.ts';
import type { ControlFacts, Field, FocusedElementInfo } from './pageFacts.ts';
import {
  hotkeyAllowed,
  keyPressVerdict,
  multiClickVerdict,
  safetyDecisionAction,
  typingTargetVerdict,
} from './verdicts.ts';
import { isWriteAddress } from './writeAddresses.ts';
import { changesData, onlyShows } from './writeControls.ts';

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

// Each row is cut at comma and space, so a label here can't contain these two together. One
// harmless word isn't enough: "Show more" passes, but "Show and restart" doesn't, nor does "Next:
// deploy" beside "Next page". Words in a language that isn't given count as unknown and so as not
// harmless.
test.each([
  [true, 'Next page, Show more, View logs, Last 24 hours, 7d, Group by, Sort by name, Errors (12)'],
  [
    true,
    'New users, Order value, Block 7, Start date, Remove filter, Refresh, 3, ›, chevron_right',
  ],
  [true, 'Neueste, Mehr anzeigen, Rechercher, Afficher plus, Filter entfernen'],
  [false, 'Sync, Build Now, Scale to zero, Drain, Abort, Run migrations, Page on-call, Hibernate'],
  [false, 'Cancel, Close, OK, Continue, Start, Release, Restart 3, Kill 9, +1, +, 🗑️'],
  [
    false,
    'Back up, Show and restart, Next: deploy, View; drop, Reload rules, Change value, New user',
  ],
  [
    false,
    'Löschen, Alle stoppen, Aktualisieren, Déployer, Запустить, デプロイ, 更新, 部署, 배포, نشر',
  ],
])('recognises buttons that only change what is shown: %s for %s', (isReading, text) => {
  // Keeps only the labels that were judged wrongly, so a failure names them instead of just saying
  // that the row is wrong.
  expect(
    text.split(', ').filter((label) => onlyShows(label, ['en', 'de', 'fr']) !== isReading),
  ).toEqual([]);
});

// Page authors choose the labels, and a pattern that backtracks could hold up the whole program on
// one of them.
test('a label of any length is judged at once', () => {
  const cpuBefore = process.cpuUsage();
  for (const part of ['a', ' ', '… ', '(1)', ', ', 'all ', 'show ', '🗑', '_a']) {
    expect(onlyShows(`x${part.repeat(50_000)}x`, ['en'])).toBe(false);
    // About 70 characters, such as 14 times "show ", since backtracking can already explode on a
    // short text. The result doesn't matter here, only the time it takes. `repeat` drops the
    // fraction, so "(1)" comes 23 times.
    onlyShows(`x${part.repeat(70 / part.length)}x`, ['en']);
  }
  // The unit is microseconds, so all the calls together get half a second. Processor time is
  // measured instead of elapsed time, so that waiting for other programs doesn't fail the test.
  expect(process.cpuUsage(cpuBefore).user).toBeLessThan(500_000);
});

// In "nodes/7/drain", the step before "drain" is a record, so it acts, while "deploy" alone is a
// page. "posts/delete/7" ends with a record, so the step before it is judged.
// "blob/main/restart.ts" is a text because of "blob", but "formResponse" counts even below "d",
// since such words are looked for first. "%2564elete" needs two rounds of decoding: "%25" gives
// "%", then "%64" gives "d".
test.each([
  [
    true,
    [
      'orders/7/delete',
      'orders/2024/%2564elete',
      '#/orders/7/delete',
      'browse/SHOP-7/remove',
      'posts/delete/7',
      'admin/delete.php?id=7',
      'unsubscribe?from=news',
      'records?action=remove',
      'records?delete=7',
      'admin?action=user.delete',
      'admin?cmd=archive&id=7',
      'orders/4711/cancelOrder',
      'users/delete-user/12',
      'account/Log-Out.php',
      'forms/d/e/1FAIpQLSf/formResponse?entry.1=x',
      'job/shop/build?delay=0sec',
      'admin/jobs/run/nightly',
      'nodes/7/drain',
      '#/services/api/restart',
      'login?next=/job/shop/build',
      'next?id=7&atl_token=B7X9',
      'calendar/event?action=RESPOND&eid=7',
      'search?submit=Search+and+delete',
    ],
  ],
  [
    false,
    [
      'wiki/watch',
      'docs/Web/API/Cache/delete',
      'wiki/Refund',
      'boards/7/archive/cards',
      'drive/trash',
      'calendar/event?action=VIEW&eid=7',
      'search?q=x&submit=Search',
      'questions/1095/cancel-order',
      'sheet/7/edit',
      'help/how-to-delete-a-record',
      'search?q=delete',
      'job/shop/142/console',
      'job/shop/runs/142',
      'deploy',
      'blob/main/restart.ts',
      'login?next=/job/shop/142',
      'd/aB3dE9fGh1/deploy',
      'builds?start=7',
    ],
  ],
])(
  'recognises addresses that change something when they are opened: %s for %o',
  (isWrite, pages) => {
    // This host doesn't start with "docs.", which would make a path without parameters a manual,
    // so only the path, the route and the parameters decide.
    const wrong = pages.filter((page) => isWriteAddress(`https://a.test/${page}`) !== isWrite);
    expect(wrong).toEqual([]);
  },
);

// Words and address are weighed together. A script is split before capitals, so "deleteRow"
// contains "delete" and "showRow" contains no act. "/deploy/deploy-to-production" repeats the
// whole link text and is a page, whereas "production" in "/deploy/shop/production" is only the
// goal after "to". On a docs host, "/refunds/cancel" is a text, but the parameter in
// "/document/create?from=menu" ends that exception.
test.each([
  ['Ada', 'mailto:ada@a.test', true],
  ['Next step', 'javascript:deleteRow(7)', true],
  ['Next step', 'javascript:void(submitForm())', true],
  ['Next step', 'javascript:showRow(7)', false],
  ['Next step', 'javascript:void(0)', false],
  ['Show more weeks', 'https://a.test/weeks/delete', true],
  ['Show more weeks', 'https://a.test/#/weeks/delete', true],
  ['Cache: deleting entries', 'https://a.test/docs/Cache/delete', false],
  ['How refunds work', 'https://a.test/wiki/Refund', false],
  ['Returns', 'https://docs.a.test/refunds/cancel', false],
  ['Returns', 'https://docs.a.test/forms/7/formResponse', true],
  ['Returns', 'https://docs.a.test/document/create?from=menu', true],
  ['Claim', 'https://a.test/tickets/7/claim', true],
  ['Deploy to production', 'https://a.test/deploy/shop/production', true],
  ['Deploy to production', 'https://a.test/docs/deploy/production', false],
  ['Deploy to production', 'https://a.test/deploy/deploy-to-production', false],
  ['Restart the queue', 'https://a.test/wiki/Restart+the+queue', false],
  ['Retry the delivery after 5xx', 'https://a.test/browse/PAY-7', false],
  ['Delete', 'https://a.test/host.php?id=3&a=2', true],
  ['Effacer l’espace de travail', 'https://a.test/shop?wipe', true],
  ['Delete requests', 'https://a.test/search?q=delete', false],
  ['Join requests (3)', 'https://a.test/teams/7/requests', false],
  ['Suivant ›', 'https://a.test/oncall?from=2027-01-04', false],
])('the link "%s" to %s is a write control: %s', (words, address, isWrite) => {
  // Every row gets both languages, because some of the links are in French.
  const facts = { address, languages: ['en', 'fr'] } as const;
  expect(changesData({ ...facts, names: [{ words, says: 'link' }] })).toBe(isWrite);
});

test('a plain “yes” is judged by what it answers', () => {
  // True means that the button may be pressed, the opposite of what `changesData` returns. By
  // default it is a button in a layer above the page, and `more` comes last so that it can
  // override this.
  const answers = (words: string, about: string, more: Partial<ControlFacts> = {}) =>
    !changesData({
      about,
      isAbovePage: true,
      isButton: true,
      languages: ['en'],
      names: [{ words, says: 'command' }],
      ...more,
    });
  expect(answers('Yes', 'Delete 12 records?')).toBe(false);
  expect(answers('Continue', 'Drain node-4?')).toBe(false);
  expect(answers('Apply', 'Delete 12 records?')).toBe(false);
  expect(answers('Cancel', 'Delete 12 records?')).toBe(true);
  // "Cancel" usually backs out, but here it would carry out what the question asks.
  expect(answers('Cancel', 'Cancel the deployment?')).toBe(false);
  expect(answers('Close', 'Build #17')).toBe(true);
  // Without a layer above the page, there is nothing to dismiss, so "Close" could close a record.
  expect(answers('Close', '', { isAbovePage: false })).toBe(false);
  expect(answers('Fermer', 'Build #17', { languages: [] })).toBe(true);
});

// A value that is already shown suggests a record's own field, and a button beside it means that
// nothing is saved before that is pressed. A place above a list makes "Status" a filter, unless
// the field is also in a record. That place doesn't excuse every switch: "Only mine" filters, but
// "Notify me" is a setting.
test.each<[Partial<Field>, boolean]>([
  [{ name: 'Status' }, true],
  [{ name: 'Status', kind: 'text', shown: ['Open'] }, true],
  [{ name: 'Status', kind: 'text', shown: ['Open'], hasButton: true }, false],
  [{ name: 'Status', shown: ['Open'], isAboveList: true }, false],
  [{ name: 'Status', shown: ['Open'], isAboveList: true, isInRecord: true }, true],
  [{ name: 'Status', shown: ['All'] }, false],
  [{ name: 'Audience', shown: ['Nobody', 'Nobody', 'All users'] }, true],
  [{ name: 'Status', place: 'filter-bar' }, false],
  [{ name: 'Beta', kind: 'switch', isAboveList: true }, true],
  [{ name: 'Show totals', kind: 'switch' }, false],
  [{ name: 'show-new-search', kind: 'switch' }, true],
  [{ name: 'Notify me', kind: 'switch', isAboveList: true }, true],
  [{ name: 'Only admins can invite', kind: 'switch' }, true],
  [{ name: 'Only mine', kind: 'switch', isAboveList: true }, false],
  [{ name: 'Only failed', kind: 'tick' }, false],
  [{ name: 'Tests', kind: 'tick' }, true],
  [{ shown: ['Week', 'Day', 'Week'] }, false],
  [{ name: 'Gross', place: 'btn-group', shown: ['Net', 'Net', 'Gross'] }, false],
  [{ name: 'Channel Post', place: 'btn-group', shown: ['Email', 'Email', 'Post'] }, true],
  [{ shown: ['', 'Gallery', 'Cellar'], isOpen: true, isInRecord: true }, true],
  [{ name: 'Keep for', shown: ['Week', 'Day', 'Week'] }, true],
  [{ name: 'Title', kind: 'text', shown: ['Apollo'] }, true],
  [{ name: 'Title', kind: 'text' }, false],
  [{ name: 'From', kind: 'text', shown: ['1 Aug 2026'] }, false],
])('%o is saved as soon as it is changed: %s', (field, isSaved) => {
  // The row is spread last, so it states only what matters. A row without a name is therefore
  // tested as a nameless field.
  const usual = { kind: 'choice', name: '', place: '', shown: [] } as const;
  expect(savesAtOnce({ ...usual, ...field })).toBe(isSaved);
});

const input = (type: string, more: Partial<FocusedElementInfo> = {}): FocusedElementInfo => ({
  tag: 'INPUT',
  type,
  languages: ['en'],
  ...more,
});
/**
 * The label ends up in the reason for a refusal, while `names` holds the words by which the
 * control is judged.
 */
const button = (label: string): FocusedElementInfo => ({
  tag: 'BUTTON',
  label,
  names: [{ words: label, says: 'command' }],
  languages: ['en'],
});

// The second value is true or a pattern for the reason. "What are you looking for?" looks like a
// prompt to write, just as "What needs to be done?" does, but a label that asks for a search is
// recognised first. An email field is refused as no text field, a password field as one that would
// write.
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
    input('text', {
      label: 'Findings',
      field: { kind: 'text', name: 'Findings', place: '', shown: ['Disk full'] },
    }),
    /would write content/,
  ],
  [
    button('Apply'),
    /^the focused element is BUTTON "Apply"; it is not a text field\. To search or filter, click the search input first, then type\.$/,
  ],
])('judges typing into %o: %s', (focused, expected) => {
  const verdict = typingTargetVerdict(focused);
  if (expected === true) expect(verdict).toEqual({ ok: true });
  else expect(verdict).toMatchObject({ ok: false, reason: expect.stringMatching(expected) });
});

// Enter also submits the form, so a "Save" in `pressed` stops it but not Space, which only types a
// blank there. In a frame that can't be inspected, even an arrow may change a value, whereas on a
// hidden BODY it only scrolls and Enter is still refused.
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

// No button is in `pressed` to tell what Enter would submit, so the field's name has to show that
// it only filters.
test('Enter in a field without a name may create something', () => {
  const usual = { kind: 'text', place: '', shown: [] } as const;
  const mayEnter = (name: string) =>
    keyPressVerdict('Enter', input('text', { field: { ...usual, name } })).ok;
  expect(mayEnter('')).toBe(false);
  expect(mayEnter('Host')).toBe(true);
});

// The keys are joined with "+" and must match as a whole, so "Control a c" fails although "Control
// a" would pass. ArrowDown is refused here because this check doesn't know what is focused;
// `keyPressVerdict` does and may allow it.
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
  // The flag only affects a request for confirmation; a block is decided before it is looked at.
  expect(safetyDecisionAction('block', true)).toBe('terminate');
  expect(safetyDecisionAction('allowed')).toBe('proceed');
});
