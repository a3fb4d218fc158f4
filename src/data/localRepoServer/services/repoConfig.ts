import { randomUUID } from 'node:crypto';
import { access, stat } from 'node:fs/promises';
import { basename } from 'node:path';

import { errorText } from '../../../shared/errors.ts';
import { failureText } from '../../../shared/failureText.ts';
import { asRecord } from '../../../shared/input.ts';
import { createQueue } from '../../../shared/queue.ts';
import { createSettingsFile } from '../../../shared/settingsFile.ts';
import { redactRemoteUrl } from './remoteUrl.ts';
import { isInWorkTree, readCheckout } from './repoGit.ts';
import { type ResolvedRepoPath, resolveWithinRepo } from './repoPathGuard.ts';

/** A connected repository. */
export interface RepoConfig {
  readonly id: string;
  readonly name: string;
  /** The folder as it was chosen. */
  readonly path: string;
  /** The address of "origin", without credentials. */
  readonly remote?: string;
  readonly currentBranch?: string;
  readonly addedAt: string;
  /** The last refresh. */
  readonly lastModified?: string;
}

export interface RepoSettings {
  readonly port: number;
  readonly maxSearchResults: number;
  readonly excludePatterns: readonly string[];
}

export const DEFAULT_SETTINGS: RepoSettings = {
  port: 9876,
  maxSearchResults: 100,
  excludePatterns: ['node_modules', '.git', 'dist', 'build', 'coverage', '__pycache__'],
};

export type PathValidation =
  | { readonly valid: true; readonly fullPath: string }
  | { readonly valid: false; readonly error: string };

/**
 * The repositories that the engineer has connected. After the first load it answers from memory, and it
 * writes every change immediately. Callers recognise failures by fixed words in their messages.
 */
export interface RepoConfigService {
  /** In the order in which they were connected. */
  listRepos(): Promise<readonly RepoConfig[]>;
  getRepo(id: string): Promise<RepoConfig | undefined>;
  addRepo(path: string, name?: string): Promise<RepoConfig>;
  /** Returns false if no repository has this id. The folder itself isn't touched. */
  removeRepo(id: string): Promise<boolean>;
  /**
   * Reads the branch and the remote from git again. Resolves to undefined if no repository has this id.
   */
  refreshRepo(id: string): Promise<RepoConfig | undefined>;
  getSettings(): Promise<RepoSettings>;
  updateSettings(changes: Partial<RepoSettings>): Promise<RepoSettings>;
  /** Never fails. */
  validatePath(repoId: string, path: string): Promise<PathValidation>;
  /** Rejects for an unknown repository, and for a path that leads out of it. */
  resolveRepoPath(repoId: string, path?: string): Promise<ResolvedRepoPath & { repo: RepoConfig }>;
}

interface Content {
  readonly repos: readonly RepoConfig[];
  readonly settings: RepoSettings;
}

/** Stored in `repos.json`, which nothing else may write. */
export function createRepoConfigService(path: string): RepoConfigService {
  const file = createSettingsFile(path, { indent: 2 });
  let content: Content = { repos: [], settings: DEFAULT_SETTINGS };
  let loading: Promise<void> | undefined;
  const inOrder = createQueue();

  async function load(): Promise<void> {
    const stored = await file.load();
    // A damaged file stays in place until there is something to store, and is then set aside.
    if (stored === undefined && (await exists(path))) return;
    const { repos, settings } = asRecord(stored);
    const known = Array.isArray(repos) ? repos.filter(isRepoConfig) : [];
    const redacted = known.map(withoutCredentials);
    content = {
      ...asRecord(stored),
      repos: redacted,
      settings: { ...DEFAULT_SETTINGS, ...asRecord(settings) },
    };
    if (stored !== undefined && redacted.every((repo, index) => repo === known[index])) return;
    await file.save(content).catch((error: unknown) => {
      console.error('[KELVO Desktop] repos.json cannot be written:', errorText(error));
    });
  }

  async function current(): Promise<Content> {
    await (loading ??= load());
    return content;
  }

  /** Changes run one at a time, so that two of them can't both find a folder missing from the list. */
  function inTurn<Result>(change: () => Promise<Result>): Promise<Result> {
    return inOrder(async () => {
      await current();
      return await change();
    });
  }

  async function store(changes: Partial<Content>): Promise<void> {
    content = { ...content, ...changes };
    await file.save(content);
  }

  const service: RepoConfigService = {
    listRepos: async () => (await current()).repos,
    getRepo: async (id) => (await current()).repos.find((repo) => repo.id === id),
    addRepo: (folder, name) =>
      inTurn(async () => {
        const info = await stat(folder).catch(() => undefined);
        if (!info) throw new Error(`Path does not exist: ${folder}`);
        if (!info.isDirectory()) throw new Error('Path is not a directory');
        if (content.repos.some((repo) => repo.path === folder)) {
          throw new Error('Repository already configured');
        }
        if (!(await isInWorkTree(folder))) throw new Error('Path is not a git repository');
        const checkout = await readCheckout(folder);
        const repo: RepoConfig = {
          id: randomUUID(),
          name: name || extractRepoName(folder, checkout.remote),
          path: folder,
          ...checkout,
          addedAt: new Date().toISOString(),
        };
        await store({ repos: [...content.repos, repo] });
        return repo;
      }),
    removeRepo: (id) =>
      inTurn(async () => {
        const repos = content.repos.filter((repo) => repo.id !== id);
        if (repos.length === content.repos.length) return false;
        await store({ repos });
        return true;
      }),
    refreshRepo: (id) =>
      inTurn(async () => {
        const repo = await service.getRepo(id);
        if (!repo) return undefined;
        if (!(await exists(repo.path))) throw new Error('Repository path no longer exists');
        const checkout = await readCheckout(repo.path);
        const refreshed = { ...repo, ...checkout, lastModified: new Date().toISOString() };
        await store({ repos: content.repos.map((one) => (one === repo ? refreshed : one)) });
        return refreshed;
      }),
    getSettings: async () => (await current()).settings,
    updateSettings: (changes) =>
      inTurn(async () => {
        await store({ settings: { ...content.settings, ...changes } });
        return content.settings;
      }),
    async validatePath(repoId, userPath) {
      try {
        const { realPath } = await service.resolveRepoPath(repoId, userPath);
        return { valid: true, fullPath: realPath };
      } catch (error) {
        return { valid: false, error: failureText(error) };
      }
    },
    async resolveRepoPath(repoId, userPath) {
      const repo = await service.getRepo(repoId);
      if (!repo) throw new Error('Repository not found');
      return { repo, ...(await resolveWithinRepo(repo.path, userPath)) };
    },
  };
  return service;
}

/** Returns the last part of the remote's address if it is a plain name, otherwise the folder's name. */
export function extractRepoName(folder: string, remote?: string): string {
  const name = remote?.match(/\/([\w.-]+)$/)?.[1];
  return name?.replace(/(?<=.)\.git$/, '') ?? basename(folder);
}

/** Files from earlier versions may contain remotes with credentials. */
function withoutCredentials(repo: RepoConfig): RepoConfig {
  const remote = redactRemoteUrl(repo.remote);
  return remote === undefined || remote === repo.remote ? repo : { ...repo, remote };
}

function isRepoConfig(value: unknown): value is RepoConfig {
  const { id, name, path, remote } = asRecord(value);
  return (
    [id, name, path].every((text) => typeof text === 'string') &&
    (remote === undefined || typeof remote === 'string')
  );
}

function exists(path: string): Promise<boolean> {
  return access(path).then(
    () => true,
    () => false,
  );
}
