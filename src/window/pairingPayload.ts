import type { ProviderId } from '../models/providerIds.ts';
import { isRecord } from '../shared/input.ts';

/** The providers that the phone can call directly. */
export const QR_PROVIDERS = ['google', 'anthropic', 'openai'] as const;

/** The characters that the back end uses for codes. None of them can be mistaken for another. */
export const PAIRING_CODE_RE = /^[A-HJ-NP-Z2-9]{8,32}$/;
const MIN_CODE_LENGTH = 8;

export const MAX_DISPLAY_NAME = 200;
const DEFAULT_DISPLAY_NAME = 'KELVO user';
// eslint-disable-next-line no-control-regex
const CONTROL_CHARACTER = /[\u0000-\u001f\u007f]/;

type ShowQrInput =
  | { readonly ok: true; readonly pairingCode: string; readonly displayName: string }
  | { readonly ok: false; readonly error: string };

/**
 * Reads what the page may choose. Any other field is refused, not ignored, because a page that
 * specifies a relay, a key or a provider isn't the one that the program knows.
 */
export function parseShowQrInput(input: unknown): ShowQrInput {
  if (
    !isRecord(input) ||
    Object.keys(input).some((name) => name !== 'pairingCode' && name !== 'displayName')
  ) {
    return { ok: false, error: 'Invalid pairing request' };
  }
  const { pairingCode } = input;
  if (typeof pairingCode !== 'string' || !PAIRING_CODE_RE.test(pairingCode)) {
    return { ok: false, error: 'Invalid pairing code' };
  }
  const displayName = input['displayName'] ?? '';
  if (
    typeof displayName !== 'string' ||
    displayName.length > MAX_DISPLAY_NAME ||
    CONTROL_CHARACTER.test(displayName)
  ) {
    return { ok: false, error: 'Invalid display name' };
  }
  return { ok: true, pairingCode, displayName: displayName.trim() || DEFAULT_DISPLAY_NAME };
}

/** What the phone reads from the code, with the fields in the order in which it expects them. */
export interface QrPairingPayloadV1 {
  readonly v: 1;
  readonly relayUrl: string;
  readonly pairingCode: string;
  /** The engineer's own key. Anybody who reads the code has it. */
  readonly byokKey: string;
  readonly provider: (typeof QR_PROVIDERS)[number];
  readonly displayName: string;
}

/** Returns the text of the code. Error messages never quote a value. */
export function buildPairingQrPayload(parts: {
  readonly relayUrl: string;
  readonly pairingCode: string;
  readonly key: string;
  readonly provider: ProviderId;
  readonly displayName: string;
}): string {
  const relayUrl = parts.relayUrl.trim().replace(/(?<!\/)\/+$/, '');
  if (!/^https?:\/\/./.test(relayUrl)) throw new Error('relay URL must be http(s)');
  const pairingCode = parts.pairingCode.trim();
  if (pairingCode.length < MIN_CODE_LENGTH) {
    throw new Error('pairing code below the contract minimum');
  }
  const byokKey = parts.key.trim();
  if (byokKey === '') throw new Error('no key to pair');
  const provider = QR_PROVIDERS.find((id) => id === parts.provider);
  if (provider === undefined) throw new Error('provider cannot be paired');
  const payload: QrPairingPayloadV1 = {
    v: 1,
    relayUrl,
    pairingCode,
    byokKey,
    provider,
    displayName: parts.displayName,
  };
  return JSON.stringify(payload);
}
