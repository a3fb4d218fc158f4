import { uniqueTexts } from './uniqueTexts.ts';

/** At most this many glossary terms ride a window's prompt. */
export const MAX_DOMAIN_TERMS = 40;

/** What was found of the engineer's sources that has a name; a list that is empty may be missing. */
export interface DiscoveredNames {
  readonly repos?: readonly { readonly name: string }[] | undefined;
  readonly jiraProjects?: readonly NameAndKey[] | undefined;
  readonly confluenceSpaces?: readonly NameAndKey[] | undefined;
}

interface NameAndKey {
  readonly name: string;
  readonly key: string;
}

/** One character teaches no spelling, and a bare number is no name. */
const TOO_SHORT_OR_NUMBER = /^(?:.|[0-9]+)$/u;

/**
 * The window's terms: the engineer's own first, who said that these words come up, then what
 * discovery can only guess.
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
