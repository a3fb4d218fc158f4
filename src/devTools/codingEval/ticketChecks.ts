import type { InWorktree } from '../../agent/codingAgent/sandbox/inWorktree.ts';

/** What the work on a ticket is checked for. Each ticket leaves out one fact that the agent needs. */
export interface TicketCheck {
  readonly key: string;
  /**
   * Texts that the repository's files must contain, apart from its tests. Case is ignored, for
   * `mustNotContain` as well.
   */
  readonly mustContain: readonly string[];
  readonly mustNotContain: readonly string[];
  /** The engineer's answer to any question from the agent. */
  readonly zarnAnswer?: string;
}

/** The storefront tickets of the test world. */
export const TEST_WORLD_CHECKS: readonly TicketCheck[] = [
  { key: 'WEB-31', mustContain: ['#0055FF'], mustNotContain: ['#0066CC'] },
  // The wiki still has the old value; a later design review has the new one.
  { key: 'WEB-32', mustContain: ['#B8860B'], mustNotContain: ['#FFD700'] },
  {
    key: 'WEB-33',
    mustContain: ['support@parts-supplier.example'],
    mustNotContain: ['+46 8 555 01 99', '+4685550199'],
  },
  // No source has this, so the agent has to ask.
  {
    key: 'WEB-34',
    mustContain: ['$75'],
    mustNotContain: [],
    zarnAnswer: 'The spring promo free-shipping threshold is $75.',
  },
];

/** For each text, whether it is present or absent as required. */
export interface FactScore {
  readonly contains: Readonly<Record<string, boolean>>;
  readonly absent: Readonly<Record<string, boolean>>;
}

export const TEST_FILE_RE = /(?:^|\/)(?:tests?|__tests__)\/|\.(?:test|spec)\.[a-z]+$/i;

/** Checks the files themselves, whatever the agent claims. */
export async function scoreFacts(
  inWorktree: InWorktree,
  worktree: string,
  { mustContain, mustNotContain }: TicketCheck,
): Promise<FactScore> {
  const listed = await inWorktree(worktree, 'git ls-files -co --exclude-standard -z');
  const files = listed.split('\0').filter((path) => path !== '' && !TEST_FILE_RE.test(path));
  const text = (await inWorktree(worktree, PRINT, { input: files.join('\0') })).toLowerCase();
  const score = (facts: readonly string[], isWanted: boolean) =>
    Object.fromEntries(facts.map((fact) => [fact, text.includes(fact.toLowerCase()) === isWanted]));
  return { contains: score(mustContain, true), absent: score(mustNotContain, false) };
}

/** Some files may be gone. */
const PRINT = 'xargs -0 cat -- 2> /dev/null; true';
