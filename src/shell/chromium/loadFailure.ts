import type { ProtocolSession } from './protocol.ts';

/** The browser's numbers for its most common errors. */
const CODES: Readonly<Record<string, number>> = {
  ERR_TIMED_OUT: -7,
  ERR_NETWORK_CHANGED: -21,
  ERR_CONNECTION_CLOSED: -100,
  ERR_CONNECTION_RESET: -101,
  ERR_CONNECTION_REFUSED: -102,
  ERR_CONNECTION_FAILED: -104,
  ERR_NAME_NOT_RESOLVED: -105,
  ERR_INTERNET_DISCONNECTED: -106,
  ERR_SSL_PROTOCOL_ERROR: -107,
  ERR_ADDRESS_UNREACHABLE: -109,
  ERR_CONNECTION_TIMED_OUT: -118,
  ERR_PROXY_CONNECTION_FAILED: -130,
  ERR_NAME_RESOLUTION_FAILED: -137,
  ERR_CERT_COMMON_NAME_INVALID: -200,
  ERR_CERT_DATE_INVALID: -201,
  ERR_CERT_AUTHORITY_INVALID: -202,
  ERR_TOO_MANY_REDIRECTS: -310,
  ERR_EMPTY_RESPONSE: -324,
};
const ERR_FAILED = -2;

/**
 * Returns what the browser's error page says, once that page is there, because the protocol doesn't
 * report it.
 */
export async function readLoadFailure(
  page: ProtocolSession,
): Promise<{ readonly code: number; readonly name: string }> {
  const { result } = await page.send('Runtime.evaluate', {
    expression: 'document.documentElement.textContent',
    returnByValue: true,
  });
  const name = /\bERR_[A-Z_]+/.exec(String(result.value))?.[0] ?? 'ERR_FAILED';
  return { code: CODES[name] ?? ERR_FAILED, name };
}
