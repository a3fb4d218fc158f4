import { ALSO_NOUNS, isEnglishVerb } from './englishVerbs.ts';
import type { Language } from './languages.ts';

/** Returns a pattern for any of these words. An underscore stands for a space. */
const anyOf = (words: string): string =>
  `(?:${words.trim().split(/\s+/).join('|').replaceAll('_', ' ')})(?![\\p{L}\\p{N}-])`;

const FILTERS = 'columns? filters? sort(?:ierung|ing)? spalten? colonnes? filtres? tri';
/** Ways to look at a page. */
const VIEWS = `${FILTERS} affichage barre charts? diagramme font graph(?:ique)? layout legende? légende menu navigation page_size panel
  panneau range period période plage recherche results? search seitenleiste sidebar suche time_?(?:line|range|zone) view vue whitespace zoom
  \\p{L}*(?:ansicht|bereich|diagramm|menü|zeitraum)`;
/** Verbs that only show something. Those before a colon have to name one of the words behind it for that. */
const SHOWS = new RegExp(
  `^(?!(?:clear|refresh|reload|reset) .*(?:cache|index))(?:${`
    (?:show|view|afficher|anzeigen)(?!_(?:as|auf|aux?|für|for|on|sur|to|à)_) (?:open|öffnen|ouvrir)(?!.*_wieder|_(?:an?|eine?|une?)_)
    (?:collapse|enlarge|expand|(?:max|min)imi[sz]e|erweitern|(?:vergröß|verklein)ern|agrandir|développer|réduire)(?!.*_(?:cluster|\\d+_[gmt][bo]|dis[kq]|instance|speicher\\p{L}*|storage|volume))
    back(?!_up|_to_(?!.*s$|(?:the_)?(?:list|main|overview|search|start|table|today|top))) blame browse compare describe drill explore find filter fit fold(?!_into) follow_(?:logs|output) (?:enter|exit)_full go_(?:back|to)
    (?:group|order|break_down)_by highlight inspect jump learn match_case preview read(?!_all) re(?:fresh|load)(?:_page)?$ scroll search see skip_to sort tail
    unfold wrap zoom (?:compact|display)$ ansehen anwenden$ aufrufen beachten blättern einblenden einsehen erfahren erklären erkunden filtern finden gehen gruppieren help
    \\p{L}*klappen lesen list lister scrollen sortieren? springen (?:durch|unter)?suchen umbrechen vergleichen zeigen zoomen zurückkehren accéder
    (?:actualis|rafraîch)[ei]r$ aller chercher comparer consulter examiner défiler déplier explorer filtrer grouper inspecter lire parcourir rechercher replier
    retour(?:ner)?_(?:à|aux?|sur) savoir trier trouver voir zoomer;
    apply change clear(?!_column) close decrease increase move refresh reload reset shift switch_to toggle aktualisieren ändern anwenden aufheben
    schließen übernehmen umschalten verschieben wechseln zurücksetzen actualiser appliquer basculer changer effacer fermer réinitialiser: ${VIEWS};
    choose display hide pick select auswählen ausblenden choisir masquer sélectionner: ${VIEWS} all \\p{L}{2,}(?:s|ed);
    add edit remove entfernen hinzufügen löschen ajouter modifier retirer supprimer: ${FILTERS};
    load laden charger: \\d+ all older newer earlier previous next more diff full précédente?s? ältere frühere weitere mehr neu plus suite;
    copy kopieren copier: add?resse? chemin clé code command digest empreinte hash id(?:entifiant)? key lien link as_(?:csv|curl|json|markdown|text) \\p{L}*nummer name nom num(?:ber|mer|éro) path \\p{L}*pfad permalink message nachricht r[ée]f[ée]rence sha texte? url value
    valeur wert schlüssel query statement (?:to|in|dans)_.*(?:clipboard|zwischenablage|presse.papiers?)`
    .split(';')
    .map((row) =>
      row.split(': ').map(anyOf).join(" (?:(?!(?:d[eu]|from|of|to) )[\\p{L}\\d]+[ '’-]){0,3}"),
    )
    .join('|')})`,
  'u',
);
/** What starts something without a verb. */
const STARTS = new RegExp(
  [
    // "Full backup", "Restart der Pods", but not "Last backup" or "Backup history"
    `^(?!(?:last|latest|previous|recent|next|letzte|vorige|nächste)[rs]? )(?:.*[ -])?${anyOf(`
      backup (?<!on-)call deploy(?:ment)? failover merge reboot refund reset restart rollback shutdown snapshot
      \\p{L}*(?:abbruch|abschaltung|aktualisierung|aktivierung|anruf|bearbeitung|export|import|kündigung|löschung|sicherung|start|stopp|stornierung|testlauf)
      \\p{L}*(?:weiterleitung|wiederherstellung)`)}(?:$| (?:auf|aus|dans|de[rs]?|du|for|from|nach|of|to|von|zu[mr]?) )`,
    `^${anyOf(`activation ajout annulation appel arrêt connexion copie déconnexion déploiement désactivation duplication instantané mise_(?:à|en) mode_maintenance
      nouveau nouvel nouvelle redémarrage réinitialisation remboursement résiliation restauration sauvegarde suppression jetzt not-?aus\\p{L}* rückgängig`)}`,
    // "New user" creates one, "New users" counts them.
    '^new(?!\\p{L}| .*[^su]s$)|^neu(?:$|e[rs]? (?:\\p{L}+|[\\p{L}-]+(?<![ns]))$)',
    // "Hand over", "Log in", "Next step: deploy", "Vas-y"
    '^[a-z]+ (?:(?:off|out|over|up|down|into|onto)\\b|(?:in|on)$)|^next\\b.{0,20}:|^(?!rendez-vous)\\p{L}{2,}-(?:l[ae]|les|leur|lui|moi|y)$',
    // "Hand to carrier", "Pick as winner"
    '^(?!access|how|link|path|time|wh\\p{L}+)[a-z]{2,} (?:as|to) ',
    '. (?:now|maintenant)$|(?:lost|maintenance|read-only|safe) mode$|(?:wartungs|notfall|verloren-)modus$|^mode perdu$',
  ].join('|'),
  'u',
);

