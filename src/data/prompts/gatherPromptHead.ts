/*
 * Builds the part of the user prompt that comes before anything tied to a single window: the
 * connected sources, the project identity and the architecture map, in that order. Each block is a
 * list of lines that ends with an empty one, or no lines at all when there is nothing to tell. The
 * blocks can therefore simply be strung together, and the result is empty if all of them are.
 */
import { type ProjectIdentity, renderProjectIdentityBlock } from './projectIdentityBlock.ts';

/** What was found in the engineer's sources. Empty lists are left out. */
export interface DiscoveredContext {
  readonly repos?: readonly { id: string; name: string; branch?: string | undefined }[] | undefined;
  readonly jiraProjects?: readonly { key: string; name: string }[] | undefined;
  readonly confluenceSpaces?: readonly { key: string; name: string }[] | undefined;
}

export interface GatherPromptHeadInput {
  readonly discoveredContext?: DiscoveredContext | undefined;
  readonly projectIdentity?: ProjectIdentity | null | undefined;
  /** The condensed architecture of the project. */
  readonly architectureMap?: string | undefined;
}

/**
 * Returns the lines of the prompt that stay the same throughout a meeting. Providers cache a prompt by
 * its identical start, so nothing that changes from window to window may be added here.
 */
export function gatherPromptHead(input: GatherPromptHeadInput): string[] {
  // The order matters for caching: a change in one block also changes the prompt's start for every
  // block after it. Missing values are replaced here, so the helpers can rely on an object and a
  // trimmed string.
  return [
    ...discoveryBlock(input.discoveredContext ?? {}),
    ...renderProjectIdentityBlock(input.projectIdentity),
    ...architectureBlock(input.architectureMap?.trim() ?? ''),
  ];
}

function discoveryBlock(context: DiscoveredContext): string[] {
  // The id is printed because the model is told to scope its reads with a repoId. A repository
  // "web" with the id 42 on main gives "- web (id: 42, branch: main)"; without a branch, that part
  // is left out.
  const repos = (context.repos ?? []).map(
    ({ id, name, branch }) => `- ${name} (id: ${id}${branch ? `, branch: ${branch}` : ''})`,
  );
  const keyed = ({ key, name }: { key: string; name: string }) => `- ${key} — ${name}`;
  const lists = [
    { heading: 'Repositories:', entries: repos },
    { heading: 'JIRA projects:', entries: (context.jiraProjects ?? []).map(keyed) },
    { heading: 'Confluence spaces:', entries: (context.confluenceSpaces ?? []).map(keyed) },
  ].filter((list) => list.entries.length > 0);
  // Without any entry the instruction must go too, since it tells the model not to call the
  // listing tools because their results are given below.
  if (lists.length === 0) return [];
  return [
    "The engineer's connected sources are already loaded for this meeting. Do NOT call `list_repositories`, `get_my_jira_projects` or `get_my_confluence_spaces`: you already have their results, and they do not change during the meeting. Scope codebase reads with a repoId, and issue-tracker and wiki searches with a key, from these lists.",
    ...lists.flatMap(({ heading, entries }) => ['', heading, ...entries]),
    '',
  ];
}

function architectureBlock(map: string): string[] {
  // The caller has already trimmed the map, so one of only spaces ends here as well.
  if (map === '') return [];
  return [
    'Architecture map of the project — tier one: condensed, always loaded, periodically refreshed. Use it directly for high-level grounding and do not re-verify it with a tool. When the map already answers the topic, emit the card from it with no repository tool call. For a "where does X live" question, the directory that the map names (or that `get_compact_repo_map` names, called at most once) IS the location and is enough: no `grep`, `glob` or `read_file` to confirm the exact file unless the card must quote that file. The map leaves out only line-level and current-state detail; use `grep` or `read_file` only when a card hinges on such a detail that neither map carries.',
    '"""',
    map,
    '"""',
    '',
  ];
}
