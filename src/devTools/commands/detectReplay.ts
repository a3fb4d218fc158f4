/*
 * Moves a simulated clock over a recorded transcript and asks the detector at each tick for which
 * buildPumpWindow finds a reason. The ticks depend on each other: a topic that was surfaced is
 * passed to later calls, and the time of the last pump decides whether the next one is due, so the
 * calls can't run in parallel. Model replies go through a replies file next to the report, which
 * is forgotten once the report is written or when no reply was readable. The verdicts collected on
 * the way are the source of the cards and counts in the report, while the cost is added up call by
 * call.
 */
import { join } from 'node:path';

import { createDetectComplete } from '../../agent/surfacing/detectComplete.ts';
import { type DetectResult, detectSurfacingTopic } from '../../agent/surfacing/detectTopic.ts';
import { findBundle } from '../../data/recording/corpusBundle.ts';
import { estimateCostUsd } from '../../models/pricing.ts';
import { resolveRoleModel } from '../../models/roleModels.ts';
import { roundTo } from '../../shared/figures.ts';
import { asRecord } from '../../shared/input.ts';
import { readJsonFile, writeJsonFile } from '../../shared/jsonFile.ts';
import { isDetectVerdict } from '../detect/detectReply.ts';
import { buildPumpWindow } from '../detect/pumpWindow.ts';
import { positiveOr, runCommand } from '../toolkit/commandLine.ts';
import { writtenBy } from '../toolkit/inputFile.ts';
import { resumableCalls, openPaidReplies } from '../toolkit/paidReplies.ts';
import { googleKey } from '../toolkit/toolKeys.ts';
import { readHeardUtterances } from '../windowReplay/fusedRuns.ts';

const DEFAULT_TICK_MS = 20_000;
const DEFAULT_WINDOW_MS = 60_000;

