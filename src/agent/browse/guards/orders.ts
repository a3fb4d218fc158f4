import { ENGLISH_VERBS } from './englishVerbs.ts';
import type { Language } from './languages.ts';

/**
 * Tells orders from names by their grammar: every tool has its own words for what it starts, so a list
 * of those could never be complete. An English order begins with a verb, and a German or French one is
 * an infinitive, which its ending shows. The lists here only contain verbs that change nothing, and what
 * looks like an order or a name but isn't.
 */
interface Grammar {
  /** Letters that other languages here don't have. */
  readonly letters?: RegExp;
  /**
   * Patterns of orders that only show, find or sort something: whatever they name, only together with
   * what is a way to look at the page, and only alone.
   */
  readonly shows: readonly string[];
  /** Patterns of names that begin like an order, as in "Build logs". */
  readonly names?: readonly string[];
  /** What a record can be, and what people answer. On a button, they are what it sets. */
  readonly states: RegExp;
  readonly answers: RegExp;
  /** Gets the text without capitals and as it is, and whether the page is in English. */
  isOrder(text: string, original: string, isEnglish: boolean): boolean;
}

/** Returns a pattern for any of these words. An underscore stands for a space. */
const anyOf = (words: string): string =>
  `(?:${words.trim().split(/\s+/).join('|').replaceAll('_', ' ')})`;
/** Returns a pattern for texts that any of the patterns matches up to the end of a word. */
const anyPattern = (patterns: readonly string[]): RegExp =>
  new RegExp(`(?:${patterns.join('|')})(?![\\p{L}\\p{N}])`, 'u');

/** Beginnings of verbs, and what may come before a verb. */
const PREFIXES =
  /^(?:(?:auto|counter|de|dis|down|fore|inter|mis|out|over|pre|re|un|under|up)-?(?=[a-z]{3}))+/;
const BEFORE_VERB =
  /^(?:(?:also|always|auto|do|don.?t|emergency|factory|hard|just|manual|partial|full(?= (?:\w+(?:back|out|over)|refund|re(?:scan|set|start|sync)|scan|sync)$)|let.?s|never|not|now|one-click|please|quick|safe|safely|soft|then|to)[ -])+/;
/** Verbs that aren't in dictionaries. */
const NEWER_VERBS = new RegExp(
  `^${anyOf(`ack back(?:fill|port|up) bulk cherry-?pick cordon dead-letter dedupe exec hotfix favou?rite (?:allow|black|block|deny|white)list
    log-?(?:in|out|off) rsvp sign-?(?:in|out|off) sudo triage (?:de|re|un)(?:base|fragment|host|image|index|mount|pool|queue|seed|tag)
    (?!call|check|fall|feed|lay|play|time)[a-z]{3,}(?:back|over|out)`)}$`,
);
/** Nouns that English buttons use as orders. In other languages, they only are nouns. */
const NOUN_ORDERS = new RegExp(
  `^${anyOf(`appeal award ballot block book bookmark boot bundle cap contact flag fork message page pair patch pin plug prime promote provision
    rank rate refund reward scale seed ship silence snapshot sort stage star switch tag ticket trade`)}$`,
);

const isVerb = (word: string): boolean =>
  [word, word.replace(PREFIXES, '')].some(
    (each) => ENGLISH_VERBS.has(each) || NEWER_VERBS.test(each),
  );

/**
 * These only show something even if they name data. "Move" doesn't: a panel may move, but not messages.
 */
const ENGLISH_VIEWERS = `choose collapse display enlarge expand explore hide highlight isolate maximi[sz]e minimi[sz]e open pick preview refresh reload
  select shrink switch_to toggle unfold unwrap`;