/** Letters that the other languages here don't have. */
const LETTERS = { en: /^$/, de: /[äöüß]|(?<=\p{L}{3}[^aeio])en$/iu, fr: /[éèêëàâçîïôûùœ]/i };
const answers = (words: string): RegExp => new RegExp(`^${anyOf(words)}$`, 'u');
/** What people answer, and what a record can be. On a button, that is what it sets. */
const ANSWERS: Readonly<Record<Language, RegExp>> = {
  en: answers(`(?!advanced|detailed|nested|related|stacked|unified|\\p{L}*glied)(?:not_)?\\p{L}{2,}[^e\\P{L}]ed .+ed_it (?:follow|watch)ing done in_progress
    maintenance to_do ready(?:_.+)? (?:closed_)?(?:lost|won) (?:known|paid|sent|sold)_.*[^s] not_really still_.+ everyone (?:higher|lower)_.+ away busy not_an?_.+ next_(?:phase|stage|state|status|step) do_not_disturb invisible o(?:n|ff)(?:line)?
    out_of_office spam junk always helpful later maybe never no now ok okay yep yes will_.+ (?:.+_)?again (?:me|i(?:['’]\\p{L}+)?)_.+ can['’]?t_.+ looks_.+ false_alarm
    (?:(?:batch|bulk|mass)_)?(?:approval|cancellation|deletion|payment)`),
  de: answers(`(?!\\p{L}*(?:icht|echt|amt|ort|urt|iet|ät|[hk]eit|schaft|ust)$)(?:nicht_)?(?:(?:be|ent|er|ver)\\p{L}{2,9}t|\\p{L}+iert)
    (?!\\p{L}*(?:icht|echt|amt|urt|iet|ät)$)(?:nicht_)?(?:ab|an|auf|aus|ein|frei|zu|zurück)?ge\\p{L}{2,9}t veröffentlicht (?:ab|aus|ein)?geschlossen angenommen
    bereit_.+ fertig gewonnen verloren a[bn]wesend erreichbar keine?_\\p{L}+ (?:.+_)?nächste[nrs]?_(?:phase|schritt|status) stumm nicht_stören unsichtbar verfügbar
    a(?:n|us) hilfreich immer ja jetzt nein nie noch_.+ (?:höhere|niedrigere)_.+ bekannte[rs]?_.+ passt_.+ eher_nicht ganz_nach_oben voll_.+t vielleicht weiter später favorit gefällt_mir ich_.+ .+_ich (?:na_)?klar (?:.+_)?noch_?(?:ein)?mal nach_(?:ganz_)?(?:oben|unten) als_standard \\p{L}*zahlung`),
  fr: answers(`(?!résumé$|\\p{L}*(?:(?<!tra)ité|anté|auté|iété)$|année|durée|donnée|entrée|journée|portée)(?:non_|pas_)?\\p{L}+ée? perdue? muet(?:te)?
    prête?(?:_.+)? pas_une?_.+ (?:étape|phase)_suivante résolue? réussie? suivie? traitée? absente? (?:in)?disponible \\p{L}+_connue? .+_(?:inf|sup)érieure? c['’]est_.+ pas_vraiment tout_le_monde (?:ex|in)clue? muet_.+ favori hors_ligne ne_pas_déranger indésirable
    jamais maintenant moi_.+ je_.+ j['’]aime non oui peut-être plus_tard toujours(?:_.+)? utile d['’]accord à_nouveau encore(?:_.+)? paiement`),
};

