/*
 * Checks with real labels whether `onlyShows` tells harmless controls from those that change
 * something, and whether `languagesOf` finds the languages to read them in. The first test is a
 * table whose rows hold a language, the expected verdict and a list of labels, each of which is
 * judged on its own. The second covers the step before that, from the text of a page and a
 * language code to a list of languages, down to an empty list.
 */
import { expect, test } from 'vitest';

import { type Language, languagesOf } from './languages.ts';
import { onlyShows } from './writeControls.ts';

// The labels of a row are split at a comma with a space, so no label may contain that itself, and
// all of them must share the row's verdict. Many rows only make sense next to their opposites:
// "Deployment" starts something while "Deployments" lists them, and "Spalte hinzufügen" changes
// the view while "Zeile hinzufügen" changes the data. A new label should come with such a
// counterpart where there is one.
test.each<[Language, boolean, string]>([
  ['en', true, 'checkout-api, v2.41.0, Load diff, Expand, Wrap lines, Stack trace, Build logs'],
  ['en', true, 'Show details for Re: contract, Preview “Close and redirect”, Deleted tickets'],
  [
    'en',
    false,
    'Purge queue, Unassign, Reindex, Bulk delete, Expand volume, Snapshot now, Hand over',
  ],
  ['en', false, 'Approved, No, Now, Until tomorrow, ☆ 48, Show and restart, Next step: deploy'],
  ['en', true, 'POST /pay, Why did this fail?, Import is slow, Open thread, Hide closed'],
  ['en', false, '+ Task, ▲ 17, Re-run failed jobs, Explain analyze, Open a ticket'],
  [
    'de',
    true,
    'Letzte 7 Tage, Offene Vorgänge, Interne Notizen, Was ist neu, Alle Dateien ausklappen',
  ],
  ['de', false, 'Optimiere Tabelle, Starte Dienst neu, Brich Lauf ab, Archiviere, Ich auch'],
  ['fr', false, 'Lancez le test, Relance le build, Perdue, Moi aussi'],
  ['de', true, 'Knoten, Warteschlangen, Gelöschte Tickets, Nur meine Vorgänge, Legende einblenden'],
  ['de', false, 'Ticket wieder öffnen, Skalieren auf 0, Verschieben nach …, Neustart, Genehmigt'],
  [
    'en',
    false,
    'Move back to review, Clear column, Clear contents, Change calendar, Postpone to Monday',
  ],
  ['de', false, 'Inhalt ändern, Merge nach main, Deploy auf Produktion, Restart der Pods'],
  ['fr', false, 'Passer à Terminé, Modifier le tableau, Merge dans main, Rollback de la base'],
  ['de', true, 'Notizen, Nachrichten, Besucherzahlen, Mehr erfahren'],
  ['de', false, 'Bezahlen, Auszahlen, Einrichten, Aufspalten, KNOTEN LEEREN, Knoten Leeren'],
  [
    'fr',
    true,
    'Fichier, En savoir plus, Page suivante, Historique de la page, Voir les 34 résultats, Dernier',
  ],
  ['fr', false, 'M’attribuer, Tout marquer comme lu, Résoudre, Réduire à 0 instance, Abonné'],
  [
    'en',
    true,
    'Move panel, Change columns, Hide messages, Fit to screen, Match case, harbor/leases 21',
  ],
  ['en', false, 'Move messages, Clear logs, Close conversation, Change date, Move selection'],
  ['de', true, 'Spalte hinzufügen, Zeilen einblenden, Groß-/Kleinschreibung beachten'],
  ['de', false, 'Zeile hinzufügen, Gruppe entfernen, Thread schließen, Auswahl verschieben'],
  ['fr', true, 'Modifier les colonnes, Masquer les lignes, Trouver les références'],
  ['fr', false, 'Ajouter la ligne au ticket, Supprimer la sélection, Fermer la conversation'],
  ['en', false, 'Deployment, Full backup, Password reset, Video call, Next status, Yep'],
  ['en', true, 'Configuration, Code coverage, Calendar, Overview, Last backup'],
  ['de', false, 'Snapshot, Vollsicherung, Testlauf, Na klar, Zahlung'],
  ['de', false, 'Abwesend, In den Papierkorb, Noch einmal'],
  ['de', true, 'Auslastung, Testumgebung, Verlauf, Verfügbarkeit, Zurück zur Übersicht'],
  ['fr', false, 'Sauvegarde complète, Redémarrage, Instantané, Vas-y, Paiement'],
  ['fr', true, 'Historique de la page, Stockage, Environnement, Non lus, Dernière sauvegarde'],
  ['de', false, 'Neues Root-Passwort, Neuer SSH-Schlüssel, Kaltstart, (rückgängig), → Erledigt'],
  ['de', true, 'Standort, Startdatum, 21. Dezember, Erstellt ↓'],
  [
    'en',
    false,
    'Decline 3, Until December 21, New root password, New address, → Done, → In review',
  ],
  ['en', true, 'Prev, ← Earlier, ◀, Monday December 21st, 21 December 2026, Created ↓'],
  ['en', true, 'Wombat, Batch number, Payment mode, Certificate, Enterprise'],
  ['en', false, 'Batch deletion, Bulk approval, Cancellation, Payment'],
  ['en', true, 'Deployments, Notifications, Payments, Pending approval'],
  [
    'en',
    false,
    'Redeploy, Process payment, Raise an issue, Reset search index, Backup for production',
  ],
  ['de', true, 'Name der Rolle, Zurück zu den Benutzern, Suche im Bereich, Private Projekte'],
  [
    'de',
    false,
    'Starten, Begrenzen, Zahlen, Hochstufen, Erstellen Sie eine Regel, Beginne eine Unterhaltung, Terminate, Transfer funds',
  ],
  ['fr', true, 'Calendrier, Rendez-vous du jour, Ouvrir dans une nouvelle fenêtre, Folder'],
  ['fr', false, 'Mise à jour, Ajout rapide, Modifier le graphique, Ouvrir un ticket'],
  ['fr', false, 'Nouveau mot de passe root, (annuler)'],
  ['fr', true, '‹ Précédent, Suivant ›, lundi 21 décembre 2026'],
  ['en', false, 'I’ll take it, Hand to carrier, Back to draft, Sign off the plan, Pick as winner'],
  ['en', true, 'Back to the list, How to install, Print preview, Copy as JSON'],
  ['de', false, 'Zurück ins Lager, Noch aktuell, Höhere Priorität, Um 50 GB erweitern'],
  ['fr', false, 'Pendant une heure, Toujours d’actualité, Problème connu'],
])('tells orders from names in %s: %s for %s', (language, isHarmless, text) => {
  // English is added to each row, so a German row is read with `['de', 'en']` and can hold
  // "Transfer funds". The set keeps an English row at `['en']`. It also keeps the order, which
  // matters because `readWords` checks whether English comes first.
  const languages = [...new Set([language, 'en' as const])];
  // Collecting the misread labels, rather than asserting one by one, makes a failure list all of
  // them for the row at once.
  const wrong = text.split(', ').filter((words) => onlyShows(words, languages) !== isHarmless);
  expect(wrong).toEqual([]);
});

test('a name is only pressed on a page whose language is known', () => {
  const german = 'Die Tickets der letzten Woche, und alle, die nicht von dir sind';
  const polish = 'Usuń wszystkie zgłoszenia, które nie są przypisane do zespołu';
  // The text outweighs the code "en" here, but the same text with "pl" gives an empty list below.
  // German comes first and English second, the same order as in the table above.
  expect(languagesOf(german, 'en')).toEqual(['de', 'en']);
  expect(languagesOf(polish, 'en')).toEqual([]);
  expect(languagesOf(german, 'pl')).toEqual([]);
  expect(languagesOf('Elimina Salva', 'en')).toEqual([]);
  expect(languagesOf('Mo Di Mi Do Fr Sa So, heute, Januar 2027', 'de')).toEqual(['de', 'en']);
  // Only the first language is compared, so this leaves open what follows French.
  expect(languagesOf('Ticket il y a 5 min, ada@acme.com il y a 2 h, voir', 'fr')[0]).toBe('fr');
  // For `readWords`, an empty list means that a word counts as an order if it is one in any
  // language. This asserts the outcome for a word on a page of unknown language: it isn't taken as
  // harmless.
  expect(onlyShows('Elimina', [])).toBe(false);
});
