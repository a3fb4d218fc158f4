import { errorText } from '../../shared/errors.ts';
import { parseJson, textField } from '../../shared/input.ts';
import { classifyLlmError } from '../../shared/llmErrors.ts';
import { cutText } from '../../shared/text.ts';
import type { LlmComplete } from '../providers/contracts.ts';
import { AnswerInterrupted } from '../providers/noAnswer.ts';
import type { RepoServices } from '../tools/localRepoServices.ts';
import {
  REPO_DIGEST_JSON_SCHEMA,
  REPO_DIGEST_SYSTEM,
  repoDigestPrompt,
} from './repoDigestPrompt.ts';

/** A model's summary of the connected repositories. Either part may be empty. */
export interface RepoDigest {
  /** A short overview: the stack, the main systems, the commands. */
  readonly archDigest: string;
  /** Which folder contains what. */
  readonly repoMap: string;
}

const TREE_DEPTH = 3;
const MAX_FOLDER_CHARS = 8000;
const ORIENTATION_FILES = ['package.json', 'README.md', 'tsconfig.json'];
const MAX_FILE_CHARS = 4000;

const ATTEMPTS = 3;
const MAX_TOKENS = 4000;
const TEMPERATURE = 0.1;

type DigestedServices = Pick<RepoServices, 'listRepos' | 'listFolders' | 'readFile'>;

/**
 * Has a model summarise the connected repositories, based on the names of their folders and the first
 * one's own description. Never fails. Resolves to undefined if there are no repositories or the model
 * can't be reached, and to null if it was paid but there is no usable reply.
 */
export async function buildRepoDigest(
  repoServices: DigestedServices,
  llm: LlmComplete,
): Promise<RepoDigest | null | undefined> {
  const signals = await gatherSignals(repoServices);
  if (signals === '') {
    console.log('[warm-digest] no repository to digest');
    return undefined;
  }
  console.log(`[warm-digest] digesting ${signals.length} characters of repository signals`);
  let hasReplied = false;
  for (let attempt = 1; attempt <= ATTEMPTS; attempt += 1) {
    try {
      const reply = await llm({
        system: REPO_DIGEST_SYSTEM,
        prompt: repoDigestPrompt(signals),
        maxTokens: MAX_TOKENS,
        temperature: TEMPERATURE,
        jsonSchema: REPO_DIGEST_JSON_SCHEMA,
      });
      hasReplied = true;
      const digest = parseDigest(reply);
      if (digest) return digest;
      console.warn(
        `[warm-digest] attempt ${attempt}: unusable reply of ${reply.length} characters`,
      );
    } catch (error) {
      console.warn(`[warm-digest] attempt ${attempt} failed:`, errorText(error));
      // The model has worked for minutes, which is expensive, and would probably do so again.
      if (error instanceof AnswerInterrupted || classifyLlmError(error) === 'TIMEOUT') return null;
    }
  }
  console.warn(`[warm-digest] no digest after ${ATTEMPTS} attempts`);
  return hasReplied ? null : undefined;
}

/** Leaves out everything that can't be read. */
async function gatherSignals(services: DigestedServices): Promise<string> {
  const repos = await services.listRepos().catch(() => []);
  const [first] = repos;
  if (!first) return '';
  const lines = [
    'Repositories:',
    ...repos.map(({ name, id, currentBranch }) => {
      const branch = currentBranch ? `, branch: ${currentBranch}` : '';
      return `- ${name} (id: ${id}${branch})`;
    }),
  ];
  for (const { id, name } of repos) {
    const folders = await foldersOf(services, id);
    if (folders.length === 0) continue;
    lines.push('', `Source directory structure of ${name} (build output excluded):`, ...folders);
  }
  for (const file of ORIENTATION_FILES) {
    const content = await services.readFile(first.id, file).then(
      (read) => read.content,
      () => undefined,
    );
    if (content === undefined) continue;
    lines.push('', `${first.name}/${file}:`, cutText(content, MAX_FILE_CHARS));
  }
  return lines.join('\n');
}

/** In a large repository, leaves out the deepest folders, not those at the end of the alphabet. */
async function foldersOf(services: DigestedServices, repoId: string): Promise<string[]> {
  const folders: string[] = [];
  let room = MAX_FOLDER_CHARS;
  try {
    for await (const folder of services.listFolders(repoId, TREE_DEPTH)) {
      room -= folder.length + 1;
      if (room < 0) break;
      folders.push(folder);
    }
  } catch {
    // A repository whose folder is gone stays in the list of names.
  }
  return folders.toSorted();
}

function parseDigest(reply: string): RepoDigest | undefined {
  const parsed = parseJson(reply.trim());
  const archDigest = textField(parsed, 'archDigest')?.trim() ?? '';
  const repoMap = textField(parsed, 'repoMap')?.trim() ?? '';
  return archDigest || repoMap ? { archDigest, repoMap } : undefined;
}