const ENGLISH: Grammar = {
  shows: [
    `^${anyOf(`collapse opens show(?!_(?:for|in(?!_context)|maintenance|on|to)_) see view(?!_as_(?!json|yaml|raw|text|table|chart|list)) read(?!_all) learn inspect browse
      find(?!_and) search filter sort order_by group_by compare (?:print_)?preview(?!_(?:deploy|env))
      expand_(?:up|down) drill_(?:down|into) jump_to scroll go_to go_back back_to zoom wrap tail
      follow_(?:logs?|output) (?:enter|exit)_full skip_to load_(?:\\d+_)?(?:more|all|older|newer|earlier|next|previous|diff|full)
      copy_(?:[a-z]+_)?(?:address|code|command|hash|id|key|link|name|path|permalink|reference|sha|text|url|value) describe display_as re(?:fresh|load)_(?:this_)?page hide_[a-z]+ed include_(?!selected)[a-z]+(?:ed|wn) (?:ex|in)clude_value
      clear_selection (?:change|invert|reverse|toggle)_sort close_details fit_to match_case open_in explain(?!_analy) review_changes
      (?:add|clear(?!.*_column)|edit|remove|reset)_(?:\\w+_){0,2}(?:columns?|filters?|sorting)
      (?:expand|collapse|fold|unfold|select|show)_all`)}`,
    `^${anyOf(`apply change clear(?!.*_column) close decrease increase move reset shift ${ENGLISH_VIEWERS}`)} (?:[a-z]+ )?${anyOf(`
      charts? columns? dashboard date_range filters? font graph layout legend menu navigation page_size panel
      period range results? search (?:side_)?(?:bar|panel) sidebar sorting time_range time_zone timeline view whitespace zoom`)}`,
    `^${anyOf(ENGLISH_VIEWERS)} (?:[a-z]+ )?${anyOf(`branch calendar changes comments contents context conversation date_picker dates? details diff errors feed files groups? lines list logs messages
      metrics replies rows? sections? selection series table_of_contents threads? tree`)}`,
    `^${anyOf(`back blame collapse earlier newer older enlarge expand explore fit fold help hide highlight jump last list log maximi[sz]e minimi[sz]e next outline preview
      refresh shrink unfold unwrap`)}$`,
  ],
  names: [
    `^${anyOf(`access alert audit bar bounce build burn call chart comment commit contact contract deploy end error event export file flame index
      job leave list load log merge message order page panel patch phone pipeline plan print query queue rate release report request response review rollout run
      search service split stack stage start state stream sync team test ticket trace tree user work`)}[ -](?:[a-z]+ )?${anyOf(`analysis analytics artifacts balance breakdown calls charts?
      comments? controls count coverage dates? depth details graph headers? histor(?:y|ies) id info(?:rmation)? insights inspector json level limits? list
      logs? map name notes numbers? output overview plan policy rates? reports? results? roles settings size statistics status summary timeline
      trace trail trends? tree types? usage values? view volume week windows? yaml`)}(?: \\(?\\d+\\)?)?$`,
    '^overview |^(?:age|date|format|licen[cs]e|manifest|map|name|output|overview|package|project|range|size|state|title|type|value)$|^(?:cost|forecast|travel)',
    '^open (?:[a-z]+ )?[a-z]+[^s\\W]s(?: \\d+)?$|^open \\(?\\d+\\)?$|^unread',
    `^${anyOf('attempt block build job line order page run sprint stage step')} #?\\d+$`,
    `^${anyOf('access change join merge pull')} requests(?: \\(?\\d+\\)?)?$`,
  ],
  states:
    /^(?:(?!advanced|detailed|nested|related|stacked|unified)(?:not )?\p{L}{2,}[^e\P{L}]ed|(?:follow|watch)ing|done|in progress|maintenance|to do|ready(?: .+)?|lost|won|away|busy|not an? .+|next (?:phase|stage|state|status|step)|do not disturb|invisible|o(?:n|ff)line|out of office)$/u,
  answers:
    /^(?:o(?:ff|n)|spam|all|always|helpful|later|maybe|never|no|now|ok|okay|yep|yes|will .+|.+ed it|(?:.+ )?again|(?:me|i) .+)$/u,
  isOrder(text, _original, isEnglish) {
    const words = text.replace(BEFORE_VERB, '');
    const [first = ''] = words.split(/[^\p{L}-]/u);
    // "New user" creates one, "New users" counts them.
    if (first === 'new') return !/[^su]s$/.test(words);
    if (
      /^(?:[a-z]+ (?:off|out|over|up|down|into|onto)\b|[a-z]+ (?:in|on)$|next\b.{0,20}:)|.(?: now| mode)$/.test(
        words,
      ) ||
      text.endsWith(' mode')
    ) {
      return true;
    }
    const isNounOrder = [first, first.replace(PREFIXES, '')].some((each) => NOUN_ORDERS.test(each));
    return isVerb(first) || (isEnglish && (isNounOrder || /[a-z]{3}(?:ify|i[sz]e)$/.test(first)));
  },
};

