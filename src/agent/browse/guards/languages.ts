/** The languages in which orders can be told from names. */
export type Language = 'en' | 'de' | 'fr';

/**
 * Small words that almost every text in the language has, and hardly any other. Calendars have none, but
 * the names of days and months.
 */
const SMALL_WORDS: Readonly<Record<Language, RegExp>> = {
  en: /\b(?:the|and|of|with|from|this|your|by|is|are|was|not|my|show|view|more|last|next|new|to|for|ago|only|today|week|all|days|users?|settings|requests|created|due|out|see|search|(?:mon|tues|wednes|thurs|fri|satur|sun)day|january|february|march|june|july|october)\b/gi,
  de: /\b(?:der|das|und|mit|nicht|ist|von|zum|zur|im|auf|ein|eine|alle|nach|anzeigen|neue[rs]?|mehr|letzte|heute|woche|(?:mon|diens|donners|frei|sams|sonn)tag|mittwoch|januar|februar|märz|juni|juli|oktober|dezember)\b|für/gi,
  fr: /\b(?:le|les|est|et|pour|avec|sur|une|aux|dans|cette|vos|votre|mes|afficher|tous|toutes|nouveau|nouvelle|voir|par|semaine|lundi|mardi|mercredi|jeudi|vendredi|samedi|dimanche|janvier|mars|avril|juin|juillet|septembre|octobre|novembre)\b|aujourd.hui|février|août|décembre/gi,
};
/**
 * The same for other languages, except in addresses, such as "ada@example.com". "Di" and "ve" are also days in
 * German and French calendars, and "il y a" means "ago". Letters that none of the three has count as well.
 */
const OTHERS =
  /(?<![.@/-])\b(?:el|los|las|con|para|del|(?<!\bil )y|il(?! (?:y a|est|faut)\b)|(?:di|ve)(?= \p{L}{3})|della|per(?! page)|che|gli|nel|os|com|uma|het|een|van|voor|niet|och|att|og|til|ikke|nie|na|bir)\b(?![.@/-]\p{L})|(?:[åøæñãõìòó]|(?=\p{L})[^\0-ÿœ\u{10000}-\u{10ffff}])+/giu;

/**
 * Returns the languages that the buttons of a page may be in, the likeliest first, judged by some of its
 * text. There are none if it may be in yet another language. What the page says about that isn't enough:
 * many say "en" only because nobody has changed it.
 */
export function languagesOf(text: string, stated = ''): readonly Language[] {
  const code = stated.slice(0, 2).toLowerCase();
  if (code !== '' && code !== 'en') return code in SMALL_WORDS ? [code as Language, 'en'] : [];
  const countOf = (pattern: RegExp): number => text.match(pattern)?.length ?? 0;
  const countIn = (language: Language): number => countOf(SMALL_WORDS[language]);
  const languages = (['en', 'de', 'fr'] as const).toSorted((a, b) => countIn(b) - countIn(a));
  // Tables may have none of these words. In a long text of another language, there is one of its own.
  const most = countIn(languages[0]!) + Number(text.split(' ').length > 20);
  if (most === 0 || countOf(OTHERS) * 2 > most) return [];
  // Tools in any language have English buttons, and may mostly contain English texts.
  return languages.filter((each) => each === 'en' || countIn(each) >= Math.min(most / 4, 3));
}
