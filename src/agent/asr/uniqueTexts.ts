/** Returns the strings trimmed and without duplicates, ignoring case. The first spelling wins. */
export function uniqueTexts(texts: readonly string[]): string[] {
  const first = new Map<string, string>();
  for (const text of texts.map((untrimmed) => untrimmed.trim())) {
    const key = text.toLowerCase();
    if (text !== '' && !first.has(key)) first.set(key, text);
  }
  return [...first.values()];
}

/** Returns the list followed by the other strings that it doesn't contain yet, ignoring case. */
export function withNewTexts(list: readonly string[], others: readonly string[]): string[] {
  const known = new Set(list.map((entry) => entry.toLowerCase()));
  return [...list, ...others.filter((entry) => !known.has(entry.toLowerCase()))];
}
