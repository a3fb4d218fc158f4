import { randomBytes } from 'node:crypto';
import { rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';

import type { Env } from '../../../shared/env.ts';
import { expandHome } from '../../../shared/expandHome.ts';
import type { AsrService, AsrWindowInput } from '../types.ts';
import { DEFAULT_LOCAL_SERVER_URL } from './llamaServer.ts';
import {
  makeDefaultTranscribeRaw,
  makeServerTranscribeRaw,
  type TranscribeRaw,
} from './localTranscribeRaw.ts';
import { parseMtmdOutput } from './mtmdOutput.ts';

/** Differs from the fused service's label, so that telemetry can distinguish the two local services. */
const MODEL_LABEL = 'gemma-4-12b (llama.cpp mtmd)';

/** The longest clip that fits into the model's audio context. */
const MAX_CLIP_MS = 30_000;

const DEFAULT_MTMD_BIN = '/opt/homebrew/bin/llama-mtmd-cli';
const DEFAULT_GGUF = '~/.cache/kelvo/models/gemma-4-12B-it-Q4_K_M.gguf';
const DEFAULT_MMPROJ = '~/.cache/kelvo/models/mmproj-gemma-4-12B-it-f16.gguf';

/** Anything left out comes from the environment, where even an empty value counts. */
interface LlamaAsrOptions {
  env?: Env | undefined;
  /** Defaults to "server", because the tool loads the whole model again for every window. */
  backend?: 'server' | 'subprocess' | undefined;
  serverUrl?: string | undefined;
  /** The path of the command-line tool. */
  bin?: string | undefined;
  ggufPath?: string | undefined;
  mmprojPath?: string | undefined;
  /** Replaces both backends. */
  transcribeRaw?: TranscribeRaw | undefined;
}

/** Transcribes only, on this machine. */
export function createLlamaAsrService(
  options: LlamaAsrOptions = {},
): AsrService & { readonly maxClipMs: number } {
  const transcribeRaw = options.transcribeRaw ?? chosenBackend(options);
  return {
    modelLabel: MODEL_LABEL,
    channels: 'mono',
    maxClipMs: MAX_CLIP_MS,
    async transcribeWindow(window) {
      const raw = await withWindowFiles(window, (files) =>
        transcribeRaw({ ...files, names: window.names }),
      );
      const utterances = parseMtmdOutput(raw, window.windowStartMs, window.names);
      return { utterances, estimatedCostUsd: 0 };
    },
  };
}

function chosenBackend(options: LlamaAsrOptions): TranscribeRaw {
  const { env = process.env } = options;
  const {
    backend = env['KELVO_ASR_BACKEND'],
    serverUrl = env['KELVO_LLAMA_SERVER_URL'] ?? DEFAULT_LOCAL_SERVER_URL,
    bin = env['KELVO_MTMD_BIN'] ?? DEFAULT_MTMD_BIN,
    ggufPath = env['KELVO_LOCAL_GGUF'] ?? DEFAULT_GGUF,
    mmprojPath = env['KELVO_LOCAL_MMPROJ'] ?? DEFAULT_MMPROJ,
  } = options;
  return backend === 'subprocess'
    ? makeDefaultTranscribeRaw(bin, expandHome(ggufPath), expandHome(mmprojPath))
    : makeServerTranscribeRaw(serverUrl);
}

/**
 * Everybody on the machine can look into the temporary folder, so the files are new and readable only
 * by the user.
 */
async function withWindowFiles<T>(
  { audioWavBase64, frameJpegBase64 }: AsrWindowInput,
  use: (files: { wavPath: string; framePath?: string }) => Promise<T>,
): Promise<T> {
  const base = join(tmpdir(), `kelvo-asr-${randomBytes(8).toString('hex')}`);
  const wavPath = `${base}.wav`;
  const framePath = `${base}.jpg`;
  const write = (path: string, base64: string): Promise<void> =>
    writeFile(path, Buffer.from(base64, 'base64'), { flag: 'wx', mode: 0o600 });
  try {
    await write(wavPath, audioWavBase64);
    if (!frameJpegBase64) return await use({ wavPath });
    await write(framePath, frameJpegBase64);
    return await use({ wavPath, framePath });
  } finally {
    await Promise.allSettled([wavPath, framePath].map((path) => rm(path, { force: true })));
  }
}
