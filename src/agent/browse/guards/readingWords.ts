import type { Language } from './languages.ts';
import {
  answersCaption,
  filtersByState,
  followsQuestion,
  isAmongPages,
  isInPoll,
  mayShow,
  type Neighbours,
  setsCaption,
} from './neighbours.ts';
import { namesView } from './nouns.ts';
import { isDay, isIdentifier, readWords, turnsPage } from './orders.ts';
import { changesExistingData, plain } from './writeWords.ts';

/** What buttons say that only change what is shown, for pages in any language. */
const KNOWN = new RegExp(
  `^(?:${plain(
    [
      '[⟳↻🔄] (?:refresh|reload|aktualisieren|neu laden|actualiser|rafraichir|recharger|actualizar|atualizar|aggiorna)|(?:last|past) \\d+ \\w+|(?:next|prev(?:ious)?)(?: page)?|earlier|more|less|details|today|yesterday|day|week|month|year|sort|filter',
      'older|newer|ältere?|neuere?|früher|zurück|nächste|heute|gestern|woche|monat|jahr|aujourd.hui|suivante?|précédente?|plus tôt|hier|jour|semaine|mois|année',
      // Spanish and Portuguese
      '(?:mostrar|ver|buscar|ordenar|filtrar|agrupar por|volver a|exibir|pesquisar|voltar para) .+|más|menos|todos?|todas?|siguiente|anterior|página siguiente|página anterior|hoy|ayer|semana|mes|día|año|cargar más|detalles|historial|registros|ayuda|atrás',
      'mais|próxim[oa]|próxima página|hoje|ontem|mês|dia|ano|carregar mais|detalhes|histórico|ajuda|voltar',
      // Italian and Romanian
      '(?:mostra|vedi|visualizza|cerca|ordina|filtra|raggruppa per|torna a|afișează|vezi|caută|sortează) .+|altro|meno|tutti|tutte|avanti|indietro|successiv[oa]|precedente|oggi|ieri|settimana|mese|giorno|anno|carica altro|dettagli|cronologia|aiuto|mai mult|următoarea|anterioara|detalii',
      // Dutch and the Nordic languages
      '.+ (?:tonen|weergeven|bekijken)|(?:toon|zoek|sorteer|visa|sök|sortera|filtrera|vis|søk|søg|sorter|filtrer|näytä|hae) .+|meer|minder|alles|volgende|vorige|vandaag|gisteren|maand|dag|jaar|vernieuwen|meer laden|geschiedenis|logboek|terug',
      'mer|mindre|alla|nästa|föregående|idag|igår|vecka|månad|år|historik|tillbaka|neste|næste|forrige|i dag|uke|uge|måned|historikk|tilbake|tilbage|detaljer|lisää|seuraava|edellinen|tänään|viikko|kuukausi|takaisin|tiedot',
      // Polish, Czech, Slovak, Hungarian and Turkish
      '(?:pokaż|zobacz|szukaj|wyszukaj|sortuj|filtruj|zobrazit|zobraziť|hledat|hľadať) .+|więcej|mniej|wszystkie|następn[ay]|poprzedni[a]?|dzisiaj|dziś|wczoraj|tydzień|miesiąc|odśwież|szczegóły|historia|wstecz|více|méně|další|předchozí|dnes|včera|týden|měsíc|podrobnosti|historie|zpět|viac|ďalšia|ďalší',
      '.+ (?:göster|görüntüle|ara)|több|kevesebb|következő|előző|keresés|ma|részletek|vissza|daha fazla|sonraki|önceki|bugün|dün|hafta|ay|yenile|ayrıntılar|geçmiş|geri',
      // Greek, Russian, Ukrainian and Bulgarian
      '(?:εμφάνιση|προβολή|αναζήτηση|показать|посмотреть|найти|сортировать|показати|знайти|покажи|търси) .+|περισσότερα|λιγότερα|επόμενη|προηγούμενη|σήμερα|λεπτομέρειες|ιστορικό|πίσω',
      'ещё|больше|меньше|все|следующая|предыдущая|далее|назад|сегодня|вчера|неделя|месяц|день|год|поиск|подробнее|история|журнал|логи|більше|менше|усі|наступна|попередня|сьогодні|тиждень|пошук|докладніше|історія|още|следваща|предишна|търсене',
      // Chinese, Japanese, Korean, Arabic, Hebrew, Hindi and Vietnamese
      '(?:查看|查詢|搜索|搜尋|显示|顯示|筛选|篩選|排序)\\p{L}{0,6}|更多|加载更多|載入更多|展开|展開|收起|下一页|下一頁|上一页|上一頁|首页|今天|昨天|本周|本月|刷新|详情|詳情|日志|历史|全部|返回',
      '\\p{L}{0,8}(?:を表示|を見る|を検索)|もっと見る|表示|検索|並べ替え|絞り込み|次へ|前へ|次のページ|前のページ|今日|昨日|今週|今月|詳細|ログ|履歴|すべて|戻る|(?:\\p{L}+ )?(?:보기|검색)|다음|이전|오늘|어제|새로고침|상세|로그|전체|정렬|필터',
      '(?:عرض|بحث|הצג|חפש) .+|المزيد|التالي|السابق|اليوم|التفاصيل|السجل|الكل|البحث|עוד|הבא|הקודם|היום|פרטים|היסטוריה|הכל|חיפוש|और|अगला|पिछला|आज|विवरण|xem thêm|tiếp theo|trước|tìm kiếm|chi tiết',
    ].join('|'),
  )})$`,
  'iu',
);
/** These do what the fields around them say. */
const APPLIES = new RegExp(
  `^(?:${plain('apply|go|anwenden|los|appliquer|aplicar|applica|aplică|toepassen|tillämpa|bruk|anvend|käytä|zastosuj|použít|alkalmaz|uygula|εφαρμογή|применить|застосувати|приложи|应用|適用|적용|تطبيق|החל|लागू करें')})$`,
  'iu',
);
/** On their own, these point somewhere or open a menu. With a number, they are a vote. */
const ARROWS = /^[‹›«»←→↑↓▲▼▴▾▸◂◀◄❮❯<>…⋮⋯☰.]+(?=\s|$)(?!\s*\d)/u;
/** These also start something or put it off, unless they are beside their opposite. */
const FORWARDS = /^(?:[▶►](?=\s|$)|(?:later|später|plus tard|weiter)$)/iu;
const BACKWARDS =
  /^(?:[◀◄]|(?:\P{L}\s*)?(?:earlier|früher|plus tôt)$|(?:last|previous|letzte[rns]?|vorherige[rns]?|vorige[rns]?) \p{L}+$|\p{L}+ (?:derni|précéd)\p{L}+$)/iu;
