import type { ControlFacts, ControlName } from './pageFacts.ts';
import { WRITE_WORDS_ABROAD } from './writeWordsAbroad.ts';

/** The text without accents and what can't be seen. Icons join their words by underscores. */
const plain = (text: string): string =>
  text
    .normalize('NFD')
    .replace(/[\p{M}\p{Cf}]+/gu, '')
    .replaceAll('_', ' ');
/** Finds any of the words as a whole one, in any alphabet; "Add-ons" has none. */
const wholeWords = (words: readonly string[], start = '(?<![\\p{L}\\p{N}])'): RegExp =>
  new RegExp(`${start}(?:${plain(words.join('|'))})(?!-?[\\p{L}\\p{N}])`, 'iu');

const PLAIN_WRITE_WORDS = [
  'save|submit|delete|remove|publish|discard|refund|approve|reject|revoke|unsubscribe|sign out|log ?out',
  'mark (?:[\\p{L}\\p{N}]+ )?as|disable|deactivate|add users?|manage members|change owner|turn on',
];
/**
 * What controls that change data are called. "Apply" and a bare "close" are missing on purpose: date
 * pickers need them. "send" also counts at the end of a word, as in "ComposerSend".
 */
const WRITE_WORDS = wholeWords([
  ...PLAIN_WRITE_WORDS,
  '(?:edit|update|share|archive)(?! (?:available|dates?|history|log|of|price)\\b)|create|invite|transition|convert',
  // "New user" makes one, "New users" counts them.
  'new(?! (?:tab|window|\\p{L}+[^su\\W]s)\\b)|close case|assign|merge|clone|import',
  'add to|buy|pay|trash|rename|duplicate|restore|upload|reply|\\p{L}*send',
  ...WRITE_WORDS_ABROAD,
]);
/** The names of links, tabs and choices are of things, which may well be "New" or an "Archive". */
const THING_ORDERS = wholeWords([...PLAIN_WRITE_WORDS, 'send|edit(?! \\w)'], '^');
/** Longer ones are headlines. */
const MAX_ORDER_WORDS = 5;

