import { appendFile, mkdir, rm, writeFile } from 'node:fs/promises';
import { devNull } from 'node:os';
import { dirname, join } from 'node:path';

import { gitOutput } from '../../src/shared/git.ts';
import { MIRA } from '../services/people.ts';
import { COMMITS, type SampleCommit } from './orderService.ts';

const EMAIL = 'order-service@kelvo.example';
/** The user's own settings may require signed commits, ignore some of the files, or add hooks. */
const PLAIN_GIT = { GIT_CONFIG_GLOBAL: devNull, GIT_CONFIG_NOSYSTEM: '1' };

/** Creates one of the sample people's repositories in the folder, replacing any content. */
export async function makeSampleRepository(
  folder: string,
  commits: readonly SampleCommit[] = COMMITS,
): Promise<void> {
  await rm(folder, { recursive: true, force: true });
  await mkdir(folder, { recursive: true });
  await gitOutput(folder, ['init', '-q', '-b', 'main'], { env: PLAIN_GIT });
  // Somebody who tries the coding agent may not have set their name in git yet.
  const user = `[user]\n\tname = ${MIRA.name}\n\temail = ${EMAIL}\n`;
  await appendFile(join(folder, '.git/config'), user);
  for (const { author, date, message, files } of commits) {
    for (const [path, content] of Object.entries(files)) {
      await mkdir(dirname(join(folder, path)), { recursive: true });
      await writeFile(join(folder, path), content);
    }
    await gitOutput(folder, ['add', '--all'], { env: PLAIN_GIT });
    const env = {
      ...PLAIN_GIT,
      GIT_AUTHOR_NAME: author,
      GIT_COMMITTER_NAME: author,
      GIT_AUTHOR_EMAIL: EMAIL,
      GIT_COMMITTER_EMAIL: EMAIL,
      GIT_AUTHOR_DATE: date.toISOString(),
      GIT_COMMITTER_DATE: date.toISOString(),
    };
    await gitOutput(folder, ['commit', '-q', '-m', message], { env });
  }
}
