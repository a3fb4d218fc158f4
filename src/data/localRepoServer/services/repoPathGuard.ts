import { readlink, realpath } from 'node:fs/promises';
import { isAbsolute, join, parse, relative, resolve, sep } from 'node:path';

/** A path from outside, confined to a repository. */
export interface ResolvedRepoPath {
  /** Built from the text alone, without following links. */
  readonly fullPath: string;
  /** Relative to the root, which itself is ".". */
  readonly relPath: string;
  /** With every link followed, even if the rest of the path doesn't exist yet. */
  readonly realPath: string;
  readonly realRelPath: string;
}

export const OUTSIDE_REPO_MESSAGE = 'path must be inside the repository';
export const SECRET_FILE_MESSAGE = 'secret-bearing file is blocked';

const MAX_LINKS = 40;

/** The message repeats the path, which may contain any word, so callers should check the code. */
export class RepoPathError extends Error {
  readonly code = 'PATH_OUTSIDE_REPO';

  constructor(userPath: string) {
    const shown = JSON.stringify(userPath.replaceAll('\0', '\\0'));
    super(
      `${OUTSIDE_REPO_MESSAGE} (got ${shown}) — pass a repo-relative path such as "src" or "src/index.ts"`,
    );
  }
}

/**
 * Models read this message. From the system's own message they would conclude that a file doesn't
 * exist.
 */
class RepoGoneError extends Error {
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
 * The rule of `isSecretRepoPath` for ripgrep, to be passed as `--iglob`. Globs can't make an exception
 * for ".env.example", so searches leave it out.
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
 * Confines a path to the repository, by its text and by where its links lead. Rejects with
 * `RepoPathError`, or with the file system's error if the repository itself can't be reached.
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

/** Returns whether the path names a file or folder whose only purpose is to store credentials. */
export function isSecretRepoPath(relPath: string): boolean {
  // On Mac and Windows, names that differ only in case are the same.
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

/** Throws for a secret file, whether named directly or through a link. */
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

/** Follows every link, even if the rest of the path, or a link's target, doesn't exist. */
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
      // After a link, ".." is the parent of the link's target.
      const found = join(real, name);
      const target = await readlink(found).catch(() => undefined);
      if (target === undefined) real = found;
      else if ((links += 1) > MAX_LINKS) throw error;
      else rest.unshift(target);
    }
    return real;
  }
}
