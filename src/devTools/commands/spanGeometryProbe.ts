/*
 * Looks into two results of the span geometry replay, using its saved records, the recording and
 * the gold segments. The first probe divides the spans that can't be scored into silence, near-end
 * voice, named speech and unlabelled speech. The second identifies the voice of each span from
 * three cuts of the same audio and compares the cosines. Both work on distinct spans, so a span
 * that occurs in several repetitions counts once.
 */
import { MIN_PRIOR_SPAN_SECONDS } from '../../agent/asr/perception/nameHedge.ts';
import { extractChannel } from '../../agent/asr/perception/windowVoices.ts';
import type { SpeakerEmbedder } from '../../agent/speaker/speakerEmbedder.ts';
import type { VoiceprintStore } from '../../agent/speaker/voiceprintStore.ts';
import type { PcmAudio } from '../../shared/encodeWav.ts';
import { meanOf, medianOf, sumOf } from '../../shared/figures.ts';
import { readWav } from '../recordings/loadCorpus.ts';
import { runCommand } from '../toolkit/commandLine.ts';
import { GEOMETRY_FLAG, readGeometryFile, type StoredRecord } from '../voices/geometryFile.ts';
import { mapInPieces } from '../voices/mapInPieces.ts';
import { type GoldSegment, locateRecording, readGold } from '../voices/recording.ts';
import { REPLAY_STORE } from '../voices/referenceReplay.ts';
import { signed } from '../voices/reportText.ts';
import { openTaughtStore } from '../voices/scratchStore.ts';
import { distinctSpans, overlapMs, type Span } from '../voices/spans.ts';
import { clippedPcm, clipToFarSpeech } from '../voices/speechClip.ts';
import { isPlaceholder } from '../voices/verdicts.ts';
import { identifyVoice, requireEmbedder } from '../voices/voiceOpinions.ts';

/**
 * The channel that holds the far end's audio. Both probes have to cut from the same one.
 */
const FAR = 0;

await runCommand({
  path: import.meta.filename,
  about: `Explains two figures of spanGeometryReplay: what the lines contain that can't be scored, and why a
voice is recognised less well by its speech alone. Writes nothing.`,
  flags: {
    dir: { value: 'FOLDER', help: "the recording's folder (the reference recording)" },
    geo: GEOMETRY_FLAG,
    store: { value: 'FILE', help: `the known voices (${REPLAY_STORE})` },
  },
  mayLackValues: true,
  failure: '[spanGeometryProbe]',
  async run({ dir, geo, store }) {
    const recs = await readGeometryFile(geo);
    const { bundle, root } = await locateRecording(dir);
    const { segments } = await readGold(bundle, root);
    // An empty value also selects the default store, which ?? would not do.
    const known = openTaughtStore(store || REPLAY_STORE);
    const audio = await readWav(bundle, root);
    probeContent(recs, segments, audio);
    // The embedder is requested only here, so the first probe has already printed its figures if
    // there is none.
    await probeCosines(recs, audio, requireEmbedder(), known);
  },
});

/**
 * Prints what the lines that can't be scored contain: silence, speech with a name, and speech without
 * one.
 */
function probeContent(
  recs: readonly StoredRecord[],
  gold: readonly GoldSegment[],
  audio: PcmAudio,
): void {
  // Keeps lines whose claim is a real name and whose verdict under SHIPPED is neither rejected nor
  // self, but which can't be scored there.
  const unscorable = recs.filter(
    ({
      claim,
      g: {
        SHIPPED: { base, inD },
      },
    }) => {
      const isNamed = claim !== '' && !isPlaceholder(claim);
      return isNamed && base !== 'rejected' && base !== 'self' && !inD;
    },
  );
  const spans = distinctSpans(unscorable);
  const sums = { total: 0, silence: 0, near: 0, named: 0, unlabelled: 0 };
  for (const { a, b, spanMs } of spans) {
    const { intervals, ms, voicedMs } = clipToFarSpeech(audio, a, b, FAR);
    // Gold segments are in seconds and the clip's intervals in milliseconds, hence the factor
    // 1000.
    const named = sumOf(
      gold.map(({ start, end }) => overlapMs(intervals, start * 1000, end * 1000)),
    );
    // The four parts add up to the span. Take a span of 10 s with 6 s voiced, of which 5 s are
    // kept as far speech and 4 s lie under gold: silence is 4 s, near 1 s, named 4 s and
    // unlabelled 1 s.
    sums.total += spanMs;
    sums.silence += spanMs - voicedMs;
    sums.near += voicedMs - ms;
    sums.named += named;
    sums.unlabelled += ms - named;
  }
  const part = (value: number) => `${((100 * value) / sums.total).toFixed(1)}%`;
  // The percentages after the arrows are fixed text to compare with, not results of this run.
  console.log(`PROBE 1 — content of the SHIPPED-unscorable named spans (${spans.length} distinct, ${unscorable.length} rep-instances)
  silence (unvoiced)          ${part(sums.silence)}   ← AMENDMENT 1 says 41.0%
  already-named gold          ${part(sums.named)}   ← AMENDMENT 1 says 39.4%
  genuinely unlabelled speech ${part(sums.unlabelled)}   ← AMENDMENT 1 says 19.7%
  (near-end/contested voice, counted apart) ${part(sums.near)}`);
}

