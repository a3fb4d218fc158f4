/**
 * What the stand-ins say if no test scripts them, so that the program can be tried without a key. To
 * add an answer, add a function to the list, before those that match any request.
 */
import { exampleOf, type ModelAnswer, type ModelAsk, type PreparedAnswer } from './answers.ts';

/** Part of every prepared answer that a person reads. */
export const NO_MODEL = 'This is a prepared answer: no model was asked.';
export const CONNECT = 'Connect a model key in the settings for real answers.';
/** The same below a card. */
export const NO_MODEL_SECTION = { heading: 'No model key', items: [NO_MODEL] };

const PREPARED: readonly PreparedAnswer[] = [
  deliverThrough('emit_surfacing_card', {
    type: 'context',
    title: 'Prepared card',
    sections: [{ heading: 'No model key', items: [NO_MODEL, CONNECT], source: 'inferred' }],
  }),
  deliverThrough('emit_card_reply', {
    content: NO_MODEL,
    sections: [{ heading: 'No model key', items: [CONNECT] }],
  }),
  deliverThrough('emit_briefing', {
    context: [NO_MODEL],
    recentActivity: ['Nothing notable.'],
    keyItems: ['Nothing notable.'],
    openThreads: ['Nothing notable.'],
    headsUp: [CONNECT],
  }),
  deliverThrough('emit_mobile_answer', {
    spokenAnswer: NO_MODEL,
    answerMarkdown: `${NO_MODEL} ${CONNECT}`,
    freshnessNote: 'prepared beforehand',
  }),
  ({ schema }) => schema && { text: JSON.stringify(exampleOf(schema)) },
];

/** Returns the first answer that matches, starting with the caller's. */
export function answerTo(ask: ModelAsk, prepared: readonly PreparedAnswer[]): ModelAnswer {
  for (const answer of [...prepared, ...PREPARED]) {
    const found = answer(ask);
    if (found) return found;
  }
  return { text: `${NO_MODEL} ${CONNECT}` };
}

/** Calls the tool once, whether it is offered with its short name or its full one. */
function deliverThrough(tool: string, args: Readonly<Record<string, unknown>>): PreparedAnswer {
  return ({ tools, forcedTool, toolResults }) => {
    const offered = tools.find((name) => name.endsWith(tool)) ?? forcedTool;
    if (!offered?.endsWith(tool) || (toolResults.length > 0 && !forcedTool)) return undefined;
    return { calls: [{ name: offered, args }] };
  };
}
