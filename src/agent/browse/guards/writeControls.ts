import {
  isCalledFilter,
  isFilter,
  isPast,
  isView,
  savesAtOnce,
  saysView,
  searches,
} from './heldValues.ts';
import type { Language } from './languages.ts';
import { isAnswer, readWords } from './orders.ts';
import type { ControlFacts, ControlName } from './pageFacts.ts';
import { isWriteAddress, isWriteLink } from './writeAddresses.ts';

/** No button says more. */
const MAX_CHARS = 80;
/** A page, a price or a length of time, or a sign that points somewhere or opens a menu. */
const SIGNS = /^(?:[\d\s.,:/–%()#€$£-]+|\d+ ?[smhdwy]|[‹›«»←→↑↓▲▼▴▾▸◂◀◄❮❯<>…⋮⋯☰.•]+)$/iu;
/** These are judged by what the dialog or the menu around them is about. */
const APPLIES = /^(?:apply|go|anwenden|los|appliquer)$/i;
const CONFIRMS =
  /^(?:ok|okay|done|confirm|clear|reset|fertig|übernehmen|bestätigen|leeren|zurücksetzen|terminé|valider|confirmer|effacer|réinitialiser)$/i;
const CLOSES =
  /^(?:[×✕✖╳x]|(?:close|schlie(?:ß|ss)en|fermer)(?: (?:\p{L}+ ){0,3}(?:dialog(?:ue)?|modal|panel|menu|window|details|fenêtre|panneau))?|dismiss|got it|no thanks|verstanden|compris|cerrar|fechar|chiudi|sluiten|zamknij|stäng|lukk?|zavřít|закрыть|关闭|關閉|閉じる|닫기)$/iu;
const CANCELS =
  /^(?:cancel|abbrechen|annuler|cancelar|annulla|annuleren|anuluj|avbryt|zrušit|отмена|取消|キャンセル|취소)$/iu;
/** These tell others that the engineer is there, and may turn on the camera. */
const JOINS = /^(?:re)?join(?! requests)(?!\p{L})|(?:teilnehmen|beitreten)$|^rejoindre(?!\p{L})/iu;
/** On an icon, these unfold something or turn a page. As a button's words, they may do more. */
const ICON_ORDERS =
  /^(?:weiter|zurück)$|^(?:next|prev\p{L}*|last|nächste[rns]?|vor(?:her)?ige[rns]?|letzte[rns]?) \p{L}+$|(?:suivante?|prochaine?|précédente?|dernière?)$|^(?:open|öffnen|ouvrir)$|(?<!\p{L})(?:expand|collapse|toggle row|\p{L}+klappen|erweitern|développer|déplier|replier|réduire)(?!\p{L})/iu;
/** In a row, such an icon restarts what the row is about. */
const RELOADS =
  /^(?:(?:refresh|reload|actualiser|recharger|rafraîchir)(?! token)(?: .*)?|(?:.* )?(?:aktualisieren|neu laden))$/i;
/** What icons are called that only change what is shown. Further on, "left" may be a place in the button. */
const READING_ICONS =
  /^(?:down|left|right|up)\b|\b(?:angle|arrow left|calendar|caret|chevron|clipboard|collapse|columns?|disclosure|dots|ellipsis|expand(?:er)?|external|fold|filter|first|full ?screen|funnel|hamburger|help|info|kebab|last|loupe|magnif\w*|maximi[sz]e|menu|minimi[sz]e|more|next|open in new|overflow|panel|prev(?:ious)?|question|range separator|search|sort(?:er)?|toggle button|tree|zoom)\b/i;
const CROSSES = /\b(?:close|xmark|times|cross)\b/i;
/** Links with these icons take something away. */
const TAKING_ICONS = /\b(?:minus|times|trash|xmark)\b/i;
const WRITING_ICONS =
  /^\+|\b(?:add|archive|bin|bolt|bookmark|check|clockwise|clone|cloud|delete|download|edit|favou?rite|flag|heart|like|lock|off|pause|pen(?:cil)?|(?:push)?pin|play|plus|power|refresh|reload|remove|restart|restore|rocket|rotate(?! \d)|run|save|send|share|slash|stars?|(?<!\b(?:edge|items) )start|stop|sync|thumbs?|trash|undo|upload|(?:in|de)crement)\d?\b|[🗑✏🖊💾👍👎❤♥⭐☆★📌📤]/iu;

/** Returns whether a button with these words only changes what is shown. */
export function onlyShows(words: string, languages: readonly Language[]): boolean {
  if (words.length > MAX_CHARS) return false;
  if (SIGNS.test(words)) return true;
  // Nobody knows what the words mean.
  if (languages.length === 0) return false;
  const reading = readWords(words, languages);
  return reading === 'shows' || (reading === 'name' && !isAnswer(words, languages));
}

/** Returns whether the control may change data. */
export const changesData = (facts: ControlFacts): boolean =>
  /delete|put|patch/i.test(facts.method ?? '') ||
  isWriteAddress(facts.address ?? '') ||
  // A bin in a link or a button does something of its own.
  WRITING_ICONS.test(facts.part ?? '') ||
  (facts.names ?? []).some((name) => !isHarmless(name, facts));

/** Returns whether pressing what has that name only changes what is shown. */
export function isHarmless({ words, says }: ControlName, facts: ControlFacts): boolean {
  const {
    address = '',
    field,
    languages = [],
    about = '',
    method = '',
    isAbovePage = false,
  } = facts;
  const reading = readWords(words, languages);
  const isOrder = reading === 'order';
  const isAboutOrder = readWords(about, languages) === 'order';
  /** What is below "Columns" only changes these. */
  const isBelowFilter = isAbovePage && isCalledFilter(about) && !isAboutOrder;
  const isOfFilter = isBelowFilter || (field !== undefined && isFilter(field));
  // "List", "Newest first", but not "Approve first"
  const isOnlyView = isView(words) && !(isOrder && words.includes(' '));
  if (!isAbovePage && isOnlyView && ['choice', 'command'].includes(says)) return true;
  switch (says) {
    case 'view':
      // A tooltip may open at a bin as well.
      return !WRITING_ICONS.test(facts.icon ?? '');
    case 'menu':
      // Some buttons do something themselves, and only offer more of it in their menu.
      return !isOrder || words.includes(' ');
    case 'link':
      if (JOINS.test(words) || (isOrder && facts.isButton)) return false;
      if (facts.icon !== undefined && TAKING_ICONS.test(words)) return false;
      // "New York"
      return !isWriteLink(address, words, isOrder && !/^new /i.test(words));
    case 'choice':
      // Nobody knows which field a calendar above the page belongs to.
      if (!field) return false;
      if (APPLIES.test(words)) return isOfFilter;
      if (isOfFilter && isOnlyView) return true;
      // A bar for the selected rows may lie where the field's menu would be.
      const isInBar = isAbovePage && facts.isButton && !field.shown.slice(1).includes(words);
      if (isOrder && isInBar && !isHarmless({ words, says: 'command' }, facts)) return false;
      // What is chosen below "Categorize" is saved, even in a list's toolbar.
      if (isAbovePage && isAboutOrder && !searches(field.name)) return false;
      if (isPast(words)) return true;
      // What a search suggests may be an order, and so may a checkbox or what is in a menu.
      const isButton = facts.isButton || field.kind === 'tick';
      if (
        isOrder &&
        !isCalledFilter(field.name) &&
        !(isOfFilter && saysView(field.name)) &&
        (searches(field.name) || field.name === '' || isButton)
      )
        return false;
      return isOfFilter || !savesAtOnce(field);
    case 'cross':
      return field !== undefined && isFilter({ ...field, isAboveList: false }) && !isAbovePage;
    case 'label':
      return !isOrder;
    case 'icon':
      if (/post/i.test(method)) return false;
      if (RELOADS.test(words)) return !facts.isRowTitle;
      if ((/^\D/.test(words) && SIGNS.test(words.split(' ')[0]!)) || ICON_ORDERS.test(words))
        return true;
      if (WRITING_ICONS.test(words)) return false;
      if (facts.isInCorner && isAbovePage && !field) return true;
      return READING_ICONS.test(words) && !CROSSES.test(words);
    case 'command': {
      const isCross = facts.isInCorner === true && facts.icon !== undefined;
      // In a dialog "Close the survey?", the button "Close" does that.
      const repeats = about.toLowerCase().includes(words.toLowerCase());
      if ((isCross || (isAbovePage && facts.isButton)) && CLOSES.test(words)) return !repeats;
      if (isAbovePage && !facts.isInCorner && CANCELS.test(words)) return !repeats;
      const isQuestion = about.includes('?');
      const asks = isQuestion || isAboutOrder;
      // What is chosen below "Copy to" is copied there.
      if (asks && field && !searches(field.name)) return false;
      if (APPLIES.test(words))
        return !asks && !facts.isBesideCode && !facts.isRowTitle && !/post/i.test(method);
      if (CONFIRMS.test(words)) return !asks && isOfFilter && facts.isButton === true;
      if (isWriteLink(address, words, isOrder)) return false;
      if (isQuestion || /post/i.test(method)) return reading === 'shows';
      // "Retry payment on 502" is what a row is called.
      if (facts.isRowTitle && !facts.isButton && words.includes(' ')) return true;
      if (facts.icon !== undefined) {
        if (RELOADS.test(words)) return !facts.isRowTitle;
        if (ICON_ORDERS.test(words)) return true;
        if (WRITING_ICONS.test(`${facts.icon} ${words}`)) return false;
      }
      return onlyShows(words, languages);
    }
  }
}
