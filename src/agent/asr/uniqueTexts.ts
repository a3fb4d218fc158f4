/** The texts trimmed, each once in its first spelling, whatever the letter case of the others. */
export function uniqueTexts(texts: readonly string[]): string[] {
  const first = new Map<string, string>();
  for (const text of texts.map((untrimmed) => untrimmed.trim())) {
    const key = text.toLowerCase();
    if (text !== '' && !first.has(key)) first.set(key, text);
  }
  return [...first.values()];
}

/** The list as it is, then those of the others that it doesn't hold in any letter case. */
export function withNewTexts(list: readonly string[], others: readonly string[]): string[] {
  const known = new Set(list.map((entry) => entry.toLowerCase()));
  return [...list, ...others.filter((entry) => !known.has(entry.toLowerCase()))];
}
