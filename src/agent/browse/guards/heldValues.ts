import { isDay } from './orders.ts';
import type { HeldValue } from './pageFacts.ts';

/**
 * Many pages save a value as soon as it is changed or loses the focus. These patterns distinguish
 * values that only change what is shown from those that belong to a record or to the settings.
 */
const FILTERS =
  /filt(?:er|r)|columns?\b|spalten|colonnes|search|suche|recherch|busca|cerca|zoek|szuk|\bs[oø]k|\bsort(?!able)|compar|(?:group|order) by|gruppieren|(?:trier|grouper) par|\bsaved\b|gespeichert|enregistrée?s|\bper page|page size|\brows|p[eé]riode?|zeitraum|\brange|interval|granular|\bquery|\bq\b/i;
/** The names of fields that can't be anything else. A record may have a "Billing period" as well. */
const NARROWS =
  /filt(?:er|r)|\bsort(?!able)|(?:group|order)(?:ed)? by|gruppier|\btri(?:er|é)|grouper|^search|search$|^suche|suchen\b|\brechercher|^recherche\b|\bchercher|\bper page|page size|(?:date|time) range|^zeitraum|^p[eé]riode$/i;
const FILTER_PLACES =
  /filter|(?<!re)search|facet|\bsort(?:ing|er)?\b|date-?range|date-?picker|pagina|\bpager/i;
const ALL =
  /\b(?:all|any|alle[ns]?|tou(?:s|tes?)|tod[oa]s|tutt[ie]|wszystkie|wszyscy|alla|kaikki|v[sš]e(?:chny|tky)?|все|όλα)\b/i;
const SETTINGS =
  /\b(?:not (?:starred|important|flagged)|access|permissions?|public|private|visib\w*|notif\w*|subscri\w*|e-?mails?|auto-?renew\w*|two-factor|2fa|rechte|droits|permisos)\b/i;
const RECORDS =
  /\b(?:status|state|stage|phase|priorit\w*|severity|schweregrad|gravit|dringlichkeit|urgen\w*|assign\w*|owner|roles?|plan|approv\w*|passwords?|limits?|budget|quota|replicas?|rollout|instance (?:type|size)|log level|retention|on-?call|seats|quantity|due|deadline|renew\w*|zust[aä]ndig|estimat\w*|rating|reason|resolution|grund|motif|sch[aä]tzung|f[aä]llig\w*|rolle|r[oô]le|statut|estado|stato)\b/i;
const RECORD_PLACES =
  /\b(?:settings?|preferences|prefs|einstellungen|param[eè]tres|ajustes|impostazioni|account|profile|inline-?edit\w*|editable|to-?dos?|task-?list|(?:sub-?|unter)(?:tasks?|aufgaben?)|check-?list\w*|definition of done|\w*(?:criteria|kriterien)|crit[eè]res|(?:feature-?)?(?:flags|toggles))\b/i;
/** Headings of lists whose items are ticked off. */
const TASKS =
  /(?<!\p{L})(?:check-?list\p{L}*|to[ -]?dos?|to be done|(?:sub)?tasks?|steps|\p{L}*aufgaben|schritte|zu (?:tun|erledigen)|prüfliste|abnahme\p{L}*|(?:sous-)?tâches|étapes|à (?:faire|vérifier)|contrôles?|critères|recette)(?!\p{L})|\d ?(?:\/|of|von|sur) ?\d/iu;
const VIEWS =
  /^(?:branch(?:e?s)?|from|to|since|until|between)\b|\(\d+\)$|\b(?:assigned|created|reported) (?:to|by) me\b|^(?:mir|my|meine?|mes|qui me) |\b(?:show|hide|view|display|ansicht|affichage|masquer|seulement|only|include|exclude|zoom|expand|highlight|live|auto-?refresh|dark|theme|totals?|percent|stacked|log(?:arithmic)? scale|chart|regions?|(?:time|availability) zone|env(?:ironments?)?|umgebung|cluster|namespace|espace de noms|metric|percentile|dimension|nur|zeige|afficher|mostrar|mostra)\b/i;
/** How much of a calendar is shown. */
const PERIODS =
  /^(?:hours?|days?|weeks?|months?|years?|tag|woche|monat|jahr|jour|semaine|mois|année)$/i;
