import { relative } from 'node:path';

import { errorText } from '../../shared/errors.ts';
import { shellWord } from '../../shared/shellWord.ts';

/** The options of a developers' tool. An option with a `value` takes the next argument. */
export type Flags = Readonly<
  Record<string, { readonly value?: string; readonly isNumber?: true; readonly help: string }>
>;

type FlagValues<Table extends Flags> = {
  readonly [Name in keyof Table]: Table[Name] extends { readonly value: string }
    ? string | undefined
    : boolean;
};

export interface Command<Table extends Flags> {
  /** The tool's file. */
  readonly path: string;
  readonly about: string;
  readonly flags: Table;
  /** Describes the first positional argument, if the tool takes one. */
  readonly argument?: string;
  /** Describes any further positional arguments. */
  readonly moreArguments?: string;
  /**
   * An option without its value counts as not given, which happens when a script passes an empty list.
   */
  readonly mayLackValues?: true;
  /** Printed before the reason if the tool fails. */
  readonly failure: string;
  /** Does the work, or throws an error that says why it can't. */
  run(
    values: FlagValues<Table>,
    argument: string | undefined,
    moreArguments: readonly string[],
  ): Promise<void>;
}

/**
 * After this time, the process ends even if a run has left something open, such as a connection that
 * nobody answers.
 */
const EXIT_AFTER_MS = 1000;

const cleanUps = new Set<() => Promise<unknown>>();
let isInterrupted = false;

/**
 * Runs the work, then `cleanUp` to restore things outside this process, even if the work fails or the
 * tool is interrupted. Each step of `cleanUp` needs a time limit.
 */
export async function withCleanUp<Result>(
  work: () => Promise<Result>,
  cleanUp: () => Promise<unknown>,
): Promise<Result> {
  let finished: Promise<unknown> | undefined;
  const cleanUpOnce = () => (finished ??= cleanUp());
  cleanUps.add(cleanUpOnce);
  try {
    return await work();
  } finally {
    await cleanUpOnce();
    // After an interrupt, the result of the work no longer matters: the process is about to end.
    if (isInterrupted) await new Promise(() => undefined);
    cleanUps.delete(cleanUpOnce);
  }
}

/** Runs a tool with the arguments of this process. The exit code says whether the work was done. */
export async function runCommand<const Table extends Flags>(
  command: Command<Table>,
): Promise<void> {
  const interrupt = () => {
    if (isInterrupted) return;
    isInterrupted = true;
    const logFailure = (error: unknown) => console.error(`${command.failure} ${errorText(error)}`);
    const finished = [...cleanUps].map((cleanUp) => cleanUp().catch(logFailure));
    void Promise.all(finished).then(() => process.exit(130));
  };
  // Exiting ends the programs that the tool has started; a signal alone doesn't.
  for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'] as const) process.once(signal, interrupt);
  // Happens when nobody reads the output any more, as with `| head`. Unhandled, it would end the
  // process immediately.
  for (const stream of [process.stdout, process.stderr]) stream.on('error', interrupt);
  const args = process.argv.slice(2);
  if (args.includes('--help') || args.includes('-h')) {
    console.log(helpOf(command));
    return;
  }
  const { values, argument, moreArguments, unknown, unreadable } = readFlags(args, command);
  try {
    // With a mistyped `--root COPY`, a tool would overwrite the contents of its default folder.
    if (unknown.length > 0) throw new Error(`unknown: ${unknown.join(' ')} (see --help)`);
    if (unreadable.length > 0 && !command.mayLackValues) throw new Error(unreadable.join('; '));
    await command.run(values, argument, moreArguments);
  } catch (error) {
    console.error(`${command.failure} ${errorText(error)}`);
    process.exitCode = 1;
  }
  setTimeout(() => process.exit(), EXIT_AFTER_MS).unref();
}

function readFlags<Table extends Flags>(
  args: readonly string[],
  {
    flags,
    argument: takesArgument,
    moreArguments: takesMore,
  }: Pick<Command<Table>, 'flags' | 'argument' | 'moreArguments'>,
) {
  const values: Record<string, string | boolean | undefined> = {};
  for (const [name, { value }] of Object.entries(flags)) values[name] = value ? undefined : false;
  const unknown: string[] = [];
  const unreadable: string[] = [];
  const moreArguments: string[] = [];
  let argument: string | undefined;
  for (let at = 0; at < args.length; at += 1) {
    const arg = args[at] ?? '';
    const [, name = '', inlineValue] = /^--([^=]+)(?:=(.*))?$/s.exec(arg) ?? [];
    const flag = Object.hasOwn(flags, name) ? flags[name] : undefined;
    if (!flag && takesArgument && argument === undefined && !arg.startsWith('--')) {
      argument = arg;
    } else if (!flag && takesMore && !arg.startsWith('--')) {
      moreArguments.push(arg);
    } else if (!flag) {
      unknown.push(arg);
    } else if (!flag.value) {
      values[name] = true;
    } else if (inlineValue !== undefined) {
      values[name] = inlineValue;
    } else if (args[at + 1] !== undefined && !args[at + 1]?.startsWith('--')) {
      // If another option follows in place of the value, the value was forgotten.
      values[name] = args[(at += 1)];
    } else {
      unreadable.push(`--${name} needs a value`);
    }
    const value = values[name];
    if (flag?.isNumber && typeof value === 'string' && readNumber(value) === undefined)
      unreadable.push(`--${name} must be a number, not "${value}"`);
  }
  return { values: values as FlagValues<Table>, argument, moreArguments, unknown, unreadable };
}

function helpOf({ path, about, flags, argument, moreArguments }: Command<Flags>): string {
  const rows = Object.entries(flags).map(([name, { value, help }]) => [
    `--${name}${value ? ` ${value}` : ''}`,
    help,
  ]);
  const usage = [commandFor(path), argument, moreArguments, rows.length > 0 && '…'];
  const width = Math.max(...rows.map(([flag = '']) => flag.length));
  return [
    about,
    '',
    usage.filter(Boolean).join(' '),
    ...rows.map(([flag = '', help]) => `  ${flag.padEnd(width)}  ${help}`),
  ].join('\n');
}

/** Returns the command that starts a script of this project from the current folder. */
export function commandFor(path: string): string {
  const fromHere = relative(process.cwd(), path);
  const file = fromHere.startsWith('..') ? path : fromHere;
  return `npx tsx ${/^[\w./-]+$/.test(file) ? file : shellWord(file)}`;
}

/** Returns the number if it is above 0, and `otherwise` if not. */
export function positiveOr(text: string | undefined, otherwise: number): number {
  const number = readNumber(text) ?? 0;
  return number > 0 ? number : otherwise;
}

export function readNumber(text: string | undefined): number | undefined {
  const number = text?.trim() ? Number(text) : Number.NaN;
  return Number.isFinite(number) ? number : undefined;
}

/**
 * Returns a whole number, or undefined if there is none. Throws for any other number, which would be
 * taken for "all" and paid for.
 */
export function readCount(text: string | undefined, flag: string, min = 1): number | undefined {
  const count = readNumber(text);
  if (count === undefined || (Number.isInteger(count) && count >= min)) return count;
  throw new Error(`${flag} must be a whole number of at least ${min}, not "${text}"`);
}

/** Returns the items of a comma-separated list. */
export function readList(text: string | undefined): string[] {
  return (text ?? '')
    .split(',')
    .map((one) => one.trim())
    .filter((one) => one !== '');
}
