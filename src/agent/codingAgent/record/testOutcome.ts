/** What a session's commands say about its tests. */
import { type CodingStepEvent, type CommandStep, NOT_RUN, TIMED_OUT } from './codingStep.ts';

/**
 * Returns how the tests went when they last ran. The summary is null if there were none, or if the
 * command doesn't show how they ended.
 */
export function testOutcome(events: readonly CodingStepEvent[]): {
  testsRun: boolean;
  testSummary: string | null;
} {
  const last = events.findLast(
    (event) =>
      event.type === 'command' &&
      !event.outputHead.startsWith(NOT_RUN) &&
      runsTests(withoutTexts(event.cmd)),
  );
  if (last?.type !== 'command') return { testsRun: false, testSummary: null };
  const exitCode = exitOfTests(withoutTexts(last.cmd), last.exitCode, last.pipeStatus);
  return { testsRun: true, testSummary: exitCode === undefined ? null : summaryOf(exitCode) };
}

function summaryOf(exitCode: number): string {
  if (exitCode === TIMED_OUT) return 'tests took too long';
  return exitCode === 0 ? 'tests pass' : `tests fail (exit ${exitCode})`;
}

/**
 * Returns the exit code of a command, or that of the tests in it. Undefined if what ran after them may hide that
 * they have failed.
 */
export function exitCodeOf({ cmd, exitCode, pipeStatus }: CommandStep): number | undefined {
  const command = withoutTexts(cmd);
  if (!runsTests(command)) return exitCode;
  return exitOfTests(command, exitCode, pipeStatus) ?? (exitCode || undefined);
}

/** Returns whether the exit code is that of a program which only reads what the tests print. */
export function pipesTests(command: string): boolean {
  const { text = '' } = stepsOf(withoutTexts(command)).at(-1) ?? {};
  return callsOf(text).length > 1 && runsTests(text);
}

/**
 * Returns the exit code of the tests in a command, or undefined if others may have caused the command's
 * own. `pipeStatus` has those of all programs in its last pipeline.
 */
function exitOfTests(
  command: string,
  exitCode: number,
  pipeStatus: readonly number[] = [],
): number | undefined {
  const steps = stepsOf(command);
  const at = steps.findLastIndex(({ text }) => runsTests(text));
  const isLast = at === steps.length - 1;
  const start = steps.findLastIndex(({ after }, index) => index <= at && !/[&|]/.test(after));
  const isTheirs =
    exitCode === 0
      ? steps.slice(start + 1).every(({ after }) => after === '&&')
      : isLast && steps.slice(start, at).every(({ text }) => HARMLESS.test(text));
  const { text = '' } = steps[at] ?? {};
  if (!isTheirs || IN_BACKGROUND.test(text)) return undefined;
  const calls = callsOf(text);
  const call = calls.findIndex(runsTests);
  const isForAll = calls.length === 1 || exitCode === TIMED_OUT;
  const codes = isForAll ? calls.map(() => exitCode) : isLast ? pipeStatus : [];
  const code = codes.length === calls.length ? codes[call] : undefined;
  // Tests also fail if nobody reads the rest of their output.
  if (code && !isForAll && /\|\s*head\b/.test(text)) return undefined;
  const [, inner] = /^\s*\((.*)\)/s.exec(calls[call] ?? '') ?? [];
  return inner === undefined || code === undefined ? code : exitOfTests(inner, code);
}

const IN_BACKGROUND = /(?<!&)&(?!&)/;
/** These hardly ever fail. */
const HARMLESS = /^\s*(?:cd|export|source|\.|set)\s/;

/** Returns the command without quoted texts, comments and the lines that a program reads from it. */
function withoutTexts(command: string): string {
  let end: string | undefined;
  const lines = command.split('\n').filter((line) => {
    const isRead = end !== undefined;
    if (line.trim() === end) end = undefined;
    else if (!isRead) end = /<<-?\s*["'\\]?(\w+)/.exec(line)?.[1];
    return !isRead;
  });
  return lines
    .join('\n')
    .replace(/\\.|'[^']*'|"(?:[^"\\]|\\.)*"/gs, (text) => (text === '\\\n' ? ' ' : '_'))
    .replace(/(?<!\S)#.*/g, '')
    .replace(/[<>]&|&>/g, '>')
    .replaceAll('|&', '|');
}

interface ListStep {
  readonly text: string;
  /** What connects it with the one before. */
  readonly after: string;
}

const stepsOf = (command: string): ListStep[] => split(command, ['&&', '||', ';', '\n']);

const callsOf = (step: string): string[] => split(step, ['|']).map(({ text }) => text);

/** Splits a command at these operators, except in parentheses. */
function split(command: string, operators: readonly string[]): ListStep[] {
  const parts: { text: string; after: string }[] = [{ text: '', after: '' }];
  let depth = 0;
  for (const [token] of command.matchAll(/&&|\|\||[|;&\n()]|[^|;&\n()]+/g)) {
    if (token === '(') depth += 1;
    if (token === ')') depth -= 1;
    if (depth === 0 && operators.includes(token)) parts.push({ text: '', after: token });
    else parts.at(-1)!.text += token;
  }
  return parts.filter(({ text }) => text.trim() !== '');
}

const RUNNERS = /^(?:vitest|jest|mocha|pytest|tox|rspec|phpunit|unittest)$/;
/** These run a test script if the next word says so. */
const BY_SCRIPT =
  /^(?:npm|pnpm|yarn|bun|deno|go|cargo|dotnet|swift|flutter|mix|rails|composer|playwright|manage\.py)$/;
/** These run any number of tasks. */
const BY_TASKS = /^(?:mvn.*|gradle.*|make|nx|turbo)$/;
/** What names a package, or a task that doesn't run. */
const NO_TASK = /\s(?:-x|-C|-F|--filter|--prefix|--cwd|--workspace|workspace)\s+\S+|--targets?=/g;
/** These run whatever program comes next. */
const STARTERS =
  /^(?:npx|bunx|exec|run|dlx|x|time|timeout|\d+[smh]?|env|cross-env|nice|xvfb-run|node|php|python[\d.]*|uv|poetry|pipenv|bundle|coverage)$/;
const ONLY_ASKS = /^--(?:version|help|list\w*|collect-only|no-run|init|showConfig)$/;

/** Returns whether any program in the command runs tests. It isn't enough that it names a runner. */
function runsTests(command: string): boolean {
  return stepsOf(command.replace(/[()]/g, ' ; '))
    .flatMap(({ text }) => callsOf(text))
    .some(isTestRun);
}

function isTestRun(call: string): boolean {
  const all = call.replace(NO_TASK, '').trim().split(/\s+/);
  if (all.some((word) => ONLY_ASKS.test(word))) return false;
  const words = all
    .filter((word) => !/^-|=/.test(word))
    .map((word) => word.slice(word.lastIndexOf('/') + 1));
  const at = words.findIndex((word) => !STARTERS.test(word) && !BY_SCRIPT.test(word));
  const program = words[at] ?? '';
  if (BY_TASKS.test(program)) return words.slice(at).some((word) => /\btest\b/.test(word));
  const isScript =
    /^test\b/.test(program) && words.slice(0, at).some((word) => BY_SCRIPT.test(word));
  return isScript || RUNNERS.test(program);
}
