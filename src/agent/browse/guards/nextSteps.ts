import type { Language } from './languages.ts';
import { isState, readWords } from './orders.ts';

/** What teams do with a ticket before it is done. */
const STEP =
  '(?:(?:\\p{L}+[ -])?(?:review|testing|approval|sign-?off)|qa|uat|triage|backlog|acceptance|(?:roll|hand)-?(?:out|over)|' +
  'qs|prüfung|abnahme|freigabe|auslieferung|umsetzung|klärung|recette|relecture|revue(?: .+)?|validation|livraison|mise en \\p{L}+)';
/** Phrases that say where a ticket is, as in "In review", "Zur Freigabe" or "En attente". */
const PLACES = new RegExp(
  `^(?:${[
    '(?:awaiting|on hold|pending \\p{L}+|ready (?:for|to)|selected for|waiting (?:for|on)|in (?!the|this|context|der|dem|die)\\p{L}+$)',
    `(?:bereit|wartet|(?:im|zum|zur) (?:${STEP}|entwicklung|test))`,
    'en (?!bref|colonne|détail|direct|ligne|liste|résumé|savoir|tableau)\\p{L}+|à (?!venir)\\p{L}+(?:er|ir|re)|(?:prêt|sélectionné)e? (?:à|pour)',
  ].join('|')})(?!\\p{L})`,
  'iu',
);
const STEPS = new RegExp(`^${STEP}$`, 'iu');
/** On their own, these choose what is shown. Beside a step, they are one as well. */
const ENVIRONMENTS =
  /^(?:analysis|design|dev(?:elopment)?|staging|production|tests?|testing|deployment|analyse|entwicklung|produktion|développement|(?:pré-?)?production)$/iu;
/** The number of what there is, as in "Comments (4)". */
const COUNT = /\s\(?\d+\+?\)?$/;
const OPEN =
  /^(?:open|active|firing|unresolved|offene?|aktive?|ungelöste?|ouverte?s?|acti(?:f|ve)s?) \(?\d/iu;
const ANY = /^(?:all|any|alle|beliebig|tou[ts])/i;

/** Returns whether the line of buttons filters by state, as in "Open (3) · Resolved". */
export const filtersByState = (line: readonly string[]): boolean =>
  line.some((words) => OPEN.test(words));

/**
 * Returns whether the button gives a ticket its next status. Trackers have such a button for each status
 * that can follow, and its words are a name like those of a view: "Code review", "Staging". So the other
 * buttons in its line decide. Where one of them is a state, all of them are.
 */
export function isNextStep(
  words: string,
  beside: readonly string[],
  languages: readonly Language[],
): boolean {
  // "3 participants" and "Open (3)" say how many there are.
  if (/^\d/.test(words) || COUNT.test(words) || [words, ...beside].some((each) => ANY.test(each)))
    return false;
  // Neither "👍 I like it" nor a column's "Created ↓" is a state of the ticket.
  const others = beside.filter((each) => /^[✓✔]?\s*\p{L}.*\p{L}$/u.test(each));
  if (others.some((each) => isState(each, languages) || PLACES.test(each))) return true;
  if (PLACES.test(words)) return true;
  const isStep = STEPS.test(words);
  return (
    (isStep && others.some((each) => readWords(each, languages) === 'order')) ||
    ((isStep || ENVIRONMENTS.test(words)) && others.some((each) => STEPS.test(each)))
  );
}
