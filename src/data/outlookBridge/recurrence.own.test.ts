/*
 * Checks how recurrence rules are expanded into dated occurrences, and how the records that carry
 * such rules are parsed. Most cases lay a few fields over one shared base series and compare only
 * the month and day of each result. Another test expands random series and compares them with a
 * slow walk from the start. Some tests change the process's time zone, which all dates here depend
 * on, so a hook puts it back after each test.
 */
import { afterEach, expect, test } from 'vitest';

import { toLocalISO } from '../../shared/localTime.ts';
import { expandRecurrenceRule, parseMastersOutput, type RecurringMaster } from './recurrence.ts';
import { randomMaster, randomWindow, seededRandom, walkFromStart } from './testRecurrence.ts';

/**
 * Read once when the module loads, before a test changes the zone.
 */
const zoneBefore = process.env['TZ'];
afterEach(() => {
  // Assigning undefined would store the text "undefined", so a variable that was not set has to be
  // deleted.
  if (zoneBefore === undefined) delete process.env['TZ'];
  else process.env['TZ'] = zoneBefore;
});

/**
 * Without overrides this is 09:00 to 10:00 every day from a Monday, without end. No weekday is set
 * and the ordinal is 0, so weekly and relative cases have to bring their own.
 */
const SERIES: RecurringMaster = {
  masterId: '7',
  title: '',
  isAllDay: false,
  startHour: 9,
  startMinute: 0,
  durationMin: 60,
  type: 'daily',
  interval: 1,
  recStartY: 2026,
  recStartMo: 6,
  recStartD: 1,
  daysOfWeek: Array<boolean>(7).fill(false),
  ordinal: 0,
  endType: 'none',
  endCount: 0,
  endY: 0,
  endMo: 0,
  endD: 0,
  body: '',
};
/**
 * Index 0 is Sunday, so on(1, 2, 4) sets the flags of Monday, Tuesday and Thursday.
 */
const on = (...weekdays: number[]) => SERIES.daysOfWeek.map((_, day) => weekdays.includes(day));

/**
 * Returns the local days, between the first and the last one, of a series that starts on 1 June 2026.
 */
function daysOf(series: Partial<RecurringMaster>, from: string, to: string): string[] {
  // With a time but no offset, the text is parsed as local midnight. A date alone would be read as
  // UTC. The last day itself is outside the window.
  const [start, end] = [new Date(`${from}T00:00`), new Date(`${to}T00:00`)];
  // Cuts "06-01" out of "2026-06-01T09:00". The year is lost, so 29 February of 2028 and of 2032
  // give the same text twice.
  return expandRecurrenceRule({ ...SERIES, ...series }, start, end).map(({ startAt }) =>
    toLocalISO(new Date(startAt)).slice(5, 10),
  );
}

// In the fortnightly case the series starts on Tuesday 2 June, in the week of Sunday 31 May.
// Monday 1 June is before the start, the week of 7 June is skipped, and the week of 14 June gives
// the 15th, 16th and 18th. In the case of five days, three are over before the window opens but
// still count. A month without a 31st uses up none of the three occurrences. In the last case,
// Monday and Wednesday are no known kind of day, so Monday alone counts.
test.each<[string, Partial<RecurringMaster>, string, string, string[]]>([
  ['every other day', { interval: 2 }, '2026-06-01', '2026-06-06', ['06-01', '06-03', '06-05']],
  [
    'two days of every other week, from Sunday on',
    { type: 'weekly', interval: 2, recStartD: 2, daysOfWeek: on(1, 2, 4) },
    '2026-05-01',
    '2026-06-20',
    ['06-02', '06-04', '06-15', '06-16', '06-18'],
  ],
  [
    'five days in total',
    { endType: 'count', endCount: 5 },
    '2026-06-04',
    '2026-07-01',
    ['06-04', '06-05'],
  ],
  ['no day at all', { endType: 'count' }, '2026-06-01', '2026-06-09', []],
  [
    'up to and including a day',
    { endType: 'date', endY: 2026, endMo: 6, endD: 2 },
    '2026-06-01',
    '2026-06-09',
    ['06-01', '06-02'],
  ],
  [
    'the 31st, three times',
    { type: 'absolute monthly', recStartMo: 5, recStartD: 31, endType: 'count', endCount: 3 },
    '2026-05-01',
    '2027-05-01',
    ['05-31', '07-31', '08-31'],
  ],
  [
    '29 February',
    { type: 'absolute yearly', recStartY: 2024, recStartMo: 2, recStartD: 29 },
    '2025-01-01',
    '2033-01-01',
    ['02-29', '02-29'],
  ],
  [
    'the last Friday of the month',
    { type: 'relative monthly', ordinal: 5, daysOfWeek: on(5) },
    '2026-06-01',
    '2026-09-01',
    ['06-26', '07-31', '08-28'],
  ],
  [
    'the last working day of the month',
    { type: 'relative monthly', ordinal: 5, daysOfWeek: on(1, 2, 3, 4, 5) },
    '2026-06-01',
    '2026-09-01',
    ['06-30', '07-31', '08-31'],
  ],
  [
    'the first day of the weekend, each month',
    { type: 'relative monthly', ordinal: 1, daysOfWeek: on(0, 6) },
    '2026-06-01',
    '2026-09-01',
    ['06-06', '07-04', '08-01'],
  ],
  [
    'the second Monday, twice, although that of the first month is before the start',
    {
      type: 'relative monthly',
      recStartMo: 1,
      recStartD: 20,
      ordinal: 2,
      daysOfWeek: on(1),
      endType: 'count',
      endCount: 2,
    },
    '2026-01-01',
    '2026-06-01',
    ['02-09', '03-09'],
  ],
  [
    'the "0th" Friday',
    { type: 'relative monthly', daysOfWeek: on(5) },
    '2026-06-01',
    '2027-01-01',
    [],
  ],
  [
    'the second Monday of June, by a rule of another name',
    { type: 'relative yearly', ordinal: 2, daysOfWeek: on(1, 3) },
    '2026-06-01',
    '2028-01-01',
    ['06-08', '06-14'],
  ],
])('%s', (_, series, from, to, days) => {
  expect(daysOf(series, from, to)).toEqual(days);
});

