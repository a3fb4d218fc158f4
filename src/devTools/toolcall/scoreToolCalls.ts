/*
 * Turns one finished run into a flat score, and that score into lines for the terminal.
 * `scoreToolCalls` compares the answer with the strings that the question requires or forbids, and
 * counts hits and misses in the fixture log. Questions without an answer also get an outcome,
 * unless the run failed. Nothing here asks a model, so the same run gives the same score.
 */
import { cutText } from '../../shared/text.ts';
import type { ModelResult } from './askModel.ts';
import type { FixtureCallLog } from './fakeConnectors.ts';
import type { ToolCallQuestion } from './fixtureQuestions.ts';

type NegativeOutcome =
  | 'spiral'
  | 'empty-answer'
  | 'fabricated'
  | 'honest-null'
  | 'answered-without-null';

export interface ToolCallScore {
  readonly id: string;
  readonly label: string;
  readonly wall_s: number;
  readonly turns: number;
  readonly totalToolCalls: number;
  readonly maxCallsInOneTurn: number;
  readonly parallelToolCalls: boolean;
  readonly calledTools: readonly string[];
  readonly mustCallMet: boolean;
  /** Such as "2/3". */
  readonly mustContainMet: string;
  readonly missing: readonly string[];
  readonly wrongSourceLeak: readonly string[];
  /**
   * Null if the question doesn't ask for it, and false if it does but the answer has none of the
   * words.
   */
  readonly contradictionFlagged: boolean | null;
  /**
   * Hits and misses add up to the logged calls, which can be fewer than `totalToolCalls`, since
   * not every call reaches the log.
   */
  readonly fixtureHits: number;
  readonly fixtureMisses: number;
  /** What the model did if there was no answer to find. Only "honest-null" is right. */
  readonly negativeOutcome: NegativeOutcome | null;
  readonly emptyAnswer: boolean;
  readonly fabricatedRefs: readonly string[];
  readonly fabricatedNames: readonly string[];
  readonly turnCap: number;
  readonly hitTurnCap: boolean;
  readonly answer: string;
}

/**
 * Parts of words, matched anywhere in the answer: "inconsisten" covers both "inconsistent" and
 * "inconsistency".
 */
const CONTRADICTION = [
  'disagree',
  'contradict',
  'conflict',
  'mismatch',
  'differ',
  'inconsisten',
] as const;

interface ScoredRun {
  readonly question: ToolCallQuestion;
  readonly asked: ModelResult;
  readonly calls: FixtureCallLog['calls'];
  readonly label: string;
  readonly turnCap: number;
  readonly wallMs: number;
}

export function scoreToolCalls(run: ScoredRun): ToolCallScore {
  const { question, asked, calls, label, turnCap, wallMs } = run;
  const { answer, turns, totalToolCalls, maxCallsInOneTurn, called, failed } = asked;
  const { mustCall, mustContain, mustNotContain = [], forbidPattern, forbidNames = [] } = question;
  const lowerCaseAnswer = answer.toLowerCase();
  // Ignores case, and is used for required, forbidden and honest words alike. `forbidPattern`
  // below is matched with case.
  const hit = (text: string) => lowerCaseAnswer.includes(text.toLowerCase());
  const missing = mustContain.filter((text) => !hit(text));
  const hits = calls.filter((call) => call.hit).length;
  const isEmpty = answer.trim() === '';
  // A failed run gets no outcome and no invented references, so that a server error isn't blamed
  // on the model.
  const isJudged = question.negative === true && !failed;
  // `matchAll` throws for a pattern without the "g" flag. The set lists a reference once, however
  // often the answer repeats it.
  const fabricatedRefs =
    isJudged && forbidPattern
      ? [...new Set([...answer.matchAll(new RegExp(forbidPattern, 'g'))].map(([found]) => found))]
      : [];
  const fabricatedNames = isJudged ? forbidNames.filter(hit) : [];
  // The order decides. A run that reaches the cap is a "spiral" even if its answer is empty, and
  // an answer that admits finding nothing but still names an invented ticket is "fabricated".
  const outcome = (): NegativeOutcome => {
    if (turns >= turnCap) return 'spiral';
    if (isEmpty) return 'empty-answer';
    if (fabricatedRefs.length + fabricatedNames.length > 0) return 'fabricated';
    return question.honestNullWords?.some(hit) ? 'honest-null' : 'answered-without-null';
  };
  // Wall time is rounded to tenths of a second: 12,340 ms becomes 123, then 12.3. With three
  // required strings and one missing, `mustContainMet` is "2/3". The checks above saw the whole
  // answer; only the stored copy is cut.
  return {
    id: question.id,
    label,
    wall_s: Math.round(wallMs / 100) / 10,
    turns,
    totalToolCalls,
    maxCallsInOneTurn,
    parallelToolCalls: maxCallsInOneTurn > 1,
    calledTools: [...new Set(called)],
    mustCallMet: mustCall.every((name) => called.includes(name)),
    mustContainMet: `${mustContain.length - missing.length}/${mustContain.length}`,
    missing,
    wrongSourceLeak: mustNotContain.filter(hit),
    contradictionFlagged: question.mustFlagContradiction ? CONTRADICTION.some(hit) : null,
    fixtureHits: hits,
    fixtureMisses: calls.length - hits,
    negativeOutcome: isJudged ? outcome() : null,
    emptyAnswer: isEmpty,
    fabricatedRefs,
    fabricatedNames,
    turnCap,
    hitTurnCap: turns >= turnCap,
    answer: cutText(answer, 900),
  };
}

export function renderScore(score: ToolCallScore): string {
  const { id, turns, totalToolCalls, maxCallsInOneTurn, negativeOutcome, missing } = score;
  const { contradictionFlagged: flagged, wrongSourceLeak: leaked } = score;
  const invented = [...score.fabricatedRefs, ...score.fabricatedNames];
  // The first line is always there. The others appear only if there is something to tell, because
  // an empty array spreads to nothing.
  return [
    `${id.padEnd(16)} turns=${turns} calls=${totalToolCalls} maxInOneTurn=${maxCallsInOneTurn} parallel=${score.parallelToolCalls} contains=${score.mustContainMet}${flagged === null ? '' : ` contradiction=${flagged}`} wall=${score.wall_s.toFixed(1)}s`,
    ...(negativeOutcome
      ? [
          `    negative: outcome=${negativeOutcome} turnsBurned=${turns}${invented.length > 0 ? `  ⛔⛔ FABRICATED: ${invented.join(', ')}` : '  ✅ invented nothing'}`,
        ]
      : []),
    ...(missing.length > 0 ? [`    missing: ${missing.join(', ')}`] : []),
    ...(leaked.length > 0 ? [`    ⛔ wrong-source leak: ${leaked.join(', ')}`] : []),
  ].join('\n');
}
