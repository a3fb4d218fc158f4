import { FOREIGN_WRITE_WORDS } from './foreignWriteWords.ts';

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

const PLAIN_WRITE_WORDS = [
  'save|submit|delete|remove|publish|discard|refund|approve|reject|revoke|unsubscribe|sign out|log ?out',
  'mark (?:[\\p{L}\\p{N}]+ )?as|disable|deactivate|add users?|manage members|change owner|turn on',
];
/**
 * The names of controls that change data. "Apply" and a bare "close" are missing on purpose, because
 * date pickers need them. "send" also counts at the end of a word, as in "ComposerSend".
 */
const WRITE_WORDS = wholeWords([
  ...PLAIN_WRITE_WORDS,
  '(?:edit|update|share|archive)(?! (?:available|dates?|history|log|of|price)\\b)|create|invite|transition|convert',
  // "New user" creates one, "New users" counts them.
  'new(?! (?:tab|window|\\p{L}+[^su\\W]s)\\b)|close case|assign|merge|clone|import',
  'add to|buy|pay|trash|rename|duplicate|restore|upload|reply|\\p{L}*send',
  ...FOREIGN_WRITE_WORDS,
]);
/** Tabs, rows and links are named after things, which may well be "New" or an "Archive". */
const THING_COMMANDS = wholeWords([...PLAIN_WRITE_WORDS, 'send|edit(?! \\w)'], '^');
/** Longer text is a headline. */
const MAX_COMMAND_WORDS = 5;

/** How links and choices begin that do something. They also lead to pages about it. */
const COMMANDS = wholeWords(
  [
    'abort|accept|ack(?:nowledge)?|activate|announce|ban|boost|build (?:again|now|with)|cancel [\\p{L}\\p{N}]+',
    'change (?:e-?mail|name|password|plan|record|role|status)|check out|clear (?:all data|cache|cart|data|history)',
    'close (?:account|deal|incident|issue|order|position|pull request|request|task|ticket)|commit|confirm|connect',
    '(?:un)?cordon|declare|decline|deploy|destroy|detach|disconnect|downgrade|drain|empty (?:bin|cart|folder|trash)|enable|erase',
    'escalate|evict|execute|fail ?over|finali[sz]e|flush|force|go live|grant|hibernate|impersonate|install',
    'invalidate|kill|launch|migrate|mute|notify|overwrite|page (?:on-?call|somebody|someone|team|the)|power (?:cycle|off|on)',
    'place order|promote|provision|prune|purge|quarantine|re-?build|re-?deploy|re-?index|re-?play|re-?process|re-?queue',
    're-?run|re-?start|re-?sync|re-?try|re-?trigger|reboot|regenerate|reopen|reset|resolve|resume|revert',
    'roll ?(?:back|forward|out)|rotate|run (?:again|all|build|job|migrations?|now|pipeline|query|script|tests|workflow)',
    'scale (?:down|in|out|to|up)|shut ?down|silence|snooze|start (?:build|deploy|job|now|pipeline|run|workflow)',
    'stop|suspend|switch (?:over|to primary)|sync(?! (?:history|log|status))|take (?:on-?call|shift|snapshot)|terminate|test (?:alert|notification)|toggle|trigger|truncate|turn off',
    'undeploy|undo|uninstall|unlock|upgrade|vacuum|void|vote|wake|wipe|withdraw',
  ],
  '^',
);
/** The names of icons on links without words. */
const WRITE_ICONS =
  /[🗑✏🖊💾👍👎❤♥⭐☆★📌📤]|\b(?:star|heart|pencil|pen|floppy|paper plane|thumbs|phone|power|bin|garbage|pin|play|stop|rocket)\b/iu;
/**
 * Changing a filter only changes what is shown. In some languages, the word for "filter" comes first.
 */
const FILTERING = new RegExp(
  [
    '\\b(?:add|new|create|edit|remove|delete|discard|update|clear|reset)(?: \\w+){0,2} (?:filter|sorting|comparison)s?\\b',
    '\\b(?:supprimer|ajouter|retirer|quitar|eliminar|anadir|rimuovi|aggiungi|remover|adicionar|usun|dodaj|ta bort|fjern)(?: \\w+)? filt\\w+',
    '\\bfilter (?:entfernen|loschen|hinzufugen|verwijderen|toevoegen|wissen)\\b',
  ].join('|'),
  'giu',
);

/** In questions and in the code of pages, everything that was ever rebuilt is called "new". */
const NEW = /\b(?:new|neue?[rs]?|nouveau|nouvelle|nuev[oa]|nuov[oa]|novo|nieuwe?)\b/gi;

export const withoutFilters = (text: string): string => plain(text).replace(FILTERING, '').trim();

/** Returns whether the description is that of a control that changes data. */
export const isWriteControl = (desc: string): boolean => WRITE_WORDS.test(withoutFilters(desc));

/**
 * Returns whether the description is that of a control that changes data, if "new" in it means nothing.
 */
export const changesExistingData = (text: string): boolean => isWriteControl(text.replace(NEW, ''));

const begins = (commands: RegExp, words: string): boolean => {
  const text = withoutFilters(words);
  return commands.test(text) && text.split(/\s+/).length <= MAX_COMMAND_WORDS;
};

/** Returns whether the name of a tab or a row is that of something that changes data. */
export const isWriteThing = (words: string): boolean => begins(THING_COMMANDS, words);

/** Returns whether a link or a choice with these words does something, or is the title of a text. */
export const isCommand = (words: string): boolean => begins(COMMANDS, words);

/** Returns whether a link without words changes data, judged by what the page's code calls it. */
export const isWriteIcon = (code: string): boolean =>
  changesExistingData(code) || WRITE_ICONS.test(code);
