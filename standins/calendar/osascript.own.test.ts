import { delimiter } from 'node:path';

import { afterEach, expect, test, vi } from 'vitest';

import { buildCalendar } from '../../scripts/bundles/standins.ts';
import { resolveCurrentAttendeeNames } from '../../src/agent/asr/roster/currentAttendees.ts';
import { calendarService } from '../../src/data/outlookBridge/calendarService.ts';
import { newTestFolder } from '../../src/shared/testFolder.ts';
import { SCRIPT } from '../sampleMeeting/script.ts';

const pathBefore = process.env['PATH'];
afterEach(() => {
  // The environment outlives a test, even a failed one.
  process.env['PATH'] = pathBefore;
});

test('the program finds the people of the sample meeting in the calendar, at any hour', async () => {
  const folder = await buildCalendar(newTestFolder());
  process.env['PATH'] = [folder, pathBefore].join(delimiter);
  const people = await resolveCurrentAttendeeNames(calendarService, Date.now());
  expect(people.toSorted()).toEqual([...new Set(SCRIPT.map(({ speaker }) => speaker))].toSorted());

  const week = await calendarService.listRange(0, 7);
  expect(week.filter(({ title }) => title === 'Order service')).toHaveLength(7);
  expect(week.length).toBeGreaterThan(10);
  const logged = vi.spyOn(console, 'error').mockReturnValue();
  // No event has this id, so the script fails.
  expect(await calendarService.attendeeNamesForEvent('1')).toEqual([]);
  expect(logged).toHaveBeenCalledWith(expect.stringContaining('whose id = 1'));
  logged.mockRestore();
});