/** What may come before an English verb. */
const BEFORE_VERB =
  /^(?:(?:also|always|auto|batch|bulk|do|don.?t|emergency|factory|force|hard|just|machine|manual|partial|full(?! screen)|let.?s|never|not|now|one-click|permanently|please|quick|safe|safely|soft|then|to)[ -])+/;
/** What a record has. No order is about that: "Order value", "Build logs", "Block 7". */
const PROPERTY = new RegExp(
  `^(?:label|licen[cs]e|queue)$|(?:^| )(?:#?\\d+$|${anyOf(`(?<=_)agents? amount analy\\w+ artifacts balance breakdown (?<=_)cases? code comments controls? counts? coverage dates?
    depth design details email (?<=_)errors? (?<=_)failures? fields? format graph headers? health histor(?:y|ies) id info(?:rmation)? insights json key levels? limits? list logs? map method
    name notes numbers? options? output overview phone plan policy preview prices? rates? reason reports requests results? roles (?<=_)ru(?:les|ns) settings size statistics status
    summary timeline title token total trace trail trends? types? url usage values? version view volume weeks? windows? yaml`)}$)`,
);

/** What no name of a property has, as in "Sign off the plan" */
const PHRASE = / (?:the|an?|my|your|all|off|out|to|as) /;

/** Nouns that end like a German verb, such as "Anfragen", but not like "Bezahlen". */
const GERMAN_NOUNS = new RegExp(
  `(?:ungen|ionen|[hk]eiten|täten|schaften|(?<!fr)[bdeghklnprst]ien|[ae]nten|(?<!gr)[ae]nzen|nisse|${anyOf(`adressen a[bn]fragen ansichten (?<!st|w)arten ausnahmen
    banken branchen domänen ebenen filialen firmen gaben gruppen kampagnen klassen (?<!e)iken knoten konten kunden (?<![hkp])lagen maschinen mengen minuten monaten
    nachrichten namen maßnahmen notizen personen phasen platten quellen regeln ressourcen schichten schlangen schwellen sprachen (?:ch|de|tt)stellen
    stunden summen tabellen themen typen übersichten umfragen unternehmen ursachen variablen verfahren volumen zeichen wochen zeilen zellen zonen
    (?<!^(?:ab|an|auf|aus|be|ein|ent|er|herab|herunter|hoch|nach|über|um|up|ver|vor|zer|zu|zurück))(?:daten|fragen|fristen|kosten|listen|reihen|rollen|routen|seiten|spalten|stufen|(?<!^)zahlen|zeiten)`)})$`,
  'u',
);
/** Other words with that ending, also in English. */
const GERMAN_OTHERS =
  /^(?:\p{L}{2,}ge\p{L}{3,}en|[dkms]?einen|wegen|\p{L}*(?:allen|diesen|jeden|ihren|unseren|offen|oben|unten|außen|neben|zwischen|gegen|morgen|gestern|ihnen|intern|extern|open|seen|screen|token|hidden|children|pattern|modern)|innen|ge(?:schlossen|laufen|lesen|sehen))$/u;
