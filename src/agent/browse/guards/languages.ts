/** The languages in which orders can be told from names. */
export type Language = 'en' | 'de' | 'fr';

/** Small words that almost every text in the language has, and hardly any other. */
const SMALL_WORDS: Readonly<Record<Language, RegExp>> = {
  en: /\b(?:the|and|of|with|from|this|your|by|is|are|was|not|my|show|view|more|last|next|new|to|for|ago|only)\b/gi,
  de: /\b(?:der|das|und|mit|nicht|ist|von|zum|zur|im|auf|ein|eine|alle|nach|anzeigen|neue[rs]?|mehr|letzte)\b|für/gi,
  fr: /\b(?:les|des|du|est|et|pour|avec|sur|une|aux|dans|afficher|plus|tous|toutes|nouveau|nouvelle|voir|par)\b/gi,
};
/** The same for other languages. */
const OTHERS =
  /\b(?:el|los|las|con|para|del|y|il|di|della|per|che|non|gli|nel|os|com|uma|het|een|van|voor|niet|och|att|og|til|ikke|nie|na|ve|bir|si)\b/gi;
/** Letters that English, German and French don't have. */
const OTHER_LETTERS = /[åøæñãõìòó]|(?=\p{L})[^\0-ÿœ]/iu;

/**
 * Returns the languages that the buttons of a page may be in, the likeliest first, judged by some of its
 * text. There are none if it may be in yet another language. What the page says about that isn't enough:
 * many say "en" only because nobody has changed it.
 */
export function languagesOf(text: string, stated = ''): readonly Language[] {
  const languages = Object.keys(SMALL_WORDS) as Language[];
  const code = stated.slice(0, 2).toLowerCase();
  const isStated = languages.some((language) => language === code);
  if (code !== '' && !isStated) return [];
  const counts = languages.map((language) => text.match(SMALL_WORDS[language])?.length ?? 0);
  const most = Math.max(...counts);
  const others =
    (text.match(OTHERS)?.length ?? 0) +
    text.split(' ').filter((word) => OTHER_LETTERS.test(word)).length;
  if (most < (isStated ? 1 : 3) || others * 2 > most) return [];
  // Tools in any language have English buttons, and may mostly contain English texts.
  return languages
    .map((language, at) => ({ language, count: counts[at]! }))
    .filter(
      ({ language, count }) =>
        language === 'en' || language === code || count >= Math.min(most / 4, 3),
    )
    .sort((one, other) => other.count - one.count)
    .map(({ language }) => language);
}
