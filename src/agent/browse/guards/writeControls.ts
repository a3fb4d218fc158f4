import { isFilter, isPast, isView, savesAtOnce, searches } from './heldValues.ts';
import type { Language } from './languages.ts';
import { isAnswer, readWords } from './orders.ts';
import type { ControlFacts, ControlName } from './pageFacts.ts';
import { isWriteAddress, isWriteLink } from './writeAddresses.ts';
import { isWriteControl } from './writeWords.ts';

/** No button says more. */
const MAX_CHARS = 80;
/** These lead to another page or day, or show more. */
const TURNS =
  /^(?:next|prev(?:ious)?|earlier|later|more|less|today|yesterday|day|week|month|year|newest|oldest|latest|nächste[rns]?|vorherige[rns]?|weiter|zurück|mehr|weniger|heute|gestern|tag|woche|monat|jahr|neueste|älteste|open|öffnen|ouvrir|suivante?|précédente?|plus|moins|aujourd.hui|hier|jour|semaine|mois|année)$/iu;
/** An icon with such a name unfolds what is below it. "Expand volume" on a button makes it larger. */
const UNFOLDS =
  /\b(?:expand|collapse|toggle row|\p{L}+klappen|erweitern|développer|déplier|replier|réduire)\b/iu;
const MORE =
  /^\+?\d+ (?:more|weitere|autres|de plus)(?!\p{L})|^(?:page|seite) \d+ (?:of|von|sur|de) /iu;
