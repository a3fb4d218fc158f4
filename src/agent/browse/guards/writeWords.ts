/**
 * Verbs whose controls change data, in texts that aren't a button's words, such as the code of pages.
 * "Apply" and a bare "close" are missing on purpose, because date pickers need them. "send" also counts at
 * the end of a word, as in "ComposerSend".
 */
const WRITE_WORDS = new RegExp(
  `(?<![\\p{L}\\p{N}])(?:${[
    'save|submit|delete|remove|publish|discard|refund|approve|reject|revoke|unsubscribe|sign out|log ?out|mark (?:[\\p{L}\\p{N}]+ )?as',
    'disable|deactivate|add users?|manage members|change owner|turn on|edit|update|share|archive|create|invite|transition|convert|new',
    'close case|assign|merge|clone|import|add to|buy|pay|trash|rename|duplicate|restore|upload|reply|\\p{L}*send',
  ].join('|')})(?!-?[\\p{L}\\p{N}])`,
  'iu',
);

/** Returns whether the description is that of a control that changes data. */
export const isWriteControl = (desc: string): boolean =>
  // Invisible characters may divide a word, and the names of icons have underscores.
  WRITE_WORDS.test(desc.replace(/\p{Cf}+/gu, '').replaceAll('_', ' '));
