import { SECRET_EXCLUDE_GLOBS } from './repoPathGuard.ts';

export interface GrepOptions {
  /** Only the first one that is connected is searched. */
  readonly repoIds?: readonly string[] | undefined;
  /** File or folder of the repository; all of it unless given. */
  readonly path?: string | undefined;
  /** A regular expression as ripgrep takes it. */
  readonly pattern: string;
  /** Anything else, or none, counts as "content". */
  readonly outputMode?: 'content' | 'files_with_matches' | 'count' | undefined;
  readonly caseInsensitive?: boolean | undefined;
  /** Lets a pattern span lines, and "." match a line's end. */
  readonly multiline?: boolean | undefined;
  /** On unless false. This and what follows down to `context` count for "content" only. */
  readonly lineNumbers?: boolean | undefined;
  /** The matching parts alone. */
  readonly onlyMatching?: boolean | undefined;
  readonly before?: number | undefined;
  readonly after?: number | undefined;
  readonly context?: number | undefined;
  /** A file type by ripgrep's name. */
  readonly type?: string | undefined;
  readonly glob?: string | undefined;
  /** Takes the pattern as plain text. */
  readonly literal?: boolean | undefined;
}

export const GREP_EXCLUDE_GLOBS = [
  '!node_modules/**',
  '!.git/**',
  '!dist/**',
  '!build/**',
  '!coverage/**',
  '!__pycache__/**',
  '!*.min.js',
  '!*.min.css',
  '!package-lock.json',
  '!yarn.lock',
  '!pnpm-lock.yaml',
] as const;

export function buildGrepArgs(options: GrepOptions): string[] {
  return [
    '--color',
    'never',
    '--no-heading',
    '--with-filename',
    ...(options.caseInsensitive ? ['-i'] : []),
    ...(options.literal ? ['-F'] : []),
    ...(options.multiline ? ['-U', '--multiline-dotall'] : []),
    ...modeArgs(options),
    ...(options.type ? ['--type', options.type] : []),
    ...(options.glob ? ['--glob', options.glob] : []),
    ...excludeArgs(GREP_EXCLUDE_GLOBS),
    '--',
    options.pattern,
    options.path?.trim() ? options.path : '.',
  ];
}

/** The later glob wins: these stand behind the caller's, and the secrets last. */
export function excludeArgs(globs: readonly string[]): string[] {
  return [
    ...globs.flatMap((glob) => ['--glob', glob]),
    ...SECRET_EXCLUDE_GLOBS.flatMap((glob) => ['--iglob', glob]),
  ];
}

function modeArgs(options: GrepOptions): string[] {
  if (options.outputMode === 'files_with_matches') return ['-l'];
  if (options.outputMode === 'count') return ['-c'];
  const { before, after, context } = options;
  return [
    // One line of a generated file can be longer than all that is wanted.
    '--max-columns',
    '4000',
    '--max-columns-preview',
    ...(options.lineNumbers === false ? [] : ['--line-number']),
    ...(options.onlyMatching ? ['-o'] : []),
    ...(before === undefined ? [] : ['-B', String(before)]),
    ...(after === undefined ? [] : ['-A', String(after)]),
    ...(context === undefined ? [] : ['-C', String(context)]),
  ];
}
