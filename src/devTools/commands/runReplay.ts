/*
 * Plays a recorded meeting to one approach and prints how well its cards matched the known
 * moments. The run checks the key, the output folder and the moments before it loads the
 * recording, because the replay is paid for and takes as long as the meeting at speed 1. runReplay
 * then draws on the corpus, fetches frames through loadFrame and reports progress until it returns
 * the score.
 */
import { wavSeconds } from '../../agent/asr/audio/wav.ts';
import { findBundle, readFrameBase64 } from '../../data/recording/corpusBundle.ts';
import { runReplay } from '../pacedReplay/pacedReplay.ts';
import { registerFused } from '../pacedReplay/sink/registerFused.ts';
import { createSink } from '../pacedReplay/sink/sinkRegistry.ts';
import { loadCorpus, readOracle } from '../recordings/loadCorpus.ts';
import { positiveOr, runCommand } from '../toolkit/commandLine.ts';
import { assertWritableFolder } from '../toolkit/outputFolder.ts';
import { googleKey } from '../toolkit/toolKeys.ts';

const PROGRESS_EVERY_MS = 1000;

await runCommand({
  path: import.meta.filename,
  about: `Plays a recorded meeting in real time to one way of surfacing cards, and scores the cards by the
moments that runOracle found. Needs a Google key in GOOGLE_API_KEY.`,
  flags: {
    corpus: { value: 'BUNDLE', help: 'the recorded meeting; required' },
    approach: {
      value: 'NAME',
      help: 'fused: one live session that hears the whole meeting; required',
    },
    speed: { value: 'NUMBER', isNumber: true, help: 'playback speed (1)' },
    root: { value: 'FOLDER', help: 'folder with the bundles' },
  },
  failure: '[replay] failed:',
  async run({ corpus: id, approach, root, ...more }) {
    if (!id) throw new Error('missing --corpus <meetingId>');
    if (approach !== 'fused' && approach !== 'decoupled') {
      throw new Error('--approach must be "fused" (or "decoupled", where a build has it)');
    }
    const googleApiKey = googleKey();
    if (!googleApiKey) throw new Error('GOOGLE_API_KEY required (the approach is Gemini-only)');
    // Must come before createSink, which picks the approach by its name.
    registerFused();
    const sink = createSink(approach);
    const speed = positiveOr(more.speed, 1);

    assertWritableFolder(findBundle(id, root).runsDir);
    // Checked first. At the end, the meeting would already have been paid for.
    const oracle = await readOracle(id, root).catch(() => undefined);
    // A failed read has become undefined and is caught here too. An empty list of moments passes.
    if (!Array.isArray(oracle?.moments) || oracle.oracleModel === 'none') {
      throw new Error(`"${id}" has no moments to score by: run runOracle first`);
    }
    const corpus = await loadCorpus(id, root);
    const { wav, frames, transcript } = corpus;
    console.log(
      `[replay] corpus=${id} approach=${approach} speed=${speed}× (${transcript.length} utterances, ${frames.length} frames, ${wav.samples.length} samples)`,
    );

    const totalSeconds = Math.round(wavSeconds(wav));
    // The playback position last printed, kept between calls of onProgress.
    let shownMs = 0;
    const { summary, score, runDir, runId } = await runReplay({
      approach,
      corpus,
      googleApiKey,
      speed,
      sink,
      // A frame's image is read when the replay asks for it, by its sequence number.
      loadFrame: ({ seq }) => readFrameBase64(id, seq, root),
      onProgress(playedMs) {
        // The position counts meeting time, so the step grows with the speed. At speed 4 it is
        // 4000 ms of meeting, which is still about one second of waiting.
        if (playedMs - shownMs < PROGRESS_EVERY_MS * speed) return;
        shownMs = playedMs;
        // The carriage return rewrites the same console line. The empty log after the replay ends
        // that line, even on failure, so later text starts on a new one.
        process.stdout.write(`\r  ${Math.round(playedMs / 1000)}/${totalSeconds}s   `);
      },
    }).finally(() => console.log());

    const rows = [
      ['wallMs:', summary.wallMs],
      ['costUsd:', `$${summary.costUsd.toFixed(6)}`],
      ['cards:', summary.cardCount],
      ['sessionEvents:', JSON.stringify(summary.sessionEventCounts)],
      ['precision:', score.precision.toFixed(2)],
      ['recall:', score.recall.toFixed(2)],
      ['live-when-delivered:', score.liveWhenDeliveredRate.toFixed(2)],
      ['over/under:', `${score.overSurface}/${score.underSurface}`],
      ['artifacts:', runDir],
    ] as const;
    console.log(`\n── ${approach} run ${runId} ──`);
    // Labels are padded to 15 characters. A longer one, such as live-when-delivered, isn't cut and
    // keeps its single space before the value.
    for (const [label, value] of rows) console.log(`  ${`${label} `.padEnd(15)}${value}`);
  },
});
