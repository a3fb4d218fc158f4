import type { Dirent } from 'node:fs';
import { readdir, readFile, stat } from 'node:fs/promises';
import { basename, join, relative } from 'node:path';

import { languageLabel } from './fileLanguages.ts';
import type { RepoConfigService } from './repoConfig.ts';
import { assertNotSecret } from './repoPathGuard.ts';
import { isShownInTrees } from './shownEntries.ts';
import { walkFolders } from './walkFolders.ts';

export interface RepoFileContent {
  readonly repoId: string;
  /** As requested. */
  readonly path: string;
  /** The selected lines, without numbers. */
  readonly content: string;
  readonly language: string;
  /** Of the whole file. A final line feed counts as an additional empty line. */
  readonly totalLines: number;
  /** Starting at 1. */
  readonly startLine: number;
  /** Inclusive. */
  readonly endLine: number;
  readonly encoding: 'utf-8';
  /** Of the whole file, in bytes. */
  readonly size: number;
}

export type TreeNode =
  | {
      readonly name: string;
      readonly type: 'directory';
      /** Relative to the repository's folder, which itself is ".". */
      readonly path: string;
      /** Folders first. Empty at the depth limit. */
      readonly children: readonly TreeNode[];
    }
  | {
      readonly name: string;
      readonly type: 'file';
      readonly path: string;
      /** In bytes. */
      readonly size: number;
    };

export interface RepoTree {
  readonly repoId: string;
  /** As requested. */
  readonly path: string;
  readonly tree: TreeNode;
}

/** Reads files and lists folders of the connected repositories. */
export interface FileService {
  /** Lines are numbered from 1, and both ends are included. Without them, returns the whole file. */
  readFile(
    repoId: string,
    filePath: string,
    startLine?: number,
    endLine?: number,
  ): Promise<RepoFileContent>;
  getTree(repoId: string, subPath?: string, depth?: number): Promise<RepoTree>;
  /**
   * Yields only folders, shallow ones first and then by path. The repository may be of any size,
   * because it is read only as far as the caller continues.
   */
  listFolders(repoId: string, depth: number): AsyncIterable<string>;
}

export const MAX_FILE_SIZE = 1_048_576;
export const MAX_TREE_DEPTH = 10;
const BINARY_SNIFF_BYTES = 8_192;

export function createFileService(repos: Pick<RepoConfigService, 'resolveRepoPath'>): FileService {
  return {
    async readFile(repoId, filePath, startLine, endLine) {
      const resolved = await repos.resolveRepoPath(repoId, filePath);
      assertNotSecret(resolved, filePath);
      const bytes = await readTextFile(resolved.realPath);
      const lines = bytes.toString('utf8').split('\n');
      const first = Math.max(1, Math.trunc(startLine || 1));
      const last = Math.min(lines.length, Math.trunc(endLine || lines.length));
      return {
        repoId,
        path: filePath,
        content: lines.slice(first - 1, Math.max(0, last)).join('\n'),
        language: languageLabel(filePath),
        totalLines: lines.length,
        startLine: first,
        endLine: last,
        encoding: 'utf-8',
        size: bytes.length,
      };
    },

    async getTree(repoId, subPath = '', depth = 2) {
      const resolved = await repos.resolveRepoPath(repoId, subPath);
      assertNotSecret(resolved, subPath);
      const info = await stat(resolved.fullPath).catch((error: NodeJS.ErrnoException) => {
        throw error.code === 'ENOENT' ? new Error('Path not found') : error;
      });
      if (!info.isDirectory()) throw new Error('Path is not a directory');
      const tree = await buildTree(
        resolved.repo.path,
        resolved.fullPath,
        Math.min(depth, MAX_TREE_DEPTH),
      );
      return { repoId, path: subPath, tree };
    },

    async *listFolders(repoId, depth) {
      const { realPath } = await repos.resolveRepoPath(repoId);
      yield* walkFolders(realPath, depth);
    },
  };
}

/** Callers recognise the problem by the words of these messages. */
async function readTextFile(path: string): Promise<Buffer> {
  const info = await stat(path).catch(() => {
    throw new Error('File not found');
  });
  if (info.isDirectory()) throw new Error('Path is a directory, not a file');
  // Reading a named pipe would wait until somebody writes to it.
  if (!info.isFile()) throw new Error('Path is not a regular file');
  if (info.size > MAX_FILE_SIZE) {
    throw new Error(`File too large: ${info.size} bytes (max ${MAX_FILE_SIZE})`);
  }
  const bytes = await readFile(path);
  if (bytes.subarray(0, BINARY_SNIFF_BYTES).includes(0)) {
    throw new Error('Cannot read binary file');
  }
  return bytes;
}

/** A folder that can't be listed has no children. */
async function buildTree(root: string, folder: string, depth: number): Promise<TreeNode> {
  const entries = depth > 0 ? await readdir(folder, { withFileTypes: true }).catch(() => []) : [];
  const shown = entries.filter(({ name }) => isShownInTrees(name)).toSorted(foldersFirst);
  const children = await Promise.all(
    shown.map(async (entry): Promise<TreeNode | undefined> => {
      const path = join(folder, entry.name);
      if (entry.isDirectory()) return await buildTree(root, path, depth - 1);
      const info = entry.isFile() ? await stat(path).catch(() => undefined) : undefined;
      return (
        info && { name: entry.name, type: 'file', path: relative(root, path), size: info.size }
      );
    }),
  );
  return {
    name: basename(folder),
    type: 'directory',
    path: relative(root, folder) || '.',
    children: children.filter((child) => child !== undefined),
  };
}

const { compare } = new Intl.Collator();

function foldersFirst(one: Dirent, other: Dirent): number {
  const folders = Number(other.isDirectory()) - Number(one.isDirectory());
  return folders || compare(one.name, other.name);
}
