import { execFileSync } from 'node:child_process';
import { existsSync } from 'node:fs';
import { join } from 'node:path';

export const ROOT = join(import.meta.dirname, '../..');

/** Returns the paths of the project's files, committed or not, such as `src/main.ts`. */
export function projectFiles(...patterns: string[]): string[] {
  const args = ['ls-files', '-co', '--exclude-standard', ...patterns];
  const listed = execFileSync('git', args, { cwd: ROOT, encoding: 'utf8' }).trim().split('\n');
  return [...new Set(listed)].filter((path) => existsSync(join(ROOT, path)));
}
