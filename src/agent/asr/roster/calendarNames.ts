import { isPersonName } from './personName.ts';

const EMAIL_RE = /^[^\s@]+@[^\s@]+$/;

/** A calendar's entry as a name: "Surname, Given" in speaking order, an address alone as nothing. */
export function normalizeAttendeeName(text: string | undefined): string {
  const entry = text?.trim().replace(/\s+/g, ' ') ?? '';
  if (entry === '' || EMAIL_RE.test(entry)) return '';
  const [surname = '', given = '', ...more] = entry.split(',').map((part) => part.trim());
  const isReversed = more.length === 0 && surname !== '' && given !== '' && !entry.includes('@');
  return isReversed ? `${given} ${surname}` : entry;
}

/**
 * The name that an address spells, or nothing. Capitals are the only sign that it holds a name at
 * all: a missing name costs less than one made of a no-reply sender.
 */
export function nameFromEmail(text: string | undefined): string {
  const address = text?.trim() ?? '';
  if (!address.includes('@')) return isPersonName(address) ? address : '';
  const name = address
    .slice(0, address.indexOf('@'))
    .replace(/([a-z])(?=[A-Z])/g, '$1 ')
    .split(/[._\s-]+/)
    .filter((piece) => piece !== '')
    .join(' ');
  return isPersonName(name) ? name : '';
}
