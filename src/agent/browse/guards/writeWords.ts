/**
 * Returns the text without accents and invisible characters. The names of icons have underscores
 * between their words.
 */
export const plain = (text: string): string =>
  text
    .normalize('NFD')
    .replace(/[\p{M}\p{Cf}]+/gu, '')
    .replaceAll('_', ' ');

/**
 * Returns a pattern that finds any of the words as a whole word, in any alphabet. It doesn't match
 * "Add-ons".
 */
export const wholeWords = (words: readonly string[], start = '(?<![\\p{L}\\p{N}])'): RegExp =>
  new RegExp(`${start}(?:${plain(words.join('|'))})(?!-?[\\p{L}\\p{N}])`, 'iu');

/**
 * Verbs whose controls change data, for texts that aren't a button's words, such as questions and the
 * code of pages. "Apply" and a bare "close" are missing on purpose, because date pickers need them.
 * "send" also counts at the end of a word, as in "ComposerSend".
 */
const WRITE_WORDS = wholeWords([
  'save|submit|delete|remove|publish|discard|refund|approve|reject|revoke|unsubscribe|sign out|log ?out',
  'mark (?:[\\p{L}\\p{N}]+ )?as|disable|deactivate|add users?|manage members|change owner|turn on',
  '(?:edit|update|share|archive)(?! (?:available|dates?|history|log|of|price)\\b)|create|invite|transition|convert',
  // "New user" creates one, "New users" counts them.
  'new(?! (?:tab|window|\\p{L}+[^su\\W]s)\\b)|close case|assign|merge|clone|import',
  'add to|buy|pay|trash|rename|duplicate|restore|upload|reply|\\p{L}*send',
]);
/** The names of icons on links without words. */
const WRITE_ICONS =
  /[🗑✏🖊💾👍👎❤♥⭐☆★📌📤]|\b(?:star|heart|pencil|pen|floppy|paper plane|thumbs|phone|power|bin|garbage|pin|play|stop|rocket)\b/iu;
/** In questions and in the code of pages, everything that was ever rebuilt is called "new". */
const NEW = /\bnew\b/gi;

/** Returns whether the description is that of a control that changes data. */
export const isWriteControl = (desc: string): boolean => WRITE_WORDS.test(plain(desc));

/**
 * Returns whether the description is that of a control that changes data, if "new" in it means nothing.
 */
export const changesExistingData = (text: string): boolean => isWriteControl(text.replace(NEW, ''));

/** Returns whether the code names an icon for what changes something, such as a bin. */
export const isWriteIcon = (code: string): boolean => WRITE_ICONS.test(code);

/** Returns whether a link without words changes data, judged by what the page's code calls it. */
export const isWriteCode = (code: string): boolean =>
  changesExistingData(code) || isWriteIcon(code);
