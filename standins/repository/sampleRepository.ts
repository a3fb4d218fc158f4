import { existsSync } from 'node:fs';
import { join, resolve } from 'node:path';

import { createRepoConfigService } from '../../src/localRepoServer/services/repoConfig.ts';
import { makeSampleRepository } from './makeSampleRepository.ts';

/**
 * Connects the sample people's repository before the program runs, since that takes only folders which
 * somebody has picked in its dialog. Whoever has a list of repositories keeps it as it is.
 */
export async function connectSampleRepository(userDataFolder: string): Promise<void> {
  const list = join(userDataFolder, 'repos.json');
  if (existsSync(list)) return;
  const folder = resolve(userDataFolder, 'standins', 'order-service');
  await makeSampleRepository(folder);
  await createRepoConfigService(list).addRepo(folder);
}
