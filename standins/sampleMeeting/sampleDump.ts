/*
 * Cuts the recording into windows, looks up in the script which lines begin in each, and appends a
 * raw and a final row per window to the file. Rows of an earlier call stay in the file.
 */
import { appendFile } from 'node:fs/promises';

import { buildDumpRow } from '../../src/agent/asr/window/dumpRow.ts';
import { sliceStereoWindows } from '../../src/devTools/recordings/audioWindows.ts';
import { decodeWav } from '../../src/devTools/recordings/corpusWav.ts';
import { QUESTION_LINE, SCRIPT, TOPIC_LINE } from './script.ts';
import { ASKED, NOTHING_DETECTED, TOPIC } from './verdicts.ts';

interface SampleDumpOptions {
  readonly startedAt?: number;
  readonly windowMs?: number;
  readonly frameJpegBase64?: string;
  /** Whether the speakers have labels, as from a model that knows no names. */
  readonly isAnonymous?: boolean;
}

/**
 * Writes what a development build records of the sample meeting's windows: one raw row each, then a
 * final one.
 */
export async function writeSampleDump(
  file: string,
  recording: Buffer,
  { startedAt = 0, windowMs = 20_000, frameJpegBase64, isAnonymous }: SampleDumpOptions = {},
): Promise<void> {
  // The labels follow the order of first speech in the whole script, so a voice keeps its letter
  // in every window.
  const voices = [...new Set(SCRIPT.map(({ speaker }) => speaker))];
  for (const { wavBuffer, startMs } of sliceStereoWindows(decodeWav(recording), windowMs)) {
    const window = {
      audioWavBase64: wavBuffer.toString('base64'),
      windowStartMs: startedAt + startMs,
      names: ['Henrik Dahl'],
      selfName: 'Mira Solberg',
      frameJpegBase64,
    };
    // A line belongs whole to the window in which it begins, even if it ends in the next one.
    const lines = SCRIPT.filter(
      ({ from }) => from * 1000 >= startMs && from * 1000 < startMs + windowMs,
    );
    // The question comes first because one window can hold both lines: with 20 s windows, they
    // begin at 21.5 and 31.8 s, both in the second, which gets ASKED.
    const verdict =
      (lines.includes(QUESTION_LINE) && ASKED) ||
      (lines.includes(TOPIC_LINE) && TOPIC) ||
      NOTHING_DETECTED;
    const utterances = lines.map(({ speaker, text, from, channel }) => ({
      speaker: isAnonymous ? 'ABC'.charAt(voices.indexOf(speaker)) : speaker,
      text,
      isZarn: channel === 1,
      tsMs: startedAt + from * 1000,
    }));
    const rows = [
      buildDumpRow(window, undefined, [], 'raw'),
      buildDumpRow(window, verdict as Parameters<typeof buildDumpRow>[1], utterances, 'final'),
    ];
    await appendFile(file, rows.map((row) => `${JSON.stringify(row)}\n`).join(''));
  }
}
