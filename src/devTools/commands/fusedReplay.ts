/*
 * Replays a recorded meeting through a model, window by window, and saves a transcript and a
 * report that fusedJudge can read. The audio is cut into windows, and each request carries one
 * window with the nearest frame and what the earlier windows produced: the recent transcript, the
 * known names and the topics already surfaced. That is why the windows run strictly in order.
 * Replies are kept in a file while the run lasts and are forgotten once both results are written.
 * A failed call stops the run, whereas an unreadable reply counts as a quiet window.
 */
import { join } from 'node:path';

import { wavSeconds } from '../../agent/asr/audio/wav.ts';
import { renderPriorTranscriptTail } from '../../agent/asr/context/priorTranscript.ts';
import {
  accumulateSpeakerVocab,
  EMPTY_SPEAKER_VOCAB,
} from '../../agent/asr/context/speakerVocab.ts';
import { EMPTY_DETECT } from '../../agent/asr/perception/detectVerdict.ts';
import { buildFusedSystemPrompt } from '../../agent/asr/perception/fusedPrompts.ts';
import { DEFAULT_LOCAL_MODEL } from '../../agent/asr/services/localFusedGenerate.ts';
import type { AsrUtterance } from '../../agent/asr/types.ts';
import { withNewTexts } from '../../agent/asr/uniqueTexts.ts';
import {
  corpusPaths,
  findBundle,
  readFrameBase64,
  readFramesIndex,
} from '../../data/recording/corpusBundle.ts';
import { readJsonFile, writeJsonFile } from '../../shared/jsonFile.ts';
import { nearestFrameSeq, sliceStereoWindows } from '../recordings/audioWindows.ts';
import { readWav } from '../recordings/loadCorpus.ts';
import { positiveOr, readList, runCommand } from '../toolkit/commandLine.ts';
import { assertWritableFolder } from '../toolkit/outputFolder.ts';
import { openPaidReplies } from '../toolkit/paidReplies.ts';
import { googleKey } from '../toolkit/toolKeys.ts';
import {
  type DetectExemplar,
  mineDetectExemplars,
  renderDetectExemplars,
} from '../windowReplay/detectFewShot.ts';
import {
  buildFusedReport,
  buildTranscriptArtifact,
  type FusedWindowRecord,
  renderFusedSummary,
  summarizeBaseline,
} from '../windowReplay/fusedReport.ts';
import {
  fusedRunFiles,
  readReferenceRun,
  REPLAY_PRIOR_MS,
  REPLAY_WINDOW_MS,
} from '../windowReplay/fusedRuns.ts';
import { googleReplay, resumableReplay, localReplay } from '../windowReplay/replayWindow.ts';

const DEFAULT_MODEL = 'gemini-3-flash-preview';

