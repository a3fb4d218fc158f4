import { type Env, envSwitch } from '../../../shared/env.ts';
import { uniqueTexts } from '../uniqueTexts.ts';
import { isPersonName } from './personName.ts';

/** What a tile shows in place of a face. */
const INITIALS = /^\p{Lu}{1,3}$/u;

/**
 * Off unless asked for: with the tiles' names in the prompt, speakers were named no better. They are
 * gathered all the same, for a meeting's record.
 */
export function tileRosterSeedEnabled(env: Env = process.env): boolean {
  return envSwitch(env, 'KELVO_TILE_ROSTER_SEED');
}

/** The roster with the usable names of one more frame. Known names keep their spelling. */
export function accumulateTileNames(
  roster: readonly string[],
  labels: readonly string[],
): string[] {
  return uniqueTexts([...roster, ...labels.filter(isUsableTileLabel)]);
}

/** A label that was cut off ends in dots, as no name does: it would keep the whole one out. */
export function isUsableTileLabel(label: string): boolean {
  return isPersonName(label) && !INITIALS.test(label.trim());
}

/** How well one frame's labels could be read. */
export function countTileLabels(labels: readonly string[] = []): {
  labels: number;
  usable: number;
} {
  return { labels: labels.length, usable: labels.filter(isUsableTileLabel).length };
}