/** What a button begins with when it gives an order. Anywhere else, these words say other things. */
const ORDERS = wholeWords(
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
/** These are names as well: "Order" gives one, "Order value" and "Block 7" give none. */
const MAYBE_ORDERS = wholeWords(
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
/** Nothing but a sign: a bin, a pen, a disk, a thumb. */
const WRITE_SIGNS = /^[^\p{L}]*[🗑✏🖊💾👍👎❤♥⭐☆★📌📤][^\p{L}]*$/u;
/** What the pictures on wordless buttons are called. A plus may also open a branch, or zoom in. */
const WRITE_ICONS =
  /\b(?:star|heart|pencil|pen|floppy|paper plane|thumbs|phone|power|bin|garbage|pin|bookmark)\b|^(?!.*(?:expand|tree|toggle|zoom)).*\bplus\b/i;
/** Whatever is done to a filter only changes what is shown; in some languages the filter comes first. */
const FILTERING = new RegExp(
  [
    '\\b(?:add|new|create|edit|remove|delete|discard|update|clear|reset)(?: \\w+){0,2} (?:filter|sorting|comparison)s?\\b',
    '\\b(?:supprimer|ajouter|retirer|quitar|eliminar|anadir|rimuovi|aggiungi|remover|adicionar|usun|dodaj|ta bort|fjern)(?: \\w+)? filt\\w+',
    '\\bfilter (?:entfernen|loschen|hinzufugen|verwijderen|toevoegen|wissen)\\b',
  ].join('|'),
  'giu',
);

/** Says nothing by itself: what it does stands in the question before it. */
const YES_WORDS = wholeWords([
  'yes|ok|okay|confirm|continue|proceed|accept|agree|sure|do it|ja|oui|si|sim|tak|ano|igen|da|evet|kylla',
  'weiter|bestätigen|fortfahren|confirmer|continuer|confirmar|continuar|aceptar|aceitar|conferma|continua',
  'accetta|bevestigen|doorgaan|potwierdź|kontynuuj|bekräfta|fortsätt|bekræft|bekreft|fortsett|fortsæt',
  'potvrdit|tamam|ναι|да|так',
]);
const COOKIE_ANSWERS =
  /^(?:\w+ )?(?:acc?ept|accett|aceit|decline|refus|reject|ablehn|rechaz|rifiut|rejeit|weiger|afvis|odrzu|zaakc)/i;
/** Questions say it in other forms. */
const GRAVE_WORDS =
  /\b(?:delet|remov|eras|cancel|discard|overwrit|replac|publish|send|revok|terminat|are you sure|undone|permanent|irrevers|for good|sicher|unwiderruflich|sur de|seguro|sicuro|zeker|na pewno)/iu;

/** A page that acts when it is merely opened has one of these in its address. */
const WRITE_STEPS = new Set(
  'delete remove destroy purge erase approve reject accept decline pay refund revoke cancel unsubscribe logout signout'.split(
    ' ',
  ),
);
/** So does one with any of these after the number of a record. Elsewhere they may be titles. */
const RECORD_STEPS = new Set(
  'activate archive assign clone close confirm convert deactivate disable duplicate enable follow import join leave like lock merge publish reopen resend reset restore retry send star start stop submit unlock unpublish vote'.split(
    ' ',
  ),
);
const RECORD_NUMBER = /^(?!(?:19|20)\d\d$)(?:\d+|[\da-f-]{16,})$/i;
/** Parameters that name what is to be done. What is searched for may be called anything. */
const ORDER_PARAMETERS = /^_?(?:action|do|op|operation|cmd|command|method|task|event)$/i;

/** Whether the description is one of a control that changes data. */
export const isWriteControl = (desc: string): boolean =>
  WRITE_WORDS.test(plain(desc).replace(FILTERING, ''));

/** Whether a button with these words gives an order to change something. */
export function isWriteOrder(words: string): boolean {
  const text = plain(words).replace(FILTERING, '').trim();
  return (
    isWriteControl(text) ||
    ORDERS.test(text) ||
    (MAYBE_ORDERS.test(text) && !NAMES.test(text)) ||
    WRITE_SIGNS.test(text)
  );
}

/** Whether opening the address changes something by itself, or leaves the browser. */
export function isWriteAddress(address: string): boolean {
  if (!URL.canParse(address)) return false;
  const { protocol, pathname, searchParams, hash } = new URL(address);
  if (protocol === 'javascript:') {
    return isWriteControl(pathname.replace(/([a-z])(?=[A-Z])|[^a-zA-Z]+/g, '$1 '));
  }
  // It would write a mail or make a call, and its program's question blocks the page.
  if (!['http:', 'https:', 'about:', 'blob:', 'data:'].includes(protocol)) return true;
  const parameters = Array.from(searchParams, ([name, value]) =>
    ORDER_PARAMETERS.test(name) ? value : name,
  );
  const route = hash.includes('/') ? hash.split(/[/?]/) : [];
  const steps = [...pathname.split('/'), ...route].filter(Boolean);
  const [record = '', order = ''] = steps.slice(-2);
  if (RECORD_NUMBER.test(record) && RECORD_STEPS.has(order.toLowerCase())) return true;
  return [...steps, ...parameters].some((step) =>
    WRITE_STEPS.has(
      step
        .replace(/%([2-7][\da-f])/gi, (_, code: string) =>
          String.fromCharCode(Number.parseInt(code, 16)),
        )
        .replace(/[-_]|\.\w+$/g, '')
        .toLowerCase(),
    ),
  );
}

const NEW = /\b(?:new|neue?[rs]?|nouveau|nouvelle|nuev[oa]|nuov[oa]|novo|nieuwe?)\b/gi;
const isWriteName = ({ words, says }: ControlName): boolean => {
  if (says === 'order') return isWriteOrder(words);
  // Whatever was ever rebuilt is "new" in its code.
  if (says === 'code') {
    return (
      isWriteControl(words.replace(NEW, '')) || WRITE_ICONS.test(words) || WRITE_SIGNS.test(words)
    );
  }
  const text = plain(words).replace(FILTERING, '').trim();
  return THING_ORDERS.test(text) && text.split(/\s+/).length <= MAX_ORDER_WORDS;
};

/** Whether the control changes data by its name, by where it leads or by what it says yes to. */
export function changesData(
  desc: string,
  { address = '', method = '', question = '', names = [] }: ControlFacts,
): boolean {
  if (isWriteAddress(address) || /^(?:delete|put|patch|post)$/i.test(method)) return true;
  const words = plain(names.map((name) => name.words).join(' ') || desc);
  // The question about cookies stands before the whole page, and any answer removes it.
  const isAboutCookies = /\bcookies?\b/i.test(`${question} ${words}`);
  if (isAboutCookies && COOKIE_ANSWERS.test(words)) return false;
  const isGrave = isWriteControl(question.replace(NEW, '')) || GRAVE_WORDS.test(plain(question));
  if (isGrave && YES_WORDS.test(words)) return true;
  const isNoOrder = names.length > 0 && names.every(({ says }) => says !== 'order');
  return names.some(isWriteName) || (!isNoOrder && isWriteControl(desc));
}
