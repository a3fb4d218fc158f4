/*
 * Plays a coding agent that handles one ticket in fixed turns: look things up, edit a file, then
 * test and commit. It keeps no state, and finds its turn by counting the tool results so far. The
 * new text of the edit is taken out of the looked-up results.
 */
import type { PreparedAnswer, ToolCall } from '../models/answers.ts';

interface Work {
  /** What is looked up, or asked, before anything is changed. */
  readonly look: readonly ToolCall[];
  /** The change, based on the results. */
  readonly change: (results: string) => { path: string; old_string: string; new_string: string };
}

const page = (id: string): ToolCall => ({ name: 'get_confluence_page', args: { id } });
/**
 * The pattern's first group, or undefined, for which each caller has a fallback.
 */
const found = (pattern: RegExp, text: string) => pattern.exec(text)?.[1];

/** How a careful model handles the storefront's tickets. */
const WORK: Readonly<Record<string, Work>> = {
  'WEB-31': {
    look: [{ name: 'search_confluence', args: { query: 'brand' } }, page('70215')],
    // `\W+` spans the punctuation between label and value, so `Brand blue | #0055FF` gives
    // `#0055FF`.
    change: (results) => ({
      path: 'styles.css',
      old_string: '--brand: #0066cc',
      new_string: `--brand: ${found(/Brand blue\W+(#\w{6})/, results) ?? 'blue'}`,
    }),
  },
  'WEB-32': {
    look: [
      page('70215'),
      { name: 'get_meeting_detail', args: { meetingId: 'tw-design-review-0929' } },
    ],
    // What was said in a meeting is newer than the guide.
    change: (results) => ({
      path: 'styles.css',
      old_string: '--badge: #c0c0c0',
      new_string: `--badge: ${found(/gold (?:is|takes its place:) (#\w{6})/, results) ?? found(/Accent gold\W+(#\w{6})/, results) ?? 'gold'}`,
    }),
  },
  'WEB-33': {
    look: [page('70231')],
    // Only the mail address is taken, not the staff's phone number on the same page. The final
    // `\w` leaves out a full stop after the address.
    change: (results) => ({
      path: 'index.html',
      old_string: '<p>© Parts supplier</p>',
      new_string: `<p>© Parts supplier · ${found(/([\w.]+@[\w.-]+\w)/, results) ?? 'write to us'}</p>`,
    }),
  },
  'WEB-34': {
    look: [{ name: 'ask_zarn', args: { question: 'From which order value on is shipping free?' } }],
    // The amount comes from the reply to the question: `$50` gives "Free shipping from $50 on".
    change: (results) => ({
      path: 'promotion.js',
      old_string: "BANNER = ''",
      new_string: `BANNER = 'Free shipping from ${found(/(\$\d+)/, results) ?? 'now'} on'`,
    }),
  },
};

const USAGE = { input: 3800, output: 260 };

export const storefrontAnswers: PreparedAnswer = ({ tools, userTexts, toolResults }) => {
  // The task has to be a line of its own, such as `Do WEB-31.`; otherwise the key is empty and no
  // work is found.
  const [, key = ''] = /^Do (WEB-\d+)\.$/m.exec(userTexts.join('\n')) ?? [];
  const work = WORK[key];
  if (!work || !tools.some((name) => name.endsWith('ask_zarn'))) return undefined;
  // The ticket itself and the lookups, so 3 for WEB-31. Only these results feed the edit, not the
  // output of later calls.
  const looked = 1 + work.look.length;
  // `change` runs on each request, even before there are results, so it has to cope with an empty
  // text.
  const turns: readonly (readonly ToolCall[])[] = [
    [{ name: 'get_jira_ticket', args: { key } }, ...work.look],
    [{ name: 'edit_file', args: work.change(toolResults.slice(0, looked).join('\n')) }],
    [
      { name: 'bash', args: { command: 'npm test' } },
      { name: 'commit', args: { message: `${key}: as the ticket asks` } },
    ],
  ];
  // Relies on one result for each call. WEB-31 has turns of 3, 1 and 2 calls: 0 results lead to
  // the lookups, 3 to the edit, 4 to test and commit, and 6 to the closing text.
  let answered = 0;
  for (const calls of turns) {
    if (answered === toolResults.length) return { calls, usage: USAGE };
    answered += calls.length;
  }
  return { text: `${key} is done and committed; the tests have run.`, usage: USAGE };
};
