import { CALLUM, HENRIK, MIRA, PRIYA } from '../services/people.ts';

interface Person {
  readonly name: string;
}

/** An event as stored by the calendar's client. */
export interface SampleEvent {
  readonly id: string;
  readonly title: string;
  readonly start: Date;
  readonly minutes: number;
  readonly isAllDay?: boolean;
  readonly text: string;
  readonly organizer: Person;
  readonly attendees: readonly Person[];
}

/** The daily series to which the sample meeting belongs. */
export const ORDER_SERVICE = { id: '4101', title: 'Order service' };

/** Always in progress at the given time, so that the sample meeting can be held at any hour. */
export function orderService(now: Date): SampleEvent {
  return {
    ...ORDER_SERVICE,
    start: hoursAfter(now, 0),
    minutes: 60,
    text: 'Last night first, then what goes into the next release.\nJoin: https://meet.google.com/ord-erse-rvc',
    organizer: HENRIK,
    attendees: [CALLUM, MIRA],
  };
}

/** All other events of the next days. */
export function singleEvents(now: Date): SampleEvent[] {
  return [
    {
      id: '4201',
      title: 'Payment module: refund rules',
      start: workingHour(now, 2),
      minutes: 45,
      text: 'Partial refunds: yes or no?',
      organizer: PRIYA,
      attendees: [HENRIK, MIRA],
    },
    {
      id: '4202',
      title: 'Design of the order list',
      start: workingHour(now, 4),
      minutes: 30,
      text: 'How the order desk shows an order that was sent twice.',
      organizer: MIRA,
      attendees: [PRIYA],
    },
    {
      id: '4203',
      title: 'One-to-one with Henrik',
      start: workingHour(now, 5),
      minutes: 30,
      text: '',
      organizer: HENRIK,
      attendees: [MIRA],
    },
    {
      id: '4204',
      title: 'Warehouse interface',
      start: workingHour(now, 25),
      minutes: 60,
      text: 'Its time-out, and what the retry worker may expect.',
      organizer: CALLUM,
      attendees: [HENRIK, MIRA],
    },
    {
      id: '4205',
      title: 'Release day',
      start: nextTuesday(now),
      minutes: 24 * 60,
      isAllDay: true,
      text: '',
      organizer: HENRIK,
      attendees: [],
    },
  ];
}

function hoursAfter(now: Date, hours: number): Date {
  return new Date(now.getFullYear(), now.getMonth(), now.getDate(), now.getHours() + hours);
}

/** Returns a time this many hours later. If that would be at night, moves it to the next day. */
function workingHour(now: Date, hours: number): Date {
  const start = hoursAfter(now, hours);
  const hour = start.getHours();
  if (hour < 8) return hoursAfter(start, 9);
  return hour < 19 ? start : hoursAfter(start, 14);
}

function nextTuesday(now: Date): Date {
  const days = (2 - now.getDay() + 7) % 7;
  return new Date(now.getFullYear(), now.getMonth(), now.getDate() + days);
}
