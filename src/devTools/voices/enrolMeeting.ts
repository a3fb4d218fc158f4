/*
 * Replays one recorded meeting against a voiceprint store and measures how well the store
 * recognises its speakers. Segments that are long enough and clearly labelled are embedded,
 * identified by the store and grouped into voices. Only when all of them are done does each voice
 * that spoke long enough get the name from the manual labels, which is then taught to the store.
 * The store is changed in place, so the order in which a caller passes meetings affects the
 * results.
 */
import { MIN_PRIOR_SPAN_SECONDS } from '../../agent/asr/perception/nameHedge.ts';
import { extractChannel } from '../../agent/asr/perception/windowVoices.ts';
import { createMeetingVoices } from '../../agent/speaker/meetingVoices.ts';
import type { SpeakerEmbedder } from '../../agent/speaker/speakerEmbedder.ts';
import {
  ENROLMENT_MIN_SECONDS,
  type EnrolmentVerdict,
} from '../../agent/speaker/voiceprintEnrolment.ts';
import type { VoiceprintStore } from '../../agent/speaker/voiceprintStore.ts';
import { roundTo } from '../../shared/figures.ts';
import type { MeetingId } from '../../shared/ids.ts';
import { readWav } from '../recordings/loadCorpus.ts';
import { addTo, COVER_FRAC, goldTotals, largest } from './goldJoin.ts';
import { mapInPieces } from './mapInPieces.ts';
import {
  type Diarization,
  farChannelOf,
  type Gold,
  readDiarization,
  readGold,
} from './recording.ts';
import { REPLAY_USER } from './scratchStore.ts';
import { isConfident } from './voiceOpinions.ts';

/** A stretch in which one of the others speaks, in seconds from the start of the recording. */
export interface HeardSpan {
  /**
   * Kept for each embedded segment, whether or not its voice is taught later. Both the scoreboard
   * and the choice of a voice's name are worked out from these.
   */
  readonly meeting: string;
  readonly start: number;
  readonly end: number;
  readonly seconds: number;
  /** The number of the voice within the meeting. */
  readonly cluster: number;
  /** Who speaks there, according to the manual labels. */
  readonly human: string | null;
  /** The known person whose voice is most similar. */
  readonly said: string | null;
  /**
   * Null exactly when `said` is null, because both come from the same opinion.
   */
  readonly cos: number | null;
}

/**
 * The two skipped counts don't cover segments for which the embedder returned nothing, so the
 * three span counts may add up to less than the number of segments.
 */
export interface MeetingReport {
  readonly meeting: string;
  readonly index: number;
  readonly spansEmbedded: number;
  readonly spansSkippedShort: number;
  readonly spansSkippedUnresolved: number;
  readonly voices: readonly {
    readonly id: number;
    readonly seconds: number;
    readonly turns: number;
    readonly human: string | null;
    readonly verdict: EnrolmentVerdict | 'no_human_label';
  }[];
  readonly identify: Scoreboard;
  readonly storeAfter: { readonly enrolled: string[]; readonly pending: string[] };
}

/** How often a known voice was sure, and how often it was right. */
interface Scoreboard {
  /**
   * Includes spans without a human label, so it can be more than `correct` and `wrong` together.
   */
  readonly fired: number;
  readonly correct: number;
  readonly wrong: number;
  readonly silent: number;
}

