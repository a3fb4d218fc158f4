import { readdir } from 'node:fs/promises';
import { extname } from 'node:path';

import type { RepoConfig } from './services/repoConfig.ts';

/** A connected repository with the direct contents of its folder. */
export interface RepoListEntry extends RepoConfig {
  readonly fileCount: number;
  readonly languages: readonly string[];
}

/** A folder that can't be listed counts as empty, so that its repository can still be removed. */
export function describeRepos(
  repos: readonly RepoConfig[],
  names: Readonly<Record<string, string>>,
): Promise<RepoListEntry[]> {
  return Promise.all(
    repos.map(async (repo) => {
      const entries = await readdir(repo.path, { withFileTypes: true }).catch(() => []);
      const files = entries.filter((entry) => entry.isFile()).map((entry) => entry.name);
      return { ...repo, fileCount: files.length, languages: languagesOf(files, names) };
    }),
  );
}

/** Without duplicates, in the order of the files. */
function languagesOf(files: readonly string[], names: Readonly<Record<string, string>>): string[] {
  const languages = files.map((file) => names[extname(file).toLowerCase()]);
  return [...new Set(languages)].filter((language) => language !== undefined);
}

/** By file extension, in lower case. */
export const LANGUAGE_NAMES = {
  '.ts': 'TypeScript',
  '.tsx': 'TypeScript',
  '.js': 'JavaScript',
  '.jsx': 'JavaScript',
  '.py': 'Python',
  '.java': 'Java',
  '.kt': 'Kotlin',
  '.go': 'Go',
  '.rs': 'Rust',
  '.rb': 'Ruby',
  '.cs': 'C#',
  '.cpp': 'C++',
  '.c': 'C',
  '.h': 'C/C++',
  '.swift': 'Swift',
  '.scala': 'Scala',
  '.sql': 'SQL',
  '.sh': 'Shell',
  '.md': 'Markdown',
  '.php': 'PHP',
};
