import { relative } from 'node:path';

import { errorText } from '../../shared/errors.ts';

/** What a developers' tool can be told. One with a `value` takes the argument behind it. */
export type Flags = Readonly<Record<string, { readonly value?: string; readonly help: string }>>;

export type FlagValues<Table extends Flags> = {
  readonly [Name in keyof Table]: Table[Name] extends { readonly value: string }
    ? string | undefined
    : boolean;
};

export interface Command<Table extends Flags> {
  /** The tool's file. */
  readonly path: string;
  readonly about: string;
  readonly flags: Table;
  /** Stands before what went wrong. */
  readonly failure: string;
  /** Does the work, or says by an error why it isn't done. */
  run(values: FlagValues<Table>): Promise<void>;
}

/** Runs a tool with the arguments of this process, whose exit code then says whether its work is done. */
export async function runCommand<const Table extends Flags>(
  command: Command<Table>,
): Promise<void> {
  // An exit ends the programs that the tool has started; a mere signal doesn't.
  for (const signal of ['SIGINT', 'SIGTERM'] as const)
    process.once(signal, () => process.exit(130));
  const args = process.argv.slice(2);
  if (args.includes('--help') || args.includes('-h')) {
    console.log(helpOf(command));
    return;
  }
  const { values, unknown } = readFlags(args, command.flags);
  if (unknown.length > 0)
    console.error(`Not known, and ignored: ${unknown.join(' ')} (see --help)`);
  try {
    await command.run(values);
  } catch (error) {
    console.error(`${command.failure} ${errorText(error)}`);
    process.exitCode = 1;
  }
}

export function readFlags<Table extends Flags>(
  args: readonly string[],
  flags: Table,
): { values: FlagValues<Table>; unknown: string[] } {
  const values: Record<string, string | boolean | undefined> = {};
  for (const [name, { value }] of Object.entries(flags)) values[name] = value ? undefined : false;
  const unknown: string[] = [];
  for (let at = 0; at < args.length; at += 1) {
    const arg = args[at] ?? '';
    const [, name = '', given] = /^--([^=]+)(?:=(.*))?$/s.exec(arg) ?? [];
    const flag = Object.hasOwn(flags, name) ? flags[name] : undefined;
    if (!flag) {
      unknown.push(arg);
    } else if (!flag.value) {
      values[name] = true;
    } else if (given !== undefined) {
      values[name] = given;
    } else if (args[at + 1] !== undefined && !args[at + 1]?.startsWith('--')) {
      // Another option in the place of the value means that it was forgotten.
      values[name] = args[(at += 1)];
    }
  }
  return { values: values as FlagValues<Table>, unknown };
}

function helpOf({ path, about, flags }: Command<Flags>): string {
  const rows = Object.entries(flags).map(([name, { value, help }]) => [
    `--${name}${value ? ` ${value}` : ''}`,
    help,
  ]);
  const fromHere = relative(process.cwd(), path);
  const width = Math.max(...rows.map(([flag = '']) => flag.length));
  return [
    about,
    '',
    `npx tsx ${fromHere.startsWith('..') ? path : fromHere} …`,
    ...rows.map(([flag = '', help]) => `  ${flag.padEnd(width)}  ${help}`),
  ].join('\n');
}

/** The number when it is one above 0, else the other. */
export function positiveOr(text: string | undefined, otherwise: number): number {
  const number = text?.trim() ? Number(text) : Number.NaN;
  return Number.isFinite(number) && number > 0 ? number : otherwise;
}
