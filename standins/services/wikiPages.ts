/*
 * Holds the wiki's content: its spaces, and pages with their text in storage format. The pages
 * refer to spaces by key, and their texts carry the facts that prepared answers look for, so a
 * change of wording here can change what those answers say.
 */
import { CALLUM, daysAgo, HENRIK, MIRA, PRIYA } from './people.ts';

export interface WikiPage {
  /**
   * Compared strictly with a segment of the request's path, so it has to be a string. It is also
   * part of the page's web link.
   */
  readonly id: string;
  /**
   * Has to be the key of an entry in `SPACES`, which is looked up for each reply.
   */
  readonly space: 'ORD' | 'ENG' | 'WEB';
  readonly title: string;
  /**
   * A display name, which searches use as both creator and contributor.
   */
  readonly author: string;
  readonly updated: Date;
  /** In the wiki's storage format. */
  readonly html: string;
}

/**
 * A limited request gets the first entries, so the order here decides which ones are left out.
 */
export const SPACES = [
  {
    key: 'ORD',
    name: 'Order service',
    description: 'Design notes and runbooks of the order team.',
  },
  { key: 'ENG', name: 'Engineering handbook', description: 'How we build, release and operate.' },
  { key: 'WEB', name: 'Storefront', description: 'How the shop looks and speaks.' },
] as const;

/**
 * Builds the wiki's macro for a code block. CDATA lets the text contain `<`, `>` and quotes
 * without escapes, but the text must not contain `]]>`, which would end the section early.
 */
const code = (language: string, text: string) =>
  `<ac:structured-macro ac:name="code"><ac:parameter ac:name="language">${language}</ac:parameter>` +
  `<ac:plain-text-body><![CDATA[${text}]]></ac:plain-text-body></ac:structured-macro>`;

/**
 * The three pages of `ORD` tell one story: the worker tries again after 30 seconds while the
 * warehouse gives up only after 60, so both attempts can succeed. The runbook deals with the
 * doubled orders, and the draft weighs two ways to prevent them. The prepared answers for WEB-31
 * to WEB-33 fetch pages 70215 and 70231 by id and pick out the values after `Brand blue` and
 * `Accent gold` and the mail address, so keep those ids and labels.
 */
export const WIKI_PAGES: readonly WikiPage[] = [
  {
    id: '65601',
    space: 'ORD',
    title: 'Retry worker: how it works',
    author: CALLUM.name,
    updated: daysAgo(210, 11),
    html:
      '<h2>What it does</h2><p>Orders reach the warehouse through one queue. When the warehouse doesn&#39;t answer, the worker sends the order again after 30&nbsp;seconds, five times at most.</p>' +
      '<h2>Settings</h2>' +
      code(
        'yaml',
        'retry:\n  delaySeconds: 30\n  maxAttempts: 5\n  # the warehouse gives up after 60\n',
      ) +
      '<h2>Where it keeps its state</h2><p>In the table <code>order_attempts</code> of the shared database.</p>',
  },
  {
    id: '65714',
    space: 'ORD',
    title: 'Runbook: orders sent to the warehouse twice',
    author: CALLUM.name,
    updated: daysAgo(75, 15, 30),
    html:
      '<ol><li>Pause the worker.</li><li>Count the doubled requests:</li></ol>' +
      code(
        'sql',
        "select request_id, count(*) from order_attempts\nwhere created_at > now() - interval '1 day'\ngroup by request_id having count(*) > 1;",
      ) +
      '<ol><li>Send the warehouse the list of orders, so that it stops packing.</li><li>Ask Payments whether anybody was charged twice.</li></ol>',
  },
  {
    id: '65890',
    space: 'ORD',
    title: 'Decision draft: idempotency keys for orders',
    author: MIRA.name,
    updated: daysAgo(11, 17),
    html:
      '<p>Two ways to keep a second attempt from becoming a second order:</p>' +
      '<ul><li><strong>Longer delay</strong> (60 seconds): no new code, but every real outage lasts longer for the shops.</li>' +
      '<li><strong>Idempotency key</strong>: the request&rsquo;s id stays the same over all attempts, and a unique column ignores the second one.</li></ul>' +
      '<p>Not decided yet. See ORD-421.</p>',
  },
  {
    id: '40112',
    space: 'ENG',
    title: 'Release calendar',
    author: HENRIK.name,
    updated: daysAgo(140, 9),
    html: '<p>Releases go out on <strong>Tuesdays</strong> at 10:00, never before a holiday. A change has to be merged by Monday 16:00.</p>',
  },
  {
    id: '70215',
    space: 'WEB',
    title: 'Brand guide: colours',
    author: PRIYA.name,
    updated: daysAgo(160, 13),
    html: '<table><tr><th>Colour</th><th>Value</th></tr><tr><td>Brand blue</td><td>#0055FF</td></tr><tr><td>Accent gold</td><td>#FFD700</td></tr></table><p>The blue of last year (#0066CC) isn&rsquo;t used any more.</p>',
  },
  {
    id: '70231',
    space: 'WEB',
    title: 'Support contacts',
    author: PRIYA.name,
    updated: daysAgo(95, 10),
    html: '<p>Customers write to <strong>support@parts-supplier.example</strong>.</p><p>For staff only, never on a page: +46 8 555 01 99.</p>',
  },
];
