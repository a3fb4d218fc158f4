/*
 * Runs the requested stages in the order detect, gather, speech, and collects their legs in one
 * report. All legs go through the same inner function, which prints progress, saves snapshots,
 * puts the final result in place and notes legs that got no answer. The report is a single object
 * that is changed in place and written again as a whole, so the file also holds the legs that
 * finished earlier. Engines within a stage get the same sample of windows, which makes their
 * figures comparable.
 */
import type { TranscribePort } from '../../agent/asr/services/openaiTranscription.ts';
import type { RepoServices } from '../../core/tools/localRepoServices.ts';
import type { ReportFile } from '../toolkit/reportFile.ts';
import { type BenchEngine, isUnanswered, type LegProgress, type OnWindow } from './benchEngine.ts';
import { type ProviderBenchReport, share, usd } from './benchSummary.ts';
import { type BenchCorpus, type BenchWindow, sample } from './benchWindows.ts';
import { runDetectLeg } from './detectLeg.ts';
import { runGatherLeg } from './gatherLeg.ts';
import { runAsrLeg } from './speechLeg.ts';

interface BenchStages {
  readonly detect?:
    | {
        readonly engines: readonly BenchEngine[];
        readonly limit: number | undefined;
        readonly firedOnly: boolean;
        readonly systemPrompt: string | undefined;
      }
    | undefined;
  readonly gather?:
    | {
        readonly engines: readonly BenchEngine[];
        /** The engine whose cards the others' are compared with. */
        readonly reference: BenchEngine | undefined;
        readonly limit: number | undefined;
        readonly maxTurns: number | undefined;
        readonly repoServices: RepoServices | undefined;
      }
    | undefined;
  readonly speech?:
    | {
        readonly model: string;
        readonly transcribe: TranscribePort;
        readonly usdPerMinute: number;
        readonly limit: number;
      }
    | undefined;
}

/**
 * The little that the shared runner needs from a leg of any stage: the progress counts, and the
 * rows with their failure texts. Detect and speech rows use `error`, gather rows `errorCode`.
 */
interface Leg extends LegProgress {
  readonly rows: readonly { readonly error?: string; readonly errorCode?: string | undefined }[];
}

/** A leg may take hours, so it is saved while it runs. */
const SAVE_EVERY_MS = 10_000;

/**
 * Runs one leg after another. Paid results are on disk within seconds, and all of them after each leg.
 */
export async function runStages(
  { dumps, windows }: BenchCorpus,
  { detect, gather, speech }: BenchStages,
  file: ReportFile,
): Promise<{ report: ProviderBenchReport; unanswered: string[] }> {
  const fired = windows.filter(({ ref }) => ref);
  const report: ProviderBenchReport = {
    generatedAt: new Date().toISOString(),
    corpus: { dumps, windows: windows.length, fired: fired.length },
    detect: [],
    gather: [],
    asr: [],
  };
  // Names of the legs in which every call failed, so that the caller can tell them from legs with
  // poor results.
  const unanswered: string[] = [];
  const run = async <One extends Leg>(
    name: string,
    over: { readonly legs: One[]; readonly count: number; readonly what: string },
    measure: (onWindow: OnWindow<One>) => Promise<One>,
    render: (leg: One) => string,
  ): Promise<void> => {
    const { legs, count, what } = over;
    console.log(`[bench] ${name} over ${count} ${what}…`);
    // The slot is fixed before the leg starts. Each snapshot replaces the one before it and the
    // final result replaces the last; pushing them would list the same leg several times.
    const place = legs.length;
    let savedAt = Date.now();
    const leg = await measure(async (soFar) => {
      if (Date.now() - savedAt < SAVE_EVERY_MS) return;
      // Set before the write is awaited. Detect windows finish concurrently, and those that finish
      // during a slow write would otherwise each start another one.
      savedAt = Date.now();
      legs[place] = { ...soFar(), unfinished: true };
      console.log(`  ${legs[place].rows.length} of ${count}…`);
      await file.write(report);
    });
    // Replaces the last snapshot, and with it the `unfinished` mark.
    legs[place] = leg;
    const { errored, rows } = leg;
    // Rows without a failure contribute nothing to the list, so this is the first failure's text,
    // or "?" if no failed row gave one.
    const [reason = '?'] = rows.flatMap(({ error, errorCode }) => error ?? errorCode ?? []);
    console.log(`  ${render(leg)}${errored > 0 ? ` — ${errored} FAILED (${reason})` : ''}`);
    if (isUnanswered(leg)) unanswered.push(name);
    await file.write(report);
  };

  if (detect) {
    const { engines, limit, firedOnly, systemPrompt } = detect;
    // The limit applies after the filter. With 100 windows and a limit of 4, `sample` picks those
    // at 0, 25, 50 and 75; without a limit, all are used.
    const chosen = sample(firedOnly ? fired : windows, limit);
    const what = firedOnly ? 'windows (fired-only)' : 'windows';
    for (const engine of engines) {
      await run(
        `detect ${nameOf(engine)}`,
        { legs: report.detect, count: chosen.length, what },
        (onWindow) => runDetectLeg(chosen, engine, systemPrompt, onWindow),
        ({ score, totalCostUsd }) =>
          `P=${share(score?.precision)} R=${share(score?.recall)} F1=${share(score?.f1)} cost=${usd(totalCostUsd)}`,
      );
    }
  }

  if (gather) {
    const { engines, reference, limit } = gather;
    // Taken from the fired windows, since gathering needs a topic to start from.
    const chosen = sample(fired, limit);
    const legs = engines.map((engine) => ({ engine, name: `gather ${nameOf(engine)}` }));
    // The reference runs last, over the same windows as the others. The side-by-side list of cards
    // matches rows by position and depends on this.
    if (reference) {
      legs.push({ engine: reference, name: `gather google/${reference.model} (reference)` });
    }
    for (const { engine, name } of legs) {
      await run(
        name,
        { legs: report.gather, count: chosen.length, what: 'fired windows' },
        (onWindow) => runGatherLeg(chosen, engine, gather, onWindow),
        ({ emitted, rows, errored, totalCostUsd, avgCostPerGatherUsd }) =>
          `emitted=${emitted}/${rows.length - errored} cost=${usd(totalCostUsd)} avg=${usd(avgCostPerGatherUsd)}`,
      );
    }
  }

  if (speech) {
    const { model, transcribe, usdPerMinute, limit } = speech;
    // Filtered before sampling, so that silent windows don't use up the limit. The full count
    // still appears in the progress line.
    const spoken = windows.filter(isSpoken);
    const chosen = sample(spoken, limit);
    await run(
      `asr ${model}`,
      {
        legs: report.asr,
        count: chosen.length,
        what: `windows (of ${spoken.length} with speech)`,
      },
      (onWindow) => runAsrLeg(chosen, model, transcribe, usdPerMinute, onWindow),
      ({ meanOverlap, totalAudioSec, totalCostUsd }) =>
        `meanOverlap=${share(meanOverlap)} audioMin=${(totalAudioSec / 60).toFixed(1)} cost=${usd(totalCostUsd)}`,
    );
  }
  return { report, unanswered };
}

/**
 * Both are needed: the audio as input for the other service, and the recorded transcript to
 * compare its text with.
 */
function isSpoken({ hasAudio, transcript }: BenchWindow): boolean {
  return hasAudio && transcript !== '';
}

/**
 * The effort is part of the name, because the same model may be run at several efforts.
 */
function nameOf({ provider, model, reasoningEffort }: BenchEngine): string {
  return `${provider}/${model} effort=${reasoningEffort ?? 'default'}`;
}
