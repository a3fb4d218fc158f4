import { SECRET_EXCLUDE_GLOBS } from './repoPathGuard.ts';

export interface GrepOptions {
  /** Only the first one that is connected is searched. */
  readonly repoIds?: readonly string[] | undefined;
  /** A file or folder in the repository. Defaults to all of it. */
  readonly path?: string | undefined;
  /** A regular expression in ripgrep's syntax. */
  readonly pattern: string;
  /** Any other value counts as "content". */
  readonly outputMode?: 'content' | 'files_with_matches' | 'count' | undefined;
  readonly caseInsensitive?: boolean | undefined;
  /** Lets a pattern span several lines, and "." match a line break. */
  readonly multiline?: boolean | undefined;
  /** Defaults to true. This and everything down to `context` apply only to "content". */
  readonly lineNumbers?: boolean | undefined;
  /** Only the matching parts. */
  readonly onlyMatching?: boolean | undefined;
  readonly before?: number | undefined;
  readonly after?: number | undefined;
  readonly context?: number | undefined;
  /** A file type by ripgrep's name. */
  readonly type?: string | undefined;
  readonly glob?: string | undefined;
  /** Treats the pattern as plain text. */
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

/** Later globs take priority: these come after the caller's, and the secrets last. */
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
    // A single line of a generated file can be longer than everything that is wanted.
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
