import { readlink, realpath } from 'node:fs/promises';
import { isAbsolute, join, parse, relative, resolve, sep } from 'node:path';

/** A path of the outside, confined to a repository. */
export interface ResolvedRepoPath {
  /** Formed by text alone; no link is followed. */
  readonly fullPath: string;
  /** Below the root; "." for the root itself. */
  readonly relPath: string;
  /** Every link followed, also where the rest of the path doesn't exist yet. */
  readonly realPath: string;
  readonly realRelPath: string;
}

export const OUTSIDE_REPO_MESSAGE = 'path must be inside the repository';
export const SECRET_FILE_MESSAGE = 'secret-bearing file is blocked';

const MAX_LINKS = 40;

/** The message repeats the path, which may hold any word: callers go by the code. */
export class RepoPathError extends Error {
  readonly code = 'PATH_OUTSIDE_REPO';

  constructor(userPath: string) {
    const shown = JSON.stringify(userPath.replaceAll('\0', '\\0'));
    super(
      `${OUTSIDE_REPO_MESSAGE} (got ${shown}) — pass a repo-relative path such as "src" or "src/index.ts"`,
    );
  }
}

/** Models read the message: the system's own one would tell them that a file isn't there. */
export class RepoGoneError extends Error {
  readonly code = 'ENOENT';

  constructor() {
    super(
      'The repository was moved or deleted since it was connected (ENOENT): its code cannot be read until its new folder is added under Settings, Connections. Nothing was searched.',
    );
  }
}

export class SecretFileError extends Error {
  readonly code = 'SECRET_FILE_BLOCKED';

  constructor(userPath: string) {
    super(
      `${SECRET_FILE_MESSAGE}: ${JSON.stringify(userPath)} — .env*, .git/, *.pem and SSH keys in connected repos are not readable by the agent`,
    );
  }
}

/**
 * The rule of `isSecretRepoPath` for ripgrep, to be given as `--iglob`. Globs can't spare
 * ".env.example", so searches leave it out.
 */
export const SECRET_EXCLUDE_GLOBS = [
  '!.env*',
  '!*.pem',
  '!id_rsa*',
  '!id_dsa*',
  '!id_ecdsa*',
  '!id_ed25519*',
  '!.git',
] as const;

/**
 * Confines a path to the repository, by its text and by where its links lead. Fails with
 * `RepoPathError`, or with the file system's error when the repository itself can't be reached.
 */
export async function resolveWithinRepo(
  repoRoot: string,
  userPath = '',
): Promise<ResolvedRepoPath> {
  if (userPath.includes('\0') || isAbsolute(userPath)) throw new RepoPathError(userPath);
  const root = resolve(repoRoot);
  const fullPath = userPath.trim() === '' ? root : resolve(root, userPath);
  if (!isWithin(root, fullPath)) throw new RepoPathError(userPath);
  const realRoot = await realpath(root).catch((error: NodeJS.ErrnoException) => {
    throw error.code === 'ENOENT' ? new RepoGoneError() : error;
  });
  const realPath = await realPathOf(fullPath);
  if (!isWithin(realRoot, realPath)) throw new RepoPathError(userPath);
  return {
    fullPath,
    relPath: relative(root, fullPath) || '.',
    realPath,
    realRelPath: relative(realRoot, realPath) || '.',
  };
}

/** Whether the path names a file or folder whose only purpose is to hold credentials. */
export function isSecretRepoPath(relPath: string): boolean {
  // Disks of Macs and Windows take any letter case for the same name.
  const parts = relPath
    .toLowerCase()
    .split(/[/\\]+/)
    .filter((part) => part !== '' && part !== '.');
  const name = parts.at(-1);
  if (name === undefined) return false;
  if (parts.includes('.git')) return true;
  if (name.startsWith('.env')) return name !== '.env.example';
  return name.endsWith('.pem') || /^id_(rsa|dsa|ecdsa|ed25519)/.test(name);
}

/** Refuses a secret file by its own name and by that of a link to it. */
export function assertNotSecret(
  { relPath, realRelPath }: Pick<ResolvedRepoPath, 'relPath' | 'realRelPath'>,
  userPath: string,
): void {
  if (isSecretRepoPath(relPath) || isSecretRepoPath(realRelPath)) {
    throw new SecretFileError(userPath);
  }
}

export function isWithin(root: string, path: string): boolean {
  return path === root || path.startsWith(root.endsWith(sep) ? root : root + sep);
}

/** Every link followed, also where the rest of the path, or a link's target, doesn't exist. */
export async function realPathOf(path: string): Promise<string> {
  try {
    return await realpath(path);
  } catch (error) {
    const { code } = error as NodeJS.ErrnoException;
    if (code !== 'ENOENT' && code !== 'ENOTDIR') throw error;
    let real = '';
    let links = 0;
    const rest = [path];
    for (let next = rest.shift(); next !== undefined; next = rest.shift()) {
      const { root } = parse(next);
      if (root) real = root;
      const [name = '', ...others] = next.slice(root.length).split(sep);
      if (others.length > 0) rest.unshift(others.join(sep));
      // ".." behind a link leads to the parent of what the link leads to.
      const found = join(real, name);
      const target = await readlink(found).catch(() => undefined);
      if (target === undefined) real = found;
      else if ((links += 1) > MAX_LINKS) throw error;
      else rest.unshift(target);
    }
    return real;
  }
}
