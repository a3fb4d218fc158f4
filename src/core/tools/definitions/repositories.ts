import * as z from 'zod';

import { defineTool, type RegisteredTool } from '../defineTool.ts';
import {
  gitLogImpl,
  globImpl,
  grepImpl,
  listRepositoriesImpl,
  readFileImpl,
} from '../repoTools.ts';

const repoId = z
  .string()
  .optional()
  .describe(
    'Repository id from list_repositories. Optional when exactly one repository is connected.',
  );

export const REPOSITORY_TOOLS: readonly RegisteredTool[] = [
  defineTool({
    name: 'mcp__kelvo__list_repositories',
    description:
      "Lists the user's local git repositories: ids, names and current branches. Every other repository tool needs a repository id from this list, so call it when you need an id that you don't already know. In live surfacing the list is already in your context, so the call is usually unnecessary there.",
    input: {},
    run: (_args, { repoServices }) => listRepositoriesImpl(repoServices),
  }),
  defineTool({
    name: 'mcp__kelvo__grep',
    description:
      'A ripgrep-based code search over the user\'s connected repository, with the interface of the standard Grep tool. Call it to learn what the code ACTUALLY DOES RIGHT NOW, which may differ from what was discussed or documented: implementations, patterns, where something is defined. `output_mode` defaults to files_with_matches; "content" shows the matching lines with context. Narrow the search with a repository-relative `path`, a `glob` or a `type`; page through large result sets with `head_limit` and `offset`.',
    input: {
      pattern: z
        .string()
        .describe(
          'The regular expression to search file contents for. Plain literal code works too: a pattern that is no valid regular expression, such as "retry(" or "items[", is searched for literally.',
        ),
      repoId,
      path: z
        .string()
        .optional()
        .describe(
          'Repository-relative file or folder to search in. Omit it to search the whole repository.',
        ),
      glob: z
        .string()
        .optional()
        .describe(
          'Only search files that match this glob, such as "*.ts" or "*.{ts,tsx}" (ripgrep --glob).',
        ),
      type: z
        .string()
        .optional()
        .describe('Only search files of this ripgrep type: ts, js, py, java, go or rust, say.'),
      output_mode: z
        .enum(['content', 'files_with_matches', 'count'])
        .optional()
        .describe(
          '"content": the matching lines (takes -A, -B, -C, -n, -o and head_limit). "files_with_matches": the paths of matching files (default). "count": the number of matches in each file.',
        ),
      '-A': z
        .number()
        .optional()
        .describe('Lines of context after each match. Only with output_mode "content".'),
      '-B': z
        .number()
        .optional()
        .describe('Lines of context before each match. Only with output_mode "content".'),
      '-C': z
        .number()
        .optional()
        .describe('Lines of context before and after each match. Only with output_mode "content".'),
      context: z.number().optional().describe('Another name for -C.'),
      '-n': z
        .boolean()
        .optional()
        .describe('Show line numbers. Only with output_mode "content". Default true.'),
      '-i': z.boolean().optional().describe('Search without regard to case.'),
      '-o': z
        .boolean()
        .optional()
        .describe(
          'Show only the matched part of each line. Only with output_mode "content". Default false.',
        ),
      head_limit: z
        .number()
        .optional()
        .describe(
          'Keep only the first N lines or entries of the output, in every mode. Default 50; page further with offset.',
        ),
      offset: z
        .number()
        .optional()
        .describe('Skip the first N lines or entries before head_limit applies. Default 0.'),
      multiline: z
        .boolean()
        .optional()
        .describe('Let "." match newlines and a pattern span several lines. Default false.'),
    },
    run: (args, { repoServices }) => grepImpl(args, repoServices),
  }),
  defineTool({
    name: 'mcp__kelvo__glob',
    description:
      "Fast matching of file names over the user's connected repository, with the interface of the standard Glob tool. Finds files by glob pattern: configuration files (`*.config.ts`), manifests (`**/package.json`) or the project's structure (`src/**/*.tsx`). Results are sorted by modification time, newest first. Scope the search with a repository-relative `path`. To search file contents, use grep instead.",
    input: {
      pattern: z
        .string()
        .describe(
          'The glob pattern that file paths must match, such as "*.config.ts", "**/package.json" or "src/**/*.tsx".',
        ),
      path: z
        .string()
        .optional()
        .describe(
          'Repository-relative folder to search in. Omit it to search the whole repository.',
        ),
      maxResults: z
        .number()
        .optional()
        .describe('Most results to return, newest first. Default 100.'),
    },
    run: (args, { repoServices }) => globImpl(args, repoServices),
  }),
  defineTool({
    name: 'mcp__kelvo__read_file',
    description:
      'Reads a file of a local repository, with the interface of the standard Read tool. Returns lines numbered as by `cat -n`, so that you can cite exact line numbers. Use it after grep or glob to see the actual code. Pass `offset` and `limit` to read a slice of a large file; a whole-file read of a long file is cut at a size cap. Omit `repoId` when one repository is connected; with several, call list_repositories first, or read the choices out of the error.',
    input: {
      repoId: repoId.describe(
        'Repository id from list_repositories or from glob results. Optional when exactly one repository is connected.',
      ),
      path: z
        .string()
        .describe('Path of the file within the repository, such as "src/lib/retry.ts".'),
      offset: z
        .number()
        .optional()
        .describe('The line number to start reading from, counted from 1. For large files.'),
      limit: z
        .number()
        .optional()
        .describe('How many lines to read from offset on. For large files.'),
    },
    run: (args, { repoServices }) => readFileImpl(args, repoServices),
  }),
  defineTool({
    name: 'mcp__kelvo__git_log',
    description:
      'Recent git commits of a local repository: what changed, by whom and when. Call it when the user asks what changed recently, for the history of a file, or for recent activity in a repository. Omit `repoId` when one repository is connected; with several, call list_repositories first, or read the choices out of the error.',
    input: {
      repoId,
      branch: z.string().optional().describe('Branch name. Default: the current branch.'),
      limit: z.number().optional().describe('Most commits to return. Default 20.'),
      path: z.string().optional().describe('Only commits that touch this file or folder.'),
    },
    run: (args, { repoServices }) => gitLogImpl(args, repoServices),
  }),
  defineTool({
    name: 'mcp__kelvo__get_compact_repo_map',
    description:
      'Returns a compact, high-level map of the codebase (tier 2): the top-level modules or areas, where each lives, and the key entry points. For "where does X live?" or questions of module layout call it ONCE: the folder it names IS the location, and that is enough to surface. It replaces grep and glob for such questions; do not follow it with read_file to confirm the exact file unless the card must quote that file. The always-loaded architecture map already answers broad "do we use X?" questions without any call. Drop to grep or read_file only for an exact line-level or current-behaviour detail that this map does not carry.',
    input: {},
    run: async (_args, { compactRepoMap }) => ({
      ok: true,
      text:
        compactRepoMap?.trim() ||
        'No compact repo map is available yet. Use glob or grep to explore the codebase structure.',
    }),
  }),
];
