/*
 * Replays each row of model output against the known voices and flattens the results into one
 * record per line. Each row is replayed three times: with labels joined over the whole span, with
 * labels joined over the far speech only, and with the names of the whole meeting as roster. The
 * three results are then merged by index. Opinions, similarity scores and clips are looked up by
 * span, and name matches by label and roster, so the replays share this work. A disagreement
 * between the scores and the store's own opinion stops the run.
 */
import { isHedgeableName } from '../../agent/asr/perception/nameHedge.ts';
import { namesMatchOnRoster } from '../../agent/asr/roster/rosterNames.ts';
import { accumulateTileNames } from '../../agent/asr/roster/tileNames.ts';
import type { VoiceIdentity } from '../../agent/asr/types.ts';
import type { SpeakerEmbedder } from '../../agent/speaker/speakerEmbedder.ts';
import type { EnrolledPerson, VoiceprintStore } from '../../agent/speaker/voiceprintStore.ts';
import { dotProduct, toUnitLength } from '../../agent/speaker/voiceVectors.ts';
import { roundTo } from '../../shared/figures.ts';
import { goldNameOf, type ScoredSpan, wholeSpan } from './goldJoin.ts';
import { mapInPieces } from './mapInPieces.ts';
import type { ModelRow } from './modelRows.ts';
import type { PeopleTable } from './peopleTable.ts';
import { replayRow } from './policies.ts';
import type { Recording } from './recording.ts';
import { REPLAY_USER } from './scratchStore.ts';
import { oncePerSpan, type Span } from './spans.ts';
import { clipToFarSpeech } from './speechClip.ts';
import { isPlaceholder, type Judge } from './verdicts.ts';
import { embedSpan, identifyVoice } from './voiceOpinions.ts';

interface Heard {
  /**
   * Null if the span gave no voice to embed, in which case `scores` is null too.
   */
  readonly opinion: VoiceIdentity | null;
  /** The cosine similarity to each known person, or null if there was nothing to hear. */
  readonly scores: Readonly<Record<string, number>> | null;
}

interface CorpusReplay {
  readonly recording: Recording;
  readonly rows: readonly ModelRow[];
  readonly store: VoiceprintStore;
  readonly embedder: SpeakerEmbedder;
  readonly table: PeopleTable;
}

/** Returns everything that a later scorer needs to know about each line of a recording. */
export async function rawRecordsOf({ recording, rows, store, embedder, table }: CorpusReplay) {
  const { bundle, audio, far, gold } = recording;
  const people = store.listPeople(REPLAY_USER);
  const names = people.map(({ name }) => name);
  // Built from all rows before the first replay, so an early row is also compared with names that
  // only show up later in the meeting.
  const meetingRoster = rows.reduce<readonly string[]>(
    (roster, { tileNames }) => accumulateTileNames(roster, tileNames),
    [],
  );
  const clipOf = oncePerSpan(({ a, b }) => clipToFarSpeech(audio, a, b, far));
  // The replays ask for the same spans, and the record asks again for the scores, hence the lookup
  // by span.
  const hear = oncePerSpan((span): Heard => {
    const voice = embedSpan(recording, span, embedder);
    if (!voice) return { opinion: null, scores: null };
    const opinion = identifyVoice(store, voice);
    return { opinion, scores: scoresOf(people, voice, opinion, `${bundle} ${span.a}|${span.b}`) };
  });
  // Compares persons, not spellings, so two labels that the table maps to one person agree. A
  // claim that the table can't place is unscorable rather than wrong.
  const judge: Judge = (speaker, person) => {
    const claimed = table.personOf(speaker);
    if (claimed === null) return 'unscorable';
    return claimed === person ? 'correct' : 'wrong';
  };
  // Gives undefined both if no label fits the span and if the table doesn't know the labelled
  // person. The gold fields of the record show null for either.
  const personIn = (span: ScoredSpan) => {
    const label = goldNameOf(gold, span);
    return label === undefined ? undefined : (table.personOf(label) ?? undefined);
  };
  const opinionOf = (span: Span) => hear(span).opinion;
  const matchesOf = matcherOf(names);

  const recs = await mapInPieces(rows, `rows of ${bundle}`, (row) => {
    const { k, rep, selfName, roster } = row;
    // Passes the intervals and the length of the far speech in place of the whole span, so silence
    // within the span doesn't count in the join.
    const inSpeech = ({ intervals, ms }: ReturnType<typeof clipOf>) =>
      personIn({ intervals, durationMs: ms });
    const shipped = replayRow(row, {
      opinionOf,
      goldOf: (span) => personIn(wholeSpan(span)),
      judge,
      roster,
    });
    // Differs from `shipped` only in `goldOf`. A difference between `vShipped` and `vSplit`
    // therefore comes from the join with the labels, not from the voices or the roster.
    const split = replayRow(row, {
      opinionOf,
      goldOf: (span) => inSpeech(clipOf(span)),
      judge,
      roster,
    });
    // Only shows what the known voices would contradict if all the meeting's names helped.
    const withMeeting = replayRow(row, {
      opinionOf,
      // Without labels the verdicts of this replay mean nothing; only `fired` is read from it.
      goldOf: () => undefined,
      judge,
      roster: meetingRoster,
    });
    const ofRow = {
      rosterSize: row.rosterSize,
      rosterAsRun: roster,
      rosterAsRunCanon: table.peopleIn(roster),
    };
    const onRosterAsRun = rosterFlags(names, roster, matchesOf);
    const onRosterMeeting = rosterFlags(names, meetingRoster, matchesOf);
    // The replays are matched by position, so `replayRow` must return the lines of a row in the
    // same order whatever its options are.
    return shipped.map((line, index) => {
      const { span, claim, opinion } = line;
      const { ms: clipMs, voicedMs } = clipOf(span);
      const isOtherPlaceholder = isPlaceholder(claim);
      // `claimCanon` is null for an empty claim, for a placeholder and for a name that the table
      // doesn't know; `claim` and `isOtherPlaceholder` tell these apart. `priorName` is empty
      // without an opinion, whereas `priorCanon` and `priorCos` are null.
      return {
        bundle,
        k,
        rep,
        ...span,
        spanMs: span.b - span.a,
        clipMs,
        voicedMs,
        ...ofRow,
        claim,
        claimCanon: claim === '' || isOtherPlaceholder ? null : table.personOf(claim),
        isSelfLabelled: line.isSelfLabelled,
        wasRejectedUpstream: Boolean(line.utterance.speakerRejected),
        isOtherPlaceholder,
        goldShipped: line.gold ?? null,
        goldSplit: split[index]?.gold ?? null,
        priorEmbedded: opinion !== null,
        priorName: opinion?.name ?? '',
        priorCanon: opinion ? table.personOf(opinion.name) : null,
        priorCos: opinion ? roundTo(opinion.cos, 4) : null,
        hedgeable: isHedgeableName(claim, selfName),
        matchClaimAsRun: matchesOf(claim, roster),
        matchClaimMeeting: matchesOf(claim, meetingRoster),
        onRosterAsRun,
        onRosterMeeting,
        priorScores: hear(span).scores,
        firedAsRun: line.fired,
        firedMeetingRoster: withMeeting[index]?.fired ?? false,
        vShipped: line.verdict,
        vSplit: split[index]?.verdict,
      };
    });
  });
  return { recs, names, meetingRoster };
}

