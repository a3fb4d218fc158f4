import type { ControlFacts } from './pageFacts.ts';
import { isWriteLink } from './writeAddresses.ts';
import {
  changesExistingData,
  isWriteControl,
  isWriteName,
  plain,
  wholeWords,
} from './writeWords.ts';

/** On their own, these words say nothing. What they do is in the question before them. */
const YES_WORDS = wholeWords([
  'yes|ok|okay|confirm|continue|proceed|accept|agree|sure|do it|ja|oui|si|sim|tak|ano|igen|da|evet|kylla',
  'weiter|bestätigen|fortfahren|confirmer|continuer|confirmar|continuar|aceptar|aceitar|conferma|continua',
  'accetta|bevestigen|doorgaan|potwierdź|kontynuuj|bekräfta|fortsätt|bekræft|bekreft|fortsett|fortsæt',
  'potvrdit|tamam|ναι|да|так',
]);
const COOKIE_ANSWERS =
  /^(?:\w+ )?(?:acc?ept|accett|aceit|decline|refus|reject|ablehn|rechaz|rifiut|rejeit|weiger|afvis|odrzu|zaakc)/i;
/** Questions use other forms of these words. */
const SERIOUS_WORDS =
  /\b(?:delet|remov|eras|cancel|discard|overwrit|replac|publish|send|revok|terminat|are you sure|undone|permanent|irrevers|for good|sicher|unwiderruflich|sur de|seguro|sicuro|zeker|na pewno)/iu;

/**
 * Returns whether the control changes data, judged by its name, by where it leads and by what it says
 * yes to.
 */
export function changesData(
  desc: string,
  { address = '', method = '', question = '', names = [] }: ControlFacts,
): boolean {
  const words = plain(names.map((name) => name.words).join(' ') || desc);
  if (isWriteLink(address, words) || /^(?:delete|put|patch|post)$/i.test(method)) return true;
  // The question about cookies covers the whole page, and any answer removes it.
  const isAboutCookies = /\bcookies?\b/i.test(`${question} ${words}`);
  if (isAboutCookies && COOKIE_ANSWERS.test(words)) return false;
  const isSerious = changesExistingData(question) || SERIOUS_WORDS.test(plain(question));
  if (isSerious && YES_WORDS.test(words)) return true;
  const isNoCommand = names.length > 0 && names.every(({ says }) => says !== 'command');
  return names.some(isWriteName) || (!isNoCommand && isWriteControl(desc));
}
