import { existsSync } from 'node:fs';
import { join, resolve } from 'node:path';

import {
  codingAgentStorePath,
  createCodingAgentStore,
  fileStorePersistence,
} from '../../src/agent/codingAgent/sessions/store.ts';
import { createRepoConfigService } from '../../src/data/localRepoServer/services/repoConfig.ts';
import { makeSampleRepository } from './makeSampleRepository.ts';

/**
 * Connects the sample people's repository before the program runs, because the program accepts only
 * folders that somebody has chosen in its dialog. An existing list of repositories stays unchanged.
 */
export async function connectSampleRepository(userDataFolder: string): Promise<void> {
  const list = join(userDataFolder, 'repos.json');
  const folder = resolve(userDataFolder, 'standins', 'order-service');
  if (!existsSync(list)) {
    await makeSampleRepository(folder);
    await createRepoConfigService(list).addRepo(folder);
  }
  const coding = codingAgentStorePath(userDataFolder);
  if (existsSync(coding) || !existsSync(folder)) return;
  // The coding agent is still off, but already knows where the code for the sample tickets is.
  const store = await createCodingAgentStore(fileStorePersistence(coding));
  await store.setRepo('ORD', folder);
}
