/*
 * Decides from its nouns whether a label names something that tools show, or a piece of the data
 * that records consist of. A label is first cut down to one head noun for each language, the last
 * word for English and German and the first for French, and that noun has to match a whole-word
 * pattern. The narrower check uses the view patterns of all languages. The wider one starts with
 * that check, then adds the data patterns of the page's languages and a few that read the whole
 * phrase. Patterns and labels both pass through `plain`, so they have to be compared in that form.
 */
import type { Language } from './languages.ts';
import { plain } from './writeWords.ts';

/** Returns a pattern for single words, without accents. */
const word = (...patterns: readonly string[]): RegExp =>
  new RegExp(`^(?:${plain(patterns.join('|').replace(/\s+/g, '|'))})$`, 'u');

/** What tools show. Many of these nouns are made from a verb, but pressing them does nothing. */
const VIEWS: Readonly<Record<Language, RegExp>> = {
  // Also for the words that German and French have in common with English.
  en: word(
    `activity analytics answers backlog board calendar changelog changes charts? comments? commits dashboards? details diff events? feed files? graph headers help
    histor(?:y|ies) info legend logs? members messages? metrics notes? output overview participants people properties replies reports? results? roadmap rules runbook
    schedule settings source stats statistics status summary table tests threads? timeline traces? usage views?`,
    `(?:a[ck]|aggrega|anima|annota|appli[ck]a|associa|attribu|automa|cal[ck]ula|classifica|colle[ck]|[ck]ondi|[ck]onfigura|conne[ck]|consomma|consump|conversa|[ck]orrela|defini|descrip|dire[ck]|distribu|do[ck]umenta
    dura|educa|estima|evolu|excep|explana|explica|factura|fragmenta|fun[ck]|genera|informa|instru[ck]|integra|intera[ck]|introduc|inven|investiga|limita|loca|men|motiva|naviga|no|notifi[ck]a|observa
    opera|op|organi[sz]a|parti|popula|posi|predic|presenta|produ[ck]|proje[ck]|ques|rea[ck]|recommenda|rela|reparti|ventila|resolu|reten|rota|satura|se[ck]|segmenta|sele[ck]|simula|situa|spe[cz]ifi[ck]a|sta|subscrip|tradu[ck]|transa[ck]|transcrip|transla|
    utili[sz]a|varia|viola|visuali[sz]a)tion(?:s|en)? (?:dimen|dis[ck]us|exten|mis|permis|preci|previ|ses|ver)sion(?:s|en)? region(?:s|en)?`,
    `(?:agree|announce|argu|assess|attach|compart|depart|de|docu|[ée]l[ée]|environ|equip|experi|frag|instru|invest|manage|measure|mo|require|seg|state)ments?`,
  ),
  de: word(
    `\\p{L}*(?:aktivität(?:en)?|angaben|anhänge|antworten|bericht|dateien|daten|diagramm|dokumente|ergebnisse|hilfe|hinweise|historie|inhalt|kalender|kennzahlen|kopfzeilen
    kommentare|kosten|liste|mitglieder|nachrichten|personen|protokolle?|quelltext|tabelle|teilnehmer|übersicht|verlauf|vorgänge|vorschau|zeitleiste)`,
    // "Testumgebung", but not "Wiederherstellung" and "Weiterleitung".
    `(?:(?!gegen|krank|über|unter|weiter|wieder|zurück)\\p{L}{4,})?(?:abbild|abdeck|abrechn|abteil|änder|anforder|ankündig|anleit|anmerk|anweis|anwend|auflist|aufschlüssel|aufstell|aufzeichn|ausführ|auslast|auswert|auswirk|bedeut|beding|begrenz|begründ
    belast|beleg|bemerk|beobacht|berechn|berechtig|beschreib|besprech|bestell|beurteil|bezeichn|bezieh|buch|darstell|einführ|einleit|einschätz|einschränk|einstell|entscheid|entwickl|erfahr|erklär|erläuter|erwähn
    erweiter|fass|forsch|glieder|gruppier|kenn|leist|liefer|mein|meld|mess|mitteil|nachricht|neuer|nutz|ordn|plan|protokollier|rechn|regel|richt|samml|schätz|schul|sitz|steuer|stör|übersetz|überwach|umgeb|unterbrech|unterhalt
    unterstütz|veranstalt|verbind|vergüt|verknüpf|vernetz|verschlüssel|versionier|verteil|verwalt|verwend|verzöger|voraussetz|währ|warn|werb|zeichn|zeit|zusammenfass|zuordn|gegenüberstell)ung(?:en)?`,
  ),
  fr: word(
    `activités? affichage aide aperçu avantage calendrier changements chronologie commentaires couverture données? en-têtes événements? fichiers? fil graphiques? historique
    image journa(?:l|ux) langage membres message métriques modifications page participants? pourcentage rapports? réponses? résultats? résumé statistiques stockage tableau usage`,
    `(?:abonne|avertisse|bâti|classe|comporte|départe|emplace|engage|environne|équipe|événe|fonctionne|mouve|règle|rende|renseigne|supplé|traite)ments?`,
  ),
};