/** Has the store identify each voice of a meeting, and only then teaches it their names. */
export async function enrolMeeting(
  meeting: MeetingId,
  index: number,
  { root, embedder, store }: { root: string; embedder: SpeakerEmbedder; store: VoiceprintStore },
): Promise<{ report: MeetingReport; spans: HeardSpan[] }> {
  const gold = await readGold(meeting, root);
  const diarization = await readDiarization(meeting, root);
  const audio = await readWav(meeting, root);
  const far = farChannelOf(diarization, audio);
  const voices = createMeetingVoices();
  // This filter runs first, so a segment that is both short and unresolved is counted as short
  // only.
  const long = diarization.segments.filter(
    ({ start, end }) => end - start >= MIN_PRIOR_SPAN_SECONDS,
  );
  const resolved = long.filter((segment) => !isUnresolved(gold, segment));
  const spans = await mapInPieces(
    resolved,
    `spans of ${meeting}`,
    ({ start, end }): HeardSpan[] => {
      const seconds = end - start;
      const vec = embedder.embed(extractChannel(audio, far, start, end), audio.sampleRate);
      // An empty list drops the segment: it joins no voice and isn't scored.
      if (!vec) return [];
      // The store is asked before this meeting has taught it anything. If names were taught inside
      // this loop, later spans would be compared with voiceprints from the same meeting, and the
      // score would look better than it is.
      const opinion = store.identify(REPLAY_USER, vec);
      const voice = voices.add({
        vec,
        seconds,
        startMs: Math.round(start * 1000),
        endMs: Math.round(end * 1000),
      });
      return [
        {
          meeting,
          start,
          end,
          seconds,
          cluster: voice.id,
          human: humanSpeakerOf(gold, start, end),
          said: opinion?.name ?? null,
          cos: opinion?.cos ?? null,
        },
      ];
    },
  );
  // Voices with too little speech are missing from the report's list, but their spans still count
  // in the scoreboard.
  const named = voices.enrollable(ENROLMENT_MIN_SECONDS).map((voice) => {
    const human = majorityHumanName(spans.filter(({ cluster }) => cluster === voice.id));
    // The name comes from the manual labels and not from the store's opinion, so a wrong guess is
    // never taught. The spread supplies the voice's seconds.
    const verdict = human
      ? teachName(store, { meetingId: meeting, name: human, vec: voice.centroid, ...voice })
      : ('no_human_label' as const);
    const { id, samples } = voice;
    return { id, seconds: roundTo(voice.seconds, 1), turns: samples.length, human, verdict };
  });
  const report = {
    meeting,
    index,
    spansEmbedded: spans.length,
    spansSkippedShort: diarization.segments.length - long.length,
    spansSkippedUnresolved: long.length - resolved.length,
    voices: named,
    identify: scoreboardOf(spans),
    storeAfter: {
      enrolled: store.listPeople(REPLAY_USER).map(({ name }) => name),
      pending: store.pendingConfirmations(REPLAY_USER).map(({ name }) => name),
    },
  };
  return { report, spans };
}

/** Does what the engineer does by naming a voice and then confirming the person. */
export function teachName(
  store: VoiceprintStore,
  voice: { name: string; meetingId: MeetingId; vec: Float32Array; seconds: number },
): EnrolmentVerdict {
  // A proposal may be settled at once, and then its verdict is returned as it is. Only one that
  // awaits confirmation is confirmed here, and the verdict of that second step replaces the first.
  const { name, meetingId, vec, seconds } = voice;
  const verdict = store.proposeEnrolment({ userId: REPLAY_USER, name, meetingId, vec, seconds });
  return verdict === 'awaiting_confirm' ? store.confirmEnrolment(REPLAY_USER, name) : verdict;
}

/**
 * Unlabelled spans can't be judged, so they count as fired but as neither right nor wrong. With 10
 * spans of which 6 fired, 1 of those unlabelled and 4 right, the result is fired 6, correct 4,
 * wrong 1 and silent 4.
 */
export function scoreboardOf(spans: readonly HeardSpan[]): Scoreboard {
  const fired = spans.filter(isFired);
  const scored = fired.filter(({ human }) => human !== null);
  const correct = scored.filter(isRight).length;
  return {
    fired: fired.length,
    correct,
    wrong: scored.length - correct,
    silent: spans.length - fired.length,
  };
}

/** Returns whether the program would have acted on this opinion. */
export function isFired({ said, cos }: HeardSpan): boolean {
  return said !== null && cos !== null && isConfident({ name: said, cos });
}

/**
 * Expects a span with a human label: two nulls would also be equal. The scoreboard filters those
 * out first.
 */
export function isRight({ said, human }: HeardSpan): boolean {
  return said === human;
}

/** Returns whether most of the stretch was left open when the speakers were labelled. */
function isUnresolved(
  { unresolved }: Gold,
  { start, end }: Diarization['segments'][number],
): boolean {
  // Each open stretch is compared on its own, and exactly half isn't enough. For a segment from 10
  // to 14, an open stretch from 11 to 13.5 overlaps by 2.5 seconds, which is more than 2.
  return unresolved.some(
    (open) => Math.min(open.end, end) - Math.max(open.start, start) > (end - start) / 2,
  );
}

/**
 * The span is converted to milliseconds for the labels. The person with the largest total is
 * returned only if it covers at least `COVER_FRAC` of the span; otherwise the result is null.
 */
function humanSpeakerOf({ segments }: Gold, start: number, end: number): string | null {
  const span = { a: start * 1000, b: end * 1000 };
  const top = largest(goldTotals(segments, [span], (label) => label));
  return top && top.total / (span.b - span.a) >= COVER_FRAC ? top.name : null;
}

/**
 * Weighs names by seconds and not by the number of spans: one span of 7 seconds outweighs two of
 * 3. Unlabelled spans have no vote, and if there are no others the result is null.
 */
function majorityHumanName(spans: readonly HeardSpan[]): string | null {
  const totals = new Map<string, number>();
  for (const { human, seconds } of spans) if (human !== null) addTo(totals, human, seconds);
  return largest(totals)?.name ?? null;
}
