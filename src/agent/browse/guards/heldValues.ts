import type { Field } from './pageFacts.ts';

/**
 * Many pages save a value as soon as it is changed. These patterns tell the fields that only change what
 * is shown from those of a record or of the settings.
 */
const FILTER_NAMES =
  /^(?:display(?! name)|views?|ansicht|anzeige(?!name)|affichage)\b|filt(?:er|r)|\bsearch|(?<!be|unter|ver)such|recherch|chercher|\bsort|\btri(?:er|é)?\b|(?:group|order)(?:ed)? by|gruppier|(?:re)?grouper|per page|page size|pro seite|par page|\b(?:date|time) range|zeitraum|^p[eé]riode?\b|\bcolumns?\b|spalten|colonnes|\bcompare|vergleich|page number|\bwrap\b|zeilenumbruch|umbrechen|\bselect(?: all)? rows?|row selection|zeilen? auswählen|sélectionner .*lignes?|^(?:from|since|until|between|von|depuis)\b/i;
const FILTER_PLACES =
  /filter|(?<!re)search|facet|\bsort(?:ing|er)?\b|(?:date|time)-?range|range-?picker|pagina|\bpager|toolbar|top-?nav|navbar|header|heading/i;
/** What libraries call buttons of which one is pressed. */
const SWITCHERS = /segment|toggle(?!able)|(?:radio|button|btn|select)-?(?:group|button)/i;
/** The search inside a select is only its own, and some libraries call any label a filter. */
const SELECTS = /select|chosen|choice|tag--/i;
/** What switches and ticks are called that only change the view: "Show totals", "Assigned to me". */
const VIEW_NAMES =
  /(?<!\p{L})(?:show(?! (?:for|in|on|to) )|(?<!can )view|display|mir zugewiesen|(?:by|for|from|to|with|qui) me|exclude(?! from)|wrap|dense|auto-?refresh|compact|dark|zoom|compare|vergleich\p{L}*|comparer|overlay|highlight|expand|details|totals|stacked|log(?:arithmic)? scale|ansicht|anzeigen|zeige|zeilenumbruch|ein-?blenden|kompakt\p{L}*|dunkel\p{L}*|afficher(?! (?:aux?|dans|sur) )|affichage|exclure|compacte?|sombre)(?!\p{L})/iu;
/** The same above a list. Elsewhere, a switch "Live" or "Only admins can invite" is a setting. */
const NARROWS =
  /(?<!\p{L})(?:hide(?! from)|only|mine|my|meine?|m’ont|mes|include(?! in)|live|en direct|ausblenden|nur|einschließen|masquer(?! aux?)|seulement|uniquement|inclure(?! dans))(?!\p{L})/iu;
/** Lists that aren't narrowed yet, and times that are over. "7d" may be how long something is kept. */
const ALL =
  /^(?:.+: )?(?:all|any|alle[nrs]?|beliebig|tou(?:s|tes?)(?! les (?:\d|minutes|heures|jours))|no filter)(?!\p{L})/iu;
const PAST =
  /^(?:(?:the )?(?:last|past)|letzte[nrs]?|(?:les )?(?:\d+ )?derni(?:er|ère)s?)(?!\p{L})/iu;
/** How much of a calendar is shown, and how a board can be shown. */
const VIEWS =
  /^(?:hours?|days?|weeks?|months?|years?|tag|woche|monat|jahr|jour|semaine|mois|année|board|calendar|gallery|kanban|list|table|chart|graph|grid|timeline|bars|lines|cards|tiles|balken|linien|karten|kacheln|barres|lignes|cartes|tuiles|galerie|kalender|liste|tabelle|diagramm|zeitleiste|calendrier|chronologie|tableau|graphique|grille|pipeline|.+ (?:first|zuerst|d’abord)|split|unified|side[- ]by[- ]side|nebeneinander|côte à côte)$/i;
/** On buttons beside each other, these are how much of a chart is shown. */
const LENGTHS =
  /^\d+ ?(?:[mhdwy]|hours?|days?|weeks?|months?|years?|stunden?|tage?|wochen?|monate?|jahre?|heures?|jours?|semaines?|mois|ans?)$/i;
