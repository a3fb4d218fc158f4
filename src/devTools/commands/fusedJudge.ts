/*
 * Compares two saved replays of one meeting, a local model's and a reference, by having a judge
 * model rate the cards of both against a transcript. The reports come from fusedReplay, by default
 * from the bundle's folder of runs. Ratings and detection metrics are merged into one gap report,
 * which is written as JSON and summarized on the console. The judge's replies are kept in a file
 * next to the result until the report is written, so that an interrupted run can be resumed.
 */
import { existsSync } from 'node:fs';
import { join } from 'node:path';

import { createAnthropicComplete } from '../../core/providers/anthropic/complete.ts';
import { findBundle } from '../../data/recording/corpusBundle.ts';
import { writeJsonFile } from '../../shared/jsonFile.ts';
import { positiveOr, runCommand } from '../toolkit/commandLine.ts';
import { writtenBy } from '../toolkit/inputFile.ts';
import { resumableCalls, openPaidReplies } from '../toolkit/paidReplies.ts';
import { anthropicKey } from '../toolkit/toolKeys.ts';
import {
  fusedRunFiles,
  readHeardUtterances,
  readRunReport,
  REPLAY_WINDOW_MS,
  windowMsOf,
} from '../windowReplay/fusedRuns.ts';
import { buildGapReport, detectMetrics, renderGapSummary } from '../windowReplay/gapReport.ts';
import { judgeCards, type JudgedCard } from '../windowReplay/judgeCard.ts';

const DEFAULT_JUDGE_MODEL = 'claude-opus-4-8';

await runCommand({
  path: import.meta.filename,
  about: `Shows how far a local model's replay of a meeting is from the cloud model's: how many cards it
surfaces, where, and how a judge rates each card of both. Needs an Anthropic key in
ANTHROPIC_API_KEY.`,
  flags: {
    corpus: { value: 'BUNDLE', help: 'the recorded meeting; required' },
    local: { value: 'FILE', help: 'report to judge (the bundle’s local run)' },
    gold: { value: 'FILE', help: 'report to compare it with (the bundle’s cloud run)' },
    transcript: { value: 'FILE', help: 'transcript of what was really said (the cloud run’s)' },
    model: { value: 'ID', help: `the judge (${DEFAULT_JUDGE_MODEL})` },
    windowMs: {
      value: 'MS',
      isNumber: true,
      help: `length of a window, for reports that don’t say (${REPLAY_WINDOW_MS})`,
    },
    out: { value: 'FOLDER', help: 'folder for the result (the bundle’s runs)' },
    root: { value: 'FOLDER', help: 'folder with the bundles' },
  },
  failure: '[fused-judge] failed:',
  async run({ corpus, root, model = DEFAULT_JUDGE_MODEL, ...more }) {
    if (!corpus) throw new Error('missing --corpus <meetingId>');
    const key = anthropicKey();
    if (!key) throw new Error('ANTHROPIC_API_KEY (or CLAUDE_API_KEY) required for the judge');
    const { dir, runsDir } = findBundle(corpus, root);
    const reference = fusedRunFiles(runsDir, corpus);
    // The suffix is the one fusedReplay gives to local runs without a tag. A tagged run has a
    // longer suffix and must be named with --local.
    const localReport = more.local ?? fusedRunFiles(runsDir, corpus, '.local').report;
    const local = await readRunReport(writtenBy('fusedReplay --backend local', localReport));
    const gold = await readRunReport(writtenBy('fusedReplay', more.gold ?? reference.report));
    // The first candidate that is given and exists wins: the file from the command line, then the
    // reference run's transcript, then the bundle's current one.
    const grounding = [
      more.transcript,
      reference.transcript,
      join(dir, 'transcript-current.json'),
    ].find((file) => file && existsSync(file));
    if (!grounding) {
      throw new Error('no grounding transcript found (gold sidecar or transcript-current.json)');
    }
    // Falling back changes what the cards are judged against, so a requested file that wasn't used
    // is reported instead of being replaced silently.
    if (more.transcript && grounding !== more.transcript) {
      console.error(`[fused-judge] ${more.transcript} doesn't exist: using ${grounding} instead`);
    }
    const utterances = await readHeardUtterances(grounding);
    console.log(
      `[fused-judge] ${corpus}: local=${local.model} (${local.cards} cards) vs gold=${gold.model} (${gold.cards} cards) · judge=${model} · ${utterances.length} ref utterances`,
    );

    // Just a fallback for the judging: windowMsOf gets the report as well, and a length stated
    // there is meant to count.
    const windowMs = positiveOr(more.windowMs, REPLAY_WINDOW_MS);
    const out = more.out ?? runsDir;
    const paid = await openPaidReplies(join(out, `fused-gap-${corpus}.replies.jsonl`));
    const complete = resumableCalls(paid, model, (onUsage) =>
      createAnthropicComplete(key, model, onUsage),
    );
    // Covers both reports, because the counter below runs on from the local cards to the reference
    // cards.
    const total = local.cardTopics.length + gold.cardTopics.length;
    let done = 0;
    // The carriage return rewrites the same console line. Topics are cut to 40 characters, and the
    // 20 trailing spaces cover what is left of a longer line before.
    const onJudged = ({ worthSurfacing, topicAccuracy, topic = '' }: JudgedCard) =>
      process.stdout.write(
        `\r  card ${(done += 1)}/${total} → ${worthSurfacing}/${topicAccuracy} ${topic.slice(0, 40)}${' '.repeat(20)}`,
      );
    // The empty log in finally ends the progress line, even when judging fails, so that the next
    // message starts on a line of its own.
    const judge = (report: typeof local) =>
      judgeCards(
        report.cardTopics,
        utterances,
        windowMsOf(report, windowMs),
        complete,
        onJudged,
      ).finally(() => console.log());
    // One report after the other, since both calls share the counter and the progress line.
    const localCards = await judge(local);
    const goldCards = await judge(gold);
    const judged = [...localCards, ...goldCards];
    // The check of the length matters because every is true for an empty list: two runs without
    // cards are a valid result, not a failure of the judge. Saved replies are dropped before
    // throwing, otherwise the next run would resume with the same unreadable ones.
    if (judged.length > 0 && judged.every(({ isUnreadable }) => isUnreadable)) {
      await paid.forget();
      throw new Error("none of the judge's replies could be read");
    }

    const metrics = detectMetrics(local, gold, windowMs);
    const report = buildGapReport(corpus, local, gold, metrics, localCards, goldCards);
    const file = join(out, `fused-gap-${corpus}.json`);
    await writeJsonFile(file, report);
    // Comes after the report is on disk. In the opposite order, a failed write would lose replies
    // that were already paid for.
    await paid.forget();
    console.log(`\n${renderGapSummary(report)}\n  → ${file}`);
  },
});
