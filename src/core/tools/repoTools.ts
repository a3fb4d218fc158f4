/*
 * Carries out the repository tools: takes a model's unchecked arguments, calls a service, and
 * returns text with a count or an error code. Listing and glob cover all connected repositories
 * and run directly in `attempt`; the other tools go through `inRepo`, which first settles which
 * repository is meant. Arguments are read inside the callbacks, because `attempt` is what turns a
 * thrown error into a result. Layout and length limits come from the text functions.
 */
import type { GrepOptions } from '../../data/localRepoServer/services/grepArgs.ts';
import type { RepoConfig } from '../../data/localRepoServer/services/repoConfig.ts';
import { errorText } from '../../shared/errors.ts';
import { asRecord, textField, type UnknownRecord, integerField } from '../../shared/input.ts';
import type { ToolResult } from '../../shared/toolResult.ts';
import { type RepoServices, reposWithBranches } from './localRepoServices.ts';
import { capText, fileText, globText, grepText } from './repoToolTexts.ts';

/**
 * Counts lines of the result, so it means files, counts per file or matching lines, depending on
 * the output mode.
 */
const GREP_DEFAULT_HEAD_LIMIT = 50;
const DEFAULT_COMMITS = 20;

const OUTPUT_MODES = ['content', 'files_with_matches', 'count'] as const;

export function listRepositoriesImpl(services: RepoServices | undefined): Promise<ToolResult> {
  return attempt(services, async (connected) => {
    // Only these fields reach the model; the folder's path does not. A missing branch or remote
    // disappears when the object is written as JSON.
    const repos = (await reposWithBranches(connected)).map(
      ({ id, name, currentBranch: branch, remote }) => ({ id, name, branch, remote }),
    );
    const text = JSON.stringify({ count: repos.length, repos });
    return { ok: true, resultCount: repos.length, text };
  });
}

export function grepImpl(
  input: UnknownRecord,
  services: RepoServices | undefined,
): Promise<ToolResult> {
  return inRepo(input, services, async ({ grep }, repoId) => {
    const pattern = requiredText(input, 'pattern');
    const path = textField(input, 'path');
    // The search isn't told about offset or head_limit. Pages are cut from its lines afterwards,
    // so asking for the next page runs the search again.
    const found = await grep({
      repoIds: [repoId],
      pattern,
      path,
      outputMode:
        OUTPUT_MODES.find((mode) => mode === input['output_mode']) ?? 'files_with_matches',
      ...grepSwitches(input),
    });
    if (found.lines.length === 0) {
      const where = path ? ` in ${path}` : '';
      // Without "multiline", a line break in a pattern is searched for as those two characters.
      const hint =
        pattern.includes('\\n') && input['multiline'] !== true
          ? ' A pattern that spans lines needs multiline.'
          : '';
      return { ok: true, resultCount: 0, text: `No matches for /${pattern}/${where}.${hint}` };
    }
    const { text, shown } = grepText(found, {
      offset: countField(input, 'offset') ?? 0,
      limit: countField(input, 'head_limit') ?? GREP_DEFAULT_HEAD_LIMIT,
    });
    return { ok: true, resultCount: shown, text };
  });
}

/**
 * Switches must be real booleans: "true" as a text turns nothing on. Line numbers work the other
 * way round and stay on unless -n is false. If both -C and context are given, -C wins, even when
 * it is 0.
 */
function grepSwitches(input: UnknownRecord): Partial<GrepOptions> {
  return {
    glob: textField(input, 'glob'),
    type: textField(input, 'type'),
    before: countField(input, '-B'),
    after: countField(input, '-A'),
    context: countField(input, '-C') ?? countField(input, 'context'),
    lineNumbers: input['-n'] !== false,
    caseInsensitive: input['-i'] === true,
    onlyMatching: input['-o'] === true,
    multiline: input['multiline'] === true,
  };
}

/** Searches every connected repository. */
export function globImpl(
  input: UnknownRecord,
  services: RepoServices | undefined,
): Promise<ToolResult> {
  return attempt(services, async ({ glob }) => {
    const pattern = requiredText(input, 'pattern');
    const path = textField(input, 'path');
    // `||` makes 0 count as not given, which leaves the number to the service.
    const maxResults = countField(input, 'maxResults') || undefined;
    const found = await glob({ pattern, path, maxResults });
    if (found.files.length === 0) {
      const where = path ? ` under ${path}` : '';
      return { ok: true, resultCount: 0, text: `No files matching ${pattern}${where}.` };
    }
    return { ok: true, resultCount: found.files.length, text: globText(pattern, found) };
  });
}

export function readFileImpl(
  input: UnknownRecord,
  services: RepoServices | undefined,
): Promise<ToolResult> {
  return inRepo(input, services, async ({ readFile }, repoId) => {
    const path = requiredText(input, 'path');
    // Lines are counted from 1, so an offset of 0 also means the first line.
    const first = countField(input, 'offset') || 1;
    const limit = countField(input, 'limit');
    // Without an end, the file service reads the whole file, so even an empty range needs one.
    const last = limit === undefined ? undefined : first + Math.max(limit, 1) - 1;
    const file = await readFile(repoId, path, first, last);
    if (limit === 0 || file.endLine < file.startLine) {
      const text = `${file.path} has ${file.totalLines} lines; the slice from line ${first} on is empty.`;
      return { ok: true, resultCount: 0, text };
    }
    return { ok: true, resultCount: file.endLine - file.startLine + 1, text: fileText(file) };
  });
}

