/** Writes recorded meetings and a speaker model into an empty folder, to try the replays of voices. */
import { existsSync } from 'node:fs';
import { join, resolve } from 'node:path';

import { writeVoiceCorpus } from './voiceCorpus.ts';

const [, , folder = '-'] = process.argv;
if (!folder.startsWith('-') && !existsSync(join(folder, 'speaker-replay'))) {
  const root = resolve(folder);
  const { modelPath } = await writeVoiceCorpus(root);
  console.log(`export KELVO_CORPUS_ROOT='${root}' KELVO_TITANET_MODEL='${modelPath}'`);
} else {
  console.error('Which new folder? npx tsx standins/sampleMeeting/writeVoiceCorpus.ts FOLDER');
  process.exitCode = 1;
}
