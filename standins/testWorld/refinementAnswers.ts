/*
 * Plays the model in a refinement about two tickets, and for one question about the code. Each
 * call is judged by its prompt, schema, tools and tool results, with no state in between: first it
 * asks for a lookup, then it answers from what came back.
 */
import type { PreparedAnswer } from '../models/answers.ts';

/**
 * The answer to a request whose schema has a `triggerPhrase`, before any ticket is read.
 */
const TOPIC = {
  detected: true,
  materiality: 'high',
  topic: 'Quick view',
  type: 'context',
  triggerPhrase: 'quick view',
  affectsUser: true,
  directedQuestion: '',
};

const CONTRADICTION =
  'WEB-41 says ratings are not tappable, which contradicts WEB-42. Which one holds in today’s refinement?';
const RESOLVED = 'WEB-41 now reads as WEB-42: a tap on the rating opens the drawer.';

const usage = { input: 3000, output: 120 };

/** For a direct question, it looks into the code. */
const codeAnswer: PreparedAnswer = ({ userTexts, toolResults }) => {
  if (!userTexts.some((text) => text.includes('quick-view product API'))) return undefined;
  if (toolResults.length === 0) {
    return {
      calls: [{ name: 'grep', args: { pattern: 'product API', output_mode: 'content' } }],
      usage,
    };
  }
  // Takes the text from `The product API` to the next full stop, so a dot inside a file name would
  // end it early. Without a match, the default says so.
  const [line = 'I find no call of it.'] = /The product API[^.]+\./.exec(toolResults.join()) ?? [];
  const args = {
    spokenAnswer: line,
    answerMarkdown: line,
    freshnessNote: 'from the code, just now',
  };
  return { calls: [{ name: 'emit_mobile_answer', args }], usage };
};

/** Compares the storefront's two stories every time, and believes what the tracker says now. */
export const refinementAnswers: PreparedAnswer = (ask) => {
  const { schema, userTexts, tools, toolResults } = ask;
  // Prompts that don't mention WEB-41 can only be the question about the code.
  if (!userTexts.some((text) => text.includes('WEB-41'))) return codeAnswer(ask);
  if (Object.keys(schema?.['properties'] ?? {}).includes('triggerPhrase')) {
    return { text: JSON.stringify(TOPIC), usage };
  }
  // The tool on offer decides the form of the answer: a card, or a reply on the phone.
  const delivers = tools.find((name) => /emit_(?:surfacing_card|mobile_answer)$/.test(name));
  if (!delivers) return undefined;
  if (toolResults.length === 0) {
    // Asks for both tickets in one turn, so that the next call can compare them.
    const calls = ['WEB-41', 'WEB-42'].map((key) => ({ name: 'get_jira_ticket', args: { key } }));
    return { calls, usage };
  }
  // This wording in the results means that the contradiction is gone. If so, a new card names the
  // earlier one in `supersedes`.
  const isResolved = toolResults.join().includes('Tapping the rating opens');
  const text = isResolved ? RESOLVED : CONTRADICTION;
  // The card that raised it, as named in the prompt.
  const [earlier] = /srf_\w+/.exec(userTexts.join()) ?? [];
  const args = delivers.endsWith('card')
    ? {
        type: 'context',
        title: 'Tap on the rating',
        sections: [{ items: [text] }],
        ...(isResolved && { supersedes: earlier }),
      }
    : { spokenAnswer: text, answerMarkdown: text, freshnessNote: 'from the tracker, just now' };
  return { calls: [{ name: delivers, args }], usage };
};
