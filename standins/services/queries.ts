/** What the query language sees of a ticket or a page: each field by its lower-case name. */
export type Searchable = Readonly<Record<string, string | readonly string[] | undefined>>;

type Test = (item: Searchable) => boolean;

interface Query {
  readonly matches: Test;
  /** Sorts as the query requests, or leaves the order unchanged. */
  sort<Item>(items: readonly Item[], fieldsOf: (item: Item) => Searchable): Item[];
}

/**
 * One group for each kind of token: double-quoted text, single-quoted text, a sign, a word. The
 * sticky flag lets a match start only at lastIndex, so an unexpected character causes an error
 * instead of being skipped. Signs of two characters stand before those of one, or ">=" would be
 * read as ">" and "=". A word may end in "()", which keeps currentUser() in one piece.
 */
const TOKEN =
  /"((?:[^"\\]|\\.)*)"|'((?:[^'\\]|\\.)*)'|(!=|!~|>=|<=|[=~<>(),])|([^\s"'!=~<>(),]+(?:\(\))?)/y;

/**
 * The kind keeps quoted text apart from words, so that "and" in quotes is a value and not an
 * operator.
 */
interface Token {
  readonly text: string;
  readonly kind: 'text' | 'sign' | 'word';
}

/**
 * Parses what the vendors' two query languages have in common: clauses with AND, OR and NOT, lists,
 * relative dates and an order. Throws for anything else, as the vendors do for invalid queries.
 */
export function parseQuery(text: string, fields: readonly string[], me: string): Query {
  // The helpers below share this list and consume it from the front, so the order of their calls
  // is the state of the parser.
  const tokens = tokensOf(text);
  const isWord = (...words: readonly string[]): boolean => {
    const token = tokens[0];
    return token?.kind === 'word' && words.includes(token.text.toLowerCase());
  };
  // Removes the next token only if it is one of the words, so callers can try one alternative
  // after another. Quoted text never counts, and at the end of the query the result is false.
  const take = (...words: readonly string[]): boolean => {
    const token = tokens[0];
    const isNext = token && token.kind !== 'text' && words.includes(token.text.toLowerCase());
    if (isNext) tokens.shift();
    return isNext ?? false;
  };
  const next = (): string => {
    const token = tokens.shift();
    if (!token) throw new Error('Unexpected end of the query');
    return token.text;
  };
  const field = (): string => {
    const name = next().toLowerCase();
    if (!fields.includes(name)) throw new Error(`Field '${name}' does not exist`);
    return name;
  };
  const value = (): string => {
    const word = next();
    return word.toLowerCase() === 'currentuser()' ? me : word;
  };

  const clause = (): Test => {
    // Applies to the next clause only: NOT a = 1 AND b = 2 means (NOT a = 1) AND b = 2.
    if (take('not')) return not(clause());
    if (take('(')) {
      const inner = any();
      if (!take(')')) throw new Error("Expecting ')'");
      return inner;
    }
    const name = field();
    if (take('is')) {
      const isNot = take('not');
      if (!take('empty', 'null')) throw new Error('Expecting EMPTY');
      const empty: Test = (item) => valuesOf(item, name).length === 0;
      return isNot ? not(empty) : empty;
    }
    const isNot = take('not');
    if (take('in')) {
      if (!take('(')) throw new Error("Expecting '('");
      const wanted = [value()];
      while (take(',')) wanted.push(value());
      if (!take(')')) throw new Error("Expecting ')'");
      // One common value is enough: an item with the labels x and y matches labels IN (y, z).
      const within: Test = (item) => wanted.some((each) => equals(valuesOf(item, name), each));
      return isNot ? not(within) : within;
    }
    const sign = next();
    const wanted = value();
    switch (sign) {
      case '=':
        return (item) => equals(valuesOf(item, name), wanted);
      case '!=':
        // Also true for an item that has no value in this field, unless the wanted value is EMPTY
        // or NULL.
        return (item) => !equals(valuesOf(item, name), wanted);
      case '~':
        return (item) => hasWords(valuesOf(item, name).join(' '), wanted);
      case '!~':
        return (item) => !hasWords(valuesOf(item, name).join(' '), wanted);
      case '>':
      case '>=':
        // An item without a value never matches, and neither does a date that can't be parsed,
        // because comparisons with NaN are false.
        return (item) => valuesOf(item, name).some((each) => Date.parse(each) >= momentOf(wanted));
      case '<':
      case '<=':
        return (item) => valuesOf(item, name).some((each) => Date.parse(each) <= momentOf(wanted));
      default:
        throw new Error(`Unexpected '${sign}'`);
    }
  };
  const all = (): Test => {
    const tests = [clause()];
    while (take('and')) tests.push(clause());
    return (item) => tests.every((test) => test(item));
  };
  // The top of the grammar: any() calls all(), which calls clause(), which returns here for
  // parentheses. AND therefore binds more tightly than OR: a = 1 OR b = 2 AND c = 3 means a = 1 OR
  // (b = 2 AND c = 3).
  const any = (): Test => {
    const tests = [all()];
    while (take('or')) tests.push(all());
    return (item) => tests.some((test) => test(item));
  };

  // A query that is empty or consists only of an order matches everything. The word is only looked
  // at here, because the step below has to find and consume it.
  const matches = tokens.length === 0 || isWord('order') ? () => true : any();
  let order: { readonly by: string; readonly sign: 1 | -1 } | undefined;
  if (take('order')) {
    if (!take('by')) throw new Error('Expecting BY');
    const by = field();
    order = { by, sign: take('desc') ? -1 : 1 };
    take('asc');
    // Further fields must exist, but only the first one decides the order.
    while (take(',')) {
      field();
      take('desc', 'asc');
    }
  }
  // Whatever is left doesn't fit the grammar, such as a second clause without AND or OR.
  if (tokens.length > 0) throw new Error(`Unexpected '${next()}'`);
  return {
    matches,
    sort(items, fieldsOf) {
      // A copy, as in the sorted case, so the caller's list is never the one returned.
      if (!order) return [...items];
      const { by, sign } = order;
      const key = (item: (typeof items)[number]) => valuesOf(fieldsOf(item), by)[0] ?? '';
      // Numbers within the text compare by value, so ORD-9 comes before ORD-10. A sign of -1
      // reverses this.
      return items.toSorted((a, b) => sign * key(a).localeCompare(key(b), 'en', { numeric: true }));
    },
  };
}

