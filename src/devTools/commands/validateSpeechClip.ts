/*
 * Measures the spans of a recording's transcript again and compares each with the reference entry
 * at the same index: first its limits, then its label, then five figures. Differences are counted
 * and printed without stopping, and they set the exit status at the end. Input that can't support
 * a verdict throws before the comparison starts.
 */
import * as z from 'zod';

import { readTranscript } from '../../data/recording/corpusBundle.ts';
import { roundTo } from '../../shared/figures.ts';
import { readWav } from '../recordings/loadCorpus.ts';
import { runCommand } from '../toolkit/commandLine.ts';
import { readJsonFile } from '../voices/jsonFile.ts';
import { locateRecording } from '../voices/recording.ts';
import { analyseSpan, oracleLabel, type SpanAnalysis } from '../voices/speechClip.ts';

/**
 * The longest stretch that is measured for one line, in milliseconds, however late the next line
 * begins.
 */
const SPAN_CAP_MS = 15_000;

const Measured = z.object({
  tsMs: z.number(),
  endMs: z.number(),
  oracle: z.string(),
  rms0: z.number(),
  rms1: z.number(),
  purity: z.number(),
  spanPurity: z.number(),
  voiced: z.number(),
});

await runCommand({
  path: import.meta.filename,
  about: `Checks on a whole recording that the replays detect the far end's speech exactly as the reference
instrument does. Exits with status 2 if they differ anywhere.`,
  flags: {
    dir: { value: 'FOLDER', help: "the recording's folder (the reference recording)" },
    oracle: { value: 'FILE', help: 'what the reference instrument measured; required' },
  },
  mayLackValues: true,
  failure: '[validateSpeechClip]',
  async run({ dir, oracle }) {
    if (!oracle) throw new Error('missing --oracle <file>');
    const reference = await readJsonFile(oracle, z.array(Measured));
    const { bundle, root } = await locateRecording(dir);
    const transcript = await readTranscript(bundle, root);
    // Without lines the loop would find no differences and the check would pass.
    if (transcript.length === 0) throw new Error('the transcript is empty, which proves nothing');
    // A longer reference is accepted, and its surplus entries are not looked at.
    if (reference.length < transcript.length) {
      throw new Error(`${oracle} has ${reference.length} of ${transcript.length} spans`);
    }
    const audio = await readWav(bundle, root);

    const mismatches = { label: 0, number: 0 };
    for (const [index, { tsMs }] of transcript.entries()) {
      const expected = reference[index];
      // A line at 4,000 ends at 9,000 if the next one starts there, but at 19,000 if the next
      // starts at 30,000. The last line has no successor, so Infinity leaves the cap to decide.
      const endMs = Math.min(transcript[index + 1]?.tsMs ?? Infinity, tsMs + SPAN_CAP_MS);
      // Figures from different stretches of audio can't be compared, so the span counts as one
      // label mismatch and the rest is skipped.
      if (expected?.tsMs !== tsMs || expected.endMs !== endMs) {
        console.log(`span mismatch @${index}`);
        mismatches.label += 1;
        continue;
      }
      const analysis = analyseSpan(audio, tsMs, endMs);
      const label = oracleLabel(analysis);
      if (label !== expected.oracle) {
        console.log(`  oracle @${index}: ts=${tsMs} port=${label} ref=${expected.oracle}`);
        mismatches.label += 1;
      }
      // Only the first unequal pair is reported, so a span adds at most 1 here. It may also have
      // added 1 for its label.
      const unequal = figuresOf(analysis, expected).find(([own, other]) => own !== other);
      if (unequal) {
        console.log(`  numeric @${index}: ${unequal[0]} != ${unequal[1]}`);
        mismatches.number += 1;
      }
    }
    console.log(
      `\nvalidated ${transcript.length} spans against channelOracle: ${mismatches.label} label mismatches, ${mismatches.number} numeric mismatches`,
    );
    // Setting the exit code instead of exiting lets the run end normally.
    if (mismatches.label + mismatches.number > 0) process.exitCode = 2;
    else console.log('✓ speechClip is a faithful port of the PCM instrument');
  },
});

/**
 * Pairs our figure with the reference's. Ours are rounded first because the pairs are compared
 * strictly: 812.4 becomes 812 and 0.127 becomes 0.13. Without an analysis they count as 0, so the
 * reference must hold zeros as well.
 */
function figuresOf(own: SpanAnalysis | undefined, reference: z.infer<typeof Measured>) {
  const hundredths = (value = 0) => roundTo(value, 2);
  return [
    [Math.round(own?.onsetRms0 ?? 0), reference.rms0],
    [Math.round(own?.onsetRms1 ?? 0), reference.rms1],
    [hundredths(own?.onsetPurity), reference.purity],
    [hundredths(own?.purity), reference.spanPurity],
    [own?.onsetVoiced ?? 0, reference.voiced],
  ] as const;
}
