import { createHash } from 'node:crypto';

/**
 * Returns the names that git may give to a file's content: as it is, and with the line ends that it stores if
 * it translates them. `other` is any other name in the same repository.
 */
export function blobNames(content: string | Buffer, other: string): string[] {
  const bytes = Buffer.from(content);
  const stored = Buffer.from(bytes.toString('latin1').replaceAll('\r\n', '\n'), 'latin1');
  const algorithm = other.length === 40 ? 'sha1' : 'sha256';
  return [bytes, stored].map((blob) =>
    createHash(algorithm).update(`blob ${blob.length}\0`).update(blob).digest('hex'),
  );
}
