import { uniqueTexts } from './uniqueTexts.ts';

/** A window's prompt includes at most this many glossary terms. */
export const MAX_DOMAIN_TERMS = 40;

/** The names found in the engineer's sources. Empty lists may be missing. */
export interface DiscoveredNames {
  readonly repos?: readonly { readonly name: string }[] | undefined;
  readonly jiraProjects?: readonly NameAndKey[] | undefined;
  readonly confluenceSpaces?: readonly NameAndKey[] | undefined;
}

interface NameAndKey {
  readonly name: string;
  readonly key: string;
}

/** A single character doesn't help with spelling, and a bare number isn't a name. */
const TOO_SHORT_OR_NUMBER = /^(?:.|[0-9]+)$/u;

/**
 * Returns the window's terms. The engineer's own come first, since they are known to come up; the
 * discovered ones are only a guess.
 */
export function mergeDomainTerms(
  glossary: readonly string[],
  discovered: readonly string[],
): string[] {
  return uniqueTexts([...glossary, ...discovered])
    .filter((term) => !TOO_SHORT_OR_NUMBER.test(term))
    .slice(0, MAX_DOMAIN_TERMS);
}

export function domainTermsFromDiscovery(discovered: DiscoveredNames = {}): string[] {
  const { repos = [], jiraProjects = [], confluenceSpaces = [] } = discovered;
  const keyed = [...jiraProjects, ...confluenceSpaces];
  return mergeDomainTerms(
    [],
    [...repos.map(({ name }) => name), ...keyed.flatMap(({ name, key }) => [name, key])],
  );
}

/** Returns the glossary as one line of a prompt, or null if it is empty. */
export function renderDomainTermsLine(terms: readonly string[] = []): string | null {
  const trimmed = terms.map((term) => term.trim()).filter((term) => term !== '');
  const shown = [...new Set(trimmed)].slice(0, MAX_DOMAIN_TERMS);
  if (shown.length === 0) return null;
  return (
    `Known domain terms (use as spelling vocabulary ONLY): ${shown.join(', ')}. ` +
    'These are product, system and project names that are easy to mishear. Spell them this way ' +
    'when you DO hear them; NEVER insert one you did not hear, and never treat one as a speaker name.'
  );
}
