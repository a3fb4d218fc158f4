import { createCipheriv, createDecipheriv, randomBytes, randomUUID } from 'node:crypto';
import {
  existsSync,
  linkSync,
  mkdirSync,
  readFileSync,
  renameSync,
  rmSync,
  writeFileSync,
} from 'node:fs';
import { basename, dirname } from 'node:path';

import type { ShellSecretStorage } from '../types.ts';

const KEY_BYTES = 32;
const NONCE_BYTES = 12;
const TAG_BYTES = 16;

/**
 * Encrypts with a key from a file that only its owner can read. It isn't backed by a system store, and
 * says so. What it encrypts is safe from anybody who gets the settings without that file.
 */
export function createSecretStorage(keyFile: () => string): ShellSecretStorage {
  let key: Buffer | undefined;

  function readKey(): Buffer {
    key ??= readOrMakeKey(keyFile());
    return key;
  }

  return {
    isEncryptionAvailable: () => false,
    encryptString(text) {
      const nonce = randomBytes(NONCE_BYTES);
      const cipher = createCipheriv('aes-256-gcm', readKey(), nonce);
      const encrypted = Buffer.concat([cipher.update(text, 'utf8'), cipher.final()]);
      return Buffer.concat([nonce, cipher.getAuthTag(), encrypted]);
    },
    decryptString(encrypted) {
      const nonce = encrypted.subarray(0, NONCE_BYTES);
      const decipher = createDecipheriv('aes-256-gcm', readKey(), nonce, {
        authTagLength: TAG_BYTES,
      });
      decipher.setAuthTag(encrypted.subarray(NONCE_BYTES, NONCE_BYTES + TAG_BYTES));
      const text = decipher.update(encrypted.subarray(NONCE_BYTES + TAG_BYTES));
      return Buffer.concat([text, decipher.final()]).toString('utf8');
    },
  };
}

function readOrMakeKey(path: string): Buffer {
  if (!existsSync(path)) makeKey(path);
  const key = readFileSync(path);
  // After a power failure, a file may have its old length but contain only zeros.
  if (key.length === KEY_BYTES && key.some((byte) => byte !== 0)) return key;
  const kept = `${path}.damaged`;
  renameSync(path, kept);
  console.warn(
    `[shell] ${basename(path)} was damaged, and is kept as ${basename(kept)}. To read what was encrypted with it, restore the original file.`,
  );
  makeKey(path);
  return readFileSync(path);
}

/**
 * Puts a complete key in place, or leaves the one that another program created first: without its key,
 * encrypted data is lost.
 */
function makeKey(path: string): void {
  mkdirSync(dirname(path), { recursive: true, mode: 0o700 });
  const temporary = `${path}.${randomUUID()}.tmp`;
  try {
    writeFileSync(temporary, randomBytes(KEY_BYTES), { mode: 0o600, flag: 'wx', flush: true });
    linkSync(temporary, path);
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'EEXIST') throw error;
  } finally {
    rmSync(temporary, { force: true });
  }
}
