/*
 * Seals one record and checks that it opens only unchanged, in its own place and with the same
 * key. The rejected cases start from the one envelope that is sealed when the file loads.
 */
import { randomBytes } from 'node:crypto';

import { describe, expect, it } from 'vitest';

import type { MemoryRecord } from './localStore.ts';
import { decryptRecord, encryptRecord, type RecordEnvelope } from './recordCipher.ts';

const key = randomBytes(32);
const keys = { getKey: () => key };
const record: MemoryRecord = {
  id: 'mem_1',
  recordType: 'note',
  userId: 'u',
  seq: 3,
  createdAt: '2026-01-01T00:00:00.000Z',
  updatedAt: '2026-01-01T00:00:00.000Z',
  tier: 'eager',
  payload: { text: 'für uns ✨' },
};
const sealed = encryptRecord(record, keys);

describe('a sealed record', () => {
  it('opens to the original, and never looks the same twice', () => {
    expect(decryptRecord(sealed, keys)).toEqual(record);
    const again = encryptRecord(record, keys);
    expect(again.ciphertext).not.toBe(sealed.ciphertext);
    expect(again.wrappedDek).not.toBe(sealed.wrappedDek);
    expect(JSON.stringify(sealed)).not.toContain('uns');
    // A 12-byte nonce, the encrypted JSON and a 16-byte tag, each in hex.
    expect(sealed.ciphertext).toMatch(/^[0-9a-f]{24}:[0-9a-f]+:[0-9a-f]{32}$/);
  });

  // Changes the first hex digit after the nonce, so the text stays well-formed and only
  // authentication can reveal it: ":a3" becomes ":03", and ":0f" becomes ":1f".
  const flipped = sealed.ciphertext.replace(/:(.)/, (_, digit) => (digit === '0' ? ':1' : ':0'));
  // Cutting 24 of the tag's 32 digits leaves 4 bytes, a length that GCM would accept if the cipher
  // didn't insist on 16.
  it.each<[string, Partial<RecordEnvelope>, string | RegExp]>([
    ['of another user', { userId: 'v' }, /authenticate/],
    ['of another type', { recordType: 'x' }, /authenticate/],
    ['under another id', { id: 'mem_2' }, /authenticate/],
    ['at another position', { seq: 4 }, /authenticate/],
    ['with a changed byte', { ciphertext: flipped }, /authenticate/],
    ['with a truncated tag', { ciphertext: sealed.ciphertext.slice(0, -24) }, /tag/],
    ['in two parts', { ciphertext: 'ab:cd' }, 'malformed sealed blob'],
    ['in four parts', { wrappedDek: `${sealed.wrappedDek}:ab` }, 'malformed sealed blob'],
  ])('does not open %s', (_, change, message) => {
    expect(() => decryptRecord({ ...sealed, ...change }, keys)).toThrow(message);
  });

  it('doesn’t open with another key', () => {
    expect(() => decryptRecord(sealed, { getKey: () => randomBytes(32) })).toThrow(/authenticate/);
  });
});
