/** The model is given the same limit. */
export const SPOKEN_ANSWER_MAX_WORDS = 75;

/**
 * Returns a written answer in a form that the phone can read aloud: without markup, and cut after this
 * many words.
 */
export function deriveSpokenAnswer(markdown: string, maxWords = SPOKEN_ANSWER_MAX_WORDS): string {
  const words = markdown
    .replaceAll(/^#{1,6}\s+/gm, '')
    .replaceAll(/^[ \t]*[-*+]\s+/gm, '')
    .replaceAll(/^[ \t]*\d+\.\s+/gm, '')
    .replaceAll(/\*\*([^*]+)\*\*/g, '$1')
    .replaceAll(/\*([^*]+)\*/g, '$1')
    .replaceAll(/`([^`]+)`/g, '$1')
    .replaceAll(/\[([^[\]]+)\]\([^)]{0,2000}\)/g, '$1')
    .split(/\s+/)
    .filter((word) => word !== '');
  return words.length > maxWords ? `${words.slice(0, maxWords).join(' ')}…` : words.join(' ');
}