/** Plurals that end like a German verb. */
const GERMAN_PLURALS = new RegExp(
  `(?:ungen|ionen|[hk]eiten|täten|schaften|[bdeghklnprst]ien|[ae]nten|[ae]nzen|nisse|${anyOf(`adressen a[bn]fragen ansichten ausnahmen branchen daten
    domänen ebenen filialen firmen fristen gaben grafiken gruppen kampagnen karten klassen knoten konten kosten kunden (?:an|bei|ein|grund|unter|vor)lagen listen maschinen
    metriken minuten monaten nachrichten namen (?:aus|maß)nahmen notizen personen phasen platten quellen regeln reihen ressourcen rollen routen schichten schlangen
    schwellen seiten spalten sprachen (?:ch|de|en|tt)stellen statistiken stufen stunden \\p{L}summen tabellen tagen themen übersichten ursachen variablen volumen zeichen wochen
    \\p{L}zahlen zeiten zeilen zellen zonen`)})$`,
  'u',
);
/** Returns whether the words end with such a plural, as in "Alle Anfragen". */
export const isGermanPlural = (words: string): boolean => GERMAN_PLURALS.test(words.toLowerCase());
/** Verbs with the same endings, as in "Bezahlen". */
const GERMAN_PREFIXED =
  /^(?:ab|an|auf|aus|be|ein|ent|er|hoch|nach|über|um|up|ver|vor|zer|zu|zurück)(?:daten|fristen|kosten|listen|reihen|rollen|routen|seiten|spalten|stufen|tagen|teilen|zahlen|zeiten)$/u;
/** Other words with that ending, also in English. */
const GERMAN_OTHERS = new RegExp(
  `^(?:\\p{L}{2,}ge\\p{L}{3,}en|\\p{L}*${anyOf(`einen allen diesen jeden ihren unseren offen oben unten außen neben zwischen gegen wegen morgen
    gestern ihnen intern extern open seen screen token hidden children pattern modern`)}|innen|ge(?:schlossen|laufen|lesen|sehen))$`,
  'u',
);

/**
 * Imperatives end like adjectives and plurals, so they need verbs that tools have, also with a prefix.
 */
const GERMAN_IMPERATIVE = new RegExp(
  `^(?:[^ ]*[^r ]iere|(?:ab|an|be|ent|er|ver|über|um|zer)?${anyOf(`arbeite baue bestätige buche deploye ende erneuere ferne folge führe füge gebe gib
    halte klone kündige lade lasse leere lege leite lösche mache melde merge nehme nimm öffne ordne pausiere plane prüfe pushe räume richte
    schalte schicke schiebe schließe sende setze skaliere speichere sperre starte stelle stoppe tausche teile teste trage veröffentliche
    walte wecke weise werfe wirf zahle ziehe`)} [^\\d]|(?:\\p{L}+e|brich|gib|nimm|wirf) (?:.* )?${anyOf('ab an aus ein frei fort hinzu hoch los neu weiter zurück')}$)`,
  'u',
);

