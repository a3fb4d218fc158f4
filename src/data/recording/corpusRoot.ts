/*
 * Works out the folders for recordings from environment variables, which are read again at each
 * call. Captures, frames and interactions each have a variable that replaces their whole path.
 * Without it they are subfolders of the shared root, and move with it.
 */
import { homedir } from 'node:os';
import { join } from 'node:path';

import { type Env, envText } from '../../shared/env.ts';

/**
 * Returns where a development build stores its recordings. Each writer creates its folder when it first
 * writes.
 */
export function resolveCorpusRoot(env: Env = process.env): {
  root: string;
  source: 'env' | 'internal';
} {
  const root = envText(env, 'KELVO_CORPUS_ROOT');
  // With no root set and the home folder /home/me, this gives /home/me/Kelvo and 'internal'.
  return root ? { root, source: 'env' } : { root: join(homedir(), 'Kelvo'), source: 'internal' };
}

export function kelvoCorpusRoot(env: Env = process.env): string {
  return resolveCorpusRoot(env).root;
}

export function liveCapturesDir(env: Env = process.env): string {
  return envText(env, 'KELVO_CAPTURE_DUMP_DIR') ?? join(kelvoCorpusRoot(env), 'live-captures');
}

export function capturedFramesDir(env: Env = process.env): string {
  return envText(env, 'KELVO_FRAMES_DIR') ?? join(kelvoCorpusRoot(env), 'captured-frames');
}

export function interactionsDir(env: Env = process.env): string {
  return envText(env, 'KELVO_INTERACTIONS_DIR') ?? join(kelvoCorpusRoot(env), 'interactions');
}

/**
 * Doesn't show the folders that have their own variable.
 */
export function logCorpusRoot(
  print: (line: string) => void = console.log,
  env: Env = process.env,
): void {
  const { root, source } = resolveCorpusRoot(env);
  print(`[KELVO Desktop] corpus root → ${root} (${source})`);
}
