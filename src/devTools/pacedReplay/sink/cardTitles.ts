const TITLE_STOPWORDS = new Set(
  'a an the to of for and or on in with vs via action note follow up clarify schedule update status review'.split(
    ' ',
  ),
);

const NEAR_DUPLICATE = 0.6;

/**
 * Remembers what a meeting's cards were about, because a live model returns to a topic in other words.
 */
export function createCardTitles() {
  const seen: ReadonlySet<string>[] = [];
  return {
    /** Returns false if an earlier card had nearly the same title. */
    admit(title: string): boolean {
      const tokens = significantTitleTokens(title);
      if (seen.some((earlier) => tokenOverlap(tokens, earlier) >= NEAR_DUPLICATE)) return false;
      seen.push(tokens);
      return true;
    },
  };
}

export function significantTitleTokens(title: string): ReadonlySet<string> {
  const words = title
    .toLowerCase()
    .replace(/[^a-z0-9\s]/g, ' ')
    .split(/\s+/);
  return new Set(words.filter((word) => word.length > 1 && !TITLE_STOPWORDS.has(word)));
}

/** Returns how much of the shorter title is also in the other one, from 0 to 1. */
export function tokenOverlap(a: ReadonlySet<string>, b: ReadonlySet<string>): number {
  const smaller = Math.min(a.size, b.size);
  return smaller === 0 ? 0 : [...a].filter((token) => b.has(token)).length / smaller;
}
