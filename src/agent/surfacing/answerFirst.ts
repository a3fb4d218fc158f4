import type { Engine } from '../../core/run/toolRun.ts';
import { buildAnswerFirstPrompt } from '../../data/prompts/gatherPrompt.ts';
import { cutText } from '../../shared/text.ts';
import { createDetectComplete } from './detectComplete.ts';

const MAX_TOKENS = 300;
const MAX_CHARS = 400;

/**
 * Asks for something the engineer can say right away, while the card is still being made. Nothing waits
 * for it, and failures aren't reported.
 */
export function startAnswerFirst(
  about: Parameters<typeof buildAnswerFirstPrompt>[0],
  { provider, apiKey, model, googleClient }: Engine,
  onAnswer: (answer: string) => void,
): void {
  const ask = async (): Promise<void> => {
    const complete = createDetectComplete(provider, apiKey, model, undefined, googleClient);
    const text = await complete({
      prompt: buildAnswerFirstPrompt(about),
      maxTokens: MAX_TOKENS,
      usedChars: MAX_CHARS,
    });
    const answer = cutText(text.trim(), MAX_CHARS);
    if (answer) onAnswer(answer);
  };
  ask().catch(() => undefined);
}
