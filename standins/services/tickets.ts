/*
 * Holds the projects and tickets of the sample issue tracker as fixed data. Tickets refer to each
 * other by key, as a parent, in a list of blocked tickets or within their text, so a renamed key
 * has to change in all these places. Dates count back from the day the module loads, and some fit
 * the sample chat: ORD-430 is created two minutes after the message that reports the incident. The
 * storefront's tickets come from a module of their own and end the list.
 */
import { CALLUM, daysAgo, HENRIK, MIRA, PRIYA } from './people.ts';
import { STOREFRONT_TICKETS } from './storefrontTickets.ts';

/**
 * The storefront's tickets are typed by the interface in ticket.ts. The two are compatible because
 * TypeScript compares shapes, so a required field that is added only here would make the spread at
 * the end of TICKETS fail to compile.
 */
export interface Ticket {
  /**
   * The keys written out below begin with the key of a project, as ORD-412 does with ORD.
   */
  readonly key: string;
  readonly summary: string;
  readonly type: 'Epic' | 'Story' | 'Task' | 'Bug';
  readonly status: 'Backlog' | 'To Do' | 'In Progress' | 'In Review' | 'Done';
  readonly priority: 'Highest' | 'High' | 'Medium' | 'Low';
  readonly created: Date;
  /**
   * Never earlier than the creation in the tickets below. Where there are comments, it equals the
   * time of the last one: 23:40 for ORD-430.
   */
  readonly updated: Date;
  /**
   * The person's name and not the chat id, as for the assignee and the authors of comments.
   */
  readonly reporter: string;
  /**
   * Absent while nobody has taken the ticket, as in ORD-421.
   */
  readonly assignee?: string;
  /**
   * Present on tickets with the status Done, such as PAY-77, and absent from the others.
   */
  readonly resolution?: string;
  /**
   * Absent, and not zero, where there is no estimate, as in the epic ORD-412.
   */
  readonly storyPoints?: number;
  readonly labels?: readonly string[];
  /**
   * The key of the epic that the ticket belongs to: ORD-418, ORD-421 and ORD-423 name ORD-412.
   */
  readonly parent?: string;
  /** Keys of tickets that can't begin before this one is done. */
  readonly blocks?: readonly string[];
  /** In the next release of the order service. */
  readonly isForNextRelease?: boolean;
  /** Paragraphs. */
  readonly description: readonly string[];
  /**
   * From oldest to newest, as the two of ORD-430 show.
   */
  readonly comments?: readonly {
    readonly author: string;
    readonly created: Date;
    readonly text: string;
  }[];
}

/**
 * The const assertion keeps each key and name as a literal type and makes the list read-only.
 */
export const PROJECTS = [
  { key: 'ORD', name: 'Order service' },
  { key: 'PAY', name: 'Payments' },
  { key: 'WEB', name: 'Storefront' },
] as const;

/**
 * The order follows neither key nor date, so code that needs one has to sort. The dates are
 * computed once, so a process that runs past midnight keeps those of the day it started. The
 * figures of the incident, 40 orders and 11 boxes, also appear in the chat thread about it and
 * should change together with that.
 */
