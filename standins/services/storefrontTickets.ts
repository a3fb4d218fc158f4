import { daysAgo, PRIYA } from './people.ts';
import type { Ticket } from './tickets.ts';

const ticket = (key: string, summary: string, age: number, ...description: string[]): Ticket => ({
  key,
  summary,
  type: 'Task',
  status: 'To Do',
  priority: 'Medium',
  created: daysAgo(age, 9, 40),
  updated: daysAgo(age, 9, 40),
  reporter: PRIYA.name,
  labels: ['storefront'],
  description,
});

/** Small tasks for the coding agent. Each needs a fact that isn't in it. */
export const STOREFRONT_TICKETS: readonly Ticket[] = [
  ticket(
    'WEB-31',
    'Use the new brand colour',
    9,
    'Links and buttons still have the old blue. They get the one of the brand guide.',
  ),
  ticket(
    'WEB-32',
    'Sale badge in our accent gold',
    8,
    'The badge is grey. It gets the accent gold.',
  ),
  ticket(
    'WEB-33',
    'Tell customers in the footer how to reach support',
    8,
    'Customers find no address on the page.',
  ),
  ticket(
    'WEB-34',
    'Announce free shipping in the spring promotion',
    5,
    'The banner says from which order value on shipping is free.',
  ),
];
