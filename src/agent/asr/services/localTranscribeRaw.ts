import { existsSync } from 'node:fs';
import { readFile } from 'node:fs/promises';

import { environmentWithoutSecrets } from '../../../shared/childEnvironment.ts';
import { runProgram } from '../../../shared/runProgram.ts';
import { cutText } from '../../../shared/text.ts';
import { postChat, extractChatContent } from './llamaServer.ts';
import { MissingTool } from './missingTool.ts';

/** Takes a window's files and returns the model's own text for them. */
export type TranscribeRaw = (window: {
  wavPath: string;
  framePath?: string | undefined;
  names?: readonly string[] | undefined;
}) => Promise<string>;

const SYS_PROMPT =
  'Transcribe verbatim with speaker turns. Do not deliberate; output only the transcript.';
const USER_PROMPT = 'Transcribe this meeting clip with speaker labels.';
const ASR_MAX_TOKENS = 384;

const LABEL = 'llama-server ASR';

/** Uses the llama-server that keeps running. It must have been started with the model's projector. */
export function makeServerTranscribeRaw(serverUrl: string): TranscribeRaw {
  return async ({ wavPath, framePath }) => {
    const [wav, frame] = await Promise.all([
      readFile(wavPath, 'base64'),
      framePath && readFile(framePath, 'base64'),
    ]);
    const body = {
      model: 'gemma',
      messages: [
        { role: 'system', content: SYS_PROMPT },
        {
          role: 'user',
          // The frame comes first, because the names on its tiles label the voices that follow.
          content: [
            { type: 'text', text: USER_PROMPT },
            ...(frame
              ? [{ type: 'image_url', image_url: { url: `data:image/jpeg;base64,${frame}` } }]
              : []),
            { type: 'input_audio', input_audio: { data: wav, format: 'wav' } },
          ],
        },
      ],
      temperature: 0,
      max_tokens: ASR_MAX_TOKENS,
    };
    return extractChatContent(await postChat(serverUrl, body, LABEL), LABEL);
  };
}

/** Uses llama.cpp's multimodal command-line tool, which is started again for each window. */
export function makeDefaultTranscribeRaw(
  bin: string,
  ggufPath: string,
  mmprojPath: string,
): TranscribeRaw {
  return async ({ wavPath, framePath }) => {
    const needed = [
      ['llama-mtmd-cli', bin, 'KELVO_MTMD_BIN to the llama.cpp mtmd executable'],
      ['gemma GGUF', ggufPath, 'KELVO_LOCAL_GGUF to the model weights'],
      ['gemma mmproj', mmprojPath, 'KELVO_LOCAL_MMPROJ to the multimodal projector'],
    ] as const;
    const missing = needed.find(([, path]) => !existsSync(path));
    if (missing) {
      throw new MissingTool(`${missing[0]} not found at "${missing[1]}"; set ${missing[2]}.`);
    }
    // Without --jinja the model's chat template fails.
    const flags = '--jinja -c 8192 -b 2048 -ub 2048 -ngl 99'.split(' ');
    const media = ['--audio', wavPath, ...(framePath ? ['--image', framePath] : [])];
    const prompt = ['-sys', SYS_PROMPT, '-p', USER_PROMPT, '-n', String(ASR_MAX_TOKENS)];
    const model = ['-m', ggufPath, '--mmproj', mmprojPath];
    return await spawnCapture(bin, [...model, ...flags, ...media, ...prompt]);
  };
}

/**
 * The length of two windows. Each run holds an entire model in memory, so on a machine that is too slow
 * they must not pile up.
 */
const RUN_TIMEOUT_MS = 60_000;

/** Runs a program without a shell and returns what it prints. Kills it if it takes too long. */
export async function spawnCapture(
  bin: string,
  args: readonly string[],
  timeoutMs = RUN_TIMEOUT_MS,
): Promise<string> {
  // The environment decides which libraries and which GPU the tool uses.
  const options = { timeoutMs, env: environmentWithoutSecrets() };
  const { code, reason, stdout, stderr } = await runProgram(bin, args, options);
  if (reason === 'missing') throw new MissingTool(`${bin} failed to spawn: ${stderr}`);
  if (code === 0 && !reason) return stdout;
  throw new Error(`${bin} exited ${reason ?? code ?? 'by a signal'}: ${cutText(stderr, 500)}`);
}
