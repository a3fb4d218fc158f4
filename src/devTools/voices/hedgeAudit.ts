import { mkdir, writeFile } from 'node:fs/promises';
import { join } from 'node:path';

import { roundTo } from '../../shared/figures.ts';
import { clipName, writeClip } from './clips.ts';
import { type EarCheckClip, renderEarCheck } from './earCheckPage.ts';
import type { Recording } from './recording.ts';
import { clock } from './reportText.ts';

const MAX_CLIPS = 30;

/** The most informative clips come first. */
const ORDER = ['correct', 'unscorable', 'wrong'] as const;

/** A name that was withheld because of a known voice, and whether the name was right. */
export interface Withheld {
  readonly k: number;
  readonly rep: number;
  /** The model's name for the speaker. */
  readonly claim: string;
  /** The person whose voice it was taken for. */
  readonly said: string;
  readonly cos: number;
  readonly verdict: (typeof ORDER)[number];
  readonly a: number;
  readonly b: number;
}

/**
 * Writes a page on which a listener decides who spoke where a name was withheld. Returns the number of
 * clips.
 */
export async function writeHedgeAudit(
  out: string,
  tag: string,
  recording: Recording,
  withheld: readonly Withheld[],
): Promise<number> {
  const picked = pickWithheld(withheld);
  await mkdir(join(out, 'clips'), { recursive: true, mode: 0o700 });
  for (const [index, { a, b }] of picked.entries()) {
    await writeClip(join(out, clipName('hedge', index)), recording, a / 1000, b / 1000);
  }
  const names = withheld.flatMap(({ claim, said }) => [claim, said]).filter((name) => name !== '');
  await writeFile(join(out, 'audit.html'), auditPage(tag, picked, [...new Set(names)].toSorted()));
  return picked.length;
}

/** Returns each span only once, since the repetitions of a window hear the same audio. */
export function pickWithheld(withheld: readonly Withheld[]): Withheld[] {
  const first = new Map<string, Withheld>();
  for (const line of withheld) {
    const key = `${line.k}|${line.a}`;
    if (!first.has(key)) first.set(key, line);
  }
  return [...first.values()]
    .toSorted(
      (one, other) =>
        ORDER.indexOf(one.verdict) - ORDER.indexOf(other.verdict) ||
        other.b - other.a - (one.b - one.a),
    )
    .slice(0, MAX_CLIPS);
}

function auditPage(tag: string, picked: readonly Withheld[], names: readonly string[]): string {
  const clips = picked.map(({ claim, said, cos, verdict, a, b }, index): EarCheckClip => {
    const tail = ` — transcript said ${claim}, voiceprint heard ${said} (cos ${cos}, gold: ${verdict})`;
    return {
      file: clipName('hedge', index),
      caption: `clip ${index + 1} / ${picked.length} · ${tag} at ${clock(a / 1000)} · ${roundTo((b - a) / 1000, 1)}s`,
      name: claim,
      replies: {
        none: tail,
        unsure: tail,
        same: ` ✗ withholding COST a correct name${tail}`,
        other: ` ✓ withholding was RIGHT${tail}`,
      },
    };
  });
  const open = picked.filter(({ verdict }) => verdict === 'unscorable').length;
  return renderEarCheck({
    title: `Hedge ear check — ${tag}`,
    heading: 'Hedge ear check — who is actually speaking?',
    lede: [
      'Each clip is a line where KELVO withheld the speaker’s name: the transcript claimed one person, the voiceprint heard another, so no name was shown. Both answers are hidden. Say who you hear, then reveal.',
      `Most of these can’t be settled in any other way: for ${open} of them the written gold doesn’t cover the span at all.`,
    ],
    button: 'Reveal',
    clips,
    names,
    good: 'other',
    score: {
      named:
        'Of the {named} clips you named: {other} where the transcript was wrong (withholding helped) and {same} where it was right (withholding cost a correct name).',
      unsure:
        "\n{unsure} you couldn't place — which is itself a finding: if you can't tell by ear, neither can the model.",
      none: '\n{none} unanswered.',
      end: '',
    },
  });
}
