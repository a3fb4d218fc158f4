/*
 * Turns a user id into a complete warm-up: it reserves the right to write that user's entry,
 * chooses the model, opens the memory and passes all of it to `warmArchitectureHead` as callbacks.
 * If the memory can't be opened, the warm-up continues with empty notes and no evidence, so a
 * digest can still reach the head. The record of vain attempts is shared by all users of one
 * `createWarmUpForUser` call, because a digest depends on the model and the repositories, not on
 * the person.
 */
import type { MemoryManager, UserMemory } from '../../data/memory/memoryManager.ts';
import { emptyProjectMemorySections, readProjectMemory } from '../../data/memory/projectMemory.ts';
import { errorText } from '../../shared/errors.ts';
import type { UserId } from '../../shared/ids.ts';
import type { JiraService } from '../connectors/clients/jira.ts';
import { resolveJiraCreds } from '../connectors/credentials.ts';
import { completeWithFallback } from '../providers/modelFallback.ts';
import { type EngineSources, resolveEngine } from '../run/engine.ts';
import { canCreateEnrichmentLlm, createEnrichmentLlm } from '../run/enrichmentLlm.ts';
import type { RepoServices } from '../tools/localRepoServices.ts';
import { collectIdentityEvidence } from './identityEvidence.ts';
import { buildRepoDigest } from './repoDigest.ts';
import type { RepoDigestStore } from './repoDigestStore.ts';
import type { WarmedArchitectures } from './warmedArchitecture.ts';
import { warmArchitectureHead } from './warmUp.ts';

/** All of this is read again for each warm-up. */
interface WarmUpServices extends EngineSources {
  readonly warmed: WarmedArchitectures;
  readonly repoServices: RepoServices;
  readonly digestStore: RepoDigestStore;
  /** Returns undefined until the memory is open. */
  readonly getMemory: () => Pick<MemoryManager, 'forUser'> | undefined;
  readonly projectIdentitySettings?: { get(): string } | undefined;
  readonly jira: Pick<JiraService, 'getMyProjects'>;
}

/**
 * Resolves once the user's head has been renewed; the parts that need the network follow later. Never
 * fails.
 */
export type WarmArchitectureForCapture = (userId: UserId) => Promise<void>;

/** A model may also have come to nothing because the computer slept or the network hung. */
const RETRY_AFTER_MS = 6 * 60 * 60_000;

export function createWarmUpForUser(services: WarmUpServices): WarmArchitectureForCapture {
  const { warmed, repoServices, digestStore, keyStore } = services;
  /**
   * Models with the repositories that they couldn't summarise, and when that was. Warm-ups are frequent,
   * and each attempt costs money.
   */
  const paidInVain = new Map<string, number>();

  /** The model that writes up meetings also summarises the repositories. */
  function digestBuilder() {
    // Resolved once per warm-up, so a digest that is under way keeps its model even if the
    // settings change meanwhile.
    const { provider, apiKey, model } = resolveEngine('enrichment', services);
    console.log(
      `[warm-digest] enrichment wiring: provider=${provider} model=${model} apiKey=${apiKey ? 'present' : 'MISSING'}`,
    );
    return async (fingerprint: string) => {
      const attempt = `${model} ${fingerprint}`;
      // An attempt without an entry gives Infinity, which is never too soon. A failure one hour
      // ago gives 3,600,000, which is below 21,600,000 and blocks; after seven hours it no longer
      // does.
      const isTooSoon = Date.now() - (paidInVain.get(attempt) ?? -Infinity) < RETRY_AFTER_MS;
      // Nothing is recorded here, so once a missing key has been added, the next warm-up can use
      // it.
      if (isTooSoon || !canCreateEnrichmentLlm(provider, apiKey)) return undefined;
      const llm = completeWithFallback((each) => createEnrichmentLlm(provider, apiKey, each), {
        role: 'enrichment',
        model,
        provider,
      });
      const digest = await buildRepoDigest(repoServices, llm);
      // Only null marks a vain attempt. If the call throws instead, this line is skipped and the
      // next warm-up may ask again.
      if (digest === null) paidInVain.set(attempt, Date.now());
      return digest ?? undefined;
    };
  }

  async function openMemory(userId: UserId): Promise<UserMemory | undefined> {
    try {
      return await services.getMemory()?.forUser(userId);
    } catch (error) {
      console.warn('[warm-digest] the memory cannot be opened:', errorText(error));
      return undefined;
    }
  }

  async function resolveBoardName(prefix: string): Promise<string | undefined> {
    const creds = resolveJiraCreds(keyStore);
    // Without credentials the board stays unnamed, and the entry isn't written a second time.
    if (!creds) return undefined;
    const { projects } = await services.jira.getMyProjects(creds, 50);
    // Expects `prefix` in upper case. A project with the key "qpx" matches "QPX".
    return projects.find(({ key }) => key.toUpperCase() === prefix)?.name;
  }

  return async (userId) => {
    if (!userId) {
      console.log('[warm-digest] warmArchitectureForCapture skipped (bound=true userId=empty)');
      return;
    }
    console.log(
      `[warm-digest] warmArchitectureForCapture firing for userId=${userId.slice(0, 8)}…`,
    );
    // Must come before the first await, so that the order of the calls decides which warm-up is
    // the newest. Writes of an older one for the same user are then ignored, however late they
    // come.
    const setWarmed = warmed.begin(userId);
    try {
      const buildDigest = digestBuilder();
      const db = (await openMemory(userId))?.db;
      await warmArchitectureHead({
        repoServices,
        digestStore,
        buildDigest,
        // Reads the notes anew each time, so those added while the model was working are in the
        // head that brings the digest.
        loadProjectMemory: async () =>
          db ? await readProjectMemory(db) : { sections: emptyProjectMemorySections() },
        loadIdentityEvidence: async () => (db ? await collectIdentityEvidence(db, userId) : []),
        identityOverride: services.projectIdentitySettings?.get() ?? '',
        resolveBoardName,
        setWarmed,
      });
    } catch (error) {
      // `warmArchitectureHead` logs its own failures, so what arrives here comes from the
      // preparation, such as choosing the engine or reading the identity setting.
      console.warn('[warm-digest] warmArchitectureForCapture threw:', errorText(error));
    }
  };
}
