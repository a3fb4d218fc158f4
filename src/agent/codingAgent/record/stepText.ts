import { shortenText } from '../../../shared/text.ts';
import type { CodingStepEvent, DiffStep } from './codingStep.ts';
import { exitCodeOf } from './testOutcome.ts';

const BRIEF_COMMAND_CHARS = 300;

/**
 * Returns the steps as plain text. A later run of the session gets them in brief: it reads elsewhere what has
 * changed in the files, and here it would no longer find what the engineer has answered.
 */
export function renderSteps(events: readonly CodingStepEvent[], isBrief = false): string {
  return events.flatMap((event) => render(event, isBrief) ?? []).join('\n');
}

function render(event: CodingStepEvent, isBrief: boolean): string | undefined {
  switch (event.type) {
    case 'message':
      return `💬 ${event.text}`;
    case 'input':
      return `🗣 ${event.text}`;
    case 'lookup': {
      const outcome = event.ok ? (event.empty ? '  (nothing found)' : '') : '  (failed)';
      return `🔎 ${event.tool}${event.query ? `: ${event.query}` : ''}${outcome}`;
    }
    case 'command': {
      const exitCode = exitCodeOf(event);
      const end = exitCode === undefined ? '' : `  (exit ${exitCode})`;
      return `▶ ${isBrief ? shortenText(event.cmd, BRIEF_COMMAND_CHARS) : event.cmd}${end}`;
    }
    case 'approval':
      return `✋ Approve? ${event.command} → ${event.approved ? 'approved' : 'denied'}`;
    case 'question':
      return `❓ ${event.question}\n   ↳ ${event.answer}`;
    case 'commit':
      return `✅ Committed ${event.sha}: ${event.message} (${event.files} ${event.files === 1 ? 'file' : 'files'})`;
    case 'diff_block':
      return renderDiff(event, isBrief);
    default:
      // The log may have been written by a newer version of the program.
      event satisfies never;
      return undefined;
  }
}

function renderDiff(step: DiffStep, isBrief: boolean): string {
  const head = `📝 ${step.file}${step.created ? ' (new)' : ''}`;
  if (isBrief) return head;
  const lines = step.summary === undefined ? diffLines(step, ' ') : [step.summary];
  const more = step.truncatedLines ? [`… +${step.truncatedLines} more lines`] : [];
  return [head, ...[...lines, ...more].map((line) => `   ${line}`)].join('\n');
}

/**
 * Returns the change line by line, whichever form the step has. `gap` goes after the sign of an edited
 * line.
 */
export function diffLines(step: DiffStep, gap = ''): string[] {
  const { patch, oldString, newString = '', created } = step;
  if (patch !== undefined) return patch === '' ? [] : patch.split('\n');
  const removed = created || !oldString ? [] : oldString.split('\n');
  return [
    ...removed.map((line) => `-${gap}${line}`),
    ...newString.split('\n').map((line) => `+${gap}${line}`),
  ];
}
