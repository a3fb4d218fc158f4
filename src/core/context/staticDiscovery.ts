import { setTimeout as wait } from 'node:timers/promises';

import type { DiscoveredContext } from '../../data/prompts/gatherPromptHead.ts';
import {
  asRecord,
  parseJson,
  recordsOf,
  textField,
  type UnknownRecord,
} from '../../shared/input.ts';
import type { ToolResult } from '../../shared/toolResult.ts';
import { getMyConfluenceSpacesImpl } from '../connectors/confluenceTools.ts';
import type { ConnectorDeps } from '../connectors/connectorDeps.ts';
import { resolveConfluenceCreds, resolveJiraCreds } from '../connectors/credentials.ts';
import type { EgressPolicy } from '../connectors/egressScrub.ts';
import { CONNECTION_FAILURES } from '../connectors/errorCodes.ts';
import { getMyJiraProjectsImpl } from '../connectors/jiraTools.ts';
import type { RepoServices } from '../tools/localRepoServices.ts';
import { listRepositoriesImpl } from '../tools/repoTools.ts';

interface DiscoveryDeps {
  readonly repoServices?: RepoServices | undefined;
  readonly connectors?: ConnectorDeps | undefined;
}

/**
 * The engineer's repositories, projects and spaces, as the tools list them. A gather gets them in its
 * prompt and needs no turn for them.
 */
export interface StaticDiscoveryCache {
  /**
   * Reads the repositories, and queries the other sources if their answer is missing or old. Waits for
   * each for a limited time. Never rejects.
   */
  get(deps: DiscoveryDeps): Promise<DiscoveredContext>;
  /** Returns what is available now, or undefined. Sends no requests. */
  peek(): DiscoveredContext | undefined;
  /** Returns what web searches must not mention. Waits for the issue tracker, within the limit. */
  egressPolicy(deps: DiscoveryDeps): Promise<EgressPolicy>;
}

interface StaticDiscoveryOptions {
  /** How long an answer is valid. */
  readonly ttlMs?: number;
  /** How long one source may delay a card. */
  readonly limitMs?: number;
  readonly now?: () => number;
}

const TTL_MS = 30 * 60_000;
const LIMIT_MS = 3000;

export function createStaticDiscoveryCache(
  options: StaticDiscoveryOptions = {},
): StaticDiscoveryCache {
  let account = '';
  let sources = createSources(options);
  /**
   * Another account has other projects, and from now on their ticket ids must stay out of web searches.
   */
  function sourcesOf({ connectors }: DiscoveryDeps): typeof sources {
    const current = JSON.stringify([
      resolveJiraCreds(connectors?.keyStore),
      resolveConfluenceCreds(connectors?.keyStore),
    ]);
    if (current !== account) {
      account = current;
      sources = createSources(options);
    }
    return sources;
  }
  return {
    async get(deps) {
      const { repos, jiraProjects, confluenceSpaces } = sourcesOf(deps);
      const [found, projects, spaces] = await Promise.all([
        repos.get(deps),
        jiraProjects.get(deps),
        confluenceSpaces.get(deps),
      ]);
      return filled({ repos: found, jiraProjects: projects, confluenceSpaces: spaces });
    },
    peek() {
      const context = filled({
        repos: sources.repos.peek(),
        jiraProjects: sources.jiraProjects.peek(),
        confluenceSpaces: sources.confluenceSpaces.peek(),
      });
      return Object.keys(context).length > 0 ? context : undefined;
    },
    async egressPolicy(deps) {
      const { jiraProjects } = sourcesOf(deps);
      const projects = await jiraProjects.get(deps);
      return jiraProjects.isKnown()
        ? { projectKeys: projects.map(({ key }) => key) }
        : { projectsUnknown: true };
    },
  };
}

function createSources(options: StaticDiscoveryOptions) {
  const repos = createSource(
    ({ repoServices }) => repoServices && listRepositoriesImpl(repoServices),
    (answer) =>
      recordsOf(answer['repos']).flatMap((repo) => {
        const [id, name] = [textField(repo, 'id'), textField(repo, 'name')];
        const branch = textField(repo, 'branch');
        return id === undefined || name === undefined
          ? []
          : [{ id, name, ...(branch && { branch }) }];
      }),
    { ...options, isLocal: true },
  );
  const jiraProjects = createSource(
    ({ connectors }) => connectors && getMyJiraProjectsImpl({}, connectors),
    (answer) => keyedNames(answer['projects']),
    options,
  );
  const confluenceSpaces = createSource(
    ({ connectors }) => connectors && getMyConfluenceSpacesImpl({}, connectors),
    (answer) => keyedNames(answer['spaces']),
    options,
  );
  return { repos, jiraProjects, confluenceSpaces };
}

/**
 * Keeps one list. A source that returned nothing is queried again each time: without the tracker's
 * projects, nobody knows which ticket ids must stay out of web searches.
 */
function createSource<Item>(
  ask: (deps: DiscoveryDeps) => Promise<ToolResult> | undefined,
  read: (answer: UnknownRecord) => Item[],
  {
    ttlMs = TTL_MS,
    limitMs = LIMIT_MS,
    now = Date.now,
    isLocal = false,
  }: StaticDiscoveryOptions & { readonly isLocal?: boolean },
) {
  let items: readonly Item[] = [];
  let expiresAt = 0;
  let isKnown = false;
  let asked: Promise<unknown> | undefined;

  async function load(deps: DiscoveryDeps): Promise<void> {
    // A source that has only started to fail keeps its last result.
    isKnown = items.length > 0;
    try {
      const result = await ask(deps);
      if (result && !result.ok && !NOT_CONFIGURED.includes(result.errorCode)) return;
      isKnown = true;
      items = result?.ok ? read(asRecord(parseJson(result.text))) : [];
      expiresAt = items.length > 0 ? now() + ttlMs : 0;
    } finally {
      asked = undefined;
    }
  }

  return {
    async get(deps: DiscoveryDeps): Promise<readonly Item[]> {
      // Reading a local list costs nothing, and the engineer may just have changed it.
      if (isLocal || expiresAt <= now()) {
        // Later callers wait only for the rest of the time. A late answer is used for the next one.
        asked ??= Promise.race([load(deps), wait(limitMs, undefined, { ref: false })]);
        await asked;
      }
      return items;
    },
    peek: () => (expiresAt > now() ? items : []),
    /** Whether the source has answered, even with an empty list. */
    isKnown: () => isKnown,
  };
}

const NOT_CONFIGURED: readonly unknown[] = Object.values(CONNECTION_FAILURES).map(
  ({ notConfigured }) => notConfigured.errorCode,
);

function keyedNames(list: unknown): { key: string; name: string }[] {
  return recordsOf(list).flatMap((item) => {
    const [key, name] = [textField(item, 'key'), textField(item, 'name')];
    return key === undefined || name === undefined ? [] : [{ key, name }];
  });
}

/** Leaves out empty lists. */
function filled(context: DiscoveredContext): DiscoveredContext {
  return Object.fromEntries(
    Object.entries(context).filter(([, list]) => Array.isArray(list) && list.length > 0),
  );
}
