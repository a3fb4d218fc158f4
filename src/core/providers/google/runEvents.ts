/*
 * Maps a Gemini turn and the outcome of a run to the fields of the reported events.
 */
import type { OwnEvents, RunOutcome } from '../toolLoop/runReport.ts';
import type { GeminiTurn } from './conversation.ts';

/** Reports what each of Gemini's turns cost, and how the run ended. */
export const GEMINI_EVENTS: OwnEvents<GeminiTurn> = {
  // The prompt count is taken from the raw response because it includes the cached tokens, which
  // the normalised input count leaves out.
  turn: ({ response, usage }, common) => ({
    kind: 'gather_turn',
    ...common,
    promptTokens: response.usageMetadata?.promptTokenCount ?? 0,
    cachedTokens: usage.cacheReadInputTokens ?? 0,
    outputTokens: usage.outputTokens,
    reasoningTokens: usage.reasoningTokens,
  }),
  end: (outcome) => ({
    reasoningTokens: outcome.usage.reasoningTokens,
    stopReason: stopReasonOf(outcome),
    cardEmitted: outcome.terminalToolCalled,
  }),
};

/**
 * Delivery is checked first, so a run that hit its cap but still delivered counts as an emit.
 */
function stopReasonOf({ terminalToolCalled, forcedAttempted, cappedOut }: RunOutcome) {
  if (terminalToolCalled) return forcedAttempted ? 'forced_emit' : 'natural_emit';
  return cappedOut ? 'capped_no_card' : 'no_card';
}