/** A time that is over, as in "Last 7 days". "7d" may be how long something is kept. */
const PAST = /^(?:(?:the )?(?:last|past)|letzte[nrs]?|(?:\d+ )?derni(?:er|ère)s?)(?!\p{L})/iu;
/** How a board can be shown. A menu may also create one of these. */
const BOARD_VIEWS =
  /^(?:board|calendar|gallery|kanban|list|table|timeline|galerie|kalender|liste|tabelle|zeitleiste|calendrier|chronologie|tableau)$/i;
/** Returns whether that is such a view, as in "List · Table · Calendar". */
export const isBoardView = (words: string): boolean => BOARD_VIEWS.test(words);

/** The name of a feature, such as "sort-by-price". Its switch changes the product, not the view. */
const FEATURE = /^(?!auto-?refresh)[a-z\d]+(?:[-_.][a-z\d]+)+/;

/** Returns whether that is what a record's value is called, such as "Priority:". */
export const namesRecordValue = (name: string): boolean =>
  RECORDS.test(name) && name.split(/\s+/).length <= 3;

/** Returns whether it finds a command and does it at once. */
export const isPalette = ({ name }: HeldValue): boolean => /\b(?:commands?|palette)\b/i.test(name);

/** Returns whether any of the fields shows a value by which a list isn't narrowed at first. */
const holdsValues = (shown: readonly string[] = []): boolean =>
  shown.some((each) => each !== '' && !ALL.test(each) && !PAST.test(each));

/**
 * Returns whether it is a record's own field, or one of its values, unless it is a filter: it has a menu
 * of values, or stands among fields that show some.
 */
const isField = (held: HeldValue): boolean =>
  held.isValue === true ||
  held.menu !== undefined ||
  (['text', 'tick'].includes(held.kind) && holdsValues(held.shown?.slice(1)));

/**
 * Returns whether the field is used to find something: it is called so, is in a line with a search or a
 * time range, or is above a list and shows nothing yet.
 */
export const isFilter = (held: HeldValue): boolean => {
  const names = isField(held) && !held.isAboveList ? NARROWS : FILTERS;
  const isInFilter = FILTER_PLACES.test(held.place.replace(/^\/\S*/, ''));
  return (
    (names.test(held.name) || isInFilter || isBesideFilter(held) || narrowsList(held)) &&
    !(held.kind === 'switch' && FEATURE.test(held.name)) &&
    !isPalette(held)
  );
};

/**
 * Returns whether the field belongs to the list below it: nothing has been chosen in the fields with menus
 * above the list.
 */
const narrowsList = ({ isValue, menu, isAboveList, shown }: HeldValue): boolean =>
  isAboveList === true && (isValue === true || menu !== undefined) && !holdsValues(shown);

/** Returns whether the field searches the whole tool or its list. */
export const searches = ({ name }: HeldValue): boolean =>
  /search|such|cherch|find|jump/i.test(name);

/** Returns whether the value is chosen in a line with a search, a time range or "Day · Week · Month". */
const isBesideFilter = ({ kind, line = [], lineValues = [] }: HeldValue): boolean =>
  kind !== 'text' &&
  kind !== 'switch' &&
  (line.some((each) => NARROWS.test(each)) ||
    lineValues.some((each) => PAST.test(each)) ||
    lineValues.filter((each) => PERIODS.test(each)).length > 1);

/** Returns whether changing the value may change data immediately, without a button. */
export function isSavedImmediately(held: HeldValue): boolean {
  const { kind, name, place, value, choices = [], heading = '', isInRow, hasButton } = held;
  if (hasButton || isFilter(held)) return false;
  const isTask = held.isTask || TASKS.test(heading);
  if (isInRow || isTask || SETTINGS.test(name) || RECORD_PLACES.test(place)) return true;
  // A field's words may be anybody's: "Everybody" can be who gets a feature.
  const isView = ALL.test(value) || VIEWS.test(name);
  const isFeature = kind === 'switch' && FEATURE.test(name);
  if (isView && !isFeature && (!isField(held) || held.isAboveList)) return false;
  // A task or a file is ticked off on its own.
  if (kind === 'tick') return !held.isGrouped || held.opener !== undefined || isField(held);
  if (kind === 'text') return value !== '' || isField(held);
  // A calendar's days are chosen to look at them, unless they are the value of a field.
  if (choices.length > 0 && choices.every(isDay)) return held.isValue || RECORDS.test(name);
  if (held.opener === undefined && choices.filter(isBoardView).length > 1) return false;
  // A record has a single value, such as its status or its sprint.
  const views = isField(held) && !held.isAboveList ? [PAST] : [PAST, PERIODS];
  return !choices.some((choice) => views.some((each) => each.test(choice)));
}
