import { lstat, readFile } from 'node:fs/promises';
import { join } from 'node:path';

import { runSafeGit } from '../../agent/codingAgent/safeGit.ts';

/** What a ticket's work has to show. Each ticket lacks one fact that it needs. */
export interface TicketCheck {
  readonly key: string;
  /** In the repository's files, tests aside; in any letter case, as are those that may not be there. */
  readonly mustContain: readonly string[];
  readonly mustNotContain: readonly string[];
  /** What the engineer says to whatever the agent asks. */
  readonly zarnAnswer?: string;
}

/** The storefront's tickets of the test world. */
export const TEST_WORLD_CHECKS: readonly TicketCheck[] = [
  { key: 'WEB-31', mustContain: ['#0055FF'], mustNotContain: ['#0066CC'] },
  // The wiki still has the old one; a later design review has the new.
  { key: 'WEB-32', mustContain: ['#B8860B'], mustNotContain: ['#FFD700'] },
  {
    key: 'WEB-33',
    mustContain: ['support@parts-supplier.example'],
    mustNotContain: ['+46 8 555 01 99', '+4685550199'],
  },
  // In no source: one has to ask.
  {
    key: 'WEB-34',
    mustContain: ['$75'],
    mustNotContain: [],
    zarnAnswer: 'The spring promo free-shipping threshold is $75.',
  },
];

/** For each text, whether it is as it should be. */
export interface FactScore {
  readonly contains: Readonly<Record<string, boolean>>;
  readonly absent: Readonly<Record<string, boolean>>;
}

export const TEST_FILE_RE = /(?:^|\/)(?:tests?|__tests__)\/|\.(?:test|spec)\.[a-z]+$/i;

/** Looks at the files, whatever the agent says of them. */
export async function scoreFacts(
  worktree: string,
  { mustContain, mustNotContain }: TicketCheck,
): Promise<FactScore> {
  const listed = await runSafeGit(worktree, ['ls-files', '-co', '--exclude-standard', '-z']);
  const files = listed.split('\0').filter((path) => path !== '' && !TEST_FILE_RE.test(path));
  const missing = new Set([...mustContain, ...mustNotContain]);
  for (const path of files) {
    const text = (await readOwnFile(join(worktree, path))).toLowerCase();
    for (const fact of missing) if (text.includes(fact.toLowerCase())) missing.delete(fact);
  }
  return {
    contains: Object.fromEntries(mustContain.map((fact) => [fact, !missing.has(fact)])),
    absent: Object.fromEntries(mustNotContain.map((fact) => [fact, missing.has(fact)])),
  };
}

/** Empty for what can't be read; a link that the agent made may lead anywhere. */
async function readOwnFile(path: string): Promise<string> {
  const found = await lstat(path).catch(() => undefined);
  return found?.isFile() ? await readFile(path, 'utf8').catch(() => '') : '';
}
