import {
  changesExistingData,
  isWriteControl,
  plain,
  wholeWords,
  withoutFilters,
} from './writeWords.ts';

/**
 * What buttons say that only change what is shown. Every tool has its own words for what it starts, so a
 * list of those could never be complete: a button whose words aren't here isn't pressed.
 */

/** Whatever follows these verbs is only shown, found or put in order. */
const SHOWING = wholeWords(
  [
    'view(?! as\\b)|see|search|find|filter|sort|group by|order by|compare|preview(?! (?:deploy|env))|inspect|jump to|back to|go to(?! prod)',
    '(?:show|display)(?! (?:in|on|to)\\b)',
    'afficher|voir|rechercher|trier|filtrer|grouper par|retour (?:à|au|aux)',
    'mostrar|ver|buscar|ordenar|filtrar|agrupar por|volver a|exibir|pesquisar|voltar para',
    'mostra|vedi|visualizza|cerca|ordina|filtra|raggruppa per|torna a|afișează|vezi|caută|sortează',
    'pokaż|zobacz|szukaj|wyszukaj|sortuj|filtruj|zobrazit|zobraziť|hledat|hľadať|prikaži|traži',
    'visa|sök|sortera|filtrera|vis|søk|søg|sorter|filtrer|näytä|hae|toon|zoek|sorteer',
    'εμφάνιση|προβολή|αναζήτηση|показать|посмотреть|найти|сортировать|показати|знайти|покажи|търси',
    'عرض|بحث|הצג|חפש',
  ],
  '^',
);
/** In these languages the verb comes last, or is joined to its object. */
const SHOWING_LAST = new RegExp(
  plain(
    '(?:^| )(?:anzeigen|einblenden|ansehen|suchen|sortieren|filtern|tonen|weergeven|bekijken|göster|görüntüle|ara|देखें|खोजें)$|^(?:查看|查詢|搜索|搜尋|显示|顯示|筛选|篩選|排序)\\p{L}{0,6}$|^\\p{L}{0,8}(?:を表示|を見る|を検索)$|^(?:\\p{L}+ )?(?:보기|검색)$',
  ),
  'iu',
);

