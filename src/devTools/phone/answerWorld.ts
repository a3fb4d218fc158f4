/*
 * Prepares what the phone's answers are measured against. The data folder found through the
 * environment yields the repositories, the saved digest and, for the user in `BENCH_USER`, a
 * memory snapshot. The memory comes before the prompt texts, because the project memory in a warm
 * prompt is itself read through `withMemory`. The result goes into a `PhoneSetup`, while the
 * caller runs each question inside `withMemory`.
 */
import { join } from 'node:path';

import { buildRepoManifest } from '../../agent/mobile/context/repoManifest.ts';
import { composeArchitectureHead } from '../../core/context/architectureHead.ts';
import { createRepoDigestStore } from '../../core/context/repoDigestStore.ts';
import { createRepoServices } from '../../core/tools/localRepoServices.ts';
import { createDefaultRepositories } from '../../data/localRepoServer/repositories.ts';
import { readProjectMemory } from '../../data/memory/projectMemory.ts';
import { type Env, envText } from '../../shared/env.ts';
import { asUserId } from '../../shared/ids.ts';
import { defaultUserDataFolder } from '../../shell/userDataFolder.ts';
import { type MemorySnapshot, snapshotMemory } from '../sources/memoryCopy.ts';
import { resolveStore } from '../sources/memoryTarget.ts';
import { seedWorld } from '../sources/seedTestWorld.ts';
import type { PhoneSetup } from './askPhone.ts';
import { cannedWorkTools } from './benchFixtures.ts';

/** The engineer's own repositories and memory, and a tracker that never changes. */
interface AnswerWorld extends Pick<PhoneSetup, 'sources' | 'warmed'> {
  /** Gives each answer its own copy, so that its notes can't help the next one. */
  readonly withMemory: MemorySnapshot['withCopy'];
}

/** `hasRepos` adds the repositories to the prompt, and `isWarm` the project's memory. */
export async function openAnswerWorld(
  env: Env,
  { hasRepos, isWarm }: { readonly hasRepos: boolean; readonly isWarm: boolean },
): Promise<AnswerWorld> {
  const dataFolder = defaultUserDataFolder(env);
  const repoServices = createRepoServices(createDefaultRepositories(dataFolder));
  const digest = await createRepoDigestStore(join(dataFolder, 'kelvo-repo-digest.json')).load();
  const user = asUserId(envText(env, 'BENCH_USER'));
  const store = resolveStore([dataFolder], user);
  // A named user without a store is an error, since a run on empty memory would look like a valid
  // measurement. If no store is found and no user was named, the bench goes on with an empty
  // memory.
  if (user && !store) throw new Error(`user "${user}" has no memory in ${dataFolder}`);
  const { withCopy: withMemory } = store
    ? await snapshotMemory(store)
    : { withCopy: withEmptyMemory };

  // Stays empty unless the run is warm and a digest was loaded. The log below prints its length,
  // so a warm run without a digest shows up as 0ch.
  let memoryHead = '';
  if (isWarm && digest) {
    const projectMemory = await withMemory(({ db }) => readProjectMemory(db));
    memoryHead = composeArchitectureHead({ repoDigest: digest, projectMemory });
  }
  // `hasRepos` governs the prompt alone: `repoServices` is handed out below in both cases, so the
  // code can still be searched.
  const repoManifest = hasRepos ? await buildRepoManifest(repoServices, digest?.repoMap) : '';
  const compactRepoMap = hasRepos ? digest?.repoMap : undefined;
  console.log(
    `[bench] ambient: warm=${isWarm} memoryHead=${memoryHead.length}ch compactRepoMap=${compactRepoMap?.length ?? 0}ch`,
  );
  if (hasRepos) {
    console.log(`[bench] repoManifest (${repoManifest.length} chars):\n${repoManifest}`);
  }
  return {
    withMemory,
    sources: { repoServices, connectors: cannedWorkTools(), compactRepoMap },
    warmed: { memoryHead, repoManifest },
  };
}

/**
 * Seeds a new world for each call, so nothing that one answer writes reaches the next.
 */
const withEmptyMemory: MemorySnapshot['withCopy'] = async (work) => {
  const now = new Date().toISOString();
  const nothing = { meetings: [], projectMemory: [] };
  const empty = await seedWorld(nothing, { userId: 'bench-user', now });
  try {
    // The `await` matters: without it, `finally` would close the database while `work` is still
    // using it.
    return await work(empty);
  } finally {
    empty.db.close();
  }
};