await runCommand({
  path: import.meta.filename,
  about: `Shows what the two-stage detector surfaces in a recorded meeting, using the transcript that
transcribeCorpus wrote. fusedReplay shows this result next to its own. Needs a Google key in
GOOGLE_API_KEY.`,
  flags: {
    corpus: { value: 'BUNDLE', help: 'the recorded meeting; required' },
    tickMs: {
      value: 'MS',
      isNumber: true,
      help: `how often the detector may run (${DEFAULT_TICK_MS})`,
    },
    windowMs: {
      value: 'MS',
      isNumber: true,
      help: `how far back it looks (${DEFAULT_WINDOW_MS})`,
    },
    out: { value: 'FOLDER', help: 'folder for the result (the bundle’s runs)' },
    root: { value: 'FOLDER', help: 'folder with the bundles' },
  },
  failure: '[detect-replay] failed:',
  async run({ corpus, root, ...more }) {
    if (!corpus) throw new Error('missing --corpus <meetingId>');
    const { env } = process;
    const key = googleKey();
    if (!key) throw new Error('GOOGLE_API_KEY required (detect provider=google)');
    const { dir, runsDir } = findBundle(corpus, root);
    // The tick must be above zero: the loop below advances by it, so with 0 it would never reach
    // the end.
    const tickMs = positiveOr(more.tickMs, DEFAULT_TICK_MS);
    const windowMs = positiveOr(more.windowMs, DEFAULT_WINDOW_MS);

    const file = writtenBy('transcribeCorpus', join(dir, 'transcript-current.json'));
    // This tells a transcript of the wrong shape from one in which nobody spoke: an empty list
    // passes.
    if (!Array.isArray(asRecord(await readJsonFile(file))['utterances'])) {
      throw new Error(`${file} has no utterances`);
    }
    // The order matters, because the last entry gives the length of the meeting. Each utterance is
    // marked as final, since the recording holds no later correction to wait for.
    const utterances = (await readHeardUtterances(file))
      .map(({ text, tsMs }) => ({ text, timestamp: tsMs, isFinal: true }))
      .toSorted((a, b) => a.timestamp - b.timestamp);
    const last = utterances.at(-1);
    // One extra tick makes sure that the last words are heard. With the last utterance at 65,000
    // ms and a tick of 20,000 ms the length is 85,000 ms, so the loop also runs at 80,000 ms;
    // without the extra tick it would stop at 60,000 ms.
    const lengthMs = last ? last.timestamp + tickMs : 0;
    const detectModel = resolveRoleModel('surfacingDetect', env, 'google');
    console.log(
      `[detect-replay] ${corpus}: ${utterances.length} utt · ${(lengthMs / 60_000).toFixed(1)} min · detect=${detectModel} · tick ${tickMs}ms window ${windowMs}ms`,
    );

    const out = more.out ?? runsDir;
    // The name depends only on the meeting and the folder, so a second run with the same --out
    // opens the same replies.
    const paid = await openPaidReplies(join(out, `detect-replay-${corpus}.replies.jsonl`));
    let costUsd = 0;
    // The callback adds the price of each reported usage to costUsd. Usage for which no price is
    // known adds 0, so the total can be lower than the real cost.
    const ask = resumableCalls(
      paid,
      detectModel,
      (onUsage) => createDetectComplete('google', key, detectModel, onUsage),
      (usage) => (costUsd += estimateCostUsd('google', detectModel, usage) ?? 0),
    );
    let unreadable = 0;
    // Counts unreadable replies but passes them on unchanged, so the detector treats them just as
    // it would without the count.
    const complete: typeof ask = async (call) => {
      const reply = await ask(call);
      if (!isDetectVerdict(reply)) unreadable += 1;
      return reply;
    };
    const pumps: { readonly t: number; readonly verdict: DetectResult }[] = [];
    const surfaced: string[] = [];
    let lastPumpedTimestamp: number | null = null;
    for (let tick = tickMs; tick <= lengthMs; tick += tickMs) {
      // Only what had been said by this moment is visible; later words would give the detector
      // knowledge it couldn't have had in the meeting.
      const heard = utterances.filter(({ timestamp }) => timestamp <= tick);
      const pump = buildPumpWindow(heard, { windowMs, lastPumpedTimestamp });
      // A skipped tick leaves no trace: it isn't counted as a pump and doesn't move
      // lastPumpedTimestamp.
      if (!pump.shouldPump) continue;
      const verdict = await detectSurfacingTopic(
        { transcriptWindow: pump.window, alreadySurfacedTitles: [...surfaced] },
        { complete },
      );
      // This is the time of the newest utterance in the window, not of the tick, so that speech is
      // compared with speech when the next pump is considered.
      lastPumpedTimestamp = pump.latestTimestamp;
      if (verdict.detected) surfaced.push(verdict.topic);
      pumps.push({ t: tick / 1000, verdict });
      // The carriage return writes over the previous progress line, and the trailing spaces cover
      // what is left of a longer one. The empty log after the loop ends that line.
      process.stdout.write(
        `\r  tick ${tick / 1000}s pump#${pumps.length} → ${describe(verdict)}${' '.repeat(20)}`,
      );
    }
    console.log();
    // This outer check matters for a meeting without pumps: there 0 equals 0, and without it the
    // run would fail as if every reply had been unreadable.
    if (unreadable > 0) {
      if (unreadable === pumps.length) {
        // The replies are dropped before the error is thrown, so that unreadable ones aren't kept
        // for another run. No report is written in this case.
        await paid.forget();
        throw new Error('no reply could be read');
      }
      console.log(`  ⚠ ${unreadable}/${pumps.length} replies could not be read and count as quiet`);
    }

    const cards = pumps.flatMap(({ t, verdict }) =>
      verdict.detected ? [{ t, mat: verdict.materiality, topic: verdict.topic }] : [],
    );
    // The length in hours includes the extra tick. For 3 cards in 2,700,000 ms, that is 0.75 hours
    // and so 4 cards per hour.
    const cardsPerHour = roundTo(cards.length / (lengthMs / 3_600_000), 1);
    const rated = (level: string) => cards.filter(({ mat }) => mat === level).length;
    const report = {
      corpus,
      detectModel,
      durationMin: roundTo(lengthMs / 60_000, 1),
      utterances: utterances.length,
      ticks: pumps.length,
      pumps: pumps.length,
      cards: cards.length,
      cardsPerHour,
      // The detector doesn't rate what it rejects, but readers of older reports expect these fields.
      suppressedLow: 0,
      cardsWithoutGate: cards.length,
      cardsPerHourWithoutGate: cardsPerHour,
      noTopic: pumps.filter(({ verdict }) => !verdict.detected && !verdict.topic).length,
      materiality: { high: rated('high'), medium: rated('medium'), low: rated('low') },
      detectCostUsd: roundTo(costUsd, 6),
      cardTopics: cards,
      suppressedTopics: [],
    };
    const reportFile = join(out, `detect-replay-${corpus}.json`);
    await writeJsonFile(reportFile, report);
    // The order matters: if writing the report fails, the replies are still there.
    await paid.forget();
    const { materiality } = report;
    // The number of ticks is worked out from the length. For 85,000 ms and a tick of 20,000 ms it
    // is 4, which is how often the loop ran.
    console.log(
      [
        '',
        `── detect-replay: ${corpus} ──`,
        `  pumps:          ${report.pumps} (of ${Math.floor(lengthMs / tickMs)} ticks)`,
        `  CARDS:          ${report.cards}  (${cardsPerHour}/hr)`,
        `  gate suppressed:${report.suppressedLow}  → without gate: ${report.cardsWithoutGate} (${cardsPerHour}/hr)`,
        `  materiality:    high ${materiality.high} · medium ${materiality.medium} · low ${materiality.low}`,
        `  no-topic:       ${report.noTopic}`,
        `  detect cost:    $${report.detectCostUsd}`,
        `  card topics:    ${cards.map(({ mat, topic }) => `[${mat}] ${topic}`).join(' · ') || '(none)'}`,
        '  suppressed:     (none)',
        `  → ${reportFile}`,
      ].join('\n'),
    );
  },
});

/**
 * Tells three outcomes apart: a card, a topic that was named but not surfaced, and no topic at
 * all. The last is the same test as for noTopic in the report. The topic is cut to 40 characters
 * to keep the progress on one line.
 */
function describe(verdict: DetectResult): string {
  if (verdict.detected) return `CARD[${verdict.materiality}] ${verdict.topic.slice(0, 40)}`;
  return verdict.topic ? 'suppressed[]' : 'no-topic';
}
