import { closeSync, fstatSync, openSync, readSync } from 'node:fs';

/** Gives the bytes at a position, fewer where they end. */
type Read = (position: number, length: number) => Buffer;

interface Field {
  readonly number: number;
  readonly start: number;
  readonly length: number;
}

/** The fields of an ONNX model that matter here. */
const METADATA_ENTRY = 14;
const ENTRY_KEY = 1;
const ENTRY_VALUE = 2;

/** Two numbers of at most ten bytes each. */
const LONGEST_FIELD_HEADER = 20;

/**
 * What the maker of an ONNX model noted beside its graph. The graph, nearly the whole of the file,
 * isn't read. Fails for a file that is no such model or that is cut off.
 */
export function readOnnxMetadata(path: string): Map<string, string> {
  const file = openSync(path, 'r');
  try {
    const read: Read = (position, length) => {
      const bytes = Buffer.alloc(length);
      return bytes.subarray(0, readSync(file, bytes, 0, length, position));
    };
    const entries = fieldsOf(read, fstatSync(file).size).filter(
      ({ number }) => number === METADATA_ENTRY,
    );
    return new Map(entries.map(({ start, length }) => readEntry(read(start, length))));
  } finally {
    closeSync(file);
  }
}

function readEntry(entry: Buffer): [key: string, value: string] {
  const fields = fieldsOf(
    (position, length) => entry.subarray(position, position + length),
    entry.length,
  );
  const text = (wanted: number): string => {
    const field = fields.find(({ number }) => number === wanted);
    return field ? entry.toString('utf8', field.start, field.start + field.length) : '';
  };
  return [text(ENTRY_KEY), text(ENTRY_VALUE)];
}

/** The fields of a protocol-buffer message, without what is in them. */
function fieldsOf(read: Read, size: number): Field[] {
  const fields: Field[] = [];
  let position = 0;
  while (position < size) {
    const header = read(position, LONGEST_FIELD_HEADER);
    const tag = readNumber(header, 0);
    const value = readNumber(header, tag.end);
    const hasContent = tag.value % 8 === 2;
    // Numbers and contents are all that the wanted messages are made of.
    if (!hasContent && tag.value % 8 !== 0) throw new Error('not an ONNX model');
    const start = position + value.end;
    const length = hasContent ? value.value : 0;
    if (start + length > size) throw new Error('the model file is cut off');
    fields.push({ number: Math.floor(tag.value / 8), start, length });
    position = start + length;
  }
  return fields;
}

/** Seven bits a byte, the lowest first; the top bit says that more follow. */
function readNumber(bytes: Buffer, start: number): { value: number; end: number } {
  let value = 0;
  for (let at = start; at < bytes.length; at += 1) {
    const byte = bytes[at] ?? 0;
    value += (byte % 128) * 128 ** (at - start);
    if (byte < 128) return { value, end: at + 1 };
  }
  throw new Error('not an ONNX model');
}
