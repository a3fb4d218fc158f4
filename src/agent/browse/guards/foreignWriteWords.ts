/**
 * The names of buttons that change data, in other European languages. Words that often appear elsewhere
 * are missing on purpose, such as "aktualisieren" (reload), "ordina" (sort) or "carregar" (load).
 */
export const FOREIGN_WRITE_WORDS: readonly string[] = [
  // German
  'löschen|entfernen|\\p{L}*speichern|\\p{L}*senden|abschicken|verschicken|bearbeiten|ändern',
  'neu(?! laden)|erstellen|anlegen|hinzufügen|veröffentlichen|teilen|einladen|bezahlen|jetzt zahlen',
  'bestellen|kaufen|buchen|kündigen|stornieren|genehmigen|ablehnen|freigeben|archivieren|umbenennen',
  'duplizieren|hochladen|importieren|abmelden|verwerfen|zuweisen|aktivieren|deaktivieren|widerrufen',
  'neue[rs]|annehmen|zusagen|absagen|starten|stoppen|verschieben|sperren|freischalten|überweisen',
  'rückgängig|ausloggen|antworten|weiterleiten|als gelesen markieren',
  // French
  'supprimer|retirer|enregistrer|sauvegarder|envoyer|soumettre|modifier|éditer|créer|nouveau|nouvelle',
  'ajouter|publier|partager|inviter|payer|passer commande|acheter|approuver|rejeter|refuser|valider',
  'archiver|renommer|dupliquer|téléverser|répondre|se déconnecter|déconnexion|désactiver|résilier',
  'accepter|déplacer|démarrer|arrêter|s.abonner|se désabonner|annuler \\p{L}+',
  // Spanish and Portuguese
  'eliminar|borrar|quitar|guardar|enviar|editar|modificar|crear|nuevo|nueva|añadir|agregar|publicar',
  'compartir|invitar|pagar|comprar|aprobar|rechazar|archivar|renombrar|duplicar|subir|importar',
  'responder|cerrar sesión|desactivar|excluir|apagar|remover|salvar|gravar|criar|novo|adicionar',
  'partilhar|compartilhar|convidar|aprovar|rejeitar|arquivar|renomear|terminar sessão',
  'cancelar \\p{L}+|aceptar \\p{L}+|aceitar \\p{L}+|mover|suscribirse|finalizar compra',
  // Italian
  'elimina|eliminare|cancella|rimuovi|salva|invia|modifica|crea|nuovo|nuova|aggiungi|pubblica',
  'condividi|invita|paga|acquista|approva|rifiuta|archivia|rinomina|duplica|rispondi|disconnetti',
  'annulla \\p{L}+|accetta \\p{L}+|sposta|iscriviti',
  // Dutch
  'verwijderen|opslaan|bewaren|verzenden|versturen|indienen|bewerken|wijzigen|nieuwe?|aanmaken',
  'toevoegen|publiceren|delen|uitnodigen|betalen|kopen|goedkeuren|afwijzen|weigeren|archiveren',
  'hernoemen|dupliceren|uploaden|importeren|uitloggen|afmelden|opzeggen',
  'plaatsen|in winkelwagen|annuleer \\p{L}+|accepteren|beantwoorden|verplaatsen',
  // Polish, Czech, Slovak, Croatian and related languages
  'usuń|zapisz|wyślij|edytuj|utwórz|dodaj|nowy|nowa|nowe|opublikuj|udostępnij|zaproś|zapłać|kup|zamów',
  'zatwierdź|odrzuć|archiwizuj|zmień|wyloguj|smazat|odstranit|zmazať|odstrániť|uložit|uložiť|odeslat',
  'odoslať|upravit|upraviť|vytvořit|vytvoriť|přidat|pridať|nový|sdílet|zdieľať|zaplatit|zaplatiť|koupit',
  'odhlásit|izbriši|obriši|spremi|sačuvaj|shrani|pošalji|pošlji|uredi|dodaj|plati',
  'anuluj \\p{L}+|zaakceptuj|odpowiedz',
  // Swedish, Danish, Norwegian and Finnish
  'ta bort|radera|spara|skicka|redigera|ändra|skapa|lägg till|publicera|dela|bjud in|betala|köp|beställ',
  'godkänn|avslå|arkivera|logga ut|slett?|fjern|gem|lagre|rediger|ændre?|endre|opret|opprett|tilføj',
  'legg til|publiser|publicer|betal|køb|kjøp|godkend|godkjenn|afvis|avvis|arkiver|log ud|logg ut',
  'poista|tallenna|lähetä|muokkaa|luo|uusi|julkaise|jaa|kutsu|maksa|osta|hyväksy|hylkää|kirjaudu ulos',
  'acceptera|svara|lägg i|læg i|legg i',
  // Hungarian, Romanian and Turkish
  'törlés|mentés|küldés|szerkesztés|létrehozás|hozzáadás|új|megosztás|fizetés|kijelentkezés|șterge',
  'salvează|trimite|editează|creează|adaugă|plătește|sil|kaydet|gönder|düzenle|oluştur|ekle|yeni|paylaş',
  'satın al|onayla|reddet',
  // Greek, Russian, Ukrainian and Bulgarian
  'διαγραφή|αποθήκευση|αποστολή|επεξεργασία|δημιουργία|προσθήκη|πληρωμή|удалить|сохранить|отправить',
  'редактировать|изменить|создать|добавить|оплатить|опубликовать|видалити|зберегти|надіслати',
  'редагувати|створити|додати|сплатити|изтрий|запази|изпрати|редактирай|добави',
];