const GERMAN_VIEWERS = `umschalten aufklappen ausblenden auswählen einblenden einklappen erweitern isolieren öffnen vergrößern verkleinern zuklappen`;

const GERMAN: Grammar = {
  // English has hardly any words with its endings.
  letters: /(?<![ié])e[lr]?n\b|[äöüß]/i,
  shows: [
    `(?:^|[ -])${anyOf(`(?<!kunden_)anzeigen ansehen einsehen zeigen mehr_erfahren (?:durch|unter)?suchen(?!_und) filtern sortieren? gruppieren vergleichen scrollen zoomen
      umbrechen erkunden erklären springen blättern gehe_zu zurück_zu[mr]?
      auswahl_aufheben sortier\\p{L}*_umkehren details_schließen \\p{L}*(?:adresse|id|link|name|pfad|referenz|text|url|wert)_kopieren beschreiben
      (?:mehr|diff|ältere|frühere|ganze|weitere)_(?:[\\p{L}\\d]+_)?laden nach_(?:oben|unten)_erweitern
      (?:ge|er|be|ver)\\p{L}+e_(?:\\p{L}+_)?(?:ausblenden|einbeziehen) wert_ausschließen an_fenster_anpassen
      groß-/kleinschreibung_beachten (?:auf|aus|ein|zu)klappen alle_auswählen in_(?:neuem_)?\\p{L}+_öffnen`)}`,
    `(?:^| )${anyOf('filter sortierung spalten? suche zoom')} (?:\\p{L}+ )?${anyOf('entfernen hinzufügen')}`,
    `(?:^| )${anyOf(`\\p{L}*ansicht \\p{L}*bereich dashboard feed \\p{L}*diagramm filter legende \\p{L}*menü seitenleiste
      spalten? suche zeitraum zoom`)} (?:\\p{L}+ )?${anyOf(`aktualisieren ändern anwenden aufheben schließen
      übernehmen wechseln \\p{L}*verschieben zurücksetzen ${GERMAN_VIEWERS}`)}`,
    `(?:^| )${anyOf('antworten inhalt(?:sverzeichnis)? \\p{L}*kalender auswahl datum details (?:\\p{L}+-)?\\p{L}*änderungen gruppen? kommentare konversation legende liste reihe thread unterhaltung unterseiten zeilen? zweig')} (?:\\p{L}+ )?${anyOf(GERMAN_VIEWERS)}`,
    `^(?:tag|(?:aus|ein)blenden|erweitern|(?:alle )?filter löschen|neu laden|vergrößern|verkleinern)$`,
  ],
  states:
    /^(?:(?!\p{L}*(?:icht|iet|ät|[hk]eit|schaft|ust)$)(?:nicht )?(?:\p{L}{0,8}ge\p{L}{2,}t|\p{L}+iert|(?:be|ent|er|ver)\p{L}+t)|veröffentlicht|(?:ab)?geschlossen|angenommen|bereit .+|fertig|gewonnen|verloren|a[bn]wesend|erreichbar|kein \p{L}+|nächste[rs]? (?:phase|schritt|status)|stumm|nicht stören|unsichtbar|verfügbar)$/u,
  answers:
    /^(?:a(?:n|us)|hilfreich|immer|ja|jetzt|nein|nie|vielleicht|weiter|später|ich .+|(?:na )?klar|(?:.+ )?noch ?(?:ein)?mal)$/u,
  isOrder(text, original) {
    if (
      /^(?:neu(?:e[rs]? (?:\p{L}+|[\p{L}-]+(?<![ns])))?|jetzt .+|neustart|abbruch|stopp|not-?aus\p{L}*|rückgängig|\p{L}*(?<!lese|dunkel|nacht|vollbild)modus)$/u.test(
        text,
      )
    )
      return true;
    if (GERMAN_IMPERATIVE.test(text)) return true;
    const words = original.split(/[^\p{L}\p{N}(-]+/u).filter(Boolean);
    return words.some((word, at) => {
      const lower = word.toLowerCase();
      if (!/\p{L}{2}(?:en|ern|eln)$/u.test(word) || GERMAN_OTHERS.test(lower)) return false;
      // An adjective comes before its noun. A verb has a capital only if it comes first.
      const following = words.slice(at + 1).find((each) => !/^\d+$/.test(each));
      if (/^\p{Lu}/u.test(following ?? '')) return false;
      const isPlural = GERMAN_PLURALS.test(lower) && !GERMAN_PREFIXED.test(lower);
      return /^\p{Ll}/u.test(word) || ((at === 0 || at === words.length - 1) && !isPlural);
    });
  },
};

/** What may come before a French verb. */
const BEFORE_INFINITIVE =
  /^(?:(?:se|me|vous|nous|le|la|les|ne|plus|pas|tout|tous|toutes|y|en) |[smtl]['’])+/;
/** Without the endings that only nouns have. */
const INFINITIVE =
  /^(?!(?:dern|prem|calendr|doss|fich|courr|particul|atel|cah|pap|chant|quart)ier$|(?:janvier|février|hier|cluster|docker|worker)$)\p{L}*(?:er|ir|(?:[aeo]i?n|ou)dre|ettre|(?:[udtl]|cr)ire|clure|ivre|ompre|ore)$/u;

const FRENCH_VIEWERS = `basculer replier déplier actualiser agrandir avancer choisir développer élargir isoler masquer ouvrir rafraîchir reculer réduire sélectionner`;

const FRENCH: Grammar = {
  letters: /[éèêëàâçîïôûùœ]/i,
  shows: [
    `^${anyOf(`afficher(?!_(?:à|aux?|dans(?!_le_contexte)|sur)_) voir explorer parcourir rechercher(?!_et) chercher filtrer trier (?:re)?grouper(?!_(?!par_)) décrire comparer
      consulter en_savoir_plus trouver (?:dé)?zoomer inspecter expliquer masquer_les_\\p{L}+(?:é|u)e?s inclure_les_\\p{L}+_\\p{L}+(?:é|u)e?s exclure_(?:cette|la)_valeur
      ajuster_à_l.écran respecter_la_casse déplier replier
      tout_(?:afficher|voir) défiler aller_(?:à|aux?) retour(?!_arrière) retourner accéder lire charger_(?:\\d+|plus|le_diff|le_fichier|la_suite)
      effacer_la_sélection inverser_l.ordre fermer_les_détails copier_(?:la_(?:référence|valeur)|le_(?:chemin|lien|nom|texte)|l.(?:adresse|id|url)) sauter_(?:à|aux?) zoom ouvrir_dans suivre_les_journaux tout_(?:développer|déplier|réduire|replier) (?:développer|déplier)_vers`)}`,
    `^${anyOf('ajouter retirer supprimer')} (?:(?:l['’]|\\p{L}+ )){0,2}${anyOf('colonnes? filtres? recherche tri zoom')}`,
    `^${anyOf(`appliquer changer effacer(?!.*_colonne) fermer modifier réinitialiser ${FRENCH_VIEWERS}`)} (?:(?:l['’]|\\p{L}+ )){0,2}${anyOf(`
      affichage barre colonnes? diagramme filtres? graphique légende menu panneau période plage recherche tableau_de_bord tri vue zoom`)}`,
    `^${anyOf(FRENCH_VIEWERS)} (?:(?:l['’]|\\p{L}+ )){0,2}${anyOf(`calendrier sommaire tableau changements commentaires conversation dates? détails fichiers fil flux groupes? lignes? modifications liste pages réponses section sélection série`)}`,
    `^${anyOf('actualiser agrandir développer masquer réduire')}$`,
  ],
  names: [
    '^(?:charge|code|commit|contact|document|index|message|note|page|plan|service|test|type) (?:de|des|du|d.\\p{L})',
  ],
  states:
    /^(?!résumé$|\p{L}*(?:(?<!tra)ité|anté|auté|iété)$)(?:(?!année|durée|donnée|entrée|journée|portée)(?:non |pas )?\p{L}+ée?|perdue?|prête?(?: .+)?|muet(?:te)?|pas une? .+|(?:étape|phase) suivante|résolue?|réussie?|suivie?|traitée?|absente?|disponible|hors ligne|ne pas déranger)$/u,
  answers:
    /^(?:indésirable|jamais|maintenant|moi .+|je .+|non|oui|peut-être|plus tard|toujours|utile|d['’]accord|à nouveau|encore(?: .+)?)$/u,
  isOrder(text) {
    if (
      /^(?:nouveau|nouvel|nouvelle|mode(?! (?:lecture|nuit|plein écran|sombre))|arrêt|redémarrage)(?: |$)/u.test(
        text,
      ) ||
      text.endsWith(' maintenant')
    )
      return true;
    const [first = ''] = text.replace(BEFORE_INFINITIVE, '').split(/[^\p{L}-]+/u);
    // "Lancez le test", "Relance le test", "Vas-y"
    const isImperative =
      /^(?!chez|assez|rez)\p{L}{2,}ez$/u.test(first) ||
      /^(?!rendez-vous)\p{L}{2,}-(?:l[ae]|les|leur|lui|moi|y)$/u.test(first) ||
      /^(?!toute|entre|contre|comme|une)\p{L}{2,}e (?:l['’]|(?:la|les?|cette|ces?|un|une) )/u.test(
        text,
      );
    return isImperative || INFINITIVE.test(first);
  },
};

/**
 * Nouns that start something when they stand on a button, as in "Full backup". What follows only says of
 * what: "Restart der Pods". "Last backup" and "Backup history" are shown.
 */
const STARTS = new RegExp(
  `^(?!(?:last|latest|previous|recent|next|letzte[rs]?|vorige[rs]?|nächste[rs]?) )(?:.*[ -])?${anyOf(`backup call deploy(?:ment)? failover hotfix
    merge reboot refund reset restart rollback shutdown snapshot
    \\p{L}*(?:abbruch|abschaltung|anruf|export|import|kündigung|löschung|neustart|sicherung|start|stopp|testlauf|weiterleitung|wiederherstellung)`)}(?: ${anyOf(
    'auf aus dans de[sr]? du for from in nach of to von vom zu[mr]?',
  )} .*)?$|^${anyOf(`annulation appel arrêt copie déploiement instantané redémarrage réinitialisation restauration sauvegarde suppression`)}(?: |$)`,
  'u',
);

const GRAMMARS: Readonly<Record<Language, Grammar>> = { en: ENGLISH, de: GERMAN, fr: FRENCH };
const SHOWS = anyPattern(Object.values(GRAMMARS).flatMap(({ shows }) => shows));
const GERMAN_SHOWS = anyPattern(GERMAN.shows);
const NAMES = anyPattern(Object.values(GRAMMARS).flatMap(({ names = [] }) => names));

const ALL = Object.keys(GRAMMARS) as Language[];

/**
 * A question asks for information. "Import is slow" is a title, and "POST /pay" the name of a request.
 */
const SENTENCE =
  /^\p{L}[^ ]* (?:is|are|was|were|has|fails|doesn.t|can.t|cannot|ist|sind|war|wird|schlägt|scheitert|est|sont|échoue)(?= )/iu;
const QUESTION =
  /^(?:who|what|why|how|when|where|which|wer|was|warum|wieso|wie|wann|wo|welche[rs]?|qui|que|quoi|pourquoi|comment|quand|où|quel(?:le)?s?)(?![\p{L}]).*\?$/iu;
const REQUEST = /^[A-Z]{3,7} \//;
/** Calendars show what is planned with its time: "Review the roadmap, 14:00 – 15:00". */
const TIME = /\d{1,2}(?:[:.h]\d\d| ?(?:[ap]m|h|uhr)(?!\p{L}))/u.source;
const EVENT = new RegExp(
  [
    `(?<!(?:at|for|on|to|auf|für|um|à|pour) )(?<!\\d)${TIME} ?(?:[–—-]|to|bis|à) ?${TIME}`,
    // What has run or happened has its time as well: "Deploy to staging 41 s".
    '(?<!\\b(?:after|every|for|in|nach|alle|après|dans|pendant) )\\b(?:\\d+ ?m(?:in)? )?\\d[\\d.,]* ?m?s$',
  ].join('|'),
  'iu',
);
/** Returns whether the words tell what is planned or has happened, with its time or in a sentence. */
export const isEvent = (words: string): boolean =>
  [EVENT, REQUEST, SENTENCE].some((each) => each.test(words));

const MONTH =
  '(?:jan|feb|mar|apr|may|june?|july?|aug|sept?|oct|nov|dec|january|february|march|april|august|(?:sept|nov|dec)ember|october|' +
  'mär|okt|dez|januar|februar|märz|mai|juni|juli|oktober|dezember|' +
  'janv|févr?|avr|juil|déc|janvier|février|mars|avril|juin|juillet|août|septembre|octobre|novembre|décembre)\\.?';
const WEEKDAY =
  '(?:\\p{L}{2,9}(?:day|tag|woch|di|manche)|(?:mon|tue|wed|thu|fri|sat|sun|mo|di|mi|do|fr|sa|so|lun|mar|mer|jeu|ven|sam|dim)\\.?)';
/** "December 21, Monday", "Montag, 21. Dezember 2026" or "Choose Monday, December 21st, 2026" */
const DAY = new RegExp(
  `^(?:choose |today, )?(?:${WEEKDAY},? )?(?:${MONTH} \\d{1,2}(?:st|nd|rd|th)?|\\d{1,2}(?:\\.|er|st|nd|rd|th)? ${MONTH})(?:,? \\d{4})?(?:,? ${WEEKDAY})?$`,
  'iu',
);
/** Returns whether the words are a day, as in a calendar. */
export const isDay = (words: string): boolean => DAY.test(words);

/** "+ Task" adds one. "+3 more" doesn't. */
const ADDS = /^[+➕]\s*\p{L}/u;
/** Programs, branches and versions have names without capitals and spaces. */
const IDENTIFIER =
  /^(?!(?:re|un|log|sign|roll|opt|check|shut|fail)-)[\p{Ll}\d]+(?:[-_./:@]+[\p{Ll}\d]+)+$/u;
/** Returns whether the words are such a name, perhaps with the number of what it contains. */
export const isIdentifier = (words: string): boolean => IDENTIFIER.test(words.replace(/ \d+$/, ''));
/** Another order may follow, as in "Show and restart". */
const PARTS = /[,;&+]|(?<!\s)\s+(?:and|then|or|und|oder|et|ou|puis)\s+/iu;

/**
 * Returns how the words of a control read: as an order to show something, as any other order, or as a
 * name. Without a language, they are an order if they are one in any of them.
 */
export function readWords(
  words: string,
  languages: readonly Language[],
): 'shows' | 'order' | 'name' {
  const possible = ALL.filter(
    (language) =>
      languages.length === 0 ||
      languages.includes(language) ||
      GRAMMARS[language].letters?.test(words),
  );
  const grammars = possible.map((language) => GRAMMARS[language]);
  if (isEvent(words) || isDay(words)) return 'name';
  // Without soft hyphens and other invisible characters.
  const parts = words.replace(/\p{Cf}/gu, '').split(PARTS);
  const readings = parts.map((part) => readPart(part.trim(), grammars, languages));
  const reading = (['order', 'shows'] as const).find((each) => readings.includes(each));
  return reading ?? (ADDS.test(words.trim()) ? 'order' : 'name');
}

function readPart(
  words: string,
  grammars: readonly Grammar[],
  languages: readonly Language[],
): 'shows' | 'order' | 'name' {
  if (QUESTION.test(words)) return 'shows';
  // Capitals everywhere don't show what is a noun.
  const original = /\p{Ll}/u.test(words) ? bare(words) : bare(words).toLowerCase();
  if (isIdentifier(original) || isEvent(original)) return 'name';
  const text = original.toLowerCase();
  // "Filter speichern" doesn't begin with the English verb.
  const isGerman =
    languages[0] === 'de' && !GERMAN_SHOWS.test(text) && GERMAN.isOrder(text, original, false);
  if (SHOWS.test(text) && !isGerman) return 'shows';
  if (NAMES.test(text)) return 'name';
  if (STARTS.test(text)) return 'order';
  return grammars.some(({ isOrder }) => isOrder(text, original, languages[0] === 'en'))
    ? 'order'
    : 'name';
}

/** These sort a column, or lead to the next page. */
const ARROW_AT_END = /[↑↓↕⇅⇵△▽›»→]\s*$/u;
/** Signs with which people vote for something, keep it or tick it off. */
const VOTE = /^(?:[☆★⭐♡♥❤👍👎☐☑☒]|[▲△⬆+]\s*\d|[^\p{L}\d]+$)/u;
/** Letters of other scripts. Nobody knows what these words mean. */
const OTHER_SCRIPT = /[^\p{Script=Latin}\P{L}]/u;
/** Where a record goes: "→ In review", "In den Papierkorb". */
const GOES_TO =
  /^(?:awaiting|ready|im|in|into|to|zur|zum|en|à|au|dans) (?!.*(?:last|letzten|derni))/iu;

/** Where a calendar leads. */
const PAGES =
  /^(?:earlier|last|next|previous|nächste[rns]?|letzte[rns]?|vorherige[rns]?|vorige[rns]?) \p{L}+$|(?:next|previous|nächsten?|vorherigen?) (?:page|seite)(?!\p{L})|page (?:suivante|précédente)|^\p{L}+ (?:dernière?|précédente?|prochaine?|suivante?)$/iu;
/** Returns whether an icon with that name turns a page. In place of an icon, "Next week" is a delay. */
export const turnsPage = (name: string): boolean => PAGES.test(name);

/** Buttons with a time that isn't over yet put something off until then. */
const LATER =
  /^(?:(?:for|für|pendant) )?\d+ (?:minutes?|hours?|days?|weeks?|minuten?|stunden?|tage?|wochen?|heures?|jours?|semaines?)$|^(?:in|dans) (?:an?|eine[rm]?|une?|\d+) |^(?:until|tomorrow|this weekend|dieses wochenende|ce week-end|next (?:week|[a-z]+day)|bis|morgen|nächsten? (?:woche|[a-z]+tag)|jusqu|demain|la semaine prochaine|[a-z]+di prochain)/iu;

/**
 * Returns whether the words are an answer, a state or a delay, such as "No", "Approved" or "1 hour". On
 * a button, they are what it sets.
 */
export const isAnswer = (words: string, languages: readonly Language[]): boolean =>
  !ARROW_AT_END.test(words) &&
  (VOTE.test(words) ||
    OTHER_SCRIPT.test(words) ||
    GOES_TO.test(bare(words)) ||
    LATER.test(bare(words)) ||
    isState(words, languages) ||
    languages.some((language) => GRAMMARS[language].answers.test(bare(words).toLowerCase())));

/** Returns whether the words are what a record can be, such as "Approved". */
const isState = (words: string, languages: readonly Language[]): boolean =>
  languages.some((language) => GRAMMARS[language].states.test(bare(words).toLowerCase()));

/** Returns the words without signs around them. */
const bare = (words: string): string =>
  words.replace(/^\((.*)\)$/u, '$1').replace(/^[^\p{L}\p{N}]+|[^\p{L}\p{N})]+$/gu, '');
