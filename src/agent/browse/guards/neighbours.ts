import { namesRecordValue } from './heldValues.ts';
import type { Language } from './languages.ts';
import { namesData, namesDeed } from './nouns.ts';
import {
  ARROW_AT_END,
  isAnswer,
  isEvent,
  isGermanPlural,
  isIdentifier,
  isSaid,
  isState,
  readWords,
  turnsPage,
} from './orders.ts';
import type { ControlFacts } from './pageFacts.ts';

/** What is around a button that bears a name. */
export type Neighbours = Pick<
  ControlFacts,
  | 'around'
  | 'before'
  | 'beside'
  | 'caption'
  | 'held'
  | 'isInRow'
  | 'isNearQuery'
  | 'isNearSearch'
  | 'posts'
  | 'icon'
>;

/** What teams do with a ticket before it is done. */
const STEP =
  '(?:(?:\\p{L}+[ -])?(?:review|testing|approval|sign-?off)|qa|uat|triage|acceptance|(?:roll|hand)-?(?:out|over)|' +
  'qs|prüfung|abnahme|freigabe|auslieferung|umsetzung|klärung|recette|relecture|revue(?: .+)?|validation|livraison|mise en \\p{L}+)';
const STEPS = new RegExp(`^${STEP}$`, 'iu');
/** Phrases that say where a ticket is, as in "In review", "Zur Freigabe" or "En attente". */
const PLACES = new RegExp(
  `^(?:${[
    '(?:(?:in|on)to|to the (?!end|start|top)|awaiting|on hold|pending \\p{L}+|ready (?:for|to)|selected for|waiting (?:for|on)|in (?!the|this|context|der|dem|die)\\p{L}+$)',
    `(?:(?:in|auf) (?:den|die|das)|ins|bereit|wartet|(?:im|zum|zur) (?:${STEP}|entwicklung|test))`,
    'en (?!bref|colonne|détail|direct|ligne|liste|résumé|savoir|tableau)\\p{L}+|à (?!venir)\\p{L}+(?:er|ir|re)|(?:aux?|à la|dans l[ea]s?) (?!bas|début|fin|haut|total|une)\\p{L}+|(?:prêt|sélectionné)e? (?:à|pour)',
  ].join('|')})(?!\\p{L})`,
  'iu',
);
/** On their own, these choose what is shown. Beside a step, they are one as well. */
const ENVIRONMENTS =
  /^(?:analysis|design|dev(?:elopment)?|staging|production|tests?|testing|deployment|analyse|entwicklung|produktion|développement|(?:pré-?)?production)$/iu;
/** The number of what there is, as in "Comments (4)". */
const COUNT = /\s\(?\d+(?:\+| ?%)?\)?$/;
const OPEN =
  /^(?:open|active|firing|unresolved|offene?|aktive?|ungelöste?|ouverte?s?|acti(?:f|ve)s?) \(?\d/iu;
const ANY = /^(?:all|any|alle|beliebig|tou(?:s|t|tes))(?: \(?\d+\)?)?$/i;
/** Who may see something, as in "Public link". */
const AUDIENCE =
  /(?<!\p{L})(?:public|private|öffentlich\p{L}*|privat\p{L}{0,2}|publi(?:c|que)|privée?)(?!\p{L})/iu;
/** No state is a plural, unlike much of what there is to see. */
const PLURAL = /[^su]s$|[ae]ux$/i;

/** "Shall I deploy it? All tests have passed." An address such as "/orders?page=2" asks nothing. */
const ASKS = /[\p{L}\d)"”»] ?[?？؟](?=[\s"”»)]|$)/u;
/** "8 GB, €24 a month" orders it. */
const PRICE = /^(?=.{0,80}[€£$]).{0,80}\p{L}{2}/u;
/** No button has as many words as the title of a ticket or a line of a log. */
const isTitle = (words: string): boolean => (words.match(/\p{L}{2,}/gu)?.length ?? 0) > 5;
/** "90 days as CSV" exports them. */
const EXPORT = /(?:as|als|en|im) (?:csv|excel|xlsx?|zip)(?:-format)?$/iu;
/** What a cell becomes. */
const EMPTY =
  /^(?:null|(?:empty|leere[rs]?) .+|default|standardwert)$|.(?: default| vide| par défaut)$/iu;
/** "A larger machine" costs more. */
const CHANGED =
  /^(?:bigg|fast|high|larg|long|low|small|slow)er |^(?:größ|höh|klein|läng|niedrig|schnell)ere[rs]? |.(?: inférieure?| supérieure?)$/iu;
/** Such names are always what a button sets. */
const SETS = [PLACES, STEPS, AUDIENCE, PRICE, EXPORT, EMPTY, CHANGED];
/** A column by which a list is sorted. */
const SORTED = /\p{L} ?[↑↓↕⇅⇵△▽]$/u;
/** Returns whether the text has a sentence, as what somebody or a bot has said. */
const isMessage = (text: string): boolean =>
  text
    .split(/[.!…](?:\s|$)/u)
    .slice(0, -1)
    .some((sentence) => sentence.trim().split(/\s+/).length > 5);