export function gitLogImpl(
  input: UnknownRecord,
  services: RepoServices | undefined,
): Promise<ToolResult> {
  return inRepo(input, services, async ({ getCommits }, repoId) => {
    const { total, commits } = await getCommits(repoId, {
      branch: textField(input, 'branch'),
      limit: countField(input, 'limit') || DEFAULT_COMMITS,
      path: textField(input, 'path'),
    });
    // Copies the fields by name, so anything else that the service knows about a commit stays out
    // of the result.
    const shown = commits.map(({ shortHash, message, author, date }) => ({
      shortHash,
      message,
      author,
      date,
    }));
    const text = capText(JSON.stringify({ total, commits: shown }));
    return { ok: true, resultCount: commits.length, text };
  });
}

/** Runs the call on the repository that the input names, or on the only one there is. */
function inRepo(
  input: UnknownRecord,
  services: RepoServices | undefined,
  call: (services: RepoServices, repoId: string) => Promise<ToolResult>,
): Promise<ToolResult> {
  return attempt(services, async (connected) => {
    const repoId = textField(input, 'repoId');
    if (repoId) {
      // The inner `attempt` is needed although an outer one is running: a thrown "not found" must
      // already be a result for unknownRepo to examine it.
      const result = await attempt(connected, () => call(connected, repoId));
      return (await unknownRepo(result, repoId, connected)) ?? result;
    }
    // From here on no id was given. An id taken from this list needs no check by unknownRepo
    // afterwards.
    const repos = await connected.listRepos();
    const [only] = repos;
    if (!only) return NO_REPOSITORIES;
    if (repos.length === 1) return await call(connected, only.id);
    return idRequired(
      `Several repositories are connected — retry with a repoId: ${choices(repos)}`,
    );
  });
}

/**
 * Returns what to say instead of an empty result if no repository has the id. Models sometimes pass a
 * repository's name, and would then conclude that the code doesn't exist.
 */
async function unknownRepo(
  { ok, errorCode, resultCount }: ToolResult,
  repoId: string,
  services: RepoServices,
): Promise<ToolResult | undefined> {
  // Only a success with a count of 0 or a NOT_FOUND can come from a wrong id. Any other result
  // stands, and the list of repositories isn't fetched.
  if (ok ? resultCount !== 0 : errorCode !== 'NOT_FOUND') return undefined;
  // If the list can't be read, the original result is kept instead of being replaced by this
  // second failure.
  const repos = await services.listRepos().catch(() => undefined);
  // The id exists, so the empty result is a true answer about that repository.
  if (!repos || repos.some(({ id }) => id === repoId)) return undefined;
  if (repos.length === 0) return NO_REPOSITORIES;
  return idRequired(
    `No connected repository has id "${repoId}" — repoId is an opaque id, not a repo name. Retry with one of: ${choices(repos)}. For a JIRA ticket use search_jira, and for a Confluence page use search_confluence — read_file only reads files inside a connected git repository.`,
  );
}

const NO_REPOSITORIES: ToolResult = {
  ok: false,
  errorCode: 'NOT_FOUND',
  text: 'No repositories are connected.',
};

/**
 * A missing id and an unknown one share this code; only the text tells them apart.
 */
function idRequired(text: string): ToolResult {
  return { ok: false, errorCode: 'REPO_ID_REQUIRED', text };
}

function choices(repos: readonly RepoConfig[]): string {
  return repos.map(({ id, name }) => `${id} (${name})`).join(', ');
}

/** Turns any failure into a result that the model can act on. */
async function attempt(
  services: RepoServices | undefined,
  call: (services: RepoServices) => Promise<ToolResult>,
): Promise<ToolResult> {
  if (!services) {
    return {
      ok: false,
      errorCode: 'REPO_SERVICES_UNAVAILABLE',
      text: 'Local repository access is unavailable in this build.',
    };
  }
  try {
    // The await matters: if the promise were returned as it is, a rejection would bypass the catch
    // below.
    return await call(services);
  } catch (error) {
    return { ok: false, errorCode: errorCodeOf(error), text: errorText(error) };
  }
}

/**
 * Errors that carry one of these in their `code` property are classified by it, before any wording
 * is considered.
 */
const GUARD_ERROR_CODES = ['PATH_OUTSIDE_REPO', 'SECRET_FILE_BLOCKED'] as const;

/** Words in the services' messages. The first match counts. */
const CODES_BY_WORD = [
  ['not found', 'NOT_FOUND'],
  ['binary', 'BINARY_FILE'],
  ['too large', 'FILE_TOO_LARGE'],
  ['directory', 'IS_DIRECTORY'],
  ['traversal', 'PATH_OUTSIDE_REPO'],
  ['outside', 'PATH_OUTSIDE_REPO'],
] as const;

function errorCodeOf(error: unknown): string {
  // The guard's messages repeat the requested path, which may contain any word.
  const guardCode = GUARD_ERROR_CODES.find((code) => code === asRecord(error)['code']);
  if (guardCode) return guardCode;
  const message = errorText(error).toLowerCase();
  // The order of the table decides between several words: "directory not found" gives NOT_FOUND,
  // not IS_DIRECTORY. A message without any of them gives REPO_ERROR.
  return CODES_BY_WORD.find(([word]) => message.includes(word))?.[1] ?? 'REPO_ERROR';
}

/**
 * An empty text counts as missing. Because it throws, it may only be called inside `attempt`.
 */
function requiredText(input: UnknownRecord, name: string): string {
  const text = textField(input, name);
  if (!text) throw new Error(`"${name}" is required.`);
  return text;
}

/** Returns the argument, but at least 0, or undefined if it isn't a number. */
function countField(input: UnknownRecord, name: string): number | undefined {
  const value = integerField(input, name);
  return value === undefined ? undefined : Math.max(0, value);
}
