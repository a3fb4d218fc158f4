import { isPersonName } from './personName.ts';

const EMAIL_RE = /^[^\s@]+@[^\s@]+$/;

/**
 * Turns a calendar entry into a name: "Surname, Given" becomes "Given Surname", and a bare address
 * becomes an empty string.
 */
export function normalizeAttendeeName(text: string | undefined): string {
  const entry = text?.trim().replace(/\s+/g, ' ') ?? '';
  if (entry === '' || EMAIL_RE.test(entry)) return '';
  const [surname = '', given = '', ...more] = entry.split(',').map((part) => part.trim());
  const isReversed = more.length === 0 && surname !== '' && given !== '' && !entry.includes('@');
  return isReversed ? `${given} ${surname}` : entry;
}

/**
 * Returns the name that an address spells out, or an empty string. Capital letters are the only sign
 * that it contains a name at all. A missing name does less harm than one made from a no-reply sender.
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
