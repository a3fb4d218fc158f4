import { shortenText } from '../../../shared/text.ts';
import type { CodingStepEvent, DiffStep } from '../record/codingStep.ts';
import {
  CODING_DIFF_BLOCKS_PER_EVENT,
  CODING_DIFF_LINES_PER_BLOCK,
  CODING_TEXT_CHARS,
  type CodingProgress,
  type CodingProgressStep,
  type ProgressDiff,
} from '../record/relayContract.ts';
import { diffLines } from '../record/stepText.ts';
import { exitCodeOf } from '../record/testOutcome.ts';

const MAX_LABEL_CHARS = 300;

const label = (text: string) => shortenText(text, MAX_LABEL_CHARS);

/** Summarises one turn of a run for the phone. The full diff stays here. */
export function toProgress(events: readonly CodingStepEvent[]): CodingProgress {
  const steps: (CodingProgressStep | ChangedFile)[] = [];
  const files = new Map<string, ChangedFile | undefined>();
  let moreFiles = 0;
  for (const event of events) {
    if (event.type !== 'diff_block') {
      steps.push(...phoneSteps(event));
      continue;
    }
    if (event.moreFiles) {
      moreFiles += event.moreFiles;
      continue;
    }
    if (!files.has(event.file)) {
      const isListed = files.size < CODING_DIFF_BLOCKS_PER_EVENT;
      const listed = isListed ? new ChangedFile(event) : undefined;
      files.set(event.file, listed);
      if (listed) steps.push(listed);
      else moreFiles += 1;
    }
    files.get(event.file)?.add(event);
  }
  return {
    steps: steps.map((step) => (step instanceof ChangedFile ? step.toStep() : step)),
    ...(moreFiles > 0 && { moreFiles }),
  };
}

/** All changes to one file in a turn, combined into one step. */
class ChangedFile {
  readonly #first: DiffStep;
  #summary: string | undefined;
  readonly #lines: string[] = [];
  #moreLines = 0;

  constructor(first: DiffStep) {
    this.#first = first;
  }

  add(step: DiffStep): void {
    if (step.summary !== undefined) {
      this.#summary = step.summary;
      return;
    }
    const lines = diffLines(step);
    const room = CODING_DIFF_LINES_PER_BLOCK - this.#lines.length;
    this.#lines.push(...lines.slice(0, room).map(label));
    this.#moreLines += Math.max(0, lines.length - room) + (step.truncatedLines ?? 0);
  }

  toStep(): ProgressDiff {
    const { file, created } = this.#first;
    const head = { kind: 'diff', file, ...(created && { created }) } as const;
    if (this.#summary !== undefined) return { ...head, summary: this.#summary };
    if (this.#lines.length === 0) return head;
    const moreLines = this.#moreLines > 0 && { moreLines: this.#moreLines };
    return { ...head, lines: this.#lines, ...moreLines };
  }
}

function phoneSteps(event: Exclude<CodingStepEvent, DiffStep>): CodingProgressStep[] {
  switch (event.type) {
    case 'message':
    case 'input':
      return [{ kind: event.type, text: shortenText(event.text, CODING_TEXT_CHARS) }];
    case 'lookup': {
      const result = event.ok ? (event.empty ? 'empty' : 'found') : 'failed';
      return [{ kind: 'lookup', tool: label(event.tool), query: label(event.query), result }];
    }
    case 'command':
      return [
        { kind: 'command', cmd: label(event.cmd), exitCode: exitCodeOf(event) ?? event.exitCode },
      ];
    case 'commit': {
      const { sha, files } = event;
      return [{ kind: 'commit', sha, message: label(event.message), files }];
    }
    case 'approval':
      return [{ kind: 'approval', command: label(event.command), approved: event.approved }];
    case 'question':
      // The phone already got it as a separate row.
      return [];
  }
}