/** What people vote in. */
const POLLS =
  /(?<!\p{L})(?:polls?|survey|vote[sd]?|voting|poker|\p{L}*umfrage|\p{L}*abstimmung|stimmen?|sondage|voix|votants?)(?!\p{L})/iu;

/** Returns whether the buttons belong to a poll. */
export const isInPoll = ({ around = '' }: Neighbours): boolean => POLLS.test(around);

/** Returns whether somebody is asked something right before the buttons. Any word may be an answer. */
export const followsQuestion = ({ before = '' }: Neighbours): boolean => ASKS.test(before);

/** Returns whether the buttons set what the text in front of them names, such as the priority. */
export const setsCaption = ({ beside = [], caption = '', isNearSearch }: Neighbours): boolean =>
  !isNearSearch &&
  !ARROW_AT_END.test(caption) &&
  !beside.some((each) => ANY.test(each)) &&
  namesRecordValue(caption);

/** Returns whether they do that, or answer the question in front of them. */
export const answersCaption = (neighbours: Neighbours): boolean =>
  ASKS.test(neighbours.caption ?? '') || setsCaption(neighbours);

/** Returns whether the words name what tools show, whoever is beside them. */
export const isKnown = (words: string, languages: readonly Language[]): boolean =>
  isIdentifier(words) ||
  isEvent(words) ||
  turnsPage(words) ||
  namesData(words.replace(COUNT, ''), languages) ||
  (languages.includes('de') && isGermanPlural(words)) ||
  readWords(words, languages) === 'shows';

/** Returns whether the words are a state, or otherwise always what a button sets. */
const isSet = (words: string, languages: readonly Language[]): boolean =>
  isState(words, languages) || SETS.some((each) => each.test(words));

/** Returns whether the button does something, apart from setting a state. */
const changesRecord = (words: string, languages: readonly Language[]): boolean =>
  readWords(words, languages) === 'order' ||
  (!turnsPage(words) && isAnswer(words, languages) && !isState(words, languages)) ||
  namesDeed(words, languages);

/**
 * Returns whether a button that bears a name may be a way to look at something. Many of them say what a
 * record becomes, who gets it or why it ends: "Code review", "Accounting" or "Too expensive". So a name
 * that nobody knows has to stand alone, or beside others that are known, without an order. On an icon, in a
 * table's row and below a message, it never passes.
 */
export function mayShow(
  words: string,
  { beside = [], before = '', icon, isInRow }: Neighbours,
  languages: readonly Language[],
): boolean {
  // Neither "👍 I like it" nor a column's "Created ↓" is a state of the ticket.
  const others = beside.filter((each) => /^[✓✔]?\s*\p{L}.*\p{L}$/u.test(each));
  const known = others.filter((each) => isKnown(each, languages) || ENVIRONMENTS.test(each)).length;
  const hasOrder = others.some((each) => changesRecord(each, languages));
  // "Created ↓", and "Updated" beside it
  const isColumn =
    isState(words, languages) && [words, ...beside].some((each) => SORTED.test(each));
  if (isColumn) return true;
  if (isAnswer(words, languages)) return false;
  if (icon === undefined && beside.some(isSaid)) return false;
  if (isTitle(words) || isEvent(words)) return true;
  if (namesDeed(words, languages)) return false;
  // "3 participants" and "Open (3)" say how many there are. "Level 3" may be what a ticket gets.
  const isCount = /^\d+ (?![smhd] )/.test(words) || COUNT.test(words);
  if (isSet(words, languages) && (isCount || !PLURAL.test(words))) return false;
  if (SORTED.test(words) || isKnown(words, languages) || (isCount && !hasOrder)) return true;
  if (icon !== undefined || isInRow || isMessage(before) || hasOrder) return false;
  if (others.length === 0 || (known > 1 && known * 2 > others.length)) return true;
  const hasState = others.some((each) => isSet(each, languages));
  return !hasState && (ENVIRONMENTS.test(words) || known * 2 >= others.length);
}

const HIDES = /^\P{L}*(?:hide|ausblenden|masquer)\P{L}*$/iu;
/**
 * Returns whether the button hides the record that it belongs to, for everybody: it doesn't say what it
 * hides, and is in a menu or beside an order, such as "Report".
 */
export const hidesRecord = (
  words: string,
  { beside = [], held }: Neighbours,
  languages: readonly Language[],
): boolean =>
  HIDES.test(words) &&
  ((held?.choices ?? []).length > 1 ||
    beside.some((each) => readWords(each, languages) === 'order'));

/** Returns whether the line of buttons filters by state, as in "Open (3) · Resolved" or "All · Done". */
export function filtersByState(
  words: string,
  { beside = [], isNearSearch }: Neighbours,
  languages: readonly Language[],
): boolean {
  if ([words, ...beside].some((each) => ANY.test(each) || OPEN.test(each))) return true;
  // A mail program also has "Archive" and "Done" beside its search.
  const hasOrder = beside.some((each) => readWords(each, languages) === 'order');
  return isNearSearch === true && !hasOrder && isState(words, languages);
}
