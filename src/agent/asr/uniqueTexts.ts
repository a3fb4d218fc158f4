/** The texts trimmed, each once in its first spelling, whatever the letter case of the others. */
export function uniqueTexts(texts: readonly string[]): string[] {
  const first = new Map<string, string>();
  for (const text of texts.map((untrimmed) => untrimmed.trim())) {
    const key = text.toLowerCase();
    if (text !== '' && !first.has(key)) first.set(key, text);
  }
  return [...first.values()];
}
