import { type RepoServices, reposWithBranches } from '../../../core/tools/localRepoServices.ts';
import type { RepoConfig } from '../../../data/localRepoServer/services/repoConfig.ts';
import { shortenText } from '../../../shared/text.ts';

const HOOK_MAX_CHARS = 220;

/** A connected repository as it appears in a question's prompt. */
interface ManifestEntry extends Pick<RepoConfig, 'id' | 'name' | 'currentBranch'> {
  /** The date of its newest commit. */
  readonly lastCommitDate: string | undefined;
  /** A line about its contents. */
  readonly archHook: string;
}

/**
 * Returns the repositories with their ids and the age of their copies, so that a question about code
 * starts by searching it. Empty if there are none. `repoMap` comes from the digest.
 */
export async function buildRepoManifest(
  repoServices: Pick<RepoServices, 'listRepos' | 'getCommits'>,
  repoMap = '',
): Promise<string> {
  const entries: ManifestEntry[] = [];
  for (const { id, name, currentBranch } of await reposWithBranches(repoServices)) {
    const newest = await repoServices.getCommits(id, { limit: 1 }).catch(() => undefined);
    entries.push({
      id,
      name,
      ...(currentBranch && { currentBranch }),
      lastCommitDate: /\d{4}-\d{2}-\d{2}/.exec(newest?.commits[0]?.date ?? '')?.[0],
      archHook: archHookFor(name, repoMap),
    });
  }
  return renderRepoManifest(entries);
}

function renderRepoManifest(entries: readonly ManifestEntry[]): string {
  if (entries.length === 0) return '';
  const example = entries.find(({ lastCommitDate }) => lastCommitDate)?.lastCommitDate;
  return [
    '## Your connected repositories (pre-loaded)',
    '',
    'These are the local clones. Use their repoId values directly when you call repository tools; do NOT call `list_repositories` to discover them.',
    '',
    ...entries.flatMap(({ id, name, currentBranch, lastCommitDate, archHook }) => [
      [
        `- **${name}** — repoId \`${id}\``,
        ...(currentBranch ? [`branch \`${currentBranch}\``] : []),
        ...(lastCommitDate ? [`your local copy is from ${lastCommitDate}`] : []),
      ].join(' · '),
      ...(archHook ? [`  - ${archHook}`] : []),
    ]),
    '',
    `The local clones are read-only snapshots that are NEVER pulled from the remote, so they may lag behind it. An answer about code must state the date of the local copy, for example "in your local copy from ${example ?? 'that date'}".`,
  ].join('\n');
}

/** Returns what the digest's map says about the repository: its role and its folders. */
export function archHookFor(repoName: string, repoMap: string): string {
  const lines = repoMap.split('\n').map((line) => line.trim());
  const isBullet = (line: string): boolean => line.startsWith('-');
  const name = repoName.toLowerCase();
  const at = lines.findIndex((line) => line.toLowerCase().includes(name) && !isBullet(line));
  if (at < 0) return '';
  const role = /\(([^)]{1,500})\)/.exec(lines[at]!)?.[1]?.trim() ?? '';
  const below = lines.slice(at + 1).filter((line) => line !== '');
  const end = below.findIndex((line) => !isBullet(line));
  const dirs = below
    .slice(0, end < 0 ? undefined : end)
    .flatMap((line) => /^-([^:]+):/.exec(line)?.[1]?.trim() ?? [])
    .join(', ');
  const hook = role && dirs ? `${role} — key dirs: ${dirs}` : role || dirs;
  return shortenText(hook, HOOK_MAX_CHARS);
}
