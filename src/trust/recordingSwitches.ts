import type { Env } from '../shared/env.ts';
import type { BuildFlavour } from './appRuntime.ts';

/** Every stream that writes meeting content to disk, by the variable that can switch it off. */
export const CORPUS_RECORDING_ENV_VARS = [
  'KELVO_CAPTURE_DUMP',
  'KELVO_PERSIST_FRAMES',
  'KELVO_BAKEOFF_RECORD',
  'KELVO_INTERACTIONS_DUMP',
] as const;

const OFF_WORDS = ['0', 'false', 'off', 'no'];

/** A stream is on unless its variable contains one of the words for "off". */
export function isExplicitlyDisabled(value: string | undefined): boolean {
  return value !== undefined && OFF_WORDS.includes(value.trim().toLowerCase());
}

export function captureDumpEnabled(env: Env = process.env): boolean {
  return !isExplicitlyDisabled(env['KELVO_CAPTURE_DUMP']);
}

export function persistFramesEnabled(env: Env = process.env): boolean {
  return !isExplicitlyDisabled(env['KELVO_PERSIST_FRAMES']);
}

export function bakeoffRecordEnabled(env: Env = process.env): boolean {
  return !isExplicitlyDisabled(env['KELVO_BAKEOFF_RECORD']);
}

export function interactionsDumpEnabled(env: Env = process.env): boolean {
  return !isExplicitlyDisabled(env['KELVO_INTERACTIONS_DUMP']);
}

/** The desktop shell's own executable. Its page processes add " helper" and more to the name. */
const STOCK_EXECUTABLE = 'electron';

/**
 * Returns whether this process belongs to a packaged build. A page's process can't ask the shell, so
 * there the name of the executable decides. In case of doubt the answer is "packaged", and nothing is
 * recorded.
 */
export function resolveBuildFlavour(process: {
  appIsPackaged?: boolean | undefined;
  execPath?: string | undefined;
  platform?: string | undefined;
}): BuildFlavour {
  if (process.appIsPackaged !== undefined) return process.appIsPackaged ? 'packaged' : 'dev';
  const name = process.execPath?.split(/[/\\]/).at(-1)?.toLowerCase() ?? '';
  const ending = process.platform === 'win32' ? '.exe' : '';
  const isStock = name === `${STOCK_EXECUTABLE}${ending}`;
  const isStockHelper = name.startsWith(`${STOCK_EXECUTABLE} helper`) && name.endsWith(ending);
  return isStock || isStockHelper ? 'dev' : 'packaged';
}

/** A packaged build records nothing, whatever its environment says. */
export function applyCorpusRecordingPolicy(
  env: Record<string, string | undefined>,
  flavour: BuildFlavour,
): void {
  if (flavour === 'packaged') for (const name of CORPUS_RECORDING_ENV_VARS) env[name] = '0';
}