/** How long something is kept isn't how much of it is shown. */
const KEEPS = /r[eé]tention|expir|keep|aufbewahr|ablauf|conserv|ttl/i;
const SETTINGS = /\b(?:settings?|preferences|einstellungen|param[eè]tres|account|profile)\b/i;
/** The name of a feature, such as "sort-by-price". Its switch changes the product, not the view. */
const FEATURE = /^(?!auto-?refresh)[a-z\d]+(?:[-_.][a-z\d]+)+(?: |$)/;

/** Returns whether that is a time that is over, as in "Last 7 days". */
export const isPast = (words: string): boolean => PAST.test(words) && words.includes(' ');

/** Returns whether that is a way to show a list or a calendar. */
export const isView = (words: string): boolean => VIEWS.test(words);

/** Returns whether the field shows something by which a list isn't narrowed at first. */
const isValue = (shown: string): boolean => shown !== '' && !ALL.test(shown) && !PAST.test(shown);

/** Returns whether a tick or a switch with that name changes the view, if it isn't a record's. */
export const saysView = (name: string, mayNarrow = true): boolean =>
  (VIEW_NAMES.test(name) || (mayNarrow && NARROWS.test(name))) &&
  !FEATURE.test(name) &&
  !/^(?:auf|für|in) /i.test(name);

/** Returns whether a field or a menu with that name only changes what is shown. */
export const isCalledFilter = (name: string): boolean =>
  FILTER_NAMES.test(name) && !KEEPS.test(name);

/** Returns whether changing the field only changes what is shown. */
export function isFilter(field: Field): boolean {
  const { kind, name, place, shown, others = [], isAboveList, isInRecord } = field;
  if (kind === 'switch') {
    // "Auf der Statusseite anzeigen" shows it to others.
    return !isInRecord && (saysView(name, isAboveList === true) || field.isNearSearch === true);
  }
  if (KEEPS.test(name)) return false;
  if (FILTER_NAMES.test(name)) return true;
  const isOfView = (each: string) =>
    isView(each) || ((kind === 'toggle' || SWITCHERS.test(place)) && LENGTHS.test(each));
  // A room may be called "Gallery".
  if (shown.some(isOfView) && !(field.isOpen && isInRecord)) return true;
  if ((isInRecord && !field.isNearSearch) || SETTINGS.test(place)) return false;
  // "Net" and "Gross" beside each other, without a name or any field around them
  const ownName = shown.reduce((rest, each) => rest.replace(each, ''), name).trim();
  const isSwitcher =
    /^(?:choice|toggle)$/.test(kind) &&
    !field.isOpen &&
    SWITCHERS.test(place) &&
    /^\W*(?:segmented(?: control)?|radio-group)?$/.test(ownName);
  const [value = '', ...options] = shown;
  if (isSwitcher && options.includes(value) && !others.some(isValue)) return true;
  const isInRecordsFields = [kind === 'toggle' ? '' : value, ...others].filter(isValue).length > 1;
  return (
    (kind !== 'text' && field.isNearSearch === true) ||
    place.split(' ').some((each) => FILTER_PLACES.test(each) && !SELECTS.test(each)) ||
    // "All" is also one of the answers in a group.
    (!/radio/i.test(place) && [value, name].some((each) => ALL.test(each))) ||
    shown.some((each) => PAST.test(each)) ||
    // A single tick or toggle belongs to a record.
    (isAboveList === true &&
      !isInRecordsFields &&
      (!/^(?:tick|toggle)$/.test(kind) || shown.filter(Boolean).length > 2 || saysView(name))) ||
    (kind === 'tick' && saysView(name))
  );
}

/** Returns whether changing the value may change data immediately, without a button. */
export const savesAtOnce = (field: Field): boolean =>
  !isFilter(field) &&
  (field.kind !== 'text' ||
    (!field.hasButton && [...field.shown, ...(field.others ?? [])].some(isValue)));

/** Returns whether a field with that name searches the tool or its list. "Findings" and "Research" don't. */
export const searches = (name: string): boolean =>
  /(?<!re)search|(?<!be|unter|ver)such|cherch|trouv|\bfind(?:en)?\b|\blook(?:ing)?\b|filt/i.test(
    name,
  );

/** Returns whether it finds a command and does it at once. */
export const isPalette = ({ name }: Field): boolean => /\b(?:commands?|palette)\b/i.test(name);
