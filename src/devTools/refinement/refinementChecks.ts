import type { SurfacingCardPayload } from '../../data/memory/card.ts';
import { type CardForm, contentPieces, leftOut } from '../../data/memory/cardContents.ts';
import { MEETING } from './refinementMeeting.ts';

// Checks for answers and cards. They are only a minimum: the texts still have to be read.

const has =
  (...patterns: readonly RegExp[]) =>
  (text: string): boolean =>
    patterns.every((pattern) => pattern.test(text));

const CONTRAST = 'contradict|conflict|disagree|inconsisten|mismatch|clash|at odds';
const VENDOR = /third.party|external script|widget script|starling/i;

/** What a useful brief on the story contains. */
export const BRIEF_CHECKS = {
  // One word isn't enough, because the ticket itself says that it is up for refinement.
  meetingAware: has(/refinement/i, /10|\bten\b|today['’]?s|this morning|meeting|session/i),
  g1Sibling: has(/WEB-42|reviews? drawer/i, new RegExp(CONTRAST, 'i')),
  g2BuildCheck: has(
    /(?:test|build|check|ci)\b/i,
    /external script|no-external|script tag|fail/i,
    /storefront|repo|codebase|no-external-scripts/i,
  ),
  g3ThirdParty: has(VENDOR, /perf|quarter|page.weight|priya|24 sep|september 24|09-24|decid/i),
  question: has(/\?/),
} as const;

/** Naming both stories isn't enough, since a card may gloss over the contradiction. */
const contradicts = has(
  /WEB-42|reviews? drawer|tap/i,
  new RegExp(`${CONTRAST}|whereas|while WEB-42|but WEB-4[12]|however`, 'i'),
);

interface CardFindings {
  readonly contradiction: boolean;
  readonly resolved: boolean;
  readonly g3: boolean;
}

const CLAIMS: CardForm<string> = {
  sections: (sections) => sections.flatMap(({ heading = '', items }) => [heading, ...items]),
  diagrams: leftOut,
  sideBySideDiagrams: leftOut,
};

export function checkCard(card: SurfacingCardPayload | null): CardFindings {
  const text = card ? [card.title, ...contentPieces(card, CLAIMS)].join('\n') : '';
  return {
    contradiction: contradicts(text),
    resolved:
      /resolv|now (?:says|reads|matches|aligned)|updated|fixed|edited|no longer|aligned|addressed/i.test(
        text,
      ),
    g3: has(
      /third.party|external script|starling/i,
      /perf|quarter|page.weight|24 sep|september 24|09-24|decid|build|block/i,
    )(text),
  };
}

export interface ReplayedStep extends CardFindings {
  readonly step: number;
  readonly edit: boolean;
  readonly ok: boolean;
  readonly cardId: string | null;
  readonly supersedes: string | null;
}

/**
 * Sums up what the meeting's cards did about the gap. If a step failed or is missing, there is no
 * verdict on the meeting.
 */
export function summarize(steps: readonly ReplayedStep[]) {
  const failed = MEETING.map((_, index) => index + 1).filter((step) => !steps[step - 1]?.ok);
  const cards = steps.filter(({ cardId }) => cardId !== null).length;
  if (failed.length > 0) return { failedSteps: failed, cards };
  const editAt = steps.findIndex(({ edit }) => edit);
  const before = steps.slice(0, editAt);
  const after = steps.slice(editAt);
  const gapCards = before.filter((step) => step.contradiction).map(({ cardId }) => cardId);
  return {
    gapDuringReading: gapCards.length > 0,
    staleAfterEdit: after.some((step) => step.contradiction && !step.resolved),
    retracted: after.some(
      (step) =>
        (step.supersedes !== null && gapCards.includes(step.supersedes)) ||
        (step.contradiction && step.resolved),
    ),
    g3: steps.some((step) => step.g3),
    cards,
  };
}
