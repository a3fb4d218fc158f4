/*
 * Turns stored credentials and a local checkout into the sources that a replayed refinement can
 * search. The credentials are resolved first and the path second, and the repository services are
 * created once both checks have passed. The connectors and the list of configured services come
 * from the same key store.
 */
import { existsSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';

import { resolveJiraCreds } from '../../core/connectors/credentials.ts';
import { type Env, envText } from '../../shared/env.ts';
import {
  createAbConnectors,
  createAbKeyStore,
  createAbRepoServices,
} from '../sources/liveSources.ts';
import { DEFAULT_REPO, REPO_NAME } from './refinementMeeting.ts';

/**
 * Opens the tracker, the wiki and the storefront's code. Throws without credentials or code, since
 * nothing could be found.
 */
export async function openRefinementSources(repoVariable: string, env: Env = process.env) {
  const keyStore = createAbKeyStore(undefined, env);
  const jiraCreds = resolveJiraCreds(keyStore);
  if (!jiraCreds) throw new Error('no jira creds (KELVO_AB_CREDS_FILE?) — run would be ungrounded');
  // A path from the variable wins, and no ~ is replaced in it here.
  const repo = envText(env, repoVariable) ?? DEFAULT_REPO.replace('~', homedir());
  if (!existsSync(join(repo, '.git'))) throw new Error(`repo missing: ${repo}`);
  const repoServices = await createAbRepoServices(repo, { repoId: REPO_NAME, name: REPO_NAME });
  return {
    jiraCreds,
    services: keyStore.configured(),
    sources: { connectors: createAbConnectors(keyStore), repoServices },
  };
}
