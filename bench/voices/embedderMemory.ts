import { createSpeakerEmbedder } from '../../src/agent/speaker/speakerEmbedder.ts';
import { tone } from '../../src/agent/speaker/testSpeakerModel.ts';

/**
 * Reports to its parent how much memory a process gains when it computes the voices of a long window.
 */
const [, , modelPath = ''] = process.argv;
const before = process.memoryUsage.rss();
const embedder = createSpeakerEmbedder(modelPath);
for (let window = 0; window < 5; window += 1) embedder?.embed(tone(300, 30), 16_000);
process.send?.(embedder ? process.memoryUsage.rss() - before : Number.NaN);