/** What is opened there is only shown. "Open a ticket" creates one. */
const OPENS = /^open (?!an? )|^ouvrir (?:l[ae]s? |l['’])|(?<=\p{L})(?<!wieder) öffnen$/iu;
/** On their own, these point somewhere or open a menu. With a number, they are a vote. */
const ARROWS = /^[‹›«»←→↑↓▲▼▴▾▸◂◀◄❮❯<>…⋮⋯☰.•]+$/u;
/** Beside its opposite, it doesn't start anything. */
const [FORWARDS, BACKWARDS] = [
  /^[▶►]$|^(?:next|nächste[rns]?) \p{L}+$|^\p{L}+ (?:suivante?|prochaine?)$/iu,
  /^[◀◄]$|^(?:last|prev\p{L}*|letzte[rns]?|vor(?:her)?ige[rns]?) \p{L}+$|précédente?$|dernière?$/iu,
];
/** A page, a price or a length of time. */
const AMOUNT = /^(?:[\d\s.,:/–%()#€$£-]+|\d+ ?[smhdwy])$/i;
/** The number of what there is, and signs around the words. */
const NUMBER = /(?<=\p{L})\s?\(?\d{1,7}\+?\)?$/u;
const SIGNS = /(?<=[\p{L}\d)])[\s….:›»→▾▼⌄↑↓↕△▽]+$|^[\s‹«←◀]+(?=[\p{L}\d])/gu;
/** "Errors (3)" and "Created ↓": a number of what there is, and a column by which a list is sorted. */
const COUNTED = /\p{L}\s*(?:\(\d+\+?\)|[↑↓↕⇅△▽])$/u;
const REFRESHES = /^(?:refresh|reload|aktualisieren|neu laden|actualiser|recharger|rafraîchir)$/i;
/** Beside these, the others are what a list is narrowed to. */
const ALL = /^(?:all|any|alle|beliebig\p{L}*|tou(?:s|tes?))(?!\p{L})|\(\d+\)$|\p{L} ?[↑↓↕]$/iu;
/** They empty the fields beside them. */
const CLEARS =
  /^(?:clear|reset)(?: all)?$|^(?:alles? )?(?:zurücksetzen|leeren)$|^(?:tout )?(?:effacer|réinitialiser)$/i;
const HIDES = /^(?:hide|ausblenden|masquer)$/i;
/** These tell others that the engineer is there, and may turn on the camera. */
const JOINS =
  /^(?:re)?join(?! requests)(?!\p{L})|(?<!\p{L})(?:teilnehmen|beitreten)$|^rejoindre(?!\p{L})/iu;
/** Where a record is, as in "In review" or "Zur Freigabe". */
const STATES = /^(?:in|to|awaiting|ready|zur|zum|en|à) \p{L}+$/iu;
const APPLIES = /^(?:apply|go|anwenden|los|appliquer)$/i;
const CONFIRMS = /^(?:ok|okay|done|fertig|übernehmen|terminé|valider)$/i;
const CLOSES =
  /^(?:[×✕✖╳x]|(?:close|schließen|fermer)(?: (?:\p{L}+ ){0,3}(?:dialog(?:ue)?|panel|menu|window|details|fenêtre|panneau))?|dismiss|got it|no thanks|verstanden|compris|cerrar|fechar|chiudi|sluiten|zamknij|stäng|lukk?|zavřít|закрыть|关闭|關閉|閉じる|닫기)$/iu;
const CANCELS =
  /^(?:cancel|abbrechen|annuler|cancelar|annulla|annuleren|anuluj|avbryt|zrušit|отмена|取消|キャンセル|취소)$/iu;
/** Further on, "left" may be where the icon is in its button. */
const READING_ICONS =
  /^(?:down|left|right|up)\b|\b(?:angle|arrow|bell|calendar|caret|chevron|clipboard|collapse|columns?|disclosure|dots|ellipsis|expand(?:er)?|external|filter|first|full ?screen|funnel|hamburger|help|info|kebab|last|loupe|magnif\w*|maximi[sz]e|menu|minimi[sz]e|more|next|open in new|overflow|prev(?:ious)?|question|search|sort(?:er)?|tooltip|tree|zoom)\b/i;
const OTHER_ICONS =
  /\b(?:add|archive|bin|bolt|check|clone|cloud|delete|download|edit|favou?rite|flag|heart|lock|off|pause|pen(?:cil)?|pin|play|plus|power|refresh|reload|remove|restart|restore|rocket|rotate|run|save|send|share|slash|star|start|stop|sync|thumbs?|trash|undo|upload)\b|[🗑✏🖊💾👍👎❤♥⭐☆★📌📤]/iu;
/** Sizes are called "x-small" too. */
const CROSSES = /\b(?:close|xmark|times|cross|x(?! (?:small|large)))\b|[×✕✖]/i;

/** Returns whether an icon with that name in the page's code only changes what is shown. */
function isHarmlessIcon(code: string, { isInCorner }: ControlFacts): boolean {
  if (ARROWS.test(code)) return true;
  if (OTHER_ICONS.test(code)) return false;
  return isInCorner === true || (READING_ICONS.test(code) && !CROSSES.test(code));
}

/** Returns whether a button with these words only changes what is shown. */
export function onlyShows(words: string, languages: readonly Language[]): boolean {
  if (words.length > MAX_CHARS) return false;
  const text = words.replace(SIGNS, '').replace(NUMBER, '');
  if (AMOUNT.test(text) || ARROWS.test(text)) return true;
  // Nobody knows what the words mean.
  if (languages.length === 0) return false;
  if ([TURNS, MORE].some((each) => each.test(text))) return true;
  if (OPENS.test(text)) return true;
  const reading = readWords(words, languages);
  if (reading === 'name' && COUNTED.test(words)) return true;
  if (reading !== 'name' || isAnswer(text, languages) || STATES.test(text)) {
    return reading === 'shows';
  }
  return true;
}

/** Returns whether the control may change data. */
export const changesData = (desc: string, facts: ControlFacts): boolean =>
  /delete|put|patch/i.test(facts.method ?? '') ||
  isWriteAddress(facts.address ?? '') ||
  (facts.names === undefined
    ? isWriteControl(desc)
    : facts.names.some((name) => !isHarmless(name, facts)));

/** Returns whether pressing what has that name only changes what is shown. */
export function isHarmless({ words, says }: ControlName, facts: ControlFacts): boolean {
  const { address = '', field, languages = [], about = '', method = '', isAbovePage } = facts;
  const reading = readWords(words, languages);
  const isOrder = reading === 'order';
  if (FORWARDS.test(words) && facts.beside?.some((each) => BACKWARDS.test(each))) return true;
  switch (says) {
    case 'view':
      return true;
    case 'menu':
      // Some buttons do something themselves, and only offer more of it in their menu.
      return !isOrder || /\P{L}/u.test(words.trim());
    case 'link':
      if (JOINS.test(words) || (isOrder && facts.isButton)) return false;
      // "New York"
      if (/^new /i.test(words)) return !isWriteLink(address, words, false);
      return !isWriteLink(address, words, isOrder && !facts.isRowTitle);
    case 'choice':
      if (!field) return true;
      // What a search suggests may be an order, and so may what is in a menu.
      if (
        isOrder &&
        (field.kind === 'tick' || searches(field) || (facts.pressed && field.name === ''))
      )
        return false;
      return (
        !savesAtOnce(field) ||
        isPast(words) ||
        (words.includes(' ') && reading !== 'name' && onlyShows(words, languages))
      );
    case 'cross':
      return field !== undefined && searches(field);
    case 'label':
      return !isOrder || facts.isRowTitle === true;
    case 'icon':
      return !/post/i.test(method) && isHarmlessIcon(words, facts);
    case 'command': {
      if (address && !APPLIES.test(words) && isWriteLink(address, words, isOrder)) return false;
      if (isAbovePage && CLOSES.test(words)) return true;
      if (isAbovePage && CANCELS.test(words)) {
        return !about.toLowerCase().includes(words.toLowerCase());
      }
      const isAboutOrder = readWords(about, languages) === 'order';
      // What is chosen below "Copy to" is copied there.
      if (isAboutOrder && field && !searches(field)) return false;
      const isBesideOrder =
        facts.beside?.some((each) => readWords(each, languages) === 'order') === true;
      if (HIDES.test(words) && (isAbovePage || isBesideOrder)) return false;
      if (APPLIES.test(words)) {
        return !isAboutOrder && !about.includes('?') && !/post/i.test(method);
      }
      if (/post/i.test(method) && readWords(words, languages) !== 'shows') return false;
      if (CLEARS.test(words)) return facts.isNearSearch === true;
      if (CONFIRMS.test(words)) {
        return (
          (facts.isOnlyAnswer === true && !isAboutOrder && !about.includes('?')) ||
          (field !== undefined && isFilter(field))
        );
      }
      if (field && !isOrder && !isAnswer(words, languages) && isFilter(field)) return true;
      if (
        facts.isIcon &&
        [FORWARDS, BACKWARDS, REFRESHES, UNFOLDS].some((each) => each.test(words))
      )
        return true;
      if (onlyShows(words, languages)) return true;
      if (facts.isRowTitle && !facts.isButton && words.includes(' ')) return true;
      if (isOrder || languages.length === 0) return false;
      if (facts.beside?.some((each) => ALL.test(each) || isView(each))) return true;
      // "SEV1", "SEV2" and "SEV3" above a list narrow it.
      if (facts.isAboveList && !facts.isIcon && facts.beside && facts.beside.length > 1) {
        const isName = (each: string) =>
          readWords(each, languages) === 'name' && !isAnswer(each, languages) && !STATES.test(each);
        if ([words, ...facts.beside].every(isName)) return true;
      }
      return (
        facts.isInRow === true &&
        !facts.isButton &&
        !isAnswer(words, languages) &&
        !(field && savesAtOnce(field))
      );
    }
  }
}
