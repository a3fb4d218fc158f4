import { isBoardView, isFilter, isPalette, searches } from './heldValues.ts';
import { followsQuestion, hidesRecord, isAmongPages, isInPoll, isKnown } from './neighbours.ts';
import { isAnswer, readWords } from './orders.ts';
import type { ControlFacts, ControlName } from './pageFacts.ts';
import {
  applies,
  cancels,
  leadsForwards,
  leadsOn,
  leavesDialog,
  onlyShows,
  onlyShowsIcon,
} from './readingWords.ts';
import { actsAnywhere, isWriteLink, mayChangeRecord } from './writeAddresses.ts';
import {
  changesExistingData,
  isWriteCode,
  isWriteControl,
  isWriteIcon,
  plain,
  wholeWords,
} from './writeWords.ts';

/** On their own, these words say nothing. What they do is in the question before them. */
const YES_WORDS = wholeWords([
  'yes|ok|okay|done|confirm|continue|ja|weiter|bestätigen|fertig|oui|continuer|confirmer',
]);
const COOKIE_ANSWERS =
  /^(?:\w+ )?(?:acc?ept|accett|aceit|decline|refus|reject|ablehn|rechaz|rifiut|rejeit|weiger|afvis|odrzu|zaakc)/i;
/** Dialogs that choose what is shown, or tell some news. */
const READING_QUESTIONS =
  /\b(?:dates?|range|period|calendar|filt(?:ers?|res?)|columns?|sort|what.?s new|welcome|tour|tips?|cookies?|zeitraum|datum|spalten|periode?|fechas?|colonnes|columnas|kalender)\b|(?:\b\d{1,2}\b\s+){7}/i;
/** Questions use other forms of these words. */
const SERIOUS_WORDS =
  /\b(?:delet|remov|eras|cancel|discard|overwrit|replac|publish|send|revok|terminat|deploy|restart|scal(?:e|ing)|drain|migrat|maintenance|downtime|are you sure|undone|permanent|irrevers|for good|sicher|unwiderruflich|sur de|seguro|sicuro|zeker|na pewno)/iu;

/**
 * Returns whether the control may change data. What it is decides first: a tab or a link to a page only
 * shows something, and a switch changes something. For a button, its words decide.
 */
export function changesData(desc: string, facts: ControlFacts): boolean {
  const { address = '', page = '', method = '', names = [], languages = [] } = facts;
  const words = plain(names.map((name) => name.words).join(' ') || desc);
  const isOrder = names.some(
    (name) => name.says !== 'view' && readWords(name.words, languages) === 'order',
  );
  const isWrite = isWriteLink(address, words, { isOrder, linkingPage: page });
  if (isWrite || /^(?:delete|put|patch|post)$/i.test(method)) return true;
  return names.length > 0 ? names.some((name) => !isHarmless(name, facts)) : isWriteControl(desc);
}

/** Returns whether following a link with these words changes data, whether it is clicked or opened. */
export const isWriteLinkNamed = (
  words: string,
  { address = '', page = '', languages = [] }: ControlFacts,
): boolean =>
  actsAnywhere(address, words) ||
  isWriteLink(address, plain(words), {
    isOrder: readWords(words, languages) === 'order',
    linkingPage: page,
  });

/** Returns whether the dialog only chooses what is shown, or tells some news. */
export const choosesView = (question: string): boolean =>
  READING_QUESTIONS.test(question) && !isSerious(question);

const isSerious = (question: string): boolean =>
  changesExistingData(question) ||
  SERIOUS_WORDS.test(plain(question)) ||
  sentencesIn(question).some(
    (sentence) => isAsked(sentence) && readWords(sentence, []) === 'order',
  );

const sentencesIn = (question: string): string[] => question.split(/(?<=[.!?？؟])/);
const isAsked = (sentence: string): boolean => /[?？؟]/.test(sentence);

/** Returns whether pressing what has that name only changes what is shown. */
export function isHarmless({ words, says }: ControlName, facts: ControlFacts): boolean {
  const { address = '', question = '', held, languages = [] } = facts;
  const isOrder = (): boolean =>
    readWords(words, languages) === 'order' || isAnswer(words, languages);
  if (says !== 'view' && hidesRecord(words, facts, languages)) return false;
  switch (held?.isValue && says === 'command' ? 'choice' : says) {
    case 'view':
      return true;
    case 'link':
      return (
        !(followsQuestion(facts) && isAnswer(words, languages)) &&
        !actsAnywhere(address, words) &&
        (!mayChangeRecord(address) ||
          leadsOn(words, address) ||
          (facts.icon === undefined && isKnown(words, languages)))
      );
    case 'place':
      return readWords(words, languages) !== 'order';
    case 'menu':
      // Some buttons do something themselves, and only offer more of it in their menu.
      return /\P{L}/u.test(words.trim()) || !isOrder();
    case 'state':
    case 'choice':
      // A filter's values are names, such as "checkout". What a search suggests may be an order.
      if ((held?.isValue || held?.kind === 'tick') && isFilter(held) && !searches(held))
        return true;
      // Otherwise, the value that it holds decides.
      return held && isPalette(held) ? onlyShows(words) : readWords(words, languages) !== 'order';
    case 'icon':
      // An arrow beside a number of votes is one more.
      return (onlyShowsIcon(words) || leadsForwards(words, facts)) && !isInPoll(facts);
    case 'code':
      return (
        !isWriteCode(words) &&
        (!mayChangeRecord(address) || onlyShowsIcon(words) || leadsOn(words, address))
      );
    case 'command':
      // A menu of checkboxes, for example.
      if (held && isFilter(held) && (applies(words) || saysYes(words))) return true;
      if (question !== '' && answersHarmlessly(words, facts)) return true;
      if (isWriteIcon(facts.icon ?? '')) return false;
      if (facts.icon !== undefined && isAmongPages(facts)) return true;
      // Any word may be an answer to the question.
      return isSerious(question) || sentencesIn(question).some(isAsked)
        ? onlyShows(words, [], { caption: sentencesIn(question).find(isAsked) ?? '' })
        : onlyShows(words, languages, facts) ||
            (question === '' &&
              (appliesView(words, facts) || (!facts.posts && isBoardView(words))));
  }
}

/** Returns whether the button applies fields that only change what is shown. */
const appliesView = (
  words: string,
  { posts, isNearSearch, around = '', languages = [] }: ControlFacts,
): boolean =>
  (applies(words) || (isNearSearch === true && saysYes(words))) &&
  (!posts || isNearSearch === true) &&
  (isNearSearch === true || readWords(around, languages) !== 'order');

/** Returns whether the button leaves a dialog, or says yes to one that only changes what is shown. */
function answersHarmlessly(words: string, { question = '' }: ControlFacts): boolean {
  // The question about cookies covers the whole page, and any answer removes it.
  if (/\bcookies?\b/i.test(`${question} ${words}`) && COOKIE_ANSWERS.test(words)) return true;
  if (leavesDialog(words)) return true;
  if (cancels(words)) {
    // It may also be what the dialog asks about, or end the job that it tells about.
    const asked = sentencesIn(question).find(isAsked) ?? words;
    return !asked.toLowerCase().includes(words.toLowerCase());
  }
  return choosesView(question) && (applies(words) || saysYes(words));
}

const saysYes = (words: string): boolean =>
  words !== '' && !/\p{L}/u.test(plain(words).replace(YES_WORDS, ''));
