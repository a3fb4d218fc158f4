/*
 * Supplies the storefront's tickets as fixed data, with dates that count back from the day the
 * module loads. A small builder fills in what they have in common, and the stories spread its
 * result and then override the type and, for a finished one, the status and resolution. The keys
 * of two stories and the description of one come from the refinement module, so a change there
 * also changes the tickets here.
 */
import {
  AC_BEFORE,
  TICKET,
  ticketDescription,
} from '../../src/devTools/refinement/refinementTicket.ts';
import { daysAgo, PRIYA } from './people.ts';
import type { Ticket } from './ticket.ts';

/**
 * Builds an open task that was created and last updated at 9:40, the given number of days ago: an
 * age of 9 means nine days back. Each further argument becomes one paragraph of the description.
 */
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

/**
 * Small tasks for the coding agent, each of which needs a fact that isn't mentioned in it, and three
 * stories.
 */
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
  {
    ...ticket(
      'WEB-40',
      'API: a product’s data for the quick view',
      20,
      'One request gives a product’s image, name, prices and rating. Nothing on the page calls it yet.',
    ),
    type: 'Story',
    status: 'Done',
    resolution: 'Done',
  },
  {
    ...ticket(
      TICKET.key,
      'Quick view of a product with its rating',
      6,
      ...ticketDescription(AC_BEFORE).split('\n'),
    ),
    type: 'Story',
  },
  // Contradicts the one above, and what was decided about other people's scripts.
  {
    ...ticket(
      TICKET.siblingKey,
      'Reviews drawer',
      5,
      'A tap on a product’s rating, wherever it stands, opens a drawer with all of its reviews.',
      'The drawer is the widget of Starling, who collect our reviews: one script tag on the page.',
    ),
    type: 'Story',
  },
];
