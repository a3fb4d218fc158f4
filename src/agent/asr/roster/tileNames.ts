import { type Env, envSwitch } from '../../../shared/env.ts';
import { uniqueTexts } from '../uniqueTexts.ts';
import { isPersonName } from './personName.ts';

/** What a tile shows instead of a face. */
const INITIALS = /^\p{Lu}{1,3}$/u;

/**
 * Off by default: putting the tiles' names into the prompt didn't improve how speakers were named. The
 * names are collected anyway, for the meeting's record.
 */
export function tileRosterSeedEnabled(env: Env = process.env): boolean {
  return envSwitch(env, 'KELVO_TILE_ROSTER_SEED');
}

/** Returns the roster with the usable names of one more frame. Known names keep their spelling. */
export function accumulateTileNames(
  roster: readonly string[],
  labels: readonly string[],
): string[] {
  return uniqueTexts([...roster, ...labels.filter(isUsableTileLabel)]);
}

/**
 * A truncated label ends with dots, which no name does. In the roster it would keep the full name out.
 */
export function isUsableTileLabel(label: string): boolean {
  return isPersonName(label) && !INITIALS.test(label.trim());
}

/** Counts how many of a frame's labels could be read. */
export function countTileLabels(labels: readonly string[] = []): {
  labels: number;
  usable: number;
} {
  return { labels: labels.length, usable: labels.filter(isUsableTileLabel).length };
}
