import { namesRecordValue } from './heldValues.ts';
import type { Language } from './languages.ts';
import { namesView } from './nouns.ts';
import { isSaid, isState, readWords } from './orders.ts';
import type { ControlFacts } from './pageFacts.ts';

/** What is around a button that bears a name. */
export type Neighbours = Pick<
  ControlFacts,
  'around' | 'before' | 'beside' | 'caption' | 'isNearSearch' | 'posts' | 'icon'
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
const COUNT = /\s\(?\d+\+?\)?$/;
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
/** What people vote in. */
const POLLS =
  /(?<!\p{L})(?:polls?|survey|vote[sd]?|voting|poker|\p{L}*umfrage|\p{L}*abstimmung|stimmen?|sondage|voix|votants?)(?!\p{L})/iu;

/** Returns whether the buttons belong to a poll. */
export const isInPoll = ({ around = '' }: Neighbours): boolean => POLLS.test(around);

/** Returns whether somebody is asked something right before the buttons. Any word may be an answer. */
export const followsQuestion = ({ before = '' }: Neighbours): boolean => ASKS.test(before);

/** Returns whether the buttons set what the text in front of them names, such as the priority. */
export const setsCaption = ({ beside = [], caption = '', isNearSearch }: Neighbours): boolean =>
  !isNearSearch && !beside.some((each) => ANY.test(each)) && namesRecordValue(caption);

/** Returns whether they do that, or answer the question in front of them. */
export const answersCaption = (neighbours: Neighbours): boolean =>
  ASKS.test(neighbours.caption ?? '') || setsCaption(neighbours);

/**
 * Returns whether a button that bears a name changes something nevertheless: it sends a ready-made answer,
 * or gives a ticket its next status. Trackers have such a button for each status that can follow, as in
 * "Code review" or "Staging". So the other buttons in its line decide. Where one of them is a state, all of
 * them are.
 */
export function setsWithNeighbours(
  words: string,
  { beside = [] }: Neighbours,
  languages: readonly Language[],
): boolean {
  // "3 participants" and "Open (3)" say how many there are.
  if (/^\d+ (?![smhd] )/.test(words) || COUNT.test(words)) return false;
  if (beside.some(isSaid)) return true;
  if (PLURAL.test(words)) return false;
  if ([PLACES, STEPS, AUDIENCE].some((each) => each.test(words))) return true;
  if (namesView(words, languages) && !ENVIRONMENTS.test(words)) return false;
  // Neither "👍 I like it" nor a column's "Created ↓" is a state of the ticket.
  const others = beside.filter((each) => /^[✓✔]?\s*\p{L}.*\p{L}$/u.test(each));
  return others.some(
    (each) =>
      isState(each, languages) ||
      PLACES.test(each) ||
      (ENVIRONMENTS.test(words) && STEPS.test(each)),
  );
}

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
