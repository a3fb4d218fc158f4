import type { Field } from './pageFacts.ts';

/**
 * Many pages save a value as soon as it is changed. These patterns tell the fields that only change what
 * is shown from those of a record or of the settings.
 */
const FILTER_NAMES =
  /^(?:display|views?|ansicht|anzeige|affichage)\b|filt(?:er|r)|\bsearch|\bsuch|recherch|chercher|\bsort|\btri(?:er|é)?\b|(?:group|order)(?:ed)? by|gruppier|(?:re)?grouper|per page|page size|pro seite|par page|\b(?:date|time) range|zeitraum|^p[eé]riode?\b|\bcolumns?\b|spalten|colonnes|\bcompare|vergleich|\b(?:from|since|until|between|von|depuis)\b/i;
const FILTER_PLACES =
  /filter|(?<!re|selection-)search|facet|\bsort(?:ing|er)?\b|(?:date|time)-?range|range-?picker|pagina|\bpager|toolbar|top-?nav|navbar/i;
/** What switches and ticks are called that only change the view: "Show totals", "Nur meine". */
const VIEW_NAMES =
  /(?<!\p{L})(?:show(?! (?:for|in|on|to) )|hide|view|display|only|mine|my|assigned to me|mir zugewiesen|meine|m’ont|mes|me|include|exclude|wrap|live|auto-?refresh|compact|dark|zoom|highlight|expand|details|totals|stacked|log(?:arithmic)? scale|ansicht|anzeigen|zeige|zeilenumbruch|ein-?blenden|ausblenden|nur|einschließen|kompakt\p{L}*|dunkel\p{L}*|afficher(?! (?:aux?|dans|sur) )|affichage|masquer|seulement|uniquement|inclure|exclure|compacte?|sombre)(?!\p{L})/iu;
/** Lists that aren't narrowed yet, and times that are over. "7d" may be how long something is kept. */
const ALL = /^(?:all|any|alle[nrs]?|beliebig|tou(?:s|tes?)|no filter)(?!\p{L})/iu;
const PAST =
  /^(?:(?:the )?(?:last|past)|letzte[nrs]?|(?:les )?(?:\d+ )?derni(?:er|ère)s?)(?!\p{L})/iu;
/** How much of a calendar is shown, and how a board can be shown. */
const VIEWS =
  /^(?:hours?|days?|weeks?|months?|years?|tag|woche|monat|jahr|jour|semaine|mois|année|board|calendar|gallery|kanban|list|table|chart|graph|grid|timeline|galerie|kalender|liste|tabelle|diagramm|zeitleiste|calendrier|chronologie|tableau|graphique|grille|pipeline|\d+ (?:hours?|days?|stunden|tage|heures|jours))$/i;
/** Lists are often about one of these. */
const SCOPES =
  /\b(?:regions?|zones?|env(?:ironments?)?|cluster|namespace|branch|metric|percentile|umgebung|région|environnement|branche)\b/i;
/** How long something is kept isn't how much of it is shown. */
const KEEPS = /r[eé]tention|expir|keep|aufbewahr|ablauf|conserv|ttl/i;
/** Returns whether that is a way to look at a list, as in "Table · Calendar". */
export const isView = (words: string): boolean => VIEWS.test(words);
const SETTINGS = /\b(?:settings?|preferences|einstellungen|param[eè]tres|account|profile)\b/i;
/** The name of a feature, such as "sort-by-price". Its switch changes the product, not the view. */
const FEATURE = /^(?!auto-?refresh)[a-z\d]+(?:[-_.][a-z\d]+)+(?: |$)/;

/** Returns whether that is a time that is over, as in "Last 7 days". */
export const isPast = (words: string): boolean => PAST.test(words) && words.includes(' ');

/** Returns whether the field shows something by which a list isn't narrowed at first. */
const isValue = (shown: string): boolean => shown !== '' && !ALL.test(shown) && !PAST.test(shown);

/** Returns whether changing the field only changes what is shown. */
export function isFilter(field: Field): boolean {
  const { kind, name, place, shown, others = [], isAboveList, isInRecord } = field;
  if (kind === 'switch') {
    // "Auf der Statusseite anzeigen" shows it to others.
    return VIEW_NAMES.test(name) && !FEATURE.test(name) && !/^(?:auf|für|in) /i.test(name);
  }
  if (FILTER_NAMES.test(name)) return true;
  if (shown.filter(isView).length > 1 && !KEEPS.test(name)) return true;
  if (shown[0] === name && isView(name)) return true;
  if (isInRecord || SETTINGS.test(place)) return false;
  const isInRecordsFields =
    [shown[0] === name ? '' : (shown[0] ?? ''), ...others].filter(isValue).length > 1;
  return (
    (kind !== 'text' && field.isNearSearch === true) ||
    FILTER_PLACES.test(place) ||
    // "All branches" is also what a setting can be.
    (kind !== 'radio' && shown.slice(0, 2).some((each) => ALL.test(each))) ||
    shown.some((each) => PAST.test(each)) ||
    // A single checkbox belongs to a record.
    (isAboveList === true &&
      (!isInRecordsFields || SCOPES.test(name)) &&
      (kind !== 'tick' || shown.length > 2)) ||
    (kind === 'tick' && VIEW_NAMES.test(name))
  );
}

/** Returns whether changing the value may change data immediately, without a button. */
export const savesAtOnce = (field: Field): boolean =>
  !field.hasButton &&
  !isFilter(field) &&
  (field.kind !== 'text' || [...field.shown, ...(field.others ?? [])].some(isValue));

/** Returns whether the field searches the whole tool or its list. */
export const searches = ({ name }: Field): boolean => /search|such|cherch|find|filt/i.test(name);

/** Returns whether it finds a command and does it at once. */
export const isPalette = ({ name }: Field): boolean => /\b(?:commands?|palette)\b/i.test(name);
