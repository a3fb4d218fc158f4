/*
 * Runs two scorers over recorded meetings and renders their figures as text. Every capture file in
 * scope yields a transcript, and if the meeting has cards, its utterances are also checked for
 * echoes of them. The questions are read afterwards and scored against the transcripts collected
 * on the way, so the loop over the captures has to finish first. The report holds plain data, and
 * the renderer works from that alone.
 */
import { basename, join } from 'node:path';

import { shareOf } from '../../shared/figures.ts';
import { asMeetingId, type MeetingId } from '../../shared/ids.ts';
import { type ChatMissedDetect, scoreChatMissedDetect } from './chatMissedDetect.ts';
import { readDumpUtterances, readQuestions, recordsIn } from './recordedInputs.ts';
import { type ScorerCard, scoreSpokeItAloud, type SpokeItAloud } from './spokeItAloud.ts';

export interface ScorersReport {
  readonly generatedAt: string;
  readonly corpusRoot: string;
  readonly spokeItAloud: {
    readonly meetingsScored: number;
    readonly cardsTotal: number;
    readonly totalHits: number;
    /**
     * A subset of totalHits, not an addition to it.
     */
    readonly strictHits: number;
    readonly hitRatePerCard: number;
    readonly strictHitRatePerCard: number;
    readonly userUtterancesTotal: number;
    readonly utterancesTotal: number;
    /**
     * If this is near 0, speech may be on the wrong channel, and a card that nobody repeated says
     * nothing.
     */
    readonly isZarnShare: number;
    readonly perMeeting: readonly SpokeItAloud[];
  };
  readonly chatMissedDetect: ChatMissedDetect;
}

interface ScorersInput {
  readonly corpusRoot: string;
  readonly capturesDir: string;
  readonly interactionsDir: string;
  readonly cards: ReadonlyMap<MeetingId, readonly ScorerCard[]>;
  /**
   * If set, it limits both the captures and the questions to this meeting.
   */
  readonly meetingId?: MeetingId | undefined;
  readonly windowMs: number;
}

/** Scores everything that was recorded, one meeting at a time. */
export async function scoreRecorded(input: ScorersInput): Promise<ScorersReport> {
  const { corpusRoot, capturesDir, interactionsDir, cards, meetingId: only, windowMs } = input;
  const transcripts = new Map<MeetingId, string>();
  const perMeeting: SpokeItAloud[] = [];
  for (const name of recordsIn(capturesDir)) {
    // The file's name is the meeting's id. It has to equal the id in the cards and in the question
    // records, or the lookups find nothing.
    const meetingId = asMeetingId(basename(name, '.jsonl'));
    if (only && meetingId !== only) continue;
    const utterances = readDumpUtterances(join(capturesDir, name));
    // Kept even for a meeting without cards, since questions may have been asked about it. It
    // joins the words of all speakers.
    transcripts.set(meetingId, utterances.map(({ text }) => text).join(' '));
    // A meeting without an entry adds nothing to the sums below, not even its utterances, so the
    // share of utterances describes only meetings with cards.
    const surfaced = cards.get(meetingId);
    if (surfaced) perMeeting.push(scoreSpokeItAloud(meetingId, surfaced, utterances, { windowMs }));
  }
  const questions = await readQuestions(interactionsDir, only);
  // Either kind of record is enough. Without this error, a mistyped id would give a report full of
  // zeros that looks like a result.
  if (only && transcripts.size + questions.length === 0) {
    throw new Error(`nothing was recorded of meeting "${only}"`);
  }
  const sum = (figure: (meeting: SpokeItAloud) => number) =>
    perMeeting.reduce((total, meeting) => total + figure(meeting), 0);
  // The rates are computed from totals and not averaged over meetings, so a meeting with many
  // cards weighs more: 1 hit among 2 cards and 0 among 8 count as 1 of 10, not as the mean of 50%
  // and 0%.
  const cardsTotal = sum((meeting) => meeting.cardsConsidered);
  const totalHits = sum(({ hits }) => hits.length);
  const strictHits = sum(({ hits }) => hits.filter(({ strict }) => strict).length);
  const userUtterancesTotal = sum((meeting) => meeting.userUtterancesConsidered);
  const utterancesTotal = sum((meeting) => meeting.utterancesTotal);
  return {
    generatedAt: new Date().toISOString(),
    corpusRoot,
    spokeItAloud: {
      meetingsScored: perMeeting.length,
      cardsTotal,
      totalHits,
      strictHits,
      hitRatePerCard: shareOf(totalHits, cardsTotal),
      strictHitRatePerCard: shareOf(strictHits, cardsTotal),
      userUtterancesTotal,
      utterancesTotal,
      isZarnShare: shareOf(userUtterancesTotal, utterancesTotal),
      perMeeting,
    },
    chatMissedDetect: scoreChatMissedDetect(questions, transcripts),
  };
}

/**
 * Meetings without a hit get no lines of their own but still count in the totals at the top. The
 * empty first entry puts a blank line before the report.
 */
export function renderScorers({ spokeItAloud, chatMissedDetect }: ScorersReport): string {
  const { totalHits, cardsTotal, hitRatePerCard, meetingsScored, strictHits } = spokeItAloud;
  const { userUtterancesTotal, utterancesTotal, isZarnShare, perMeeting } = spokeItAloud;
  const { flags, questionsConsidered, unanswerable, skipped } = chatMissedDetect;
  // Turns a share into a percentage with one decimal: 0.375 becomes 37.5.
  const percent = (share: number) => (share * 100).toFixed(1);
  return [
    '',
    `[S6] spoke-it-aloud: ${totalHits}/${cardsTotal} cards spoken aloud (${percent(hitRatePerCard)}%) across ${meetingsScored} meeting(s) with cards — ${strictHits} clear the strict bar`,
    `[S6] diarization: ${userUtterancesTotal}/${utterancesTotal} utterances on the user's channel (${percent(isZarnShare)}% isZarn) — a meeting with a near-zero share can't distinguish "said nothing matching" from "diarization failed"`,
    ...perMeeting
      .filter(({ hits }) => hits.length > 0)
      .flatMap(({ meetingId, hits, cardsConsidered }) => [
        `  ${meetingId}: ${hits.length}/${cardsConsidered} cards spoken aloud`,
        ...hits.map(
          (hit) =>
            `    card ${hit.cardId} +${(hit.lagMs / 1000).toFixed(1)}s containment=${hit.containment.toFixed(2)} jaccard=${hit.jaccard.toFixed(2)} utt=${hit.utteranceTerms}t${hit.strict ? ' STRICT' : ' (weak: short fragment)'} [${hit.matchedTerms.join(', ')}]`,
        ),
      ]),
    `[S6] chat-as-missed-detect: ${flags.length} recall-miss candidate(s) / ${questionsConsidered} scored, ${unanswerable} external, ${skipped} skipped`,
  ].join('\n');
}
