/** Every audio window of a meeting includes the whole list. */
export const MAX_GLOSSARY_TERMS = 40;
export const MAX_TERM_LENGTH = 60;

/** Returns the valid terms in their original order, trimmed and without duplicates, ignoring case. */
export function normalizeGlossary(terms: readonly unknown[]): string[] {
  const kept = new Map<string, string>();
  for (const entry of terms) {
    if (kept.size === MAX_GLOSSARY_TERMS) break;
    if (typeof entry !== 'string') continue;
    const term = entry.trim();
    if (term.length < 2 || term.length > MAX_TERM_LENGTH || /^[0-9]+$/.test(term)) continue;
    const folded = term.toLowerCase();
    if (!kept.has(folded)) kept.set(folded, term);
  }
  return [...kept.values()];
}
