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
    opera|op|organi[sz]a|parti|popula|posi|predic|presenta|produ[ck]|proje[ck]|ques|rea[ck]|recommenda|rela|resolu|reten|rota|satura|se[ck]|segmenta|sele[ck]|simula|situa|spe[cz]ifi[ck]a|sta|subscrip|transa[ck]|transcrip|
    utili[sz]a|varia|viola|visuali[sz]a)tion(?:s|en)? (?:dimen|dis[ck]us|exten|mis|permis|preci|previ|ses|ver)sion(?:s|en)? region(?:s|en)?`,
    `(?:agree|announce|argu|assess|attach|compart|depart|de|docu|[ée]l[ée]|environ|equip|experi|frag|instru|invest|manage|measure|mo|require|seg|state)ments?`,
  ),
  de: word(
    `\\p{L}*(?:aktivität(?:en)?|angaben|anhänge|antworten|bericht|dateien|daten|diagramm|dokumente|ergebnisse|hilfe|hinweise|historie|inhalt|kalender|kennzahlen|kopfzeilen
    kommentare|kosten|liste|mitglieder|nachrichten|personen|protokolle?|quelltext|tabelle|teilnehmer|übersicht|verlauf|vorgänge|vorschau|zeitleiste)`,
    // "Testumgebung", but not "Wiederherstellung" and "Weiterleitung".
    `(?:(?!gegen|krank|über|unter|weiter|wieder|zurück)\\p{L}{4,})?(?:abbild|abdeck|abrechn|abteil|änder|anforder|ankündig|anleit|anmerk|anweis|anwend|auflist|aufstell|aufzeichn|ausführ|auslast|auswert|auswirk|bedeut|beding|begrenz|begründ
    belast|beleg|bemerk|beobacht|berechn|berechtig|beschreib|besprech|bestell|beurteil|bezeichn|bezieh|buch|darstell|einführ|einleit|einschätz|einschränk|einstell|entscheid|entwickl|erfahr|erklär|erläuter|erwähn
    erweiter|fass|forsch|glieder|gruppier|kenn|leist|liefer|mein|meld|mess|mitteil|nachricht|neuer|nutz|ordn|plan|protokollier|rechn|regel|richt|samml|schätz|schul|sitz|steuer|stör|überwach|umgeb|unterbrech|unterhalt
    unterstütz|veranstalt|verbind|vergüt|verknüpf|vernetz|verschlüssel|versionier|verteil|verwalt|verwend|verzöger|voraussetz|währ|warn|werb|zeichn|zeit|zusammenfass|zuordn|gegenüberstell)ung(?:en)?`,
  ),
  fr: word(
    `activités? affichage aide aperçu avantage calendrier changements chronologie commentaires couverture données? en-têtes événements? fichiers? fil graphiques? historique
    image journa(?:l|ux) langage membres message métriques modifications page participants? pourcentage rapports? réponses? résultats? résumé statistiques stockage tableau usage`,
    `(?:abonne|avertisse|bâti|classe|comporte|départe|emplace|engage|environne|équipe|événe|fonctionne|mouve|règle|rende|renseigne|supplé|traite)ments?`,
  ),
};

/** What tools do, as a noun, such as "Deployment", "Sicherung" and "Sauvegarde". */
const DEEDS: Readonly<Record<Language, RegExp>> = {
  en: word(
    `\\p{L}{2,}(?:[st]ion|ment) (?:back|clean|sign|start)-?up (?:lock|shut|tear)-?down (?:fail|hand|switch|take)-?over roll-?(?:back|out)`,
    `re(?:boot|build|deploy|index|indexing|minder|run|set|start|sync|try) (?:approv|dismiss|refus|remov|renew|withdraw)al clone copy fork snapshot key password secret token trigger call check defaults scan test timer stopwatch (?:dry|load|test|trial)run`,
  ),
  de: word(
    `\\p{L}{3,}ung \\p{L}*(?:abbild|abbruch|abgleich|abruf|abzug|anruf|antrag|auslöser|entzug|klon|kopie|kennwort|neuaufbau|passwort|rückbau|schlüssel|start|stopp|umbau|umzug|versand|widerruf)`,
    `duplikat favorit storno stoppuhr kauf \\p{L}*(?:sperre|spruch|test|(?:gut|unter)schrift)`,
    `\\p{L}*(?<!ab|kreis|ver)lauf (?:frei|rück|über|weiter|wieder)gabe (?:ab|auf|inbetrieb|rück|teil|über)nahme`,
  ),
  fr: word(
    `\\p{L}{2,}(?:age|ment|[st]ion) achat ajout appel arrêt bascule clone changement chronomètre clôture commande copie coupure déclencheur demande doublon (?:dé|re)connexion envoi essai favori (?:ré)?ouverture fermeture instantané minuteur mise purge rappel refus rejet relance remise reprise retour retrait sauvegarde silence transfert verrou clé jeton`,
  ),
};

/** "Last backup" only shows it. */
const PAST =
  /^(?:(?:last|latest|previous|recent|current|letzte|vorige|vorherige|neueste|aktuelle|dernier|precedent|actuel)\p{L}* |.* (?:precedente?|actuelle?)$)/iu;
/** What follows only says whose it is or what it is about: "Historique de la page", "Sicherung der Daten". */
const OF =
  / (?:about|for|from|of|to|aus|der|des|fur|von|vom|zu[mr]?|de|du|pour|par|sur|a|au) .*| d['’].*/u;

/** Returns the nouns that say what it is. In French, that comes first. */
function headsOf(words: string): Readonly<Record<Language, string>> {
  const parts = plain(words)
    .toLowerCase()
    .replace(OF, '')
    .split(/[^\p{L}-]+/u)
    .filter(Boolean);
  // "Build-Verlauf", but not "En-têtes"
  const [first = '', last = ''] = [parts[0], parts.at(-1)?.split('-').at(-1)];
  return { en: last, de: last, fr: first };
}

const ALL = Object.keys(VIEWS) as Language[];

/** Returns whether the words name what tools show, such as "Test report". */
export function namesView(words: string, languages: readonly Language[]): boolean {
  const heads = headsOf(words);
  const isFrench = languages.includes('fr') && VIEWS.en.test(heads.fr);
  return isFrench || ALL.some((language) => VIEWS[language].test(heads[language]));
}

/** Returns whether the words name what tools do. On a button, they start it. */
export function namesDeed(words: string, languages: readonly Language[]): boolean {
  const heads = headsOf(words);
  return (
    !namesView(words, languages) &&
    !PAST.test(plain(words)) &&
    languages.some((language) => DEEDS[language].test(heads[language]))
  );
}
