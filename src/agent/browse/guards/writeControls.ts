import { isFilter, isPalette } from './heldValues.ts';
import type { ControlFacts, ControlName, HeldValue } from './pageFacts.ts';
import {
  applies,
  leavesDialog,
  leavesDialogIcon,
  onlyShows,
  onlyShowsIcon,
} from './readingWords.ts';
import { isText, isWriteLink } from './writeAddresses.ts';
import {
  changesExistingData,
  isCommand,
  isWriteControl,
  isWriteIcon,
  isWriteThing,
  plain,
  wholeWords,
} from './writeWords.ts';

/** On their own, these words say nothing. What they do is in the question before them. */
const YES_WORDS = wholeWords([
  'yes|ok|okay|done|confirm|continue|proceed|accept|agree|sure|do it|ja|oui|si|sim|tak|ano|igen|da|evet|kylla',
  'weiter|bestätigen|fortfahren|übernehmen|fertig|confirmer|continuer|confirmar|continuar|aceptar|aceitar',
  'conferma|continua|accetta|bevestigen|doorgaan|potwierdź|kontynuuj|bekräfta|fortsätt|bekræft|bekreft|fortsett',
  'fortsæt|potvrdit|tamam|ναι|да|так',
]);
const COOKIE_ANSWERS =
  /^(?:\w+ )?(?:acc?ept|accett|aceit|decline|refus|reject|ablehn|rechaz|rifiut|rejeit|weiger|afvis|odrzu|zaakc)/i;
/** Dialogs that choose what is shown, or tell some news. */
const READING_QUESTIONS =
  /\b(?:dates?|range|period|calendar|filters?|columns?|sort|what.?s new|welcome|tour|tips?|cookies?|zeitraum|datum|spalten|periode?|fechas?|colonnes|columnas|kalender)\b|(?:\b\d{1,2}\b\s+){7}/i;
/** Whatever is chosen in these menus only changes what is shown. */
const VIEW_MENUS =
  /\b(?:(?:group|sort|order|filter)(?:ed)? by|filters?|compare|(?:date|time) range|dimensions?|metrics?|period|interval)\b/i;
/** These do something themselves, and offer more of it in their menu. */
const SPLIT_BUTTONS =
  /^\s*(?:book|build|call|comment|follow|join|like|pause|pin|post|react|release|run|star|start|subscribe|watch)\s*$/i;
/** Questions use other forms of these words. */
const SERIOUS_WORDS =
  /\b(?:delet|remov|eras|cancel|discard|overwrit|replac|publish|send|revok|terminat|deploy|restart|scal(?:e|ing)|drain|migrat|maintenance|downtime|are you sure|undone|permanent|irrevers|for good|sicher|unwiderruflich|sur de|seguro|sicuro|zeker|na pewno)/iu;

/**
 * Returns whether the control may change data, judged by its name, by where it leads and by what it says
 * yes to. A button may, unless it is known to change only what is shown.
 */
export function changesData(desc: string, facts: ControlFacts): boolean {
  const { address = '', method = '', question = '', names = [] } = facts;
  const words = plain(names.map((name) => name.words).join(' ') || desc);
  if (isWriteLink(address, words) || /^(?:delete|put|patch|post)$/i.test(method)) return true;
  if (isSerious(question) && YES_WORDS.test(words)) return true;
  return names.length > 0 ? names.some((name) => !isHarmless(name, facts)) : isWriteControl(desc);
}

/** Returns whether the dialog only chooses what is shown, or tells some news. */
export const choosesView = (question: string): boolean =>
  READING_QUESTIONS.test(question) && !isSerious(question);

const isSerious = (question: string): boolean =>
  changesExistingData(question) || SERIOUS_WORDS.test(plain(question));

/** Returns whether pressing what has that name only changes what is shown. */
export function isHarmless({ words, says }: ControlName, facts: ControlFacts): boolean {
  const { address = '', question = '', held } = facts;
  switch (says) {
    case 'command':
      return onlyShows(words) || answersHarmlessly(words, facts) || choosesFilter(words, held);
    case 'menu':
      return !(isWriteControl(words) || isCommand(words) || SPLIT_BUTTONS.test(words));
    case 'icon':
      return onlyShowsIcon(words) || (question !== '' && leavesDialogIcon(words));
    case 'code':
      return !isWriteIcon(words);
    case 'thing':
      return !isWriteThing(words);
    case 'title': {
      if (held && isPalette(held)) return onlyShows(words);
      const isTitle = held ? held.kind === 'tick' || isFilter(held) : isText(address);
      return !isWriteThing(words) && (isTitle || !isCommand(words) || onlyShows(words));
    }
  }
}

/** Returns whether the words are one of the values in a menu such as "Group by". */
function choosesFilter(words: string, held: HeldValue | null | undefined): boolean {
  if (held?.kind !== 'choice' || isWriteControl(words) || isCommand(words)) return false;
  return VIEW_MENUS.test(held.name.replace(words, ''));
}

/** Returns whether the button leaves a dialog, or says yes to one that only changes what is shown. */
function answersHarmlessly(words: string, { question = '', posts }: ControlFacts): boolean {
  // The question about cookies covers the whole page, and any answer removes it.
  if (/\bcookies?\b/i.test(`${question} ${words}`) && COOKIE_ANSWERS.test(words)) return true;
  if (question === '') return applies(words) && !posts;
  // "Cancel" may also be what the dialog asks about.
  if (leavesDialog(words)) return !question.toLowerCase().includes(words.toLowerCase());
  const saysYes = !/\p{L}/u.test(plain(words).replace(YES_WORDS, ''));
  return choosesView(question) && (applies(words) || saysYes);
}