/** Paging, ranges of time, and words that stand alone on such buttons. */
const PHRASES = [
  '(?:next|previous|prev|first|last|newer|older)(?: (?:page|week|month|day|year|slide|result|match|item|step|error|event|run|build|commit|change))?',
  '(?:(?:load|read|see) )?(?:more|less|fewer|all|newer|older)(?: (?:actions|details|info|information|options|results|rows))?',
  '(?:in the )?(?:last|past|this|next|previous)? ?(?:\\d+ ?)?(?:s|sec|seconds?|m|min|minutes?|h|hrs?|hours?|d|days?|w|weeks?|mo|months?|q|quarters?|y|years?)(?: to date)?',
  'today|yesterday|tomorrow|now|custom(?: range)?|back|details?|help|info|about|refresh|auto-?refresh',
  'refresh (?:page|list|view|table|chart|data|results)|reload (?:page|list|view|table|chart|data|results)',
  'zoom(?: (?:in|out|to fit))?|fit(?: to screen)?|full ?screen|expand|collapse|(?:expand|collapse|select) (?:all|rows?|details|sections?|menu|sidebar)',
  'hide (?:all|details|filters?|legend|columns?|menu|sidebar|panel|chart)|close (?:details|filters|menu|panel|search|sidebar)|choose (?:columns|dates?|range)|open (?:in (?:a )?new tab|menu|navigation menu|filters?|details|search|calendar|sidebar|date picker)',
  '(?:toggle|main) (?:menu|navigation|sidebar|legend|filters?|columns?)|skip to (?:main )?content|table of contents',
  '(?:clear|reset) (?:search|selection|zoom|view)|group|asc(?:ending)?|desc(?:ending)?|raw|blame|readme|yaml|json|source|live(?: tail)?|absolute|relative|unified|mine|p\\d\\d|utc|local time|(?:rows|\\d+) (?:per|/) page',
  // German
  'mehr|weniger|alle|zurück|nächste(?: seite)?|vorherige(?: seite)?|letzte(?: seite)?|erste(?: seite)?|heute|gestern|woche|monat|tag|jahr|suche|neu laden|mehr laden|übersicht|verlauf|protokoll(?:e)?|neueste|hilfe',
  // French
  'plus|moins|tout|tous|suivante?|précédente?|page suivante|page précédente|première|dernière|aujourd.hui|hier|semaine|mois|jour|année|recherche|actualiser|charger plus|détails|historique|journaux|aide|retour',
  // Spanish and Portuguese
  'más|menos|todos?|todas?|siguiente|anterior|página siguiente|página anterior|hoy|ayer|semana|mes|día|año|cargar más|detalles|historial|registros|ayuda|atrás',
  'mais|próxim[oa]|próxima página|página anterior|hoje|ontem|mês|dia|ano|carregar mais|detalhes|histórico|ajuda|voltar',
  // Italian and Romanian
  'altro|meno|tutti|tutte|avanti|indietro|successiv[oa]|precedente|oggi|ieri|settimana|mese|giorno|anno|carica altro|dettagli|cronologia|aiuto|mai mult|următoarea|anterioara|detalii',
  // Dutch and the Nordic languages
  'meer|minder|alles|volgende|vorige|vandaag|gisteren|maand|dag|jaar|vernieuwen|meer laden|geschiedenis|logboek|terug',
  'mer|mindre|alla|nästa|föregående|idag|igår|vecka|månad|år|historik|tillbaka|neste|næste|forrige|i dag|uke|uge|måned|historikk|tilbake|tilbage|detaljer|lisää|seuraava|edellinen|tänään|viikko|kuukausi|takaisin|tiedot',
  // Polish, Czech, Slovak, Hungarian and Turkish
  'więcej|mniej|wszystkie|następn[ay]|poprzedni[a]?|dzisiaj|dziś|wczoraj|tydzień|miesiąc|odśwież|szczegóły|historia|wstecz|více|méně|další|předchozí|dnes|včera|týden|měsíc|podrobnosti|historie|zpět|viac|ďalšia|ďalší|predchádzajúca',
  'több|kevesebb|következő|előző|keresés|ma|részletek|vissza|daha fazla|sonraki|önceki|bugün|dün|hafta|ay|yenile|ayrıntılar|geçmiş|geri',
  // Greek, Russian, Ukrainian and Bulgarian
  'περισσότερα|λιγότερα|επόμενη|προηγούμενη|σήμερα|λεπτομέρειες|ιστορικό|πίσω',
  'ещё|больше|меньше|все|показать ещё|загрузить ещё|следующая|предыдущая|далее|назад|сегодня|вчера|неделя|месяц|день|год|поиск|подробнее|подробности|история|журнал|логи',
  'більше|менше|усі|наступна|попередня|далі|сьогодні|тиждень|місяць|пошук|докладніше|історія|още|следваща|предишна|търсене|подробности',
  // Chinese, Japanese, Korean, Arabic, Hebrew, Hindi and Vietnamese
  '更多|加载更多|載入更多|展开|展開|收起|下一页|下一頁|上一页|上一頁|下一个|上一个|首页|今天|昨天|本周|本月|刷新|详情|詳情|日志|历史|全部|返回',
  'もっと見る|さらに表示|表示|検索|並べ替え|絞り込み|次へ|前へ|次のページ|前のページ|今日|昨日|今週|今月|詳細|ログ|履歴|すべて|戻る',
  '더 보기|더보기|다음|이전|다음 페이지|이전 페이지|오늘|어제|이번 주|새로고침|자세히|상세|로그|기록|전체|정렬|필터',
  'المزيد|عرض المزيد|التالي|السابق|اليوم|التفاصيل|السجل|الكل|البحث|עוד|הבא|הקודם|היום|רענן|פרטים|היסטוריה|הכל|חיפוש|और|अगला|पिछला|आज|विवरण|xem thêm|tiếp theo|trước|tìm kiếm|chi tiết',
];

