/*
 * Turns the passes of a bench run into a Markdown section: a table with one line per question,
 * then a collapsible part with the tools and the answer of its first pass. `renderAnswerResults`
 * sorts the questions once and hands the same order to `tableLine` and `details`. Both reduce a
 * pass to tool names with the same small helpers, so the two parts agree on what counts as a call
 * or an error.
 */
import type { ShortToolName } from '../../core/tools/definitions/access.ts';
import { medianOf } from '../../shared/figures.ts';
import type { PhoneResult } from './askPhone.ts';
import type { EvalQuestion } from './benchFixtures.ts';

/** All passes of one question, in order. */
export interface AnsweredQuestion {
  readonly question: EvalQuestion;
  readonly passes: readonly PhoneResult[];
}

const REPO_READ_TOOLS: readonly ShortToolName[] = [
  'read_file',
  'grep',
  'glob',
  'get_compact_repo_map',
];

export const toolsOf = ({ toolCalls }: PhoneResult) => toolCalls.map(({ tool }) => tool);
export const errorsOf = ({ toolCalls }: PhoneResult) =>
  toolCalls.filter(({ ok }) => !ok).map(({ tool }) => tool);
/**
 * Counts calls, not distinct tools, and includes failed ones: grep, grep, read_file gives 3 repo
 * reads.
 */
const callsOf = (pass: PhoneResult, ...tools: readonly ShortToolName[]) =>
  toolsOf(pass).filter((tool) => tools.some((each) => each === tool)).length;
export const repoReadsOf = (pass: PhoneResult) => callsOf(pass, ...REPO_READ_TOOLS);

/**
 * Formats one run of the bench as Markdown for the results file. The figures only cover passes that
 * were answered.
 */
export function renderAnswerResults(
  answered: readonly AnsweredQuestion[],
  { label, mode, passes }: { label: string; mode: string; passes: number },
): string {
  // `toSorted` returns a copy, so the caller's array keeps its order.
  const inOrder = answered.toSorted((one, other) => (one.question.id < other.question.id ? -1 : 1));
  return [
    '',
    `## Run: ${label}  (mode=${mode}, passes=${passes}, ${new Date().toISOString()})`,
    '',
    '| Q | ok | turns (med) | tools (med) | errors (med) | search_jira | list_repositories | repo reads (med) | dur s (med) |',
    '|---|----|----|----|----|----|----|----|----|',
    ...inOrder.map(tableLine),
    '',
    '<details><summary>tool sequences + answers (pass 1)</summary>',
    '',
    ...inOrder.flatMap(details),
    '</details>',
    '',
  ].join('\n');
}

function tableLine({ question, passes }: AnsweredQuestion): string {
  const answered = passes.filter(({ ok }) => ok);
  const median = (figure: (pass: PhoneResult) => number | undefined, digits?: number) => {
    // A pass without the figure is left out rather than counted as 0: for 3, undefined and 5, the
    // median covers 3 and 5.
    const value = medianOf(answered.flatMap((pass) => figure(pass) ?? []));
    if (Number.isNaN(value)) return '—';
    return digits === undefined ? String(value) : value.toFixed(digits);
  };
  // With 3 answered passes, 0 that searched gives 'no', 3 gives 'YES', and 1 or 2 give 'some'. If
  // none was answered, the test for 0 comes first and gives 'no'.
  const searched = answered.filter((pass) => callsOf(pass, 'search_jira') > 0).length;
  const hasListed = answered.some((pass) => callsOf(pass, 'list_repositories') > 0);
  const cells = [
    question.id,
    answered.length === passes.length ? '✓' : `✗ ${answered.length}/${passes.length}`,
    median(({ turns }) => turns),
    median((pass) => toolsOf(pass).length),
    median((pass) => errorsOf(pass).length),
    searched === 0 ? 'no' : searched === answered.length ? 'YES' : 'some',
    hasListed ? 'YES' : 'no',
    median(repoReadsOf),
    median(({ wallMs }) => wallMs / 1000, 1),
  ];
  return `| ${cells.join(' | ')} |`;
}

function details({ question, passes: [first] }: AnsweredQuestion): string[] {
  // A question without passes keeps its table line but has no details.
  if (!first) return [];
  const { answer, errorCode } = first;
  const errored = errorsOf(first);
  // `||` also replaces an empty answer, which `??` would let through as a blank block.
  const markdown = answer?.answerMarkdown || '(none)';
  // Line breaks in the question become spaces to keep it in one quote line. The error code appears
  // only if there is no spoken answer.
  return [
    `**Q${question.id}** — _${question.note}_`,
    '',
    `> ${question.text.replaceAll('\n', ' ')}`,
    '',
    `- tools: \`${toolsOf(first).join(' → ') || '(none)'}\``,
    ...(errored.length > 0 ? [`- errored: \`${errored.join(', ')}\``] : []),
    `- freshness: ${answer?.freshnessNote || '—'}`,
    `- spoken: ${answer?.spokenAnswer || (errorCode ? `(FAIL ${errorCode})` : '(empty)')}`,
    '',
    '  markdown:',
    '  ```',
    ...markdown.split('\n').map((line) => `  ${line}`),
    '  ```',
    '',
  ];
}
