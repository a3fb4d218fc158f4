/** Returns only the words of a text, for checking whether two texts say the same thing. */
export function comparableText(text: string): string {
  return text
    .toLowerCase()
    .replaceAll(/[^\p{L}\p{M}\p{N}]+/gu, ' ')
    .trim();
}