export const TICKETS: readonly Ticket[] = [
  {
    key: 'ORD-412',
    summary: 'Move the retry worker off the shared database',
    type: 'Epic',
    status: 'In Progress',
    priority: 'High',
    created: daysAgo(34, 10, 5),
    updated: daysAgo(3, 16, 20),
    reporter: HENRIK.name,
    assignee: MIRA.name,
    labels: ['retry-worker', 'database'],
    description: [
      'The retry worker reads and writes the tables of the order service. A long retry run slows down every shop, and neither side can change a column without the other.',
      'The worker gets a database of its own. Orders reach it through the queue only.',
    ],
  },
  {
    key: 'ORD-418',
    summary: 'New table for retry attempts in the worker’s own database',
    type: 'Story',
    status: 'In Review',
    priority: 'High',
    created: daysAgo(20, 9, 30),
    updated: daysAgo(2, 17, 45),
    reporter: MIRA.name,
    assignee: MIRA.name,
    storyPoints: 5,
    labels: ['retry-worker', 'database'],
    parent: 'ORD-412',
    blocks: ['ORD-421'],
    isForNextRelease: true,
    description: [
      'One row for each attempt: order, request, time, outcome. The column request_id is filled already, but nothing reads it yet.',
    ],
    comments: [
      {
        author: CALLUM.name,
        created: daysAgo(2, 17, 45),
        text: 'Looks good. Can request_id be unique, or do old rows have duplicates?',
      },
    ],
  },
  {
    key: 'ORD-421',
    summary: 'Give each order request an idempotency key',
    type: 'Story',
    status: 'To Do',
    priority: 'Medium',
    created: daysAgo(12, 14, 10),
    updated: daysAgo(6, 11, 0),
    reporter: CALLUM.name,
    storyPoints: 3,
    labels: ['retry-worker', 'warehouse'],
    parent: 'ORD-412',
    description: [
      'The warehouse can’t tell a second attempt from a new order. With a key that stays the same over all attempts, the second one is ignored.',
      'Open: does the key go into the worker’s new table, or into the message to the warehouse as well?',
    ],
  },
  {
    key: 'ORD-423',
    summary: 'Count and remove duplicate requests before the unique constraint',
    type: 'Task',
    status: 'To Do',
    priority: 'Medium',
    created: daysAgo(6, 11, 5),
    updated: daysAgo(6, 11, 5),
    reporter: MIRA.name,
    assignee: MIRA.name,
    storyPoints: 2,
    labels: ['database'],
    parent: 'ORD-412',
    description: [
      'The constraint on request_id can’t be added while duplicates are in the table. Nobody knows how many there are.',
    ],
  },
  {
    key: 'ORD-430',
    summary: 'Retry worker sent forty orders to the warehouse twice',
    type: 'Bug',
    status: 'In Progress',
    priority: 'Highest',
    created: daysAgo(1, 22, 50),
    updated: daysAgo(1, 23, 40),
    reporter: CALLUM.name,
    assignee: CALLUM.name,
    labels: ['incident', 'retry-worker', 'warehouse'],
    description: [
      'The warehouse’s interface took 45 seconds to answer. The worker tries again after 30, before the first attempt has timed out: forty orders arrived twice.',
      'No customer was charged twice: the payment module refuses a second charge for one order (PAY-77). The warehouse packed eleven boxes that nobody had ordered.',
    ],
    comments: [
      {
        author: PRIYA.name,
        created: daysAgo(1, 23, 5),
        text: 'Payments are fine. 40 second charges refused, 0 went through.',
      },
      {
        author: CALLUM.name,
        created: daysAgo(1, 23, 40),
        text: 'Worker paused until the warehouse answers normally again. Eleven boxes are packed, they are being opened now.',
      },
    ],
  },
  {
    key: 'ORD-398',
    summary: 'Raise the retry delay to sixty seconds',
    type: 'Task',
    status: 'Backlog',
    priority: 'Low',
    created: daysAgo(48, 15, 0),
    updated: daysAgo(30, 9, 15),
    reporter: HENRIK.name,
    labels: ['retry-worker'],
    description: [
      'A longer delay would have avoided the doubled orders of the spring. It also makes every real outage a minute longer for the shops.',
    ],
  },
  {
    key: 'PAY-77',
    summary: 'Refuse a second charge for the same order',
    type: 'Story',
    status: 'Done',
    priority: 'High',
    created: daysAgo(90, 10, 0),
    updated: daysAgo(61, 12, 30),
    reporter: PRIYA.name,
    assignee: PRIYA.name,
    resolution: 'Done',
    storyPoints: 5,
    labels: ['payments'],
    description: ['One order can be charged once. Any further charge is answered with the first.'],
  },
  ...STOREFRONT_TICKETS,
];
