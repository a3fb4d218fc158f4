/*
 * Runs the wanted legs of a provider comparison in a fixed order, detect, gather, then speech, and
 * collects their results in one report. Each result is pushed onto that shared report before
 * finish is called, because finish writes the whole report to the disk anew; pushed later, a leg
 * would be absent from the file until the next one ended. Legs without a single answer are also
 * named in unanswered, for the caller to act on.
 */
import { join } from 'node:path';

import { replaceFile } from '../../../shared/settingsFile.ts';
import type { TranscribePort } from '../../asr/services/openaiTranscription.ts';
import type { RepoServices } from '../../tools/localRepoServices.ts';
import type { BenchEngine } from './benchEngine.ts';
import { type ProviderBenchReport, share, usd } from './benchSummary.ts';
import { type BenchCorpus, type BenchWindow, sample } from './benchWindows.ts';
import { runDetectLeg } from './detectLeg.ts';
import { runGatherLeg } from './gatherLeg.ts';
import { runAsrLeg } from './speechLeg.ts';

/**
 * A stage left undefined is skipped, and its list in the report stays empty.
 */
export interface BenchStages {
  readonly detect?:
    | {
        readonly engines: readonly BenchEngine[];
        readonly limit: number | undefined;
        /**
         * Leaves only windows in which the live model found a topic. No false positive is possible
         * then, so precision is 1 once anything is found and says little; recall is the figure to
         * read.
         */
        readonly firedOnly: boolean;
        readonly systemPrompt: string | undefined;
      }
    | undefined;
  readonly gather?:
    | {
        readonly engines: readonly BenchEngine[];
        /** Its cards are what the others' are held against. */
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
 * The part that the results of all three kinds of leg share, which is as much as finish needs.
 */
interface Leg {
  readonly errored: number;
  readonly rows: readonly { readonly error?: string; readonly errorCode?: string | undefined }[];
}

/** Runs one leg after the other. What is paid for is on the disk after each. */
export async function runStages(
  { dumps, windows }: BenchCorpus,
  { detect, gather, speech }: BenchStages,
  out: string,
): Promise<{ report: ProviderBenchReport; unanswered: string[] }> {
  const fired = windows.filter(({ ref }) => ref);
  const report: ProviderBenchReport = {
    generatedAt: new Date().toISOString(),
    corpus: { dumps, windows: windows.length, fired: fired.length },
    detect: [],
    gather: [],
    asr: [],
  };
  const unanswered: string[] = [];
  const finish = async (name: string, { errored, rows }: Leg, result: string): Promise<void> => {
    // The first reason found among the rows stands for all of them. Rows with neither field drop
    // out, as flatMap flattens the empty array, and '?' remains if no row gives a reason.
    const [reason = '?'] = rows.flatMap(({ error, errorCode }) => error ?? errorCode ?? []);
    console.log(`  ${result}${errored > 0 ? ` — ${errored} FAILED (${reason})` : ''}`);
    // The first condition keeps out a leg over no windows, where 0 failures would equal 0 rows.
    if (errored > 0 && errored === rows.length) unanswered.push(name);
    await replaceFile(join(out, 'report.json'), `${JSON.stringify(report, null, 2)}\n`);
  };

  if (detect) {
    // Drawn once, before the loop, so that every engine is measured on the same windows.
    const chosen = sample(detect.firedOnly ? fired : windows, detect.limit);
    const only = detect.firedOnly ? ' (fired-only)' : '';
    for (const engine of detect.engines) {
      const name = `detect ${nameOf(engine)}`;
      console.log(`[bench] ${name} over ${chosen.length} windows${only}…`);
      const leg = await runDetectLeg(chosen, engine, detect.systemPrompt);
      report.detect.push(leg);
      // All three are undefined when no window was answered, as the leg has no score then.
      const [precision, recall, f1] = [leg.score?.precision, leg.score?.recall, leg.score?.f1];
      const scores = `P=${share(precision)} R=${share(recall)} F1=${share(f1)}`;
      await finish(name, leg, `${scores} cost=${usd(leg.totalCostUsd)}`);
    }
  }

  if (gather) {
    // Always from the fired windows, whatever the detect stage was told.
    const chosen = sample(fired, gather.limit);
    const run = async (engine: BenchEngine, name: string): Promise<void> => {
      console.log(`[bench] ${name} over ${chosen.length} fired windows…`);
      // The stage itself serves as the options, which is how the turn limit and the repository
      // services reach the leg.
      const leg = await runGatherLeg(chosen, engine, gather);
      report.gather.push(leg);
      // Out of the answered windows: with 10 rows, 2 failures and 6 cards it reads 6/8.
      const emitted = `emitted=${leg.emitted}/${leg.rows.length - leg.errored}`;
      const cost = `cost=${usd(leg.totalCostUsd)} avg=${usd(leg.avgCostPerGatherUsd)}`;
      await finish(name, leg, `${emitted} ${cost}`);
    };
    for (const engine of gather.engines) await run(engine, `gather ${nameOf(engine)}`);
    const { reference } = gather;
    // Runs after the engines and lands in the same list of the report, as its last entry.
    if (reference) await run(reference, `gather google/${reference.model} (reference)`);
  }

  if (speech) {
    const { model, transcribe, usdPerMinute, limit } = speech;
    // Filtered before sampling, so that silent windows or those without audio don't use up the
    // limit.
    const spoken = windows.filter(isSpoken);
    const chosen = sample(spoken, limit);
    console.log(
      `[bench] asr ${model} over ${chosen.length} windows (of ${spoken.length} with speech)…`,
    );
    const leg = await runAsrLeg(chosen, model, transcribe, usdPerMinute);
    report.asr.push(leg);
    // Seconds to minutes with one decimal: 90 seconds show as 1.5.
    const minutes = (leg.totalAudioSec / 60).toFixed(1);
    const heard = `meanOverlap=${share(leg.meanOverlap)} audioMin=${minutes}`;
    await finish(`asr ${model}`, leg, `${heard} cost=${usd(leg.totalCostUsd)}`);
  }
  return { report, unanswered };
}

function isSpoken({ hasAudio, transcript }: BenchWindow): boolean {
  return hasAudio && transcript !== '';
}

/**
 * The effort is part of the name, so one model run with two efforts stays apart in the output and
 * in unanswered.
 */
function nameOf({ provider, model, reasoningEffort }: BenchEngine): string {
  return `${provider}/${model} effort=${reasoningEffort ?? 'default'}`;
}
