/*
 * Tests the search for past meetings from the stored records to the printed hits: what is found,
 * what stays out, and whether later changes are noticed. `archiveOfThree` gives several tests the
 * same start, and its `search` picks the ids out of the text, in the order of the hits. Repeated
 * searches on one connection matter here, since records and documents are kept between them.
 */
import { expect, test } from 'vitest';

import { asMeetingId } from '../../shared/ids.ts';
import type { UnknownRecord } from '../../shared/input.ts';
import { searchPastMeetingsImpl } from './searchPastMeetings.ts';
import { searchTranscriptImpl } from './searchTranscript.ts';
import { newTestArchive } from './testArchive.ts';

/**
 * The first meeting has an analysis and a calendar entry, the second only an analysis, and the
 * third only a card. The phone answer contains the same words but isn't a meeting, so it must
 * never be found.
 */
async function archiveOfThree() {
  const archive = newTestArchive();
  const { deps, analyse, inSeries, addCard } = archive;
  await analyse('m1', { summary: 'The retry worker', topics: [{ name: 'Warehouse orders' }] });
  await inSeries('m1', 'Order service sync', '2026-05-29T11:00:00.000Z');
  await analyse('m2', { summary: 'Nothing', actions: [{ action: 'Count orders', owner: 'Mira' }] });
  // The number and the plain text aren't valid content. They are skipped, while the rest of the
  // card stays searchable, and the line break comes out as a space.
  const sections = [{ heading: 'Kafka', items: ['lag of the\nwarehouse', 7] }, 'broken'];
  await addCard('m3', { title: 'Outage', sections });
  await addCard('mobile-qa:2026-06-01', { title: 'warehouse orders' });
  const search = async (args: UnknownRecord) => {
    const { ok, text, resultCount } = await searchPastMeetingsImpl(args, deps);
    return {
      ok,
      resultCount,
      text,
      ids: text.match(/(?<=meetingId: )[^)]+/g) ?? [],
    };
  };
  return { ...archive, search };
}

test('finds meetings by title, analysis and cards, but never by earlier phone answers', async () => {
  const { search } = await archiveOfThree();
  // One matching word is enough: m2 has no "warehouse" and m3 has no "order". The word "order"
  // also finds "orders", and m1, which has both words, comes first.
  expect(await search({ query: ' warehouse order ' })).toMatchObject({
    ok: true,
    resultCount: 3,
    ids: ['m1', 'm2', 'm3'],
    text: `3 matching meeting(s), best match first. Use get_meeting_detail with a meetingId for the full summary and cards.
- [2026-05-29] Order service sync (meetingId: m1)
  Order service sync The retry worker Warehouse orders
- [2026-06-01] Meeting on 2026-06-01 (meetingId: m2)
  Meeting on 2026-06-01 Nothing Count orders Mira
- [unknown date] Meeting on unknown date (meetingId: m3)
  Meeting on unknown date Outage Kafka lag of the warehouse`,
  });
  // m2 is dated 1 June, one day after the range ends. m3 has no date and isn't filtered out.
  const bounds = { dateFrom: '2026-05-29', dateTo: '2026-05-31' };
  expect((await search({ query: 'warehouse orders', ...bounds })).ids).toEqual(['m1', 'm3']);
  expect((await search({ query: 'warehouse', dateFrom: '2026-05-30' })).ids).toEqual(['m3']);
  // A query of nothing but punctuation is a search without hits, whereas a blank one is refused as
  // an error.
  expect(await search({ query: '?!' })).toMatchObject({
    ok: true,
    resultCount: 0,
    text: 'No meetings matched "?!". Try fewer or broader keywords.',
  });
  expect(await search({ query: '  ' })).toMatchObject({ ok: false });
  expect(await searchPastMeetingsImpl({ query: 'orders' }, undefined)).toMatchObject({ ok: false });
});

