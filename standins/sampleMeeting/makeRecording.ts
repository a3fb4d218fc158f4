/** Speaks the script into `meeting.wav.gz`. Run it with tsx; it needs Debian's flite and sox. */
import { execFile } from 'node:child_process';
import { mkdtemp, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { gzipSync } from 'node:zlib';

import { readWav } from '../../src/agent/asr/audio/wav.ts';
import { RECORD_CHANNELS, RECORD_SAMPLE_RATE } from '../../src/data/recording/recordingFormat.ts';
import { encodeWav } from '../../src/shared/encodeWav.ts';
import { RECORDING_FILE, SAMPLE_STEP } from './recording.ts';
import { MEETING_SECONDS, SCRIPT, type ScriptLine } from './script.ts';

const VOICES: Readonly<Record<string, string>> = {
  'Henrik Dahl': 'rms',
  'Callum Reid': 'awb',
  'Mira Solberg': 'slt',
};

/**
 * Cuts the silence at the start, then reverses the sound. Applied twice, it trims both ends and
 * leaves the speech running forwards.
 */
const TRIM = 'silence 1 0.01 0.5% reverse';
const LEVELLED_AND_TRIMMED = `highpass 60 gain -n -4 ${TRIM} ${TRIM}`.split(' ');

const run = promisify(execFile);

/** Returns the line as its speaker says it, with the length given in the script. */
async function speak({ speaker, text, from, to }: ScriptLine, folder: string): Promise<Int16Array> {
  const spoken = join(folder, 'spoken.wav');
  const trimmed = join(folder, 'trimmed.wav');
  const fitted = join(folder, 'fitted.wav');
  await run('flite', ['-voice', VOICES[speaker] ?? '', '-t', text.replaceAll('’', "'"), spoken]);
  // Without dithering (-D), the same script always produces the same file.
  await run('sox', ['-D', spoken, trimmed, ...LEVELLED_AND_TRIMMED]);
  const { stdout: seconds } = await run('soxi', ['-D', trimmed]);
  // Speech of 3 seconds in a slot of 2.5 gives 1.2, so it is played faster. `tempo` changes the
  // length but not the pitch.
  const tempo = String(Number(seconds) / (to - from));
  await run('sox', ['-D', trimmed, '-r', String(RECORD_SAMPLE_RATE), fitted, 'tempo', '-s', tempo]);
  const wav = readWav(await readFile(fitted));
  if (!wav) throw new Error(`No voice for "${text}"`);
  return wav.samples;
}

const samples = new Int16Array(MEETING_SECONDS * RECORD_SAMPLE_RATE * RECORD_CHANNELS);
const folder = await mkdtemp(join(tmpdir(), 'kelvo-voices-'));
try {
  // One line after the other, because they all use the same three file names in the folder.
  for (const line of SCRIPT) {
    // The frame is rounded before it is multiplied by the channels. Otherwise a fraction could
    // shift the voice to another channel.
    const start = Math.round(line.from * RECORD_SAMPLE_RATE) * RECORD_CHANNELS + line.channel;
    const voice = await speak(line, folder);
    voice.forEach((sample, frame) => {
      // Rounding to the step is what lets `findInRecording` restore the exact samples later. With
      // a step of 64, for example, 100 becomes 128.
      samples[start + frame * RECORD_CHANNELS] = Math.round(sample / SAMPLE_STEP) * SAMPLE_STEP;
    });
  }
} finally {
  await rm(folder, { recursive: true });
}
const wav = encodeWav({ samples, sampleRate: RECORD_SAMPLE_RATE, channels: RECORD_CHANNELS });
// Reached only if all lines were spoken, so a failure leaves the existing recording as it was.
await writeFile(RECORDING_FILE, gzipSync(wav, { level: 9 }));
