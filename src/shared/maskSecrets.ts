/**
 * Shapes of vendors' keys and of bearer tokens, wherever they stand in a text. Each must stay linear:
 * what a server answers with can be long.
 */
const SECRET_SHAPES: readonly RegExp[] = [
  /\bsk-[A-Za-z0-9_-]{8,}/g,
  /\bAIza[A-Za-z0-9_-]{10,}/g,
  /\bxox[a-z]-[A-Za-z0-9-]{8,}/g,
  /\bfigd_[A-Za-z0-9_-]{8,}/g,
  /\bATATT[A-Za-z0-9_=-]{8,}/g,
  /\beyJ[A-Za-z0-9_.-]{16,}/g,
  /(?<=\bBearer\s{1,9})[^\s"',;]{6,}/gi,
  // The runtime quotes a value with a line break in it whole.
  /(?<=")[^"]+(?=" is an invalid header value)/g,
  /(?<=[?&](?:key|token|api_key|access_token)=)[^&\s"']+/gi,
  // A vendor that refuses a key quotes its ends.
  /(?:\b[\w-]{1,40})?\*{3,}[\w-]{0,40}/g,
];

const MASK = '***';

/** Masking a "key" of a few letters would take the words apart that tell what went wrong. */
const MIN_KNOWN_LENGTH = 6;

/**
 * The text with keys and tokens masked. A key that is at hand is passed as well: clients quote a
 * malformed one (with a line break in it, say) in forms that no pattern knows.
 */
export function maskSecrets(text: string, known: readonly (string | undefined)[] = []): string {
  let masked = text;
  for (const secret of known) {
    if (!secret) continue;
    // One that was cut inside a character can't stand in an address, and encoding it would throw.
    const inAddress = /\p{Surrogate}/u.test(secret) ? [] : [encodeURIComponent(secret)];
    const whole = [secret, JSON.stringify(secret).slice(1, -1), ...inAddress];
    for (const form of [...whole, ...secret.split(/\s+/)]) {
      if (form.length >= MIN_KNOWN_LENGTH) masked = masked.replaceAll(form, MASK);
    }
  }
  for (const shape of SECRET_SHAPES) masked = masked.replace(shape, MASK);
  return masked;
}
