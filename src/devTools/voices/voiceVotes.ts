import { ENROLMENT_MIN_SECONDS } from '../../agent/speaker/voiceprintEnrolment.ts';
import { addTo, COVER_MS, goldTotals, largest, largestFirst } from './goldJoin.ts';
import type { NameResolver } from './names.ts';
import type { GoldSegment } from './recording.ts';
import { overlapMs, type Span } from './spans.ts';
import { BOOT_REPS, BOOT_SEED } from './windowBootstrap.ts';

/** Speech that is assumed to come from one person. */
export interface VoiceGroup {
  readonly id: number;
  readonly seconds: number;
  readonly spans: readonly Span[];
}

/** A line for which the model returned a name. */
interface Voter extends Span {
  readonly speaker: string;
  readonly k: number;
}

interface Vote {
  readonly name: string;
  /** The window that the vote comes from. */
  readonly k: number;
}

export interface GroupRow {
  readonly id: number;
  readonly secs: number;
  readonly votes: number;
  readonly plurality: string | null;
  readonly margin: number;
  readonly gold: string | null;
  readonly goldMs: number;
  readonly verdict: 'CORRECT' | 'WRONG' | 'NO_VOTES' | 'UNSCORABLE_no_gold';
  readonly enrollable: boolean;
  readonly dist: string;
  /** How often the name would still be right if other windows had been heard. */
  readonly pSurvive: number | null;
  readonly spans: readonly Span[];
}

export interface Judges {
  readonly voters: readonly Voter[];
  readonly gold: readonly GoldSegment[];
  readonly canon: NameResolver;
  nameOf(goldLabel: string): string;
}

/** Gives each group the name that most of its lines have. The group that speaks longest comes first. */
export function nameByVotes(
  groups: readonly VoiceGroup[],
  judges: Judges,
  /** Assigns the votes at random, to show what chance alone would achieve. */
  scrambleSeed?: number,
): GroupRow[] {
  const votes = castVotes(groups, judges, scrambleSeed);
  return groups
    .toSorted((one, other) => other.seconds - one.seconds)
    .map((group) => judgeGroup(group, votes.get(group.id) ?? [], judges));
}

function castVotes(
  groups: readonly VoiceGroup[],
  { voters, canon }: Judges,
  scrambleSeed: number | undefined,
): Map<number, Vote[]> {
  const draw = scrambleSeed === undefined ? undefined : poorGenerator(scrambleSeed);
  const votes = new Map<number, Vote[]>();
  for (const voter of voters) {
    const group = draw ? groups[Math.floor(draw() * groups.length)] : groupAt(groups, voter);
    const name = canon(voter.speaker);
    if (!group || name === undefined) continue;
    votes.set(group.id, [...(votes.get(group.id) ?? []), { name, k: voter.k }]);
  }
  return votes;
}

/** Returns the group that overlaps most with the line. */
function groupAt(groups: readonly VoiceGroup[], { a, b }: Span): VoiceGroup | undefined {
  let top: { group: VoiceGroup; overlap: number } | undefined;
  for (const group of groups) {
    const overlap = overlapMs(group.spans, a, b);
    if (overlap > (top?.overlap ?? 0)) top = { group, overlap };
  }
  return top?.group;
}

function judgeGroup(
  { id, seconds, spans }: VoiceGroup,
  votes: readonly Vote[],
  { gold: segments, canon, nameOf }: Judges,
): GroupRow {
  const gold = largest(goldTotals(segments, spans, nameOf));
  const counts = countNames(votes);
  const plurality = largest(counts);
  const enrollable = seconds >= ENROLMENT_MIN_SECONDS;
  const isRight = (name: string | undefined) =>
    name !== undefined && canon(name) === canon(gold?.name);
  const isCovered = gold !== undefined && gold.total >= COVER_MS;
  return {
    id,
    secs: seconds,
    votes: votes.length,
    plurality: plurality?.name ?? null,
    margin: plurality ? plurality.total / votes.length : 0,
    gold: gold?.name ?? null,
    goldMs: gold?.total ?? 0,
    verdict: !isCovered
      ? 'UNSCORABLE_no_gold'
      : !plurality
        ? 'NO_VOTES'
        : isRight(plurality.name)
          ? 'CORRECT'
          : 'WRONG',
    enrollable,
    dist: largestFirst(counts)
      .map(([name, count]) => `${name}:${count}`)
      .join(' '),
    pSurvive: enrollable && gold && plurality ? survival(votes, id, isRight) : null,
    spans,
  };
}

/** Draws whole windows again, because the lines of one window make the same mistake together. */
function survival(
  votes: readonly Vote[],
  id: number,
  isRight: (name: string | undefined) => boolean,
): number {
  const draw = poorGenerator(BOOT_SEED + id);
  const windows = [...new Set(votes.map(({ k }) => k))].map((window) =>
    votes.filter(({ k }) => k === window),
  );
  let survivors = 0;
  for (let rep = 0; rep < BOOT_REPS; rep += 1) {
    const drawn = windows.flatMap(() => windows[Math.floor(draw() * windows.length)] ?? []);
    if (isRight(largest(countNames(drawn))?.name)) survivors += 1;
  }
  return survivors / BOOT_REPS;
}

function countNames(votes: readonly Vote[]): Map<string, number> {
  const counts = new Map<string, number>();
  for (const { name } of votes) addTo(counts, name, 1);
  return counts;
}

/**
 * The generator with which the recorded figures were drawn. Its product loses the low bits, and without
 * this flaw the figures would be different. Don't use it for anything else.
 */
export function poorGenerator(seed: number): () => number {
  let state = seed;
  return () => {
    state = (state * 1_103_515_245 + 12_345) & 0x7fffffff;
    return state / 0x7fffffff;
  };
}
