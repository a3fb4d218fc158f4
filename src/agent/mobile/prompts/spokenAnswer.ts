/** The model is told so too. */
export const SPOKEN_ANSWER_MAX_WORDS = 75;

/** A written answer as the phone can read it aloud: without its markup, and cut after so many words. */
export function deriveSpokenAnswer(markdown: string, maxWords = SPOKEN_ANSWER_MAX_WORDS): string {
  const words = markdown
    .replaceAll(/^#{1,6}\s+/gm, '')
    .replaceAll(/^[ \t]*[-*+]\s+/gm, '')
    .replaceAll(/^[ \t]*\d+\.\s+/gm, '')
    .replaceAll(/\*\*([^*]+)\*\*/g, '$1')
    .replaceAll(/\*([^*]+)\*/g, '$1')
    .replaceAll(/`([^`]+)`/g, '$1')
    .replaceAll(/\[([^[\]]+)\]\([^)]*\)/g, '$1')
    .split(/\s+/)
    .filter((word) => word !== '');
  return words.length > maxWords ? `${words.slice(0, maxWords).join(' ')}…` : words.join(' ');
}
