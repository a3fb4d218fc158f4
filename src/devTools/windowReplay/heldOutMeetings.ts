import type { DetectPair } from './trainingPairs.ts';

export interface MinedMeeting {
  readonly meetingId: string;
  readonly genre: string;
  readonly windowMs: number;
  readonly pairs: readonly DetectPair[];
}

/**
 * Returns which of the requested meetings can be held out of the training. A meeting without a
 * transcript produces no pairs, but a tuned model can still be judged on it. Throws for an unknown
 * meeting.
 */
export function resolveHeldOut(
  mined: readonly string[],
  withoutTranscript: readonly string[],
  requested: readonly string[],
): { use: string[]; unminable: string[] } {
  const unknown = requested.find((id) => !mined.includes(id) && !withoutTranscript.includes(id));
  if (unknown !== undefined) {
    throw new Error(`held-out meeting "${unknown}" not found (neither mined nor gold-only)`);
  }
  return {
    use: requested.filter((id) => mined.includes(id)),
    unminable: requested.filter((id) => !mined.includes(id)),
  };
}

/**
 * Splits by whole meetings. A model that has seen one window of a meeting knows too much about the
 * others.
 */
export function splitByMeeting(
  meetings: readonly MinedMeeting[],
  heldOut: ReadonlySet<string>,
): { train: DetectPair[]; heldOut: DetectPair[] } {
  const missing = [...heldOut].find((id) => !meetings.some(({ meetingId }) => meetingId === id));
  if (missing !== undefined) {
    throw new Error(`held-out meeting "${missing}" not found among mined meetings`);
  }
  const pairsOf = (isHeldOut: boolean) =>
    meetings
      .filter(({ meetingId }) => heldOut.has(meetingId) === isHeldOut)
      .flatMap(({ pairs }) => pairs);
  return { train: pairsOf(false), heldOut: pairsOf(true) };
}

export function pairStats(pairs: readonly DetectPair[]) {
  const detected = pairs.filter((pair) => pair.detected).length;
  return {
    pairs: pairs.length,
    detected,
    quiet: pairs.length - detected,
    approxChars: pairs.reduce((sum, { messages: [, user] }) => sum + user.content.length, 0),
  };
}

/** Returns the lines that the trainer reads. */
export function pairsToJsonl(pairs: readonly DetectPair[]): string {
  return toLines(pairs.map(({ messages }) => ({ messages })));
}

/** Returns the window and the right answer for each of those lines. */
export function pairsToMetaJsonl(pairs: readonly DetectPair[]): string {
  return toLines(
    pairs.map(({ meetingId, windowIndex, messages: [, , answer] }) => ({
      meetingId,
      windowIndex,
      gold: JSON.parse(answer.content) as unknown,
    })),
  );
}

function toLines(values: readonly unknown[]): string {
  return `${values.map((value) => JSON.stringify(value)).join('\n')}\n`;
}
