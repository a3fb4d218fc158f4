import { closeSync, fstatSync, openSync, readSync } from 'node:fs';

/** What an ONNX model says of itself. */
export interface OnnxModel {
  /** The notes of its maker. */
  readonly metadata: ReadonlyMap<string, string>;
  readonly inputs: readonly Shape[];
  readonly outputs: readonly Shape[];
}

/** The size of each dimension; none where it is open. */
export type Shape = readonly (number | undefined)[];

/** Gives the bytes at a position, fewer where they end. */
type Read = (position: number, length: number) => Buffer;

/** A protocol-buffer message that may be far larger than what is read of it. */
interface Message {
  readonly read: Read;
  readonly size: number;
}

interface Field {
  readonly number: number;
  /** Of a field that is a number; else 0. */
  readonly value: number;
  /** Of any other field: a message or a text. */
  readonly content: Message;
}

/** The numbers of the fields that matter here. */
const METADATA_ENTRY = 14;
const ENTRY_KEY = 1;
const ENTRY_VALUE = 2;
const GRAPH = 7;
const GRAPH_INPUT = 11;
const GRAPH_OUTPUT = 12;
/** The way from an input or output to its dimensions: type, tensor, shape, dimension. */
const TO_DIMENSIONS = [2, 1, 2, 1];
const DIMENSION_SIZE = 1;

/** Two numbers of at most ten bytes each. */
const LONGEST_FIELD_HEADER = 20;

/**
 * Reads the outline of the file: its weights, nearly the whole of it, are passed over. Fails for a
 * file that is no such model or that is cut off.
 */
export function readOnnxModel(path: string): OnnxModel {
  const file = openSync(path, 'r');
  try {
    const read: Read = (position, length) => {
      const bytes = Buffer.alloc(length);
      return bytes.subarray(0, readSync(file, bytes, 0, length, position));
    };
    const model = { read, size: fstatSync(file).size };
    const graph = inside([model], GRAPH).flatMap(fieldsOf);
    const shapes = (number: number): Shape[] => contentsOf(graph, number).map(readShape);
    return {
      metadata: new Map(inside([model], METADATA_ENTRY).map(readEntry)),
      inputs: shapes(GRAPH_INPUT),
      outputs: shapes(GRAPH_OUTPUT),
    };
  } finally {
    closeSync(file);
  }
}

function readEntry(entry: Message): [key: string, value: string] {
  const text = (number: number): string =>
    inside([entry], number)
      .map(({ read, size }) => read(0, size).toString())
      .join('');
  return [text(ENTRY_KEY), text(ENTRY_VALUE)];
}

function readShape(value: Message): Shape {
  return TO_DIMENSIONS.reduce(inside, [value]).map(
    (dimension) => fieldsOf(dimension).find(({ number }) => number === DIMENSION_SIZE)?.value,
  );
}

/** What the messages' fields of this number hold. */
function inside(messages: readonly Message[], number: number): Message[] {
  return contentsOf(messages.flatMap(fieldsOf), number);
}

function contentsOf(fields: readonly Field[], number: number): Message[] {
  return fields.filter((field) => field.number === number).map(({ content }) => content);
}

function fieldsOf({ read, size }: Message): Field[] {
  const fields: Field[] = [];
  let position = 0;
  while (position < size) {
    const header = read(position, LONGEST_FIELD_HEADER);
    const tag = readNumber(header, 0);
    const { value, end } = readNumber(header, tag.end);
    const hasContent = tag.value % 8 === 2;
    // Numbers and contents are all that the wanted messages are made of.
    if (!hasContent && tag.value % 8 !== 0) throw new Error('not an ONNX model');
    const start = position + end;
    const length = hasContent ? value : 0;
    if (start + length > size) throw new Error('the model file is cut off');
    fields.push({
      number: Math.floor(tag.value / 8),
      value: hasContent ? 0 : value,
      content: { read: (at, count) => read(start + at, count), size: length },
    });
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