/** Imperatives end like adjectives, so they need an article, a particle or a usual verb. */
const GERMAN_IMPERATIVE =
  /^(?:\p{L}+n sie|\p{L}+e (?:den|die|das|dies\p{L}+|eine?n?)|\S*(?:[^r ]ier|entfern|führ|lösch|schick|schieb|schließ|send|speicher|sperr|start|stopp|teil|verschieb|veröffentlich)e)(?: |$)|^(?:\p{L}+e|brich|gib|nimm|wirf) (?:.* )?(?:ab|an|aus|ein|frei|fort|hinzu|hoch|los|neu|weiter|zurück)$/u;

/** Returns the German order in the text, if it contains an infinitive or begins with an imperative. */
function germanOrder(text: string, original: string): string | undefined {
  if (GERMAN_IMPERATIVE.test(text)) return text;
  const words = original.split(/[^\p{L}\p{N}(-]+/u).filter(Boolean);
  const isSmall = (word = ''): boolean => /^\P{Lu}/u.test(word);
  const verbs = words.filter((word, at) => {
    const lower = word.toLowerCase();
    if (!/\p{L}{2}(?:en|ern|eln)$/u.test(word) || GERMAN_OTHERS.test(lower)) return false;
    // An adjective comes before its noun. A verb has a capital only if it comes first.
    const next = words.slice(at + 1).find((each) => !/^\d+$/.test(each));
    if (next && !isSmall(next)) return false;
    return isSmall(word) || (!GERMAN_NOUNS.test(lower) && (at === 0 || !words.some(isSmall)));
  });
  const verb = verbs.find(isSmall) ?? verbs[0];
  return verb && [verb, ...words.filter((word) => word !== verb)].join(' ').toLowerCase();
}

/** What may come before a French verb. */
const BEFORE_INFINITIVE =
  /^(?:(?:faire|se|me|vous|nous|le|la|les|ne|plus|pas|tout|tous|toutes|y|en) |[smtl]['’])+/;
/** Without the endings that only nouns have, as in "fichier" and "calendrier". */
const INFINITIVE =
  /^(?!(?:(?:atel|cah|calendr|chant|clav|courr|dern|doss|escal|fich|financ|mét|pap|particul|prem|quart)ier|docker|owner|picker|tiroir|tracker|viewer|worker|janvier|février|hier|center|cluster|computer|filter|folder|footer|header|member|number|order|other|quarter|server|super|user)(?!\p{L}))\p{L}*(?:er|ir|(?:[aeo]i?n|ou)dre|ettre|(?:[udtl]|cr)ire|clure|ivre|ompre|ore)(?!\p{L})/u;
/** "Lancez le test", "Relance le test" */
const FRENCH_IMPERATIVE =
  /^(?!(?:chez|assez|rez|rendez|toute|entre|contre|comme|une)(?!\p{L}))(\p{L}{2,}e)(?:z(?!\p{L})|(?= (?:l['’]|(?:la|les?|cette|ces?|un|une) )))/u;

/** What a record or request is called, or what is planned or has happened. Verbs in there aren't orders. */
const TITLES: readonly RegExp[] = [
  /^(?:who|what|why|how|when|where|which|wer|was|warum|wieso|wie|wann|wo|welche[rs]?|qui|que|quoi|pourquoi|comment|quand|où|quel(?:le)?s?)(?!\p{L}).*\?$/iu,
  /^\p{L}\S* (?:is|are|was|were|has|fails|doesn.t|can.t|cannot|ist|sind|war|wird|schlägt|scheitert|est|sont|échoue) /u,
  // "POST /pay", "checkout-api 3"
  /^[A-Z]{3,7} \/|^(?!(?:re|un|log|sign|roll|opt|check|shut|fail)-)[\p{Ll}\d]+(?:[-_./:@]+[\p{Ll}\d]+)+(?: \d+)?$/u,
  // "Review the roadmap, 14:00 – 15:00", "Deploy to staging 41 s"
  /(?<!(?:at|for|on|to|auf|für|um|à|pour) )(?<!\d)\d{1,2}(?:[:.h]\d\d| ?(?:[ap]m|h|uhr))? ?(?:[–—-]|to|bis|à) ?\d{1,2}(?:[:.h]\d\d| ?(?:[ap]m|h|uhr))/iu,
  /(?<!\b(?:after|every|for|in|nach|alle|après|dans|pendant) )\b\d+(?:[.,]\d+)? ?m?s$/u,
];
/** Another order may follow, as in "Show and restart". */
const PARTS = /[,;&+]|(?<=e[lr]?n): |(?<!\s)\s+(?:and|then|or|und|oder|et|ou|puis)\s+/iu;

/** Returns the words without signs around them. */
const bare = (words: string): string =>
  /[\p{L}\p{N}](?:.*[\p{L}\p{N})])?/su.exec(words.replace(/^\s*\((.*)\)$/su, '$1'))?.[0] ?? '';

type Reading = 'shows' | 'order' | 'name';

/**
 * Returns how the words of a control read: as an order to show something, as any other order, or as a
 * name. That depends on their grammar, since every tool has its own words for what it starts. Without a
 * language, they are an order if they are one in any of them.
 */
export function readWords(words: string, languages: readonly Language[]): Reading {
  if (TITLES.some((each) => each.test(words))) return 'name';
  // Without invisible characters, and names in quotes.
  const parts = words.replace(/\p{Cf}|(?<=\p{L} )[“„«"].*?[”“»"]/gu, '').split(PARTS);
  const readings = parts.map((part) => readPart(part, languages));
  if (readings.includes('order')) return 'order';
  if (readings.includes('shows')) return 'shows';
  // "+ Task" adds one. "+3 more" doesn't.
  return /^\s*[+➕]\s*\p{L}/u.test(words) ? 'order' : 'name';
}

function readPart(part: string, languages: readonly Language[]): Reading {
  // Capitals everywhere don't show what is a noun.
  const original = /\p{Ll}/u.test(part) ? bare(part) : bare(part).toLowerCase();
  const text = original.toLowerCase();
  const english = text.replace(BEFORE_VERB, '');
  const french = text.replace(BEFORE_INFINITIVE, '').replace(FRENCH_IMPERATIVE, '$1r');
  const [first = ''] = english.split(/[^\p{L}-]/u);
  if (ALSO_NOUNS.has(first) && PROPERTY.test(text) && !PHRASE.test(text)) return 'name';
  const isIn = (language: Language): boolean =>
    languages.length === 0 || languages.includes(language) || LETTERS[language].test(part);
  const orders = [
    isIn('en') && isEnglishVerb(first, languages[0] === 'en') && english,
    isIn('de') && germanOrder(text, original),
    isIn('fr') && INFINITIVE.test(french) && french,
  ].filter((order) => typeof order === 'string');
  if (orders.some((order) => !SHOWS.test(order))) return 'order';
  if (orders.length > 0 || SHOWS.test(text)) return 'shows';
  return STARTS.test(text) ? 'order' : 'name';
}

/** These sort a column, or lead to the next page. */
const ARROW_AT_END = /[↑↓↕⇅⇵△▽›»→]\s*$/u;
/** What sets something in every language here. */
const SETS: readonly RegExp[] = [
  // Signs with which people vote for something, keep it or tick it off, and words that nobody can read
  /^(?:[☆★⭐♡♥❤👍👎☐☑☒]|[▲△⬆]\s*\d|\+\d+$|[^\p{L}\d]+$)|[^\p{Script=Latin}\P{L}]/u,
  // Where a record goes: "In review", "In den Papierkorb"
  /^(?:awaiting|ready|als|auf|im|in|into|to|weiter im|zur|zum|zurück (?:in|ins|auf|zum)|en|à|au|dans|par défaut|pendant) (?!venir|.*(?:last|letzten|derni|page|seite))/iu,
  // A time that isn't over yet, until which something is put off
  /^(?:(?:for|für|pendant) )?\d+ (?:min(?:ut\w+)?|hours?|days?|weeks?|stunden?|tage?|wochen?|heures?|jours?|semaines?)$|^(?:until|tomorrow|this weekend|dieses wochenende|ce week-end|next (?:week|[a-z]+day)|bis|morgen|nächsten? (?:woche|[a-z]+tag)|jusqu|demain|la semaine prochaine|[a-z]+di prochain)/iu,
];

/** Returns whether the words are an answer, a state or a delay. On a button, they are what it sets. */
export function isAnswer(words: string, languages: readonly Language[]): boolean {
  const text = bare(words).toLowerCase();
  if (ARROW_AT_END.test(words)) return false;
  if (SETS.some((each) => each.test(words) || each.test(text))) return true;
  return languages.some((language) => ANSWERS[language].test(text));
}
