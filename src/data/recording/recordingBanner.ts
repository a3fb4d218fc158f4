/*
 * Prints which recording streams are on and off, judged by asking each switch about the given
 * environment. If at least one is on, it also prints where the recordings go. It reports and
 * changes nothing, so a policy that edits the environment has to run first.
 */
import type { Env } from '../../shared/env.ts';
import type { BuildFlavour } from '../../trust/appRuntime.ts';
import {
  bakeoffRecordEnabled,
  captureDumpEnabled,
  interactionsDumpEnabled,
  persistFramesEnabled,
} from '../../trust/recordingSwitches.ts';
import { logCorpusRoot } from './corpusRoot.ts';

const STREAMS = [
  { label: 'capture-dump', isOn: captureDumpEnabled },
  { label: 'frames', isOn: persistFramesEnabled },
  { label: 'bakeoff-av', isOn: bakeoffRecordEnabled },
  { label: 'interactions', isOn: interactionsDumpEnabled },
];

/** Shows at every launch what will be recorded, and where. */
export function printRecordingBanner(flavour: BuildFlavour, env: Env = process.env): void {
  // Joining no labels gives an empty text, which `||` turns into "none".
  const labels = (on: boolean) =>
    STREAMS.filter((stream) => stream.isOn(env) === on)
      .map((stream) => stream.label)
      .join(', ') || 'none';
  console.log(
    `[KELVO Desktop] Build flavour: ${flavour.toUpperCase()} · corpus recording ON: ${labels(true)} · OFF: ${labels(false)}`,
  );
  if (!STREAMS.some((stream) => stream.isOn(env))) return;
  if (flavour === 'packaged') {
    console.error(
      '[KELVO Desktop] ⛔ PACKAGED build with corpus recording ON — corpusRecordingPolicy did not apply.',
    );
  }
  logCorpusRoot(console.log, env);
}