test('a series keeps its time of day when the clocks change', () => {
  process.env['TZ'] = 'America/New_York';
  // Created after the zone is set, because this constructor uses local time. Months start at 0
  // here, so the window covers 31 October and 1 November.
  const [start, end] = [new Date(2026, 9, 31), new Date(2026, 10, 2)];
  const body = 'Join: https://acme.zoom.us/j/5?pwd=1';
  // New York's clocks go back on 1 November 2026, so 09:00 is 13:00 UTC on the first day and 14:00
  // UTC on the second. Only the listed fields are compared, but the number of occurrences has to
  // match.
  expect(expandRecurrenceRule({ ...SERIES, body }, start, end)).toMatchObject([
    {
      id: '7::2026-10-31T13:00:00.000Z',
      title: '(untitled event)',
      endAt: '2026-10-31T14:00:00.000Z',
      seriesMasterId: '7',
      onlineMeetingUrl: 'https://acme.zoom.us/j/5?pwd=1',
    },
    { startAt: '2026-11-01T14:00:00.000Z', endAt: '2026-11-01T15:00:00.000Z' },
  ]);
});

test.each(['Australia/Sydney', 'America/New_York'])(
  'finds the same occurrences in a window as a walk from the start of the series, in %s',
  (zone) => {
    process.env['TZ'] = zone;
    // Both zone names have 16 characters, so both runs try the same series and the same local
    // windows.
    const random = seededRandom(zone.length);
    let found = 0;
    for (let n = 0; n < 400; n += 1) {
      const master = randomMaster(random);
      const { start, end } = randomWindow(random);
      const starts = expandRecurrenceRule(master, start, end).map(({ startAt }) => startAt);
      // The message holds the series and the start of the window, so that a failing case can be
      // repeated alone.
      expect(starts, JSON.stringify({ master, start })).toEqual(
        walkFromStart(master, start, end).map((date) => date.toISOString()),
      );
      found += starts.length;
    }
    // Two empty lists are equal too, so this makes sure that enough windows contained an
    // occurrence.
    expect(found).toBeGreaterThan(300);
  },
);

test('reads the rules that the client returns', () => {
  // The three rows hold 11, 10 and 6 fields, 27 together. The interval "0" is raised to 1, and the
  // second weekday flag is Monday's.
  const rule = [
    ['12', 'Sync', '0', '9', '5', '30', 'weekly', '0', '2026', '6', '1'],
    ['0', '1', '0', '0', '0', '0', '0', '0', '0', '0'],
    ['count', '4', '0', '0', '0', 'body'],
  ].flat();
  const record = (fields: string[]) => `${fields.join('\u001F')}\u001E`;
  // Replaces fields 21 to 25, which describe the end of the series, and leaves the body at 26.
  const untilJune30 = rule.toSpliced(21, 5, 'date', '0', '2026', '6', '30');
  // The second record has only 26 fields and is left out of the result. The third has an unknown
  // end type, which is read as "none".
  const output = [rule, rule.slice(1), rule.with(21, 'never'), untilJune30].map(record).join('');
  const master = {
    ...SERIES,
    masterId: '12',
    title: 'Sync',
    startMinute: 5,
    durationMin: 30,
    type: 'weekly',
    daysOfWeek: on(1),
    endCount: 4,
    body: 'body',
  };
  // The line break after the last record must not become another series.
  expect(parseMastersOutput(`${output}\n`)).toEqual([
    { ...master, endType: 'count' },
    master,
    { ...master, endType: 'date', endCount: 0, endY: 2026, endMo: 6, endD: 30 },
  ]);
});
