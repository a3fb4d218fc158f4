/*
 * Turns steps of a session into list items for the timeline. `showStep` handles a single step and
 * leaves diffs to `showDiff`, while lookups go through `showLookups`, which takes a whole row of
 * them at once. Nothing is remembered between calls: when another lookup joins a row, the timeline
 * calls `showLookups` again with the longer row and replaces the old item.
 */
import { el } from '../../../ui/elements.ts';
import type { CodingStepEvent, DiffStep, LookupStep } from '../record/codingStep.ts';
import { diffLines } from '../record/stepText.ts';
import { exitCodeOf } from '../record/testOutcome.ts';

/** Returns one entry of the timeline: its sign in the margin, then its content. */
function entry(sign: string, className: string, ...children: (Node | string)[]): HTMLElement {
  return el(
    'li',
    { className },
    el('span', { className: 'sign' }, `${sign} `),
    el('div', {}, ...children),
  );
}

/** Returns undefined for steps that only a newer version of the program knows. */
export function showStep(step: Exclude<CodingStepEvent, LookupStep>): HTMLElement | undefined {
  switch (step.type) {
    case 'message':
      return entry('💬', 'text', step.text);
    case 'input':
      return entry('🗣', 'text input', step.text);
    case 'command': {
      const { cmd, outputHead } = step;
      const exitCode = exitCodeOf(step);
      // Only 0 earns the tick. An exit code of 2 gives " (exit 2)", and a missing one adds
      // nothing.
      const end = exitCode === 0 ? ' ✓' : exitCode ? ` (exit ${exitCode})` : '';
      const summary = el('summary', {}, el('code', {}, cmd), end);
      return entry('▶', '', el('details', {}, summary, el('pre', {}, outputHead)));
    }
    case 'approval': {
      const { command, approved } = step;
      return entry('✋', '', el('code', {}, command), ` → ${approved ? 'approved' : 'denied'}`);
    }
    case 'question':
      return entry(
        '❓',
        'text',
        step.question,
        el('div', { className: 'input' }, `↳ ${step.answer}`),
      );
    case 'commit': {
      const { sha, message, files } = step;
      return entry(
        '✅',
        'text',
        `Committed ${sha}: ${message} (${files} ${files === 1 ? 'file' : 'files'})`,
      );
    }
    case 'diff_block':
      return showDiff(step);
    default:
      // A new step type without a case above fails the type check here.
      step satisfies never;
      return undefined;
  }
}

function showDiff(step: DiffStep): HTMLElement {
  const { file, created, summary, truncatedLines } = step;
  const name = `${file}${created ? ' (new)' : ''}`;
  if (summary !== undefined) {
    // A summary that already begins with the path is shown alone, so that the path doesn't appear
    // twice. Otherwise `a.lock` with the summary "3 changes" becomes "a.lock — 3 changes".
    return entry('📝', '', summary.startsWith(file) ? summary : `${name} — ${summary}`);
  }
  const lines = diffLines(step).map((line) => el('span', { className: kindOf(line) }, line));
  if (truncatedLines) {
    lines.push(el('span', { className: 'hunk' }, `… +${truncatedLines} more lines`));
  }
  // Without any lines, the name stands alone instead of above an empty box. The line about
  // truncation counts too, so a diff that has only that still gets its box.
  if (lines.length === 0) return entry('📝', '', name);
  return entry('📝', '', name, el('pre', { className: 'diff' }, ...lines));
}

function kindOf(line: string): string {
  if (line.startsWith('@@')) return 'hunk';
  if (line.startsWith('-')) return 'removed';
  return line.startsWith('+') ? 'added' : '';
}

/** Returns one entry for lookups that follow each other. */
export function showLookups(lookups: readonly LookupStep[]): HTMLElement {
  // One lookup becomes a plain line; three become "Checked 3 sources" with all three in a foldable
  // list. An empty array would give an entry without text.
  const [only = '', ...more] = lookups.map(lineOf);
  if (more.length === 0) return entry('🔎', 'quiet', only);
  return entry(
    '🔎',
    '',
    el(
      'details',
      {},
      el('summary', {}, `Checked ${lookups.length} sources`),
      el('ul', {}, ...[only, ...more].map((line) => el('li', {}, line))),
    ),
  );
}

function lineOf({ tool, query, ok, empty }: LookupStep): string {
  // Failure takes precedence: `empty` only matters if `ok` is true.
  const outcome = ok ? (empty ? ' (nothing found)' : '') : ' (failed)';
  return `${tool}${query ? `: ${query}` : ''}${outcome}`;
}
