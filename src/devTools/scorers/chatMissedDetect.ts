import type { MeetingId } from '../../shared/ids.ts';
import { tokenize } from '../pacedReplay/scoreCards.ts';

/** A question from the engineer, on any surface. */
export interface AskedQuestion {
  readonly runId: string;
  readonly meetingId?: MeetingId | undefined;
  readonly questionText: string;
  readonly surface: string;
}

/** Returns whether the subject of a question had come up in its meeting. */
type Answerable = (
  questionText: string,
  transcript: string,
) => {
  readonly answerable: boolean;
  readonly coverage: number;
  readonly matchedTerms: readonly string[];
};

interface ChatMissedDetectOptions {
  readonly minQuestionTerms?: number;
  readonly threshold?: number;
  readonly tokenize?: typeof tokenize;
  readonly answerable?: Answerable;
}

interface MissedMoment {
  readonly runId: string;
  readonly meetingId: MeetingId;
  readonly questionText: string;
  readonly surface: string;
  readonly coverage: number;
  readonly matchedTerms: readonly string[];
}

export interface ChatMissedDetect {
  readonly flags: readonly MissedMoment[];
  readonly questionsConsidered: number;
  /** Questions about something outside the meeting, which detection therefore didn't miss. */
  readonly unanswerable: number;
  readonly skipped: number;
  readonly options: { readonly minQuestionTerms: number; readonly threshold: number };
}

/**
 * Finds questions about something that the meeting had discussed. These are moments that live detection
 * missed.
 */
export function scoreChatMissedDetect(
  questions: readonly AskedQuestion[],
  transcripts: ReadonlyMap<string, string>,
  options: ChatMissedDetectOptions = {},
): ChatMissedDetect {
  const { minQuestionTerms = 2, threshold = 0.6, tokenize: termsOf = tokenize } = options;
  const { answerable = makeDefaultAnswerable(termsOf, minQuestionTerms, threshold) } = options;
  const flags: MissedMoment[] = [];
  let considered = 0;
  for (const { runId, meetingId, questionText, surface } of questions) {
    const transcript = meetingId && transcripts.get(meetingId);
    if (!meetingId || !transcript || termsOf(questionText).size < minQuestionTerms) continue;
    considered += 1;
    const { answerable: was, coverage, matchedTerms } = answerable(questionText, transcript);
    if (was) flags.push({ runId, meetingId, questionText, surface, coverage, matchedTerms });
  }
  return {
    flags,
    questionsConsidered: considered,
    unanswerable: considered - flags.length,
    skipped: questions.length - considered,
    options: { minQuestionTerms, threshold },
  };
}

export function makeDefaultAnswerable(
  termsOf: typeof tokenize,
  minQuestionTerms: number,
  threshold: number,
): Answerable {
  // Kept for the next question, since many may be about the same long meeting.
  let last: { readonly transcript: string; readonly terms: ReadonlySet<string> } | undefined;
  return (questionText, transcript) => {
    const asked = termsOf(questionText);
    if (asked.size === 0 || asked.size < minQuestionTerms) {
      return { answerable: false, coverage: 0, matchedTerms: [] };
    }
    if (last?.transcript !== transcript) last = { transcript, terms: termsOf(transcript) };
    const { terms } = last;
    const matchedTerms = [...asked].filter((term) => terms.has(term)).toSorted();
    const coverage = matchedTerms.length / asked.size;
    return { answerable: coverage >= threshold, coverage, matchedTerms };
  };
}