/**
 * Compares how each voice is recognised by its whole span, by the part from its first to its last
 * speech, and by its speech alone.
 */
async function probeCosines(
  recs: readonly StoredRecord[],
  audio: PcmAudio,
  embedder: SpeakerEmbedder,
  store: VoiceprintStore,
): Promise<void> {
  const spans = distinctSpans(recs);
  const heard = await mapInPieces(spans, 'spans', (span) => {
    const clip = clipToFarSpeech(audio, span.a, span.b, FAR);
    const [first, last] = [clip.intervals[0], clip.intervals.at(-1)];
    // Spans with too little far speech are dropped for all three cuts, even if the whole span
    // would be long enough, because the speech-only cut could not be judged.
    if (!first || !last || clip.ms / 1000 < MIN_PRIOR_SPAN_SECONDS) return [];
    const identify = (pcm: Float32Array) =>
      identifyVoice(store, embedder.embed(pcm, audio.sampleRate));
    const whole = ({ a, b }: Span) => identify(extractChannel(audio, FAR, a / 1000, b / 1000));
    const shipped = whole(span);
    // This cut removes what lies before the first and after the last speech but keeps the pauses
    // between. The next one removes those too, so the step between them shows what joining the
    // pieces does.
    const trim = whole({ a: first.a, b: last.b });
    const gate = identify(clippedPcm(audio, clip, FAR));
    // A span counts only if all three cuts were identified. The averages and differences below
    // therefore rest on the same spans.
    return shipped && trim && gate ? [{ shipped, trim, gate }] : [];
  });
  const cosines = (of: keyof (typeof heard)[number]) => heard.map((line) => line[of].cos);
  // Averages the difference of each span. With cosines of 0.80 to 0.78 and 0.70 to 0.66 the gain
  // is -0.03.
  const gain = (to: 'trim' | 'gate', from: 'shipped' | 'trim') =>
    meanOf(heard.map((line) => line[to].cos - line[from].cos));
  const figures = (of: keyof (typeof heard)[number]) =>
    `median ${medianOf(cosines(of)).toFixed(4)}  mean ${meanOf(cosines(of)).toFixed(4)}`;
  // Counts how often a cut gives the same name as the whole span. It says nothing about whether
  // that name is correct.
  const same = (of: 'trim' | 'gate') =>
    `${heard.filter((line) => line[of].name === line.shipped.name).length}/${heard.length}`;
  // The step with the lower gain gets the blame. If trimming changes the cosine by -0.01 and
  // joining by -0.03, fragmentation is named. A tie goes to silence removal.
  const finding =
    gain('gate', 'trim') < gain('trim', 'shipped')
      ? 'FRAGMENTATION carries the loss'
      : 'silence removal carries the loss';
  console.log(`
PROBE 2 — cosine under three span definitions, ${heard.length} distinct spans
  SHIPPED  [start_i, start_i+1)     ${figures('shipped')}
  TRIM     first→last speech frame  ${figures('trim')}  Δ ${signed(gain('trim', 'shipped'), 4)}
  GATE     concatenated speech only ${figures('gate')}  Δ ${signed(gain('gate', 'shipped'), 4)}
  GATE − TRIM  mean ${gain('gate', 'trim').toFixed(4)}   ⇒ ${finding}
  top-1 identity unchanged: TRIM ${same('trim')}  GATE ${same('gate')}`);
}