/** These do what the fields around them say. */
const APPLYING =
  'apply|go|anwenden|los|appliquer|aplicar|applica|aplică|toepassen|tillämpa|bruk|anvend|käytä|zastosuj|použít|alkalmaz|uygula|εφαρμογή|применить|застосувати|приложи|应用|適用|적용|تطبيق|החל|लागू करें';

/** What is in a view, as on the buttons that switch between views. */
const ADJECTIVES =
  'new|newest|old|oldest|recent|latest|all|active|inactive|open|failing|running|pending|successful|total|average|median|max|min|hourly|daily|weekly|monthly|my|our|other|more|full|raw|advanced|upcoming|unique|returning';
/** Something that was done already, such as "Resolved" or "Failed". */
const DONE = '(?!embed|shed|shred)\\p{L}+(?<!e)ed';
const THINGS =
  'actions|activity|alerts|annotations|artifacts|branches|builds|board|calendar|changes|charts?|checks|clicks|clusters|columns|comments|commits|containers|conversation|conversions|cost|customers|dashboards|databases|dependencies|deployments|deploys|diff|documentation|docs|environments|errors|events|files|filters|graphs?|grid|health|histogram|history|hosts|incidents|information|insights|instances|invoices|issues|jobs|latency|legend|list|logs|members|menu|messages|metrics|monitors|namespaces|navigation|nodes|notes|notifications|options|orders|output|overview|people|pipelines|pods|products|projects|properties|purchases|queries|queues|regions|releases|repositories|reports|results|revenue|runs|schemas?|services|sessions|shifts|sources|spans|stages|statistics|status|steps|structure|summary|tables?|tasks|teams|tests|throughput|tickets|timeline|topics|topology|traces|traffic|tree|usage|users|variants|versions|views|visitors|warnings|workflows';
const SUBJECTS =
  'activity|audit|build|commit|console|cpu|deploy|deployment|error|escalation|event|flame|grid|incident|item|job|list|memory|on-call|order|page|pipeline|product|query|release|run|search|server|service|session|system|table|test|tree|user';
const FACTS =
  'activity|age|amount|count|dates?|details|duration|graph|history|id|info|list|logs?|map|name|notes|number|output|overview|policy|rate|schedule|results|size|status|summary|time|total|trend|type|usage|value|views?';
const NAMED =
  'attempt|block|build|column|day|group|item|job|line|order|page|part|run|section|stage|step|week';

const DESCRIBING = `(?:${ADJECTIVES}|${DONE})`;
const DATE =
  '(?:mon|tue|wed|thu|fri|sat|sun|(?:mon|tues|wednes|thurs|fri|satur|sun)day|jan(?:uary)?|feb(?:ruary)?|mar(?:ch)?|apr(?:il)?|may|june?|july?|aug(?:ust)?|sept?(?:ember)?|oct(?:ober)?|nov(?:ember)?|dec(?:ember)?|\\d|[\\s.,/–-])+';