await runCommand({
  path: import.meta.filename,
  about: `Has a model transcribe and judge a recorded meeting again, window by window, and shows how many
cards an hour that makes, who spoke and what was noticed. The cloud model's run is the reference for
other models. Needs a Google key in GOOGLE_API_KEY, or a running llama-server.`,
  flags: {
    corpus: { value: 'BUNDLE', help: 'the recorded meeting; required' },
    windowMs: { value: 'MS', isNumber: true, help: `length of a window (${REPLAY_WINDOW_MS})` },
    priorWindowMs: {
      value: 'MS',
      isNumber: true,
      help: `how much of the earlier transcript each window gets (${REPLAY_PRIOR_MS})`,
    },
    backend: { value: 'NAME', help: 'google or local (google)' },
    model: {
      value: 'ID',
      help: `the model (${DEFAULT_MODEL}, or ${DEFAULT_LOCAL_MODEL} on local)`,
    },
    selfName: { value: 'NAME', help: 'the engineer’s name' },
    seedNames: { value: 'A,B', help: 'names known from the start' },
    fewShotFrom: { value: 'BUNDLE,…', help: 'meetings whose reference runs are used as examples' },
    reportDropped: { help: 'measure what was dropped because nobody can have said it' },
    runTag: { value: 'TAG', help: 'added to the names of the results, to keep several runs' },
    out: { value: 'FOLDER', help: 'folder for the results (the bundle’s runs)' },
    root: { value: 'FOLDER', help: 'folder with the bundles' },
  },
  failure: '[fused-replay] failed:',
  async run({ corpus, root, selfName, reportDropped, backend = 'google', ...more }) {
    if (!corpus) throw new Error('missing --corpus <meetingId>');
    if (backend !== 'google' && backend !== 'local') {
      throw new Error(`--backend must be google or local, not "${backend}"`);
    }
    const isLocal = backend === 'local';
    // Read for both backends but required for the cloud alone, so a local run works without a
    // Google key.
    const apiKey = googleKey();
    if (!isLocal && !apiKey) throw new Error('GOOGLE_API_KEY required');
    const { runsDir } = findBundle(corpus, root);
    const out = more.out ?? runsDir;
    // Done before the audio is read and any window is sent, so that an unusable folder doesn't
    // show up after the whole meeting has been replayed.
    assertWritableFolder(out);
    const windowMs = positiveOr(more.windowMs, REPLAY_WINDOW_MS);
    const priorWindowMs = positiveOr(more.priorWindowMs, REPLAY_PRIOR_MS);
    // An empty name falls back to the default as well, which ?? wouldn't do.
    const model = more.model || (isLocal ? DEFAULT_LOCAL_MODEL : DEFAULT_MODEL);

    const audio = await readWav(corpus, root);
    const frames = await readFramesIndex(corpus, root);
    const windows = sliceStereoWindows(audio, windowMs);
    const durationMs = Math.round(wavSeconds(audio) * 1000);
    console.log(
      `[fused-replay] ${corpus}: ${windows.length} × ${windowMs}ms windows (${(durationMs / 60_000).toFixed(1)} min, ${frames.length} frames) · backend=${backend} · model=${model}${selfName ? ` · self=${selfName}` : ''}`,
    );

    const exemplars = await readExemplars(readList(more.fewShotFrom), windowMs, root);
    // Examples are appended to the standard prompt. Without them the value stays undefined, and no
    // prompt of its own is handed to the replay.
    const systemPrompt =
      exemplars.length > 0
        ? `${buildFusedSystemPrompt()}\n\n${renderDetectExemplars(exemplars)}`
        : undefined;
    // The tag becomes part of file names, so everything except letters, digits and hyphens is
    // removed: "try 2/b" becomes "try2b". A tag with nothing left is treated like none.
    const tag = more.runTag?.replace(/[^A-Za-z0-9-]/g, '');
    // A local run tagged "b" gets ".local.b", a cloud run with the same tag ".b", and an untagged
    // cloud run nothing. The last one has the names under which fusedJudge looks for the
    // reference.
    const suffix = `${isLocal ? '.local' : ''}${tag ? `.${tag}` : ''}`;
    const files = fusedRunFiles(out, corpus, suffix);
    // The name of this file comes from the same suffix as the results, so runs with different tags
    // don't share replies.
    const paid = await openPaidReplies(files.replies);
    const replay = resumableReplay(
      paid,
      { backend, model, systemPrompt },
      isLocal
        ? localReplay({ model }, { systemPrompt })
        : googleReplay(apiKey ?? '', model, { systemPrompt }),
    );
    const seeds = readList(more.seedNames);
    if (seeds.length > 0) {
      console.log(`[fused-replay] seeded roster (${seeds.length}): ${seeds.join(', ')}`);
    }

    // The live path also drops echoes, looks further back and never repeats a topic. Runs of earlier
    // builds didn't, and new ones have to be comparable with them.
    const utterances: AsrUtterance[] = [];
    const surfaced: string[] = [];
    const records: FusedWindowRecord[] = [];
    let vocab = EMPTY_SPEAKER_VOCAB;
    // In a live meeting, such a window counts as quiet too. If a model answers nothing else, there is
    // no verdict.
    let unreadable = 0;
    for (const [index, { wavBuffer, startMs }] of windows.entries()) {
      // Without a suitable frame the window is still replayed, from its audio alone.
      const seq = nearestFrameSeq(frames, startMs);
      const frameJpegBase64 =
        seq === undefined ? undefined : await readFrameBase64(corpus, seq, root);
      // The range includes its start and excludes its end. With a window starting at 60,000 ms and
      // 30,000 ms of prior transcript, utterances from 30,000 up to but not including 60,000 are
      // passed on.
      const priorTranscript = renderPriorTranscriptTail(
        utterances.filter(({ tsMs }) => tsMs >= startMs - priorWindowMs && tsMs < startMs),
      );
      // The surfaced topics are copied because the array keeps growing after this call. Optional
      // fields are left out entirely when they are empty, instead of being sent as undefined.
      const replayed = await replay({
        audioWavBase64: wavBuffer.toString('base64'),
        windowStartMs: startMs,
        names: withNewTexts(seeds, vocab.names),
        alreadySurfacedTitles: [...surfaced],
        ...(frameJpegBase64 ? { frameJpegBase64 } : {}),
        ...(selfName ? { selfName } : {}),
        ...(priorTranscript ? { priorTranscript } : {}),
        ...(reportDropped ? { reportDropped } : {}),
      });
      // A run with a gap would look like a quiet meeting.
      if (replayed.failure !== undefined && !replayed.isUnreadable) {
        // Ends the progress line, which has no line break yet, before the error is printed.
        process.stdout.write('\n');
        throw new Error(`window ${index + 1}/${windows.length}: ${replayed.failure}`);
      }
      const { result, usage, costUsd, ms } = replayed;
      if (!result) unreadable += 1;
      // An unreadable reply has no result, so it adds no utterances and gets the empty verdict.
      // The window still gets a record, which keeps the number of records equal to the number of
      // windows.
      const { utterances: heard = [], detect = EMPTY_DETECT, dropped } = result ?? {};
      utterances.push(...heard);
      // Names picked up from this window reach the model with the next one, merged with the seeded
      // names.
      vocab = accumulateSpeakerVocab(vocab, heard);
      // A card without a topic is still recorded below, but there is no title that later windows
      // could be told about.
      if (detect.detected && detect.topic) surfaced.push(detect.topic);
      records.push({
        startMs,
        latencyMs: ms,
        detect,
        inputTokens: usage?.inputTokens ?? 0,
        outputTokens: usage?.outputTokens ?? 0,
        reasoningTokens: usage?.reasoningTokens ?? 0,
        costUsd,
        dropped,
      });
      const verdict = detect.detected
        ? `CARD[${detect.materiality}${detect.affectsUser ? '·MINE' : ''}] ${detect.topic?.slice(0, 40)}`
        : 'quiet';
      process.stdout.write(
        `\r  window ${index + 1}/${windows.length} → ${verdict}${' '.repeat(20)}`,
      );
    }
    console.log();
    if (unreadable > 0) {
      // Some unreadable replies are tolerated with a warning, but if all of them are, the run
      // would look like a completely quiet meeting. A recording without windows doesn't get here,
      // as nothing was counted.
      if (unreadable === windows.length) throw new Error('no reply could be read');
      console.log(
        `  ⚠ ${unreadable}/${windows.length} replies could not be read and count as quiet`,
      );
    }

    const transcript = buildTranscriptArtifact(corpus, model, windowMs, utterances);
    // The baseline is optional: if the file can't be read for whatever reason, the report simply
    // has none. It is looked up in the bundle's own runs, even if the results go to another
    // folder.
    const baseline = summarizeBaseline(
      await readJsonFile(join(runsDir, `detect-replay-${corpus}.json`)).catch(() => undefined),
    );
    const report = {
      ...buildFusedReport(corpus, model, records, durationMs, transcript.utterances, windowMs),
      ...(baseline ? { baseline } : {}),
    };
    await writeJsonFile(files.transcript, transcript, 0);
    await writeJsonFile(files.report, report);
    // Forgotten last, so that a failure while writing either file leaves the replies for another
    // attempt.
    await paid.forget();
    console.log(renderFusedSummary(report, reportDropped));
    console.log(`  → ${files.report}`);
  },
});

/**
 * Collects examples from the reference runs of other meetings, in the order in which they were
 * named. A source without a usable run is reported and skipped, so the result can be empty even
 * though sources were given; the caller then adds nothing to the prompt.
 */
async function readExemplars(
  sources: readonly string[],
  windowMs: number,
  root: string | undefined,
): Promise<DetectExemplar[]> {
  const exemplars: DetectExemplar[] = [];
  for (const id of sources) {
    const run = await readReferenceRun(corpusPaths(id, root).runsDir, id);
    // Uses the window length of the current run, so the examples are cut the way the windows to be
    // judged are.
    if (run) exemplars.push(...mineDetectExemplars(run.report, run.utterances, { windowMs }));
    else {
      console.error(`[fused-replay] fewShot source "${id}" missing gold or transcript — skipped`);
    }
  }
  if (exemplars.length > 0) {
    const detected = exemplars.filter((one) => one.detected).length;
    console.log(
      `[fused-replay] few-shot detect exemplars: ${exemplars.length} from ${sources.join(', ')} (${detected} detected / ${exemplars.length - detected} quiet)`,
    );
  }
  return exemplars;
}
