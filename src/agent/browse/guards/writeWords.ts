import { FOREIGN_WRITE_WORDS } from './foreignWriteWords.ts';
import type { ControlName } from './pageFacts.ts';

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
/** Links, tabs and choices are named after things, which may well be "New" or an "Archive". */
const THING_COMMANDS = wholeWords([...PLAIN_WRITE_WORDS, 'send|edit(?! \\w)'], '^');
/** Longer text is a headline. */
const MAX_COMMAND_WORDS = 5;

/**
 * The first words of buttons that are commands. Anywhere else, these words mean something different.
 */
const COMMANDS = wholeWords(
  [
    'accept|acknowledge|activate|add(?! (?:column|metric|dimension|segment|condition|breakdown|chart|group))',
    'allocate|announce|apply (?:for|now)|attach|ban|boost|cancel [\\p{L}\\p{N}]+|check (?:in|out)|checkout',
    'change (?:e-?mail|name|password|plan|record|role|status)|clear (?:all data|cache|cart|chat|data|history)',
    'clear (?:log|notifications)|clock (?:in|out)|close (?:account|deal|incident|issue|order|position|project)',
    'close (?:pull request|request|task|thread|ticket)|commit|confirm|connect|copy to|decline|deploy|destroy',
    'detach|disconnect|dislike|dismiss review|donate|downgrade|downvote|empty (?:bin|cart|folder|spam|trash)',
    'enable|end (?:call|meeting|now|session|trial)|enroll?|erase|escalate|execute|factory reset|finali[sz]e',
    'finish|fork|forward (?:e-?mail|message)|fulfill?|generate (?!chart|preview|report)[\\p{L}\\p{N}]+|give|go live',
    'grant|hang up|hire|impersonate|(?:in|de)crease|install|invalidate|join|kick|make|move to|mute',
    'nominate|not spam|notify|nudge|opt (?:in|out)|overwrite|ping|place (?:an?|bid|my|order|the|your)|power off|print(?! view)|proceed to',
    'promote|purge|rate (?:it|this|us)|re-?run(?! (?:query|report))|react|ready for review|reboot|recalculate',
    'redeem|redeploy|redo|regenerate|register|remind|renew|reopen|reorder|replace|report (?:abuse|spam|this|user)',
    'repost|reprocess|requeue|reschedule|reset (?:api|key|password|pin|token)|resolve|restart|restock|retry',
    'return items?|retweet|revert|roll ?back|rotate|rsvp|run (?:all|build|job|migration|now|pipeline|script)',
    'run workflow|sell|set (?:as|default|status|up)|shut ?down|sign up|silence|snooze|sponsor|stash|subscribe',
    'suspend|switch plan|sync now|terminate|top up|truncate|turn off|undo|unenroll?|unfollow|uninstall|unlike',
    'unlink|unlock|unpin|unpublish|unstar|upgrade|upvote|verify|void|vote|wipe|withdraw|write an?',
  ],
  '^',
);
/** These can also be names: "Order" is a command, but "Order value" and "Block 7" aren't. */
const MAYBE_COMMANDS = wholeWords(
  [
    'bid|block|book|broadcast|call|capture|charge|claim|comment|complete|drop|extend|fire|flag|follow|hold',
    'launch|leave|like|link|lock|log (?:a|call|hours|time|work)|mark|move|order|pause|pin|post|pull|purchase',
    'push|release|request|reserve|resume|schedule|sign(?! in)|spam|star|start|stop|trade|transfer|trigger|watch',
  ],
  '^',
);
const NAMES = new RegExp(
  [
    '^\\p{L}+ (?:(?:by|in|of|here)\\b|\\W*\\d)',
    '\\b(?:activity|amount|analytics|balance|clicks?|count|dates?|day|details|duration|engagement|folder',
    'history|id|list|log|metrics|notes|notifications|number|overview|page|performance|rate|report|requests',
    'status|summary|time|total|type|value|views?|volume)s?$',
  ].join('|'),
  'iu',
);
/** Only a symbol, such as a bin, a pen, a disk or a thumb. */
const WRITE_SIGNS = /^[^\p{L}🗑✏🖊💾👍👎❤♥⭐☆★📌📤]*[🗑✏🖊💾👍👎❤♥⭐☆★📌📤][^\p{L}]*$/u;
/** The names of icons on buttons without words. A plus may also open a branch, or zoom in. */
const WRITE_ICONS =
  /\b(?:star|heart|pencil|pen|floppy|paper plane|thumbs|phone|power|bin|garbage|pin|bookmark)\b|^(?!.*(?:expand|tree|toggle|zoom)).*\bplus\b/i;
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

const judged = (text: string): string => plain(text).replace(FILTERING, '').trim();

/** Returns whether the description is that of a control that changes data. */
export const isWriteControl = (desc: string): boolean => WRITE_WORDS.test(judged(desc));

/**
 * Returns whether the description is that of a control that changes data, if "new" in it means nothing.
 */
export const changesExistingData = (text: string): boolean => isWriteControl(text.replace(NEW, ''));

/** Returns whether a button with these words is a command to change something. */
export function isWriteCommand(words: string): boolean {
  const text = judged(words);
  return (
    WRITE_WORDS.test(text) ||
    COMMANDS.test(text) ||
    (MAYBE_COMMANDS.test(text) && !NAMES.test(text)) ||
    WRITE_SIGNS.test(text)
  );
}

/** Returns whether a control with that name changes data. */
export function isWriteName({ words, says }: ControlName): boolean {
  if (says === 'command') return isWriteCommand(words);
  if (says === 'code') {
    return changesExistingData(words) || WRITE_ICONS.test(words) || WRITE_SIGNS.test(words);
  }
  const text = judged(words);
  return THING_COMMANDS.test(text) && text.split(/\s+/).length <= MAX_COMMAND_WORDS;
}
