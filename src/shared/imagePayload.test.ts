/*
 * Checks which place and reason findImagePayload reports for media, and that ordinary text and
 * short base64 aren't reported. The samples are a file signature followed by filler, so their
 * first bytes decide.
 */
import { Readable } from 'node:stream';

import { expect, test } from 'vitest';

import { findImagePayload } from './imagePayload.ts';

/**
 * `latin1` writes each character as one byte, so `\xff` becomes the byte 255.
 */
function base64(head: string, size = 24): string {
  return Buffer.concat([Buffer.from(head, 'latin1'), Buffer.alloc(size, 7)]).toString('base64');
}
/**
 * 94 bytes give 128 characters, enough for the 64 that a run inside other text needs. The smaller
 * samples are only found as a whole string.
 */
const JPEG = base64('\xff\xd8\xff\xe0', 90);

function nested(levels: number): unknown {
  return levels === 0 ? 'text' : [nested(levels - 1)];
}

test.each([
  [{ a: [1, { frame: { base64: JPEG } }] }, '$.a[1].frame.base64', 'image-magic'],
  [{ mediaType: ' image/jpeg ' }, '$.mediaType', 'image-mime'],
  [`![shot](data:image/jpeg;base64,${JPEG})`, '$', 'data-uri'],
  ['data: VIDEO/mp4,x', '$', 'data-uri'],
  [`see ${JPEG} here`, '$', 'image-magic'],
  [base64('\x89PNG\r\n\x1a\n'), '$', 'image-magic'],
  [base64('RIFF\x10\x00\x00\x00WEBPVP8 '), '$', 'image-magic'],
  [base64('\x00\x00\x00\x18ftypheic'), '$', 'image-magic'],
  ['x'.repeat(1024), '$', 'base64-blob'],
  [`key: ${'x'.repeat(1024)}!`, '$', 'base64-blob'],
  [['text', Buffer.from('a')], '$[1]', 'binary-node'],
  [{ body: Readable.from([]) }, '$.body', 'binary-node'],
  [{ form: new FormData(), later: JPEG }, '$.form', 'binary-node'],
])('finds image data: %#', (value, path, reason) => {
  expect(findImagePayload(value)).toEqual({ path, reason });
});

test.each([
  [{ frame: null, image: 3, isVideo: true }],
  ['The page sends image/jpeg with each window.'],
  ['Paste it as data:image/png;base64,iVBORw0KGgo into the page.'],
  ['9f86d081884c7d659a2feaa0c55ad015a3bf4f1b2b0b822cd15d6c15b0f00a08'],
  ['x'.repeat(1023)],
  ['/9j/4A'],
  [nested(64)],
])('finds nothing in harmless data: %#', (value) => {
  // `/9j/4A` starts like a JPEG, but only 4 of its 6 characters form a whole group, and fewer than
  // 8 are never decoded.
  expect(findImagePayload(value)).toBeNull();
});

test('anything nested too deeply to examine counts as a hit', () => {
  const loop: { self?: unknown } = {};
  loop.self = loop;
  // The text in `nested(64)` lies at depth 64, which is still examined. One level more passes the
  // limit.
  expect(findImagePayload(nested(65))?.reason).toBe('unscannable');
  expect(findImagePayload(loop)?.reason).toBe('unscannable');
});

test('a string of many megabytes is searched completely', () => {
  expect(findImagePayload(`sound: ${'A'.repeat(40_000_000)}`)?.reason).toBe('base64-blob');
});
