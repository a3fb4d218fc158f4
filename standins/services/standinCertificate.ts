import { createHash, generateKeyPairSync, randomBytes, sign } from 'node:crypto';

interface Certificate {
  readonly key: string;
  readonly cert: string;
  /** The switch that makes a browser trust this certificate, and no other unverified one. */
  readonly trust: string;
}

/**
 * Creates a self-signed certificate. It names no host, because browsers that trust its key don't check
 * that.
 */
export function makeCertificate(): Certificate {
  const { privateKey, publicKey } = generateKeyPairSync('ec', { namedCurve: 'P-256' });
  const publicPart = publicKey.export({ type: 'spki', format: 'der' });
  const name = der(
    SEQUENCE,
    der(SET, der(SEQUENCE, COMMON_NAME, der(UTF8, Buffer.from('standin')))),
  );
  const day = (date: Date) =>
    der(UTC_TIME, Buffer.from(`${date.toISOString().replace(/\D/g, '').slice(2, 14)}Z`));
  const now = Date.now();
  const content = der(
    SEQUENCE,
    der(INTEGER, Buffer.concat([Buffer.of(1), randomBytes(8)])),
    ECDSA_WITH_SHA256,
    name,
    der(SEQUENCE, day(new Date(now - DAY_MS)), day(new Date(now + 365 * DAY_MS))),
    name,
    publicPart,
  );
  const signature = sign('sha256', content, privateKey);
  const whole = der(SEQUENCE, content, ECDSA_WITH_SHA256, der(BITS, Buffer.of(0), signature));
  const fingerprint = createHash('sha256').update(publicPart).digest('base64');
  return {
    key: privateKey.export({ type: 'pkcs8', format: 'pem' }) as string,
    cert: `-----BEGIN CERTIFICATE-----\n${whole.toString('base64')}\n-----END CERTIFICATE-----\n`,
    trust: `--ignore-certificate-errors-spki-list=${fingerprint}`,
  };
}

const DAY_MS = 24 * 60 * 60_000;

const [INTEGER, BITS, UTF8, UTC_TIME, SEQUENCE, SET] = [0x02, 0x03, 0x0c, 0x17, 0x30, 0x31];
/** Object identifiers, as encoded in a certificate. */
const COMMON_NAME = Buffer.from('0603550403', 'hex');
const ECDSA_WITH_SHA256 = Buffer.from('300a06082a8648ce3d040302', 'hex');

function der(tag: number, ...parts: readonly Buffer[]): Buffer {
  const body = Buffer.concat(parts);
  const { length } = body;
  const size =
    length < 0x80 ? [length] : length < 0x100 ? [0x81, length] : [0x82, length >> 8, length & 0xff];
  return Buffer.concat([Buffer.of(tag, ...size), body]);
}

/** For stand-ins that use HTTPS. Created at each start, so that nobody else has its key. */
export const STANDIN_CERTIFICATE = makeCertificate();