/** Some fonts draw an icon in place of its name, such as "chevron_right". */
const ICON_NAMES = /(?<!\S)[a-z]+(?:_[a-z\d]+)+(?!\S)/g;
/** With words, "Expand volume" makes it larger. An icon only unfolds what is below it. */
const UNFOLDS = /^(?:expand|développer|réduire) /i;
/** What a service runs on. */
const RUNNING =
  '(?:containers?|conteneurs?|instan(?:ces?|z(?:en)?)|knoten|machines?|maschinen?|n(?:oe|œ)uds?|nodes?|pods?|replicas?|replikate?|repliques?|workers?)';
/** "−", labelled "Réduire le nombre de réplicas" or "Fewer replicas", changes how many run. */
const SCALES = new RegExp(
  `^(?:reduire .*(?:nombre|${RUNNING})|(?:one )?(?:(?:more|fewer|less|mehr|weniger|(?:plus|moins) de) |(?:plus|moins) d['’])${RUNNING}$|.*${RUNNING} (?:mehr|weniger|de plus|de moins)$)`,
  'iu',
);
/** How answers and comments are sorted. */
const SORTS =
  /^(?:newest|oldest|latest|most \p{L}+|neueste|älteste|\p{L}{4,}ste|(?:les )?plus \p{L}+s)$/iu;
