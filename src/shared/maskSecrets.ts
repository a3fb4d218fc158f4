/**
 * Matches vendors' keys and bearer tokens anywhere in a string. Each pattern must run in linear time,
 * because a server's answer can be long.
 */
const SECRET_SHAPES: readonly RegExp[] = [
  /\bsk-[A-Za-z0-9_-]{8,}/g,
  /\bAIza[A-Za-z0-9_-]{10,}/g,
  /\bxox[a-z]-[A-Za-z0-9-]{8,}/g,
  /\bfigd_[A-Za-z0-9_-]{8,}/g,
  /\bATATT[A-Za-z0-9_=-]{8,}/g,
  /\beyJ[A-Za-z0-9_.-]{16,}/g,
  // A short row of letters is a word, as in "Bearer authentication".
  /(?<=\bBearer\s{1,9})(?![a-z]{1,19}[.:?!)]*(?:[\s"',;]|$))[^\s"',;]{6,}/gi,
  // The runtime quotes the whole value if it contains a line break.
  /(?<=")[^"]+(?=" is an invalid header value)/g,
  /(?<=[?&](?:key|token|api_key|access_token)=)[^&\s"']+/gi,
  // A vendor that rejects a key quotes its first and last characters.
  /(?:\b[\w-]{1,40})?\*{3,}[\w-]{0,40}/g,
];

const MASK = '***';

/** Masking a "key" of a few letters would destroy the words that say what went wrong. */
const MIN_KNOWN_LENGTH = 6;

/**
 * Returns the text with keys and tokens masked. Pass any key that is available in `known`: clients
 * quote invalid ones (for example with a line break) in forms that no pattern recognises.
 */
export function maskSecrets(text: string, known: readonly (string | undefined)[] = []): string {
  let masked = text;
  for (const secret of known) {
    if (!secret) continue;
    // A key that was cut in the middle of a character can't be part of an address, and encoding it
    // would throw.
    const inAddress = /\p{Surrogate}/u.test(secret) ? [] : [encodeURIComponent(secret)];
    const whole = [secret, JSON.stringify(secret).slice(1, -1), ...inAddress];
    for (const form of [...whole, ...secret.split(/\s+/)]) {
      if (form.length >= MIN_KNOWN_LENGTH) masked = masked.replaceAll(form, MASK);
    }
  }
  for (const shape of SECRET_SHAPES) masked = masked.replace(shape, MASK);
  return masked;
}
