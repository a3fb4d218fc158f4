import { namesRecordValue } from './heldValues.ts';
import type { Language } from './languages.ts';
import { namesData } from './nouns.ts';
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
  'around' | 'beside' | 'caption' | 'held' | 'isNearQuery' | 'isNearSearch' | 'posts' | 'icon'
>;

/** What teams do with a ticket before it is done. */
const STEP =
  '(?:(?:\\p{L}+[ -])?(?:review|testing|approval|sign-?off)|qa|uat|triage|acceptance|(?:roll|hand)-?(?:out|over)|' +
  'qs|prüfung|abnahme|freigabe|auslieferung|umsetzung|klärung|recette|relecture|revue(?: .+)?|validation|livraison|mise en \\p{L}+)';
/** Phrases that say where a ticket is, as in "In review", "Zur Freigabe" or "En attente". */
const PLACES = new RegExp(
  `^(?:${[
    '(?:(?:in|on)to|to the (?!end|start|top)|awaiting|on hold|pending \\p{L}+|ready (?:for|to)|selected for|waiting (?:for|on)|in (?!the|this|context|der|dem|die)\\p{L}+$)',
    `(?:(?:in|auf) (?:den|die|das)|ins|bereit|wartet|(?:im|zum|zur) (?:${STEP}|entwicklung|test))`,
    'en (?!bref|colonne|détail|direct|ligne|liste|résumé|savoir|tableau)\\p{L}+|à (?!venir)\\p{L}+(?:er|ir|re)|(?:aux?|à la|dans l[ea]s?) (?!bas|début|fin|haut|total|une)\\p{L}+|(?:prêt|sélectionné)e? (?:à|pour)',
  ].join('|')})(?!\\p{L})`,
  'iu',
);
/** The number of what there is, as in "Comments (4)". */
const COUNT = /\s\(?\d+(?:\+| ?%)?\)?$/;
const OPEN =
  /^(?:open|active|firing|unresolved|offene?|aktive?|ungelöste?|ouverte?s?|acti(?:f|ve)s?) \(?\d/iu;
const ANY = /^(?:all|any|alle|beliebig|tou(?:s|t|tes))(?: \(?\d+\)?)?$/i;
/** Who may see something, as in "Public link". */
const AUDIENCE =
  /(?<!\p{L})(?:public|private|öffentlich\p{L}*|privat\p{L}{0,2}|publi(?:c|que)|privée?)(?!\p{L})/iu;

/** "Shall I deploy it? All tests have passed." An address such as "/orders?page=2" asks nothing. */
const ASKS = /[\p{L}\d)"”»] ?[?？؟](?=[\s"”»)]|$)/u;
/** What a cell becomes. */
const EMPTY =
  /^(?:null|(?:empty|leere[rs]?) .+|default|standardwert)$|.(?: default| vide| par défaut)$/iu;
/** What tools do, as a noun: "Deployment", "Wiederherstellung" or "Sauvegarde". */
const DEED =
  /(?:[st]ion|ment|ung|age|garde|al|back-?up|test|lauf|export|start|stopp?|abbruch|versand|gabe|nahme|envoi|arrêt|achat|reset|restore|instantané|cop(?:y|ie)|kopie|[ck]lone?|schlüssel|key|passwor[dt]|clé|passe|jeton|token|call|appel|anruf)(?!\p{L})/iu;
/** "8 GB, €24 a month" orders it, and so does "A larger machine". */
const COSTS =
  /^(?=.{0,80}[€£$]).{0,80}\p{L}{2}|^(?:bigg|fast|high|larg|long|low|small|slow)er |^(?:größ|höh|klein|läng|niedrig|schnell)ere[rs]? |.(?: inférieure?| supérieure?)$/iu;
/** Such names are always what a button sets. */
const SETS = [PLACES, AUDIENCE, EMPTY, COSTS];
/** A column by which a list is sorted. */
const SORTED = /\p{L} ?[↑↓↕⇅⇵△▽]$/u;
/** What people vote in. */
const POLLS =
  /(?<!\p{L})(?:polls?|survey|vote[sd]?|voting|poker|\p{L}*umfrage|\p{L}*abstimmung|stimmen?|sondage|voix|votants?)(?!\p{L})/iu;

/** Returns whether the buttons belong to a poll. */
export const isInPoll = ({ around = '' }: Neighbours): boolean => POLLS.test(around);

/** Returns whether the other buttons lead to the pages of a list. */
export const isAmongPages = (neighbours: Neighbours): boolean =>
  ['1', '2', '3'].filter((page) => neighbours.beside?.includes(page)).length > 1 &&
  !isInPoll(neighbours) &&
  !answersCaption(neighbours);

/** Returns whether somebody is asked something beside the buttons. Any word may be an answer. */
export const followsQuestion = ({ around = '' }: Neighbours): boolean => ASKS.test(around);

/** Returns whether the buttons set what the text in front of them names, such as the priority. */
export const setsCaption = ({ beside = [], caption = '', isNearSearch }: Neighbours): boolean =>
  !isNearSearch &&
  !ARROW_AT_END.test(caption) &&
  !beside.some((each) => ANY.test(each)) &&
  namesRecordValue(caption);

/** Returns whether they do that, or answer the question in front of them. */
export const answersCaption = (neighbours: Neighbours): boolean =>
  ASKS.test(neighbours.caption ?? '') || setsCaption(neighbours);

/** "Wiederherstellung der Daten" is about data, but isn't data. */
const OF = / (?:der|des|von|vom|zu[mr]?) .*/;
/** Returns whether the words name what tools show, whoever is beside them. */
export const isKnown = (words: string, languages: readonly Language[]): boolean =>
  words.split(' ').some(isIdentifier) ||
  isEvent(words) ||
  turnsPage(words) ||
  namesData(words.replace(COUNT, ''), languages) ||
  (languages.includes('de') && isGermanPlural(words.replace(OF, ''))) ||
  readWords(words, languages) === 'shows';

/**
 * Returns whether a button that bears a name is a way to look at something. Many of them say what a record
 * becomes, who gets it or why it ends: "Code review", "Accounting" or "Too expensive". So it has to name
 * what tools show, or how much there is of it, or to be among such names.
 */
export function mayShow(
  words: string,
  { beside = [], icon }: Neighbours,
  languages: readonly Language[],
): boolean {
  if (isAnswer(words, languages) || (icon === undefined && beside.some(isSaid))) return false;
  if (SETS.some((each) => each.test(words))) return false;
  // "3 participants" and "Open (3)" say how many there are. "Level 3" may be what a ticket gets.
  const isCount = /^\+?\d+ (?![smhd] )/.test(words) || COUNT.test(words);
  const hasOrder = beside.some((each) => readWords(each, languages) === 'order');
  if (SORTED.test(words) || isKnown(words, languages)) return true;
  // One of several tabs or metrics may have a name that nobody knows.
  const known = beside.filter((each) => isKnown(each, languages)).length;
  const isAmongViews = known > 1 && known * 2 >= beside.length && !DEED.test(words);
  return !hasOrder && (isCount || (isAmongViews && icon === undefined));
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