const READING = new RegExp(
  `^(?:${plain(
    [
      ...PHRASES,
      `(?:\\d+ )?(?:${DESCRIBING} )*(?:${THINGS})(?: \\d+| only)?`,
      `(?:${DESCRIBING}|${SUBJECTS}) (?:${FACTS})`,
      `(?!open$)${DESCRIBING}(?: (?:first|only))?`,
      '(?:start|end) (?:date|time)',
      `(?:${NAMED}) #?\\d+|#?\\d[\\d\\s.,:/–-]*`,
      DATE,
      // What is chosen now, as in "Sort: Newest" or "Status: Open".
      `(?:${THINGS}|${FACTS}|(?:group|sort|order|filter)(?: by)?|show|view|rows per page): .+`,
    ].join('|'),
  )})$`,
  'iu',
);
/** In other languages, a range of time consists of these words and a number. */
const TIME_WORD =
  /^(?:\d+|letzten?|tage?n?|stunden?|wochen?|monaten?|minuten?|jahren?|les|derni[eè]re?s|jours|heures|semaines|mois|minutes|ans|[uú]ltim[aeio]s?|d[ií]as|horas|semanas|meses|minutos|a[nñ]os|giorni|ore|settimane|mesi|minuti|anni|laatste|dagen|uur|weken|maanden|ostatni(?:e|ch)|dni|godzin|tygodnie|miesi[aą]ce|senaste|siste|seneste|dagar|dager|dage|timmar|timer|veckor|uker|uger|последни[ей]|дней|дня|часов|часа|недели|месяца)$/iu;
const TIME_UNSPACED =
  /^(?:最近|近|过去|過去)\d+ ?(?:天|日間?|小时|小時|時間|分钟|分間?|周|週間?|个月|か月)$|^(?:지난|최근) ?\d+ ?(?:일|시간|주|개월|분)$/u;
const APPLIES = new RegExp(`^(?:${plain(APPLYING)})$`, 'iu');
/** On their own, these point somewhere or open a menu. */
const ARROWS = /^[‹›«»←→↑↓▲▼▴▾▸◂<>…⋮⋯☰.]+(?=\s|$)/u;
const KNOWN = [READING, SHOWING, SHOWING_LAST, ARROWS];
/** Some fonts draw an icon in place of its name, such as "chevron_right". */
const ICON_NAMES = /(?<!\S)[a-z]+(?:_[a-z\d]+)+(?!\S)/g;
/** No such button says more. */
const MAX_CHARS = 80;

/** Returns whether a button with these words only changes what is shown. */
export function onlyShows(words: string): boolean {
  if (words.length > MAX_CHARS || isWriteControl(words)) return false;
  const spoken = words.replace(ICON_NAMES, '').trim();
  if (spoken === '') return onlyShowsIcon(plain(words));
  // Without the number of what there is, as in "Errors (12)", and the arrow of a menu.
  const text = withoutFilters(spoken)
    .replace(/(?<=[\p{L}\d])(?:\(\d+\+?\)|[\s….:›»→▾▼⌄])+$/u, '')
    .replace(/^[\s‹«←]+(?=\p{L})/u, '');
  if (text === '') return /\p{L}/u.test(words);
  if (READING.test(text) || isTimeRange(words)) return true;
  // "Show and restart" and "Next: deploy" also do something else.
  return text
    .split(/[,;:&+]|(?<!\s)\s+(?:and|then|or|und|et|y|e|en|och|og|i|и|та)\s+/iu)
    .every((part) => KNOWN.some((known) => known.test(part.trim())));
}

const isTimeRange = (words: string): boolean =>
  TIME_UNSPACED.test(words) ||
  (/\d/.test(words) && words.split(' ').every((word) => TIME_WORD.test(word)));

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

/** How dialogs are left without doing what they ask. */
const LEAVING = new RegExp(
  `^(?:[×✕✖╳x]|${plain('close(?: (?:dialog|menu|modal|panel|popup|window))?|cancel|dismiss|got it|no|no,? thanks|not now|later|skip(?: tour)?|schließen|abbrechen|nein|fermer|annuler|non|cerrar|cancelar|fechar|chiudi|annulla|sluiten|annuleren|zamknij|anuluj|stäng|avbryt|lukk|luk|annuller|sulje|peruuta|zavřít|zrušit|bezárás|mégse|kapat|iptal|κλείσιμο|ακύρωση|закрыть|отмена|закрити|скасувати|关闭|取消|關閉|閉じる|キャンセル|닫기|취소|إغلاق|إلغاء|סגור|ביטול')})$`,
  'iu',
);
const LEAVING_ICONS = /[×✕✖╳]|\b(?:close|cross|dismiss|times|x ?mark)\b/iu;

/** Returns whether a button with these words, or with this code, leaves the dialog that it is in. */
export const leavesDialog = (words: string): boolean => LEAVING.test(plain(words).trim());
export const leavesDialogIcon = (code: string): boolean => LEAVING_ICONS.test(code);