/** Returns whether the text contains every word of the query, ignoring endings. */
export function hasWords(text: string, query: string): boolean {
  const words = wordsOf(text);
  const wanted = wordsOf(query);
  // The match works in one direction: "ord" finds "orders", but "orders" doesn't find "ord". A
  // query without a letter or digit finds nothing.
  return wanted.length > 0 && wanted.every((each) => words.some((word) => word.startsWith(each)));
}

function wordsOf(text: string): string[] {
  const words = text.toLowerCase().match(/[\p{L}\p{N}]+/gu) ?? [];
  // Both sides are shortened alike, so "retries" and "retry" become "retr" and match. Words of up
  // to four letters stay whole, because too little would be left of them.
  return words.map((word) => (word.length > 4 ? word.replace(/(?:ies|es|s|ing|ed|y)$/, '') : word));
}

function tokensOf(text: string): Token[] {
  const tokens: Token[] = [];
  let rest = text.trim();
  while (rest !== '') {
    TOKEN.lastIndex = 0;
    const found = TOKEN.exec(rest);
    if (!found) throw new Error(`Unexpected character '${rest.charAt(0)}'`);
    const [whole, double, single, sign, word] = found;
    // Tests for undefined and not for emptiness, so that a pair of quotes with nothing inside
    // still counts as text.
    const quoted = double ?? single;
    if (quoted !== undefined) tokens.push({ kind: 'text', text: quoted.replace(/\\(.)/g, '$1') });
    else tokens.push(sign ? { kind: 'sign', text: sign } : { kind: 'word', text: word ?? '' });
    rest = rest.slice(whole.length).trimStart();
  }
  return tokens;
}

const not =
  (test: Test): Test =>
  (item) =>
    !test(item);

/**
 * Gives single values, lists and missing fields one form. A missing field becomes an empty list,
 * which is what the tests for EMPTY look for.
 */
function valuesOf(item: Searchable, field: string): readonly string[] {
  const value = item[field];
  if (value === undefined) return [];
  return typeof value === 'string' ? [value] : value;
}

function equals(values: readonly string[], wanted: string): boolean {
  // Makes "= EMPTY" agree with "IS EMPTY", and "!= EMPTY" find the items that have a value.
  if (/^(?:empty|null)$/i.test(wanted)) return values.length === 0;
  return values.some((value) => value.toLowerCase() === wanted.toLowerCase());
}

/** A date, or a relative time such as -7d. */
function momentOf(text: string): number {
  // For -7d, the amount is 7 and the unit d: 7 * 1440 = 10,080 minutes before now. Text of any
  // other form leaves both undefined and is parsed as a date.
  const [, amount, unit] = /^-(\d+)([mhdw])$/.exec(text) ?? [];
  if (!amount || !unit) return Date.parse(text);
  const minutes = { m: 1, h: 60, d: 1440, w: 10_080 }[unit] ?? 0;
  return Date.now() - Number(amount) * minutes * 60_000;
}
