import { existsSync } from 'node:fs';
import { join, resolve } from 'node:path';

import {
  codingAgentStorePath,
  createCodingAgentStore,
  fileStorePersistence,
} from '../../src/agent/codingAgent/store.ts';
import { createRepoConfigService } from '../../src/data/localRepoServer/services/repoConfig.ts';
import { makeSampleRepository } from './makeSampleRepository.ts';

/**
 * Connects the sample people's repository before the program runs, since that takes only folders which
 * somebody has picked in its dialog. Whoever has a list of repositories keeps it as it is.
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
  // The coding agent is still off, and knows where the sample tickets' code is once it is on.
  const store = await createCodingAgentStore(fileStorePersistence(coding));
  await store.setRepo('ORD', folder);
}