test('the current meeting doesn’t count as past until it has been written up', async () => {
  const { deps, addCard, analyse, say } = newTestArchive();
  await addCard('m1', { title: 'Kafka lag' });
  await addCard('m2', { title: 'Kafka lag' });
  await say('m1', '2026-06-01T11:00:00.000Z', ['Callum: Kafka lags again.']);
  // Looks at the same archive from inside m1, which so far has a card and speech but no analysis.
  const during = { ...deps, currentMeeting: 'm1' } as const;
  const find = async () => (await searchPastMeetingsImpl({ query: 'kafka' }, during)).text;
  expect(await find()).toMatch(/^1 matching.*meetingId: m2/s);
  // What was said in it can be looked up.
  const said = await searchTranscriptImpl({ query: 'kafka' }, during);
  expect(said.text).toContain('[2026-06-01] Meeting on 2026-06-01 — Callum: "Kafka lags');
  // With an analysis the meeting counts as past, even while it is still the current one.
  await analyse('m1', { summary: 'Kafka' });
  expect(await find()).toContain('meetingId: m1');
});

test('notices every change between two searches', async () => {
  const { deps, search, analyse, inSeries, addCard } = await archiveOfThree();
  const find = async (query: string) => (await search({ query })).ids;
  expect(await find('postgres')).toEqual([]);
  await analyse('m1', { summary: 'Postgres' });
  // The new analysis replaces the old one in the document, so "retry" no longer finds m1.
  expect([await find('postgres'), await find('retry')]).toEqual([['m1'], []]);
  // Only the title of m2 changes here, and that alone must renew its document.
  await inSeries('m2', 'Postgres migration', '2026-06-01T11:00:00.000Z');
  await addCard('m4', { id: 'own', title: 'Postgres upgrade' });
  expect((await find('postgres')).toSorted()).toEqual(['m1', 'm2', 'm4']);

  // Storing the same card id under m5 moves the card, so m4 must no longer be found by it.
  await addCard('m5', { id: 'own', title: 'Moved' });
  expect([await find('upgrade'), await find('moved')]).toEqual([[], ['m5']]);
  // m5 now has cards of two users. The searches below switch from one user to the other and back,
  // and each must see only text from their own cards.
  await addCard('m5', { title: 'Secret of somebody else' }, 'callum');
  expect(await find('secret')).toEqual([]);
  const theirs = await searchPastMeetingsImpl({ query: 'secret' }, { ...deps, userId: 'callum' });
  expect(theirs.resultCount).toBe(1);
  expect(await find('secret')).toEqual([]);
  // Deletes the card with plain SQL instead of a function of the store, and the search still has
  // to notice.
  deps.db.exec(`DELETE FROM surfacing_cards WHERE card_id = 'own'`);
  expect(await find('moved')).toEqual([]);
});

test('skips records and cards that can’t be read', async () => {
  const { deps, search, analyse } = await archiveOfThree();
  await analyse('m1', { summary: 'a newer one' });
  // Cuts the newest record off in the middle of its JSON. The earlier analysis of m1 then stays
  // valid, so "retry worker" finds it, while "outage" finds nothing because the card of m3 is
  // damaged too.
  deps.db.exec(`UPDATE memory_records SET payload = '{"meetingId": "m1", "ana'
                WHERE seq = (SELECT max(seq) FROM memory_records)`);
  deps.db.exec(`UPDATE surfacing_cards SET payload = '{' WHERE meeting_id = 'm3'`);
  expect((await search({ query: 'retry worker, outage' })).ids).toEqual(['m1']);
});

test('shows the best twenty of many', async () => {
  const { deps, analyse } = newTestArchive();
  // All 25 meetings match, so only the limit can reduce the hits to 20.
  for (let n = 0; n < 25; n += 1) await analyse(asMeetingId(`m${n}`), { summary: 'budget' });
  expect((await searchPastMeetingsImpl({ query: 'budget' }, deps)).resultCount).toBe(20);
});
