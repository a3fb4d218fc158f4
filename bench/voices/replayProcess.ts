import { openReference } from '../../src/devTools/voices/referenceReplay.ts';
import { storeFileIn } from '../../src/devTools/voices/scratchStore.ts';
import { replayGeometries, rostersByWindow } from '../../src/devTools/voices/spanGeometry.ts';
import { distinctSpans } from '../../src/devTools/voices/spans.ts';
import { requireEmbedder } from '../../src/devTools/voices/voiceOpinions.ts';

export interface ReplayFigures {
  readonly embedsPerSpan: number;
  readonly grownBytes: number;
}

/** Replays the recording in the folder and reports to its parent how much that took. */
const [, , corpus = ''] = process.argv;
const before = process.memoryUsage.rss();
let embeds = 0;
const reference = await openReference({ store: storeFileIn(corpus), out: corpus }, () => {
  const embedder = requireEmbedder();
  return {
    embed(pcm, sampleRate) {
      embeds += 1;
      return embedder.embed(pcm, sampleRate);
    },
  };
});
const { recs } = await replayGeometries(reference, rostersByWindow(reference.rows));
// Each span is heard completely, and once more with only its speech.
const embedsPerSpan = embeds / (2 * distinctSpans(recs).length);
const figures: ReplayFigures = {
  embedsPerSpan,
  grownBytes: process.memoryUsage.rss() - before,
};
process.send?.(figures);
