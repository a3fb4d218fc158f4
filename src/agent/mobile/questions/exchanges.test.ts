/*
 * Tests how exchanges settled on the phone become cards in the history. The first tests put items
 * in a test mailbox, request drains through the router and compare the outcome, the state of each
 * item and the listed groups. The later ones call `qaExchangeToCard` directly to check titles and
 * sections.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';

import { mira, openTestPhone, type TestPhone, tomas, webPage } from '../testPhone.ts';
import { registerMobileQaDrain, registerMobileQaIpc } from './channels.ts';
import { qaExchangeToCard } from './qaCards.ts';

let phone: TestPhone;
const drain = () => phone.router.request('mobile-qa:drain-now', {});

/**
 * `more` is spread last, so a test can replace any default field, such as the question.
 */
const exchange = (id: string, briefDate = '2027-01-12', more = {}) => ({
  id,
  briefDate,
  at: '2027-01-12T08:00:00.000Z',
  question: `${id}?`,
  answerMarkdown: '57.',
  spokenAnswer: '57',
  deferToDesktop: true,
  freshnessNote: 'as of last night',
  ...more,
});

afterEach(() => vi.restoreAllMocks());
beforeEach(async () => {
  vi.spyOn(console, 'log').mockReturnValue();
  phone = await openTestPhone();
  registerMobileQaIpc(phone.router, phone);
  registerMobileQaDrain(phone.router, phone);
  await phone.signIn(mira);
  // Signing in starts a drain by itself. Waiting for its event keeps it from overlapping with the
  // drain that a test requests, which would otherwise get `IN_FLIGHT`.
  await vi.waitFor(() => expect(phone.events).toHaveLength(1));
});

test('what the phone settled is stored by day, acknowledged, and never stored twice', async () => {
  const { mailbox } = phone.web.backEnd.phone;
  const put = (payload: ReturnType<typeof exchange>) =>
    mailbox.put(mira.id, 'qa-exchange', payload);
  const rows = [exchange('old', '2026-12-30'), exchange('new'), exchange('newer')].map(put);
  // Without a day, this exchange can't be assigned to a group. It is fetched but neither saved nor
  // acknowledged.
  const broken = put(exchange('broken', ''));
  const question = phone.ask(mira, 'question');
  mailbox.put(tomas.id, 'qa-exchange', exchange('his'));

  // Only the acknowledgement fails, after the cards were saved. The items therefore stay pending
  // and come back in the next drain.
  phone.interfere = (route) => (route === 'dispatch/ack' ? webPage() : undefined);
  // Five items belong to Mira: three good exchanges, the broken one and the question. Only the
  // question is of another kind; the broken one still counts as an exchange.
  const counts = { fetched: 5, unknownKinds: 1 };
  expect(await drain()).toEqual({
    ok: false,
    ...counts,
    saved: 3,
    skippedExisting: 0,
    acked: 0,
    errorCode: 'ACK_NETWORK',
  });
  phone.interfere = () => undefined;
  // Not awaited, so the next request arrives while this drain is running. This one finds the three
  // cards already stored, skips them and still acknowledges them, which finally settles the items.
  const overlapping = drain();
  expect(await drain()).toMatchObject({ errorCode: 'IN_FLIGHT' });
  expect(await overlapping).toEqual({
    ok: true,
    ...counts,
    saved: 0,
    skippedExisting: 3,
    acked: 3,
  });
  expect(rows.map(({ state }) => state)).toEqual(['settled', 'settled', 'settled']);
  expect([broken.state, question.state]).toEqual(['queued', 'queued']);

  const { groups } = await phone.history(mira);
  expect(
    groups.map((group) => [group.briefDate, group.cards.map(({ card }) => card['id'])]),
  ).toEqual([
    ['2027-01-12', ['new', 'newer']],
    ['2026-12-30', ['old']],
  ]);
  expect(groups[0]?.cards[0]?.card).toMatchObject({ deferToDesktop: true, source: 'mobile' });
  expect((await phone.history(tomas)).groups).toEqual([]);
  expect(await phone.router.request('mobile-qa:list', { userId: '' })).toEqual({
    ok: false,
    error: 'userId required',
  });
});

test('exchanges are only stored for the user they belong to', async () => {
  // The account is signed in as Mira while the page works for Tomas. The drain must stop before
  // reading anything, or her exchange could land in his history.
  const row = phone.web.backEnd.phone.mailbox.put(mira.id, 'qa-exchange', exchange('hers'));
  phone.account.userNamed(tomas.id);
  expect(await drain()).toMatchObject({ errorCode: 'NO_USER' });
  expect(row.state).toBe('queued');
  expect((await phone.history(tomas)).groups).toEqual([]);
  // Continues automatically as soon as the page works for her again.
  phone.account.userNamed(mira.id);
  await vi.waitFor(() => expect(row.state).toBe('settled'));
  expect((await phone.history(mira)).groups).toHaveLength(1);
});

// Eighty characters fit unchanged. The second question has 81 after trimming, and no space is left
// before the ellipsis. In the third, the emoji takes the 79th and 80th UTF-16 units; keeping 79
// units to make room for the ellipsis would split it, so it is dropped whole.
test.each([
  ['x'.repeat(80), 'x'.repeat(80)],
  [`  ${'x'.repeat(77)}  zz`, `${'x'.repeat(77)}…`],
  [`${'x'.repeat(78)}🦊 and more`, `${'x'.repeat(78)}…`],
])('the question "%s" has the title "%s"', (question, title) => {
  const card = qaExchangeToCard(exchange('q', '2027-01-12', { question }));
  expect(card).toMatchObject({ title, requestedQuery: question });
});

test('an answer is split into sections at its headings', () => {
  const answerMarkdown =
    'It is 57.\n\n# Where\n- in orders\n* in refunds\n1. both\n#12 is the ticket\n## Next\n';
  // Text before the first heading forms a section without one, and a heading with nothing below it
  // keeps an empty list. Bullet signs are removed but numbers stay, and `#12` is no heading
  // because no space follows the sign.
  expect(qaExchangeToCard(exchange('q', '2027-01-12', { answerMarkdown })).sections).toEqual([
    { items: ['It is 57.'] },
    { heading: 'Where', items: ['in orders', 'in refunds', '1. both', '#12 is the ticket'] },
    { heading: 'Next', items: [] },
  ]);
});

test.each([
  ['code', '```ts\nif (a) {\n  # b\n\n  - c\n}\n```'],
  ['code with a fence in it', '````md\n```\n  a\n```\n````'],
  ['code that was cut off', '```\n  a'],
])('%s stays a single, unchanged item', (_name, code) => {
  // Writes the same code as a list item, with Windows line endings and each further line indented
  // by two spaces. Exactly that indentation must go: `  a` becomes `    a` here and has to come
  // back as `  a`.
  const inList = `- ${code.replaceAll('\n', '\r\n  ')}`;
  for (const written of [code, inList]) {
    const answerMarkdown = `Run this:\n${written}\n`;
    const { sections } = qaExchangeToCard(exchange('q', '2027-01-12', { answerMarkdown }));
    expect(sections).toEqual([{ items: ['Run this:', code] }]);
  }
});
