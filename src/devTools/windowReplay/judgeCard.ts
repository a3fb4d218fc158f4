/*
 * Has a language model grade topic cards against the transcript of their window. For each card,
 * `judgeCards` cuts the window's text out of the utterances, sends it with the rubric, and merges
 * the parsed scores into the card. A reply that can't be read becomes a flagged score of zeros
 * instead of an error. The rubric stands both in the system prompt and in the descriptions of the
 * schema, so the two have to be changed together.
 */
import { closedObject } from '../../agent/asr/closedObject.ts';
import type { CompletionCall, LlmComplete } from '../../core/providers/contracts.ts';
import { isRecord, parseJson, textField } from '../../shared/input.ts';
import { type CardTopic, type HeardUtterance, windowText } from './fusedRuns.ts';

/**
 * Scores from different rubrics can't be compared. Change this whenever a word of the rubric changes.
 */
export const JUDGE_PROMPT_VERSION = 'fused-judge-v1';

/**
 * Enough for two numbers and a sentence. A reply cut off at this limit would be incomplete JSON.
 */
const MAX_TOKENS = 400;

/**
 * Both scores are whole numbers from 0 to 2, which `toLevel` ensures. Leave out entries with
 * `isUnreadable` when averaging, or their zeros pass for strict verdicts.
 */
export interface JudgeScore {
  readonly worthSurfacing: number;
  readonly topicAccuracy: number;
  readonly rationale: string;
  /** The judge's reply couldn't be read, so the scores mean nothing. */
  readonly isUnreadable?: true;
}

export interface CardToJudge {
  /**
   * In seconds, while `windowText` takes milliseconds: a `t` of 40 starts the window at 40000.
   */
  readonly t: number;
  readonly topic?: string | undefined;
  readonly materiality?: string | undefined;
  readonly affectsUser: boolean;
}

export type JudgedCard = CardToJudge & JudgeScore;

/**
 * The schema asks for one of three levels, but the parser doesn't rely on it: `toLevel` still
 * rounds and clamps.
 */
const score = (description: string) => ({ type: 'integer', enum: [0, 1, 2], description });

export const JUDGE_SCORE_SCHEMA: NonNullable<CompletionCall['jsonSchema']> = {
  name: 'fused_card_judgment',
  schema: closedObject({
    worthSurfacing: score(
      "2 = a real decision, disagreement, tradeoff or question the engineer could act on or should raise. 1 = a genuine topic with low stakes for this engineer. 0 = not worth an interruption: a greeting, logistics, an unfinished fragment, or another attendee's routine status with nothing for the engineer.",
    ),
    topicAccuracy: score(
      "2 = the topic phrase names the window's real subject accurately. 1 = loosely related or vague. 0 = not supported by the transcript: mislabelled or invented.",
    ),
    rationale: { type: 'string', description: 'One sentence justifying the two scores.' },
  }),
};

export function buildJudgeSystemPrompt(): string {
  return `You are grading a live meeting copilot's TOPIC DETECTOR for a senior software engineer. For one 20-second window of a meeting the detector decided that a topic was worth surfacing to the engineer. You are given that topic and the window's transcript. Rate two things, using only the transcript as evidence.

1. worthSurfacing (0-2): does surfacing this to the engineer right now justify the interruption? Reward decisions, disagreements, tradeoffs and questions the engineer could answer or should raise. Penalise greetings, logistics, unfinished fragments and another attendee's routine status that does not touch the engineer's work. A quiet panel is better than a flood.

2. topicAccuracy (0-2): is the topic phrase faithful to what the transcript shows? Penalise a topic that it does not support, whether mislabelled or invented.

Be strict. When the transcript does not clearly justify surfacing, score worthSurfacing low. Output the JSON judgment only.`;
}

/**
 * Gaps are spelled out for the judge: a missing materiality becomes "n/a", and a blank transcript
 * becomes a note that nothing was captured. A missing topic leaves empty quotes.
 */
export function buildJudgeUserPrompt(card: CardToJudge, transcript: string): string {
  return [
    `Detected topic: "${card.topic ?? ''}" (materiality: ${card.materiality ?? 'n/a'}, affectsUser: ${card.affectsUser})`,
    '',
    'Window transcript:',
    '"""',
    transcript.trim() || '(no transcript captured for this window)',
    '"""',
    '',
    'Rate worthSurfacing and topicAccuracy per the rubric.',
  ].join('\n');
}

/** Makes one call for each card, all based on the same transcript. */
export async function judgeCards(
  cards: readonly CardTopic[],
  utterances: readonly HeardUtterance[],
  windowMs: number,
  complete: LlmComplete,
  onJudged?: (judged: JudgedCard) => void,
): Promise<JudgedCard[]> {
  const judged: JudgedCard[] = [];
  // A card that doesn't say whether it affects the user counts as one that doesn't.
  for (const { t, topic, mat, affectsUser = false } of cards) {
    const card = { t, topic, materiality: mat, affectsUser };
    const transcript = windowText(utterances, t * 1000, windowMs, {
      unnamedSpeaker: 'Unknown',
      engineerMark: ' (the engineer)',
    });
    // Awaited inside the loop, so one request runs at a time and the results keep the order of the
    // cards. A rejected call ends the whole run.
    const answer = await complete({
      system: buildJudgeSystemPrompt(),
      prompt: buildJudgeUserPrompt(card, transcript),
      maxTokens: MAX_TOKENS,
      jsonSchema: JUDGE_SCORE_SCHEMA,
    });
    const one = { ...card, ...parseJudgeScore(answer) };
    judged.push(one);
    // Runs before the next card is sent. If a later call rejects, the returned array is lost, and
    // this callback is how a caller can keep the scores so far.
    onJudged?.(one);
  }
  return judged;
}

/**
 * One missing score doesn't make a reply unreadable: {"worthSurfacing": 2} gives 2 and a
 * `topicAccuracy` of 0, with an empty rationale.
 */
export function parseJudgeScore(answer: string): JudgeScore {
  const value = parseJson(answer);
  const unreadable = (rationale: string): JudgeScore => ({
    worthSurfacing: 0,
    topicAccuracy: 0,
    rationale,
    isUnreadable: true,
  });
  if (value === undefined) return unreadable('(unparseable judge output — no JSON)');
  if (!isRecord(value)) return unreadable('(unreadable judge output)');
  // Without this check, an object with neither score would turn into two zeros that look like a
  // real verdict.
  if (value['worthSurfacing'] === undefined && value['topicAccuracy'] === undefined) {
    return unreadable('(judge output without scores)');
  }
  return {
    worthSurfacing: toLevel(value['worthSurfacing']),
    topicAccuracy: toLevel(value['topicAccuracy']),
    rationale: textField(value, 'rationale') ?? '',
  };
}

/**
 * Numbers are rounded and clamped: 1.6 gives 2, 5 gives 2 and -1 gives 0. Anything else is read as
 * text, so "2/2" gives 2. What yields no finite number, such as "high" or a missing value, gives
 * 0.
 */
function toLevel(value: unknown): number {
  const number = typeof value === 'number' ? Math.round(value) : Number.parseInt(String(value), 10);
  return Number.isFinite(number) ? Math.min(2, Math.max(0, number)) : 0;
}