/** A page, a price or a length of time. */
const AMOUNT = /^(?:[\d\s.,:/–%()#€$£-]+|\d+ ?[smhdwy])$/i;
/** They empty the fields beside them. */
const CLEARS =
  /^(?:clear|reset)(?: all)?$|^(?:alles? )?(?:zurücksetzen|leeren)$|^(?:tout )?(?:effacer|réinitialiser)$/i;
/** No such button says more. */
const MAX_CHARS = 80;

/** Returns the words without the number of what there is, as in "Errors (12)", and without arrows. */
const withoutSigns = (words: string): string =>
  words
    .replace(/(?<=[\p{L}\d])(?:\(\d+\+?\)|[\s….:›»→▾▼⌄])+$/u, '')
    .replace(/^[\s‹«←◀◄❮]+(?=\p{L})/u, '');

/** Returns whether a link with these words leads to another page, or to another day of a calendar. */
export function leadsOn(words: string, address: string): boolean {
  const text = withoutSigns(words);
  const [, day] = /\d{4}-\d\d-(\d\d)(?!\d)/.exec(address) ?? [];
  const isInCalendar = /^\d{1,2}$/.test(text) && text.padStart(2, '0') === day;
  // Without an arrow, "Later" puts something off.
  const isForwards = FORWARDS.test(text) && /^[▶►]|[›»→]\s*$/u.test(words);
  return isInCalendar || isForwards || isDay(text) || KNOWN.test(plain(text));
}

/** Returns whether the button turns to the next page, as in "◀ ▶" or "Last week · Next week". */
export const leadsForwards = (code: string, neighbours: Neighbours): boolean =>
  (FORWARDS.test(code) || turnsPage(code)) &&
  (isAmongPages(neighbours) || neighbours.beside?.some((each) => BACKWARDS.test(each)) === true);

/** Returns whether a button with these words only changes what is shown. */
export function onlyShows(
  words: string,
  languages: readonly Language[] = [],
  neighbours: Neighbours = {},
): boolean {
  if (words.length > MAX_CHARS) return false;
  // "→ Done" is as much an order as "Done".
  const spoken = words
    .replace(ICON_NAMES, '')
    .trim()
    .replace(/^[←→↑↓]\s*(?=\p{L})/u, '');
  if (spoken === '') return onlyShowsIcon(plain(words));
  const text = withoutSigns(spoken);
  const { posts, icon, isNearSearch } = neighbours;
  // Only what changes something is posted, whatever it is called.
  const isSet = posts === 'form' || answersCaption(neighbours);
  if (AMOUNT.test(text) || isDay(text)) return !isSet;
  if (SCALES.test(plain(text))) return false;
  if (text !== '' && ARROWS.test(text)) return !isInPoll(neighbours);
  if (neighbours.isNearQuery && SEARCHES_AGAIN.test(text)) return true;
  if (KNOWN.test(plain(text)) || leadsForwards(text, neighbours)) return true;
  const reading = readWords(spoken, languages);
  if (reading === 'shows') return true;
  if (icon !== undefined && (UNFOLDS.test(text) || turnsPage(text))) return true;
  if (isNearSearch && posts !== 'form' && CLEARS.test(text)) return true;
  if (reading !== 'name' || !/\p{L}/u.test(text)) return false;
  if (posts === 'form' || setsCaption(neighbours)) return false;
  // "3 replies" is no answer.
  if (isSet || followsQuestion(neighbours) || isInPoll(neighbours)) {
    return /^\d+ \p{L}/u.test(text) || SORTS.test(text) || namesView(text, languages);
  }
  // No order in any language has digits and a hyphen or a slash.
  if (isIdentifier(text) && /\d/.test(text)) return true;
  if (languages.length === 0 || /(?=\p{L})[^\0-ÿœ]/iu.test(text)) return false;
  if (filtersByState(spoken, neighbours, languages)) return true;
  return mayShow(spoken, neighbours, languages);
}

/** These only search again, if the query beside them does. */
const SEARCHES_AGAIN =
  /^(?:(?:execute|refresh|run) query|abfrage (?:aktualisieren|ausführen|starten)|(?:actualiser|exécuter|lancer) la requête)$/i;

/** Returns whether a button with these words does what the fields around it say. */
export const applies = (words: string): boolean => APPLIES.test(plain(words).trim());

/** The names of icons on buttons without words, and what spoils them. */
const READING_ICONS =
  /\b(?:angle|arrow (?:drop )?(?:back|down|forward|left|right|upward)|asc|calendar|chevron|collapse|columns?|desc|disclosure|dots|ellipsis|expand|expander|(?:first|last) page|filter|full ?screen|funnel|hamburger|help|info|kebab|legend|loupe|magnif\w*|maximi[sz]e|menu|more|navigate|next|open in new|overflow|prev(?:ious)?|question|search|sort|tooltip|tree|zoom)\b/i;
const OTHER_ICONS =
  /\b(?:bolt|cloud|circle arrow|play|power|refresh|restart|rocket|rotate|run|start|stop|sync|upload)\b/i;

/** Returns whether a button without words only changes what is shown, judged by its code. */
export const onlyShowsIcon = (code: string): boolean =>
  (ARROWS.test(code) || READING_ICONS.test(code)) &&
  !OTHER_ICONS.test(code) &&
  !changesExistingData(code);

/** How panels are closed. */
const CLOSING = new RegExp(
  `^(?:[×✕✖╳x]|${plain('close(?: (?:dialog|menu|modal|panel|popup|window))?|dismiss|got it|no thanks|(?:(?:dialog|fenster|menü) )?schließen|fermer(?: (?:la boîte de dialogue|la fenêtre|le menu))?|cerrar|fechar|chiudi|sluiten|zamknij|stäng|lukk|luk|sulje|zavřít|bezárás|kapat|κλείσιμο|закрыть|закрити|关闭|關閉|閉じる|닫기|إغلاق|סגור')})$`,
  'iu',
);
const CANCELLING = new RegExp(
  `^(?:${plain('cancel|abbrechen|annuler|cancelar|annulla|annuleren|anuluj|avbryt|annuller|peruuta|zrušit|mégse|iptal|ακύρωση|отмена|скасувати|取消|キャンセル|취소|إلغاء|ביטול')})$`,
  'iu',
);

/** Returns whether a button with these words closes the dialog that it is in. */
export const leavesDialog = (words: string): boolean => CLOSING.test(plain(words).trim());
/** Returns whether the words are "Cancel". On a running job, that ends the job. */
export const cancels = (words: string): boolean => CANCELLING.test(plain(words).trim());
