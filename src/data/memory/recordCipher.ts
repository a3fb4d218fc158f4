import { createCipheriv, createDecipheriv, randomBytes } from 'node:crypto';

import type { MemoryRecord } from './localStore.ts';

export interface KeyProvider {
  /** Returns the 32-byte key that encrypts each record's own key. */
  getKey(): Uint8Array;
}

/** A record whose payload only the holder of the key can read, and that nobody can change or move. */
export interface RecordEnvelope extends Omit<MemoryRecord, 'payload'> {
  readonly alg: 'AES-256-GCM';
  /** The record's own key, encrypted. */
  readonly wrappedDek: string;
  /** The payload's JSON, encrypted with the record's own key. */
  readonly ciphertext: string;
}

const CIPHER = 'aes-256-gcm';
const NONCE_BYTES = 12;
const TAG_BYTES = 16;
/** Part of every encrypted key. Changing it makes all of them unreadable. */
const KEY_LABEL = 'kelvo.record.dek';

/**
 * For copies that others may store but not read. Nothing in the program uses this, not even the sync,
 * because the back end reads the records.
 */
export function encryptRecord(record: MemoryRecord, keys: KeyProvider): RecordEnvelope {
  const { payload, ...head } = record;
  const recordKey = randomBytes(32);
  return {
    ...head,
    alg: 'AES-256-GCM',
    wrappedDek: seal(recordKey, keys.getKey(), KEY_LABEL),
    ciphertext: seal(Buffer.from(JSON.stringify(payload ?? null)), recordKey, identityOf(head)),
  };
}

/** Throws for a wrong key, and for an envelope that was changed. */
export function decryptRecord(envelope: RecordEnvelope, keys: KeyProvider): MemoryRecord {
  const { alg: _, wrappedDek, ciphertext, ...head } = envelope;
  const recordKey = unseal(wrappedDek, keys.getKey(), KEY_LABEL);
  const payload = unseal(ciphertext, recordKey, identityOf(head)).toString();
  return { ...head, payload: JSON.parse(payload) as unknown };
}

function identityOf(head: Omit<MemoryRecord, 'payload'>): string {
  return [head.userId, head.recordType, head.id, head.seq].join(':');
}

function seal(content: Uint8Array, key: Uint8Array, associated: string): string {
  const nonce = randomBytes(NONCE_BYTES);
  const cipher = createCipheriv(CIPHER, key, nonce).setAAD(Buffer.from(associated));
  const sealed = Buffer.concat([cipher.update(content), cipher.final()]);
  return [nonce, sealed, cipher.getAuthTag()].map((part) => part.toString('hex')).join(':');
}

function unseal(blob: string, key: Uint8Array, associated: string): Buffer {
  const parts = blob.split(':').map((part) => Buffer.from(part, 'hex'));
  const [nonce, sealed, tag] = parts;
  if (!nonce || !sealed || !tag || parts.length !== 3) throw new Error('malformed sealed blob');
  // Without the length, a tag that was cut to a few bytes would be accepted.
  const decipher = createDecipheriv(CIPHER, key, nonce, { authTagLength: TAG_BYTES })
    .setAAD(Buffer.from(associated))
    .setAuthTag(tag);
  return Buffer.concat([decipher.update(sealed), decipher.final()]);
}
