/*
 * Drives the local transcription service through each of its ways to get a transcript: a scripted
 * HTTP server, shell scripts in place of the command-line tool, and a replaced transcribeRaw. The
 * last test calls spawnCapture directly to check its failures. The tests share one server, which
 * is reset after each of them.
 */
import { readdir, readFile, stat, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';

import { afterAll, afterEach, expect, test, vi } from 'vitest';

import { llamaAnswer } from '../../../../standins/models/llamaServer.ts';
import { startScriptedServer } from '../../../../standins/models/scriptedServer.ts';
import { newTestFolder } from '../../../shared/testFolder.ts';
import { holdTimers } from '../../../shared/testTimers.ts';
import { createLlamaAsrService } from './localAsrService.ts';
import { spawnCapture } from './localTranscribeRaw.ts';

const server = await startScriptedServer();
afterAll(() => server.close());
afterEach(() => server.reset());

const window = { audioWavBase64: 'UklGRg==', windowStartMs: 1_000_000, names: ['Dora Quill'] };
const withFrame = { ...window, frameJpegBase64: '/9j/' };

/** Writes a program that replaces the command-line tool. */
async function toolThat(script: string): Promise<string> {
  const bin = join(newTestFolder(), 'tool');
  // The mode makes the script executable for its owner; without it the spawn would fail.
  await writeFile(bin, `#!/bin/sh\n${script}\n`, { mode: 0o700 });
  return bin;
}

test('the local server gets the frame before the audio', async () => {
  server.script(llamaAnswer({ text: 'Dora: Hi.' }));
  // The added slash must be dropped again, or the path below would start with two.
  const service = createLlamaAsrService({ env: { KELVO_LLAMA_SERVER_URL: `${server.url}/` } });
  // The answer says only "Dora"; the roster turns that into the full name. A labelled line has no
  // time of its own, so it gets the start of the window.
  expect(await service.transcribeWindow(withFrame)).toEqual({
    utterances: [{ speaker: 'Dora Quill', text: 'Hi.', isZarn: false, tsMs: 1_000_000 }],
    estimatedCostUsd: 0,
  });
  // toMatchObject compares arrays at full length and in order, so this fixes the sequence of text,
  // frame and audio.
  expect(server.requests[0]).toMatchObject({
    path: '/v1/chat/completions',
    json: {
      messages: [
        { role: 'system' },
        {
          role: 'user',
          content: [
            { type: 'text' },
            { image_url: { url: 'data:image/jpeg;base64,/9j/' } },
            { input_audio: { data: 'UklGRg==', format: 'wav' } },
          ],
        },
      ],
      temperature: 0,
      max_tokens: 384,
    },
  });
  server.script({ status: 500, body: 'no projector' });
  await expect(service.transcribeWindow(window)).rejects.toThrow(
    'llama-server ASR 500: no projector',
  );
});

test("only the user can read a window's files, and they are always deleted afterwards", async () => {
  const paths: string[] = [];
  const service = createLlamaAsrService({
    transcribeRaw: async ({ wavPath, framePath = '' }) => {
      paths.push(wavPath, framePath);
      // Reading the bytes back shows that the base64 was decoded before writing.
      expect(await readFile(wavPath, 'latin1')).toBe('RIFF');
      // The mask removes the file type bits and leaves the permissions.
      for (const path of paths) expect((await stat(path)).mode & 0o777).toBe(0o600);
      // Failing here shows that the files are deleted even when the transcription throws.
      throw new Error('no');
    },
  });
  await expect(service.transcribeWindow(withFrame)).rejects.toThrow('no');
  expect(paths).toHaveLength(2);
  const left = await readdir(tmpdir());
  expect(left.filter((name) => paths.some((path) => path.endsWith(name)))).toEqual([]);
});

test('the command-line tool prints the transcript', async () => {
  // The script prints its own arguments as a line spoken by Dora, so the parsed text below is the
  // command line.
  const bin = await toolThat('echo loading >&2; echo "Dora: $*"');
  // One file can serve as tool, weights and projector, because the paths are only checked for
  // existence.
  const options = { backend: 'subprocess', bin, ggufPath: bin, mmprojPath: bin } as const;
  const result = await createLlamaAsrService(options).transcribeWindow(withFrame);
  expect(result.utterances[0]?.text).toMatch(
    /^-m \S+ --mmproj \S+ --jinja .* --audio \S+\.wav --image \S+\.jpg -sys .* -n 384$/,
  );

  // The other two paths exist, so the search for a missing file gets as far as the projector.
  const incomplete = createLlamaAsrService({ ...options, mmprojPath: '/nowhere' });
  await expect(incomplete.transcribeWindow(window)).rejects.toThrow(
    'gemma mmproj not found at "/nowhere"; set KELVO_LOCAL_MMPROJ to the multimodal projector.',
  );
});

test('a tool that fails says why, and one that hangs is killed', async () => {
  const failing = await toolThat('echo out of memory >&2; exit 3');
  await expect(spawnCapture(failing, [])).rejects.toThrow(`${failing} exited 3: out of memory`);
  await expect(spawnCapture('/nowhere', [])).rejects.toThrow('/nowhere failed to spawn: ');

  const pidFile = join(newTestFolder(), 'pid');
  // exec lets sleep take over the shell's process, so the noted pid is that of the program that
  // hangs.
  const hanging = await toolThat(`echo $$ > ${pidFile}; exec sleep 60`);
  holdTimers();
  const hangs = spawnCapture(hanging, [], 60_000);
  // The rejection gets its handler before the clock moves, so it can't go unhandled.
  const ended = expect(hangs).rejects.toThrow('exited timeout: ');
  const pid = await vi.waitFor(async () => {
    const noted = await readFile(pidFile, 'utf8');
    // The line break shows that the whole pid has been written.
    expect(noted).toMatch(/\n$/);
    return Number(noted);
  });
  vi.advanceTimersByTime(60_000);
  await ended;
  // Signal 0 only asks whether the process exists; ESRCH means that it is gone.
  expect(() => process.kill(pid, 0)).toThrow('ESRCH');
});
