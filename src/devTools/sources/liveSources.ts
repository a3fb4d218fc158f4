import { readFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join, resolve } from 'node:path';

import type { ConnectorDeps, CredentialSource } from '../../core/connectors/connectorDeps.ts';
import { createConnectorClients } from '../../core/connectors/connectors.ts';
import type { RepoServices } from '../../core/tools/localRepoServices.ts';
import { createFileService } from '../../data/localRepoServer/services/fileService.ts';
import { createGitService } from '../../data/localRepoServer/services/gitService.ts';
import type { RepoConfig } from '../../data/localRepoServer/services/repoConfig.ts';
import { isInWorkTree, readCheckout } from '../../data/localRepoServer/services/repoGit.ts';
import { resolveWithinRepo } from '../../data/localRepoServer/services/repoPathGuard.ts';
import { createSearchService } from '../../data/localRepoServer/services/searchService.ts';
import { isServiceKey, type ServiceKey } from '../../data/secureStore/serviceKeys.ts';
import { type Env, envText } from '../../shared/env.ts';
import { errorText } from '../../shared/errors.ts';
import { isRecord } from '../../shared/input.ts';

/** The sources that a bench's tools search: the live clients, with credentials from a file. */

const CREDENTIAL_VARIABLES = {
  jira: 'KELVO_AB_JIRA',
  confluence: 'KELVO_AB_CONFLUENCE',
  slack: 'KELVO_AB_SLACK',
  slack_session: 'KELVO_AB_SLACK_SESSION',
  figma: 'KELVO_AB_FIGMA',
  figma_file_key: 'KELVO_AB_FIGMA_FILE_KEY',
} as const satisfies Partial<Record<ServiceKey, string>>;

/** Returns where to look for credentials if the user names no file. */
export function defaultCredsFile(): string {
  return envText(process.env, 'KELVO_AB_CREDS_FILE') ?? join(homedir(), 'kelvo-ab-creds.json');
}

export interface AbKeyStore extends CredentialSource {
  /** Returns the names that have a value, readable or not, but never the values. */
  configured(): string[];
}

/**
 * Returns credentials by the key store's slots. They come from a JSON file, and the environment takes
 * precedence. Throws if the file can't be read, since the run would find nothing and look like a model
 * that doesn't search.
 */
export function createAbKeyStore(
  credsFile: string | undefined,
  env: Env = process.env,
): AbKeyStore {
  const values = new Map<string, string>();
  const path = credsFile || envText(env, 'KELVO_AB_CREDS_FILE');
  for (const [service, value] of Object.entries(path ? readCredentials(path) : {})) {
    if (value === null) continue;
    values.set(service, typeof value === 'string' ? value : JSON.stringify(value));
  }
  for (const [service, variable] of Object.entries(CREDENTIAL_VARIABLES)) {
    const value = envText(env, variable);
    if (value) values.set(service, value);
  }
  return {
    get: (service) => (isServiceKey(service) ? (values.get(service) ?? null) : null),
    configured: () => [...values.keys()].toSorted(),
  };
}

function readCredentials(path: string): object {
  try {
    const content: unknown = JSON.parse(readFileSync(path, 'utf8'));
    if (!isRecord(content)) throw new Error("it isn't an object");
    return content;
  } catch (error) {
    // The parser's own message quotes the file.
    const reason = error instanceof SyntaxError ? 'invalid syntax' : errorText(error);
    throw new Error(`KELVO_AB_CREDS_FILE (${path}) is not readable JSON: ${reason}`, {
      cause: error,
    });
  }
}

/** Leaves out web search, whose results change from run to run. */
export function createAbConnectors(keyStore: CredentialSource): ConnectorDeps {
  const { figma, slack, jira, confluence } = createConnectorClients();
  const defaultFigmaFileKey = keyStore.get('figma_file_key') || undefined;
  return { figma, slack, jira, confluence, keyStore, defaultFigmaFileKey };
}

/** Opens a single working tree in the same way as a connected repository, with the same guards. */
export async function createAbRepoServices(
  root: string,
  { repoId = 'local', name = 'repo' } = {},
): Promise<RepoServices> {
  const path = resolve(root);
  if (!(await isInWorkTree(path).catch(() => false))) {
    throw new Error(`${root} is not a git working tree`);
  }
  const repo: RepoConfig = {
    id: repoId,
    name,
    path,
    addedAt: new Date().toISOString(),
    ...(await readCheckout(path)),
  };
  return servicesOver([repo]);
}

/** For runs without any code. */
export const NO_REPOSITORIES = servicesOver([]);

function servicesOver(list: readonly RepoConfig[]): RepoServices {
  const getRepo = (id: string) => Promise.resolve(list.find((repo) => repo.id === id));
  const repos = {
    listRepos: () => Promise.resolve(list),
    getRepo,
    async resolveRepoPath(id: string, userPath?: string) {
      const repo = await getRepo(id);
      if (!repo) throw new Error('Repository not found');
      return { repo, ...(await resolveWithinRepo(repo.path, userPath)) };
    },
  };
  return {
    listRepos: repos.listRepos,
    ...createSearchService(repos),
    ...createFileService(repos),
    getCommits: createGitService(repos).getCommits,
  };
}