/** What records and lists consist of. Tools show that as well, but some of it is also an answer in a poll. */
const DATA: Readonly<Record<Language, RegExp>> = {
  en: word(
    `about account agenda alias amount appearance architecture argument attribute audit author availability average axis balance bars? benchmark billing body bottom branch breakdown browser bucket budget
    caption catalog(?:ue)? category cause chain channel chapter chat checklist cluster code column comparison component console consumption contents? context conversation cost count counter country coverage cpu curve customer
    data database date definition dependency depth description device diagram difference digest directory disk domain duration element endpoint entry event everything example excerpt
    family feature field figure file filter flow folder forecast format frame frequency funnel gallery glossary grid group hash health heatmap height hierarchy histogram host
    identity impact inbox insight instance interface interval inventory item json keyboard kind language latency layer layout leaderboard length level library lifecycle limit line lineage link list load location
    manifest map margin matrix maximum median memory metadata method minimap minimum minute model module month name namespace network node number object option order organi[sz]ation origin outline
    package page panel paragraph parameter parent part path pattern payload peak percentile performance period person picture place plan point policy pool position posture preview price process product profile progress project property protocol
    quality quantity quarter query queue quota range ranking rate ratio raw reach readme recipient record recording reference region relevance repository request requester resource response revenue risk roadmap role root route row runtime
    sample schedule schema scope score screenshot section sector segment selection sender sensor series server session sidebar signal site size slice snippet space spectrum speed spending stack storage stream structure style subject sum symbol syntax
    taxonomy tenant text theme threshold throughput thumbnail time timestamp title top topic topology total tr(?:a|e)e? trail trace traffic transcript trend type unit uptime url user utili[sz]ation
    value variable variant vendor video vocabulary volume waterfall week weight width wiki workflow workload xml yaml year zone`,
  ),
  // "Passwort" and "Export" aren't places, nor is "Start" a kind of something.
  de: word(
    `(?!\\p{L}*(?:abbild|export|kennwort|passwort|start)$)\\p{L}*(?:abhängigkeit|abschnitt|adresse|achse|aktion|ansicht|anteil|anzahl|architektur|art|aufruf|ausgabe|ausschnitt|auslastung|autor|balken|baum|bereich|bestand|betreff|bibliothek|bild|breite|blatt|block|browser|eingang|entwürfe|newsletter
    chronik|code|dauer|datei|datenbank|datum|details?|diagramm|durchschnitt|ebene|einheit|eintrag|element|entwicklung|ereignis|ergebnis|familie|feld|fluss|form|format|fortschritt|galerie|gebiet|gerät|geschwindigkeit|gewicht|gliederung|grafik|grenze|größe|gruppe
    häufigkeit|herkunft|hierarchie|höhe|host|identität|index|inhalt|instanz|intervall|inventar|jahr|json|kanal|kapitel|karte|katalog|kategorie|kette|klasse|knoten|komponente|konsole|kontext|konto|kunde|kurve|land|länge|latenz|leistung|linie|marge|manifest
    mandant|matrix|menge|maximum|merkmal|methode|minimum|modell|modul|monat|muster|name|netz(?:werk)?|nummer|nutzer|objekt|ordner|ordnung|organisation|ort|paket|parameter|person|pfad|plan|platz|position|preis|produkt|produktlinie|profil|projekt|prognose|protokoll|prozess|punkt
    qualität|quartal|quelle|quote|rahmen|rang|raster|rate|referenz|region|reichweite|reihe|reihenfolge|ressource|risiko|rolle|route|schema|schicht|schnittstelle|schwelle|schwellwert|segment|seite|selektion|server|sitzung|skala|spalte|speicher|spitze|sprache|spur|stack|standort
    statistik|stelle|stempel|strecke|struktur|summe|symbol|syntax|tabelle|tempo|text|thema|titel|transkript|treffer|trend|typ|überblick|umfang|umsatz|unterschied|ursache|ursprung|variable|verbrauch|verfügbarkeit|verkehr|verzeichnis|video|volumen
    warteschlange|weg|woche|wurzel|zahl|zeichen|zeile|zeit|zeitraum|ziel|zone|zusammenhang|zweig|zyklus)(?:e[ns]?|n|s)?`,
    `\\p{L}*(?:akt|[aeu]nt|[au]rt|ekt|fall|grund|punkt|satz|schritt|stand|wert)e \\p{L}*(?:fälle|gründe|räume|sätze|stände|bilder|felder|länder|konten|themen|werte)`,
  ),
  fr: word(
    `agenda analyse apparence arborescence architecture attribut audit auteur axe bande barre bas? base bibliothèque branche budget calcul calendrier carte catalogue catégorie centre chaîne champ chapitre charge chemin chiffre chronologie classe client code colonne comparaison compte composant consommation console contenu coordonnées contexte conversation coût courbe
    date débit définition dépendance description détail diagramme différence discussion disponibilité disque domaine dossier durée écart échantillon élément en-tête ensemble entrée espace état étendue évolution exemple extrait famille fichier fil file flux format fréquence galerie gamme graphe grille groupe
    haut hauteur hiérarchie histogramme horodatage hôte identité index instance intervalle inventaire langue largeur latence légende lieu ligne liste manifeste marge matrice mémoire méthode modèle module mois motif moyenne nom nombre numéro objet ordre organisation origine page panneau paquet paramètre partie part pays performance période personne pile piste plan planning point position
    prix processus produit profil profondeur progression projet propriété propriétaire protocole prérequis qualité quantité quota rang raccourcis? rapport ratio recherche référence région réseau requête ressource risque rôle route santé schéma section segment sélection sens? serveur session seuil site source sommaire sortie structure sujet symbole taille taux temps tendance texte thème titre total trace trafic transcription trimestre type
    annexe annotation appareil capacité cible condition contrainte couche délai demandeur densité destinataire devise échéance échelle écran exigence expéditeur facteur fenêtre feuille filtre fonction fuseau glossaire impact indicateur infos? intégralité jalon jauge jeu lecture lien limite
    localisation médiane menu mesure miniature montant nature navigateur nœud occurrence onglet palier parcours pic pièce portée procédure provenance puissance question récapitulatif rendu rubrique série solde synthèse tableau tâche tarif température terme ticket tranche variation voisin
    unité utilisateur valeur variable variante vidéo vitesse vocabulaire volume vue zone`,
  ),
};
/** How lists are narrowed or arranged: "By person", "Only mine", "Earlier incidents". */
const LISTS =
  /^(?:newest|latest|neueste|derni(?:er|ere))$|^unread$|^ungelesen|^non lus?$|^(?:all|alle|tou(?:s|tes)|more|weitere|autres|other|by|per|only|earlier|older|newer|similar|related|top|nach|pro|nur|fruhere|altere|neuere|ahnliche|verwandte|par|seulement) |^(?:most|meiste|plus de|(?:le|la|les) plus) |.(?: first| only| zuerst| d['’]abord| uniquement| seulement| precedente?s)$/iu;
/** An English or French plural. */
const PLURAL = /^\p{L}+(?<!weg)(?<!fall)[^aisu\P{L}]s$|^\p{L}+(?:[ae]ux|[ei]es)$/iu;

/** "Last backup" only shows it. */
const PAST =
  /^(?:(?:last|latest|previous|recent|current|letzte|vorige|vorherige|neueste|aktuelle|dernier|precedent|actuel)\p{L}* |.* (?:precedente?|actuelle?)$)/iu;
/** What follows only says whose it is or what it is about: "Historique de la page", "Sicherung der Daten". */
const OF =
  / (?:about|during|for|from|of|to|aus|der|des|fur|wahrend|von|vom|zu[mr]?|de|du|pendant|pour|par|sur|a|au) .*| d['’].*/u;

/** Returns the nouns that say what it is. In French, that comes first. */
function headsOf(words: string): Readonly<Record<Language, string>> {
  // The order of these steps matters. `OF` is written in small letters and without accents, and
  // has no flag to ignore case, so it can only cut the rest of a phrase after `plain` and
  // `toLowerCase`. "Historique de la page" becomes "historique de la page" and then "historique".
  // Splitting at whatever is neither a letter nor a hyphen also drops numbers, so "Block 7" leaves
  // just "block". Hyphens stay for now, because the French head needs them and the other one is
  // split at them below.
  const parts = plain(words)
    .toLowerCase()
    .replace(OF, '')
    .split(/[^\p{L}-]+/u)
    .filter(Boolean);
  // "Build-Verlauf", but not "En-têtes"
  const [first = '', last = ''] = [parts[0], parts.at(-1)?.split('-').at(-1)];
  // For "Test report", English and German get "report" and French gets "test". For
  // "Build-Verlauf", the shared head is "verlauf", while the French one stays "build-verlauf".
  // "En-têtes" has to stay whole for French, since the pattern lists it with its hyphen. Without
  // any letters, the defaults make all three heads empty, and an empty head matches nothing, since
  // each alternative in `VIEWS` and `DATA` needs at least one letter.
  return { en: last, de: last, fr: first };
}

/**
 * `Object.keys` returns plain strings, hence the cast. It holds because `VIEWS` is typed as a
 * record with a key for each `Language`, so a language added to that type needs a pattern there
 * and then turns up here by itself.
 */
const ALL = Object.keys(VIEWS) as Language[];

/** Returns whether the words name what tools show, such as "Test report". */
export function namesView(words: string, languages: readonly Language[]): boolean {
  // The heads differ by language, so a pattern must be tested against the head of its own
  // language. The French case below is the one deliberate exception to that.
  const heads = headsOf(words);
  // French shares many nouns with English, but puts them first. In "Configuration avancée", the
  // English head is "avancee", which matches nothing, and the French pattern doesn't list
  // "configuration". Testing the English pattern against the French head finds it. This is limited
  // to pages with French, because in an English label the first word often only describes the noun
  // after it.
  const isFrench = languages.includes('fr') && VIEWS.en.test(heads.fr);
  // All languages are tried here, whatever the page's languages are. "Historique de la page" is a
  // view on an English page too, through its French head "historique". The `languages` parameter
  // thus only decides about the exception above, and an empty list still lets views be recognised.
  return isFrench || ALL.some((language) => VIEWS[language].test(heads[language]));
}

/** Returns whether the words name what tools show, or any of the data that records consist of. */
export function namesData(words: string, pageLanguages: readonly Language[]): boolean {
  // Whatever `namesView` accepts is accepted here as well, so this is the wider of the two checks.
  // "Order value" shows the difference: "value" isn't among the views, but on an English page it
  // matches `DATA.en`. These heads serve the plural and data patterns, while `namesView` works out
  // its own from the same words.
  const heads = headsOf(words);
  // "Appel vidéo" isn't a video.
  const isFrench = pageLanguages.includes('fr') && /[éèêàâçîôûùœ]/i.test(words);
  // An accent on a page with French takes the label out of the reach of the other data patterns.
  // With French and English, "Appel vidéo" has the heads "appel" and "video", and `DATA.en` would
  // accept the second. Narrowed to French, only "appel" counts, which `DATA.fr` doesn't list, so
  // the result is false. The accent has to be looked for in the original words, since `plain`
  // removes it. The narrowing doesn't change what `namesView` returns, as French is in the list
  // either way.
  const languages: readonly Language[] = isFrench ? ['fr'] : pageLanguages;
  // One match is enough, and the patterns have no global flag, so `test` keeps no position between
  // calls. `PAST` and `LISTS` need the whole phrase, because they look at the words around the
  // noun: "Letzte Sicherung" is accepted for its first word, though "sicherung" is in no table.
  // The English plural applies on any page: "deployments" matches, but "access" doesn't, because
  // an "s" before the last letter is excluded. The French plural and `DATA` depend on `languages`,
  // so with an empty list they add nothing.
  return (
    namesView(words, languages) ||
    PAST.test(plain(words)) ||
    LISTS.test(plain(words)) ||
    PLURAL.test(heads.en) ||
    languages.some(
      (language) =>
        DATA[language].test(heads[language]) || (language === 'fr' && PLURAL.test(heads.fr)),
    )
  );
}
