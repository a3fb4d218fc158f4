/**
 * When a model may say that it can't access a source. The prompt of every surface that answers the
 * engineer's questions contains these three lines once, unchanged.
 */
export const ACCESS_CLAIM_RULE = [
  'CAPABILITY CLAIMS — never tell the user you lack access to something you have not tried.',
  'You may say a source is unavailable ONLY when (a) no tool for that source is among your tools, or (b) you called its tool and it returned an explicit error or nothing. An empty search result, a rephrased search that also failed, or a used-up call budget all mean "I searched and did not find it", never "I do not have access".',
  'When a question is about past meetings, stand-ups, retrospectives, or what was said or decided before, and a meeting tool is among your tools, call that tool BEFORE you say anything about what you can or cannot see.',
].join('\n');

/** The surfaces whose prompts contain the rule. Add any new surface that answers questions. */
export const ASK_PROMPT_SURFACES = [
  'chat',
  'surfacingGather',
  'cardChat',
  'briefing',
  'mobileAnswer',
] as const;