type Flags = Readonly<Record<string, boolean>>;
type Matcher = (label: string, roster: readonly string[]) => Flags;

/**
 * Returns whether a label stands for each known person. Remembers the results, because comparing names
 * letter by letter is slow.
 */
function matcherOf(names: readonly string[]): Matcher {
  const known = new Map<string, Flags>();
  return (label, roster) => {
    // JSON keeps the borders between names: joined with commas, the rosters ["A,B"] and ["A", "B"]
    // would share a key. The order counts too, so a reordered roster is compared anew.
    const key = JSON.stringify([label, roster]);
    let flags = known.get(key);
    if (!flags) {
      flags = Object.fromEntries(
        names.map((name) => [name, namesMatchOnRoster(name, label, roster)]),
      );
      known.set(key, flags);
    }
    return flags;
  };
}

/**
 * Flags a known person if at least one roster entry stands for them. Each entry is matched in the
 * context of the whole roster. An empty roster gives false for everybody.
 */
function rosterFlags(names: readonly string[], roster: readonly string[], matches: Matcher): Flags {
  const entries = roster.map((entry) => matches(entry, roster));
  return Object.fromEntries(names.map((name) => [name, entries.some((flags) => flags[name])]));
}

/** Returns the similarity to each known person. Throws if the store would name somebody else. */
function scoresOf(
  people: readonly EnrolledPerson[],
  voice: Float32Array,
  opinion: VoiceIdentity | null,
  where: string,
): Record<string, number> {
  // Only the voice is scaled here. The dot product is a cosine only as long as the stored
  // centroids have unit length as well.
  const unit = toUnitLength(voice);
  const scores = people.map(({ name, centroid }) => ({ name, cos: dotProduct(centroid, unit) }));
  // On a tie the person listed first stays on top.
  const top = scores.reduce<VoiceIdentity | null>(
    (best, score) => (best && best.cos >= score.cos ? best : score),
    null,
  );
  // Compares before rounding and allows a difference of 1e-6, so 0.8123450 and 0.8123452 agree but
  // a different name doesn't. Without an opinion there is nothing to compare, and the scores are
  // returned unchecked.
  if (opinion && (top?.name !== opinion.name || Math.abs(top.cos - opinion.cos) > 1e-6)) {
    throw new Error(
      `⛔ score-vector argmax disagrees with identify(): ${where} → ${top?.name}@${top?.cos} vs ${opinion.name}@${opinion.cos}`,
    );
  }
  return Object.fromEntries(scores.map(({ name, cos }) => [name, roundTo(cos, 6)]));
}
