/** At most this many glossary terms ride a window's prompt. */
export const MAX_DOMAIN_TERMS = 40;

/** The glossary as one line of a prompt, or none when there is nothing to say. */
export function renderDomainTermsLine(terms: readonly string[] = []): string | null {
  const trimmed = terms.map((term) => term.trim()).filter((term) => term !== '');
  const said = [...new Set(trimmed)].slice(0, MAX_DOMAIN_TERMS);
  if (said.length === 0) return null;
  return (
    `Known domain terms (use as spelling vocabulary ONLY): ${said.join(', ')}. ` +
    'These are product, system and project names that are easy to mishear. Spell them this way ' +
    'when you DO hear them; NEVER insert one you did not hear, and never treat one as a speaker name.'
  );
}
