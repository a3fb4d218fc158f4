import { isFilter, isPast, savesAtOnce, searches } from './heldValues.ts';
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
const CONFIRMS = /^(?:ok|okay|done|fertig|übernehmen|terminé|valider)$/i;
const CLOSES =
  /^(?:[×✕✖╳x]|(?:close|schließen|fermer)(?: (?:\p{L}+ ){0,3}(?:dialog(?:ue)?|panel|menu|window|details|fenêtre|panneau))?|dismiss|got it|no thanks|verstanden|compris|cerrar|fechar|chiudi|sluiten|zamknij|stäng|lukk?|zavřít|закрыть|关闭|關閉|閉じる|닫기)$/iu;
const CANCELS =
  /^(?:cancel|abbrechen|annuler|cancelar|annulla|annuleren|anuluj|avbryt|zrušit|отмена|取消|キャンセル|취소)$/iu;
/** Beside a text, these copy it to the clipboard. Elsewhere, they may duplicate a record. */
const COPIES = /(?<!\p{L})(?:copy|copier|kopieren)(?!\p{L})/iu;
/** They empty the fields beside them. */
const CLEARS =
  /^(?:clear|reset)(?: all)?$|^(?:alles? )?(?:zurücksetzen|leeren)$|^(?:tout )?(?:effacer|réinitialiser)$/i;
/** These tell others that the engineer is there, and may turn on the camera. */
const JOINS = /^(?:re)?join(?! requests)(?!\p{L})|(?:teilnehmen|beitreten)$|^rejoindre(?!\p{L})/iu;
/** On an icon, these unfold something, turn a page or read it again. As a button's words, they may do more. */
const ICON_ORDERS =
  /^(?:weiter|zurück)$|^(?:next|prev\p{L}*|last|nächste[rns]?|vor(?:her)?ige[rns]?|letzte[rns]?) \p{L}+$|(?:suivante?|prochaine?|précédente?|dernière?)$|^(?:open|öffnen|ouvrir|(?:refresh|reload|actualiser|recharger|rafraîchir)(?! token)(?: .*)?|(?:.* )?(?:aktualisieren|neu laden))$|(?<!\p{L})(?:expand|collapse|toggle row|\p{L}+klappen|erweitern|développer|déplier|replier|réduire)(?!\p{L})/iu;
/** What icons are called that only change what is shown. Further on, "left" may be a place in the button. */
const READING_ICONS =
  /^(?:down|left|right|up)\b|\b(?:angle|arrow|bell|calendar|caret|chevron|clipboard|collapse|columns?|disclosure|dots|ellipsis|expand(?:er)?|external|filter|first|full ?screen|funnel|hamburger|help|info|kebab|last|loupe|magnif\w*|maximi[sz]e|menu|minimi[sz]e|more|next|open in new|overflow|prev(?:ious)?|question|search|sort(?:er)?|toggle button|tree|zoom)\b/i;
const CROSSES = /\b(?:close|xmark|times|cross)\b/i;
const WRITING_ICONS =
  /\b(?:add|archive|bin|bolt|bookmark|check|clone|cloud|delete|download|edit|favou?rite|flag|heart|lock|off|pause|pen(?:cil)?|pin|play|plus|power|refresh|reload|remove|restart|restore|rocket|rotate(?! \d)|run|save|send|share|slash|star|start|stop|sync|thumbs?|trash|undo|upload|(?:in|de)crement)\b|[🗑✏🖊💾👍👎❤♥⭐☆★📌📤]/iu;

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
  (facts.names ?? []).some((name) => !isHarmless(name, facts));

/** Returns whether pressing what has that name only changes what is shown. */
export function isHarmless({ words, says }: ControlName, facts: ControlFacts): boolean {
  const { address = '', field, languages = [], about = '', method = '', isAbovePage } = facts;
  const reading = readWords(words, languages);
  const isOrder = reading === 'order';
  const isOfFilter = field !== undefined && isFilter(field);
  if (facts.isBesideCode && COPIES.test(words)) return true;
  switch (says) {
    case 'view':
      // A tooltip may open at a bin as well.
      return !WRITING_ICONS.test(facts.icon ?? '');
    case 'menu':
      // Some buttons do something themselves, and only offer more of it in their menu.
      return !isOrder || words.includes(' ');
    case 'link':
      if (JOINS.test(words) || (isOrder && facts.isButton)) return false;
      // "New York"
      return !isWriteLink(address, words, isOrder && !facts.isRowTitle && !/^new /i.test(words));
    case 'choice':
      // Nobody knows which field a calendar above the page belongs to.
      if (!field) return !isAbovePage;
      // What is chosen below "Categorize" is saved, even in a list's toolbar.
      if (isAbovePage && readWords(about, languages) === 'order' && !searches(field)) return false;
      // What a search suggests may be an order, and so may a checkbox or what is in a menu.
      if (
        isOrder &&
        (field.kind === 'tick' ||
          (field.kind === 'toggle' && facts.icon !== undefined) ||
          searches(field) ||
          (facts.pressed && field.name === ''))
      )
        return false;
      return !savesAtOnce(field) || isPast(words);
    case 'cross':
      return isOfFilter;
    case 'label':
      return !isOrder || facts.isRowTitle === true;
    case 'icon':
      if (/post/i.test(method)) return false;
      if (SIGNS.test(words.split(' ')[0]!) || ICON_ORDERS.test(words)) return true;
      if (WRITING_ICONS.test(words)) return false;
      if (facts.isInCorner && isAbovePage) return true;
      return READING_ICONS.test(words) && !CROSSES.test(words);
    case 'command': {
      if ((facts.isInCorner || (isAbovePage && facts.icon === undefined)) && CLOSES.test(words)) {
        return true;
      }
      if (isAbovePage && CANCELS.test(words)) {
        return !about.toLowerCase().includes(words.toLowerCase());
      }
      const isQuestion = about.includes('?');
      const asks = isQuestion || readWords(about, languages) === 'order';
      // What is chosen below "Copy to" is copied there.
      if (asks && field && !searches(field)) return false;
      if (APPLIES.test(words)) return !asks && !facts.isRowTitle && !/post/i.test(method);
      if (CONFIRMS.test(words)) return !asks && (facts.isOnlyAnswer === true || isOfFilter);
      if (CLEARS.test(words)) return facts.isNearSearch === true;
      if (address && isWriteLink(address, words, isOrder)) return false;
      if (isQuestion || /post/i.test(method)) return reading === 'shows';
      // "Retry payment on 502" is what a row is called.
      if (facts.isRowTitle && !facts.isButton && words.includes(' ')) return true;
      if (facts.icon !== undefined) {
        if (ICON_ORDERS.test(words)) return true;
        if (WRITING_ICONS.test(`${facts.icon} ${words}`)) return false;
      }
      return onlyShows(words, languages);
    }
  }
}
