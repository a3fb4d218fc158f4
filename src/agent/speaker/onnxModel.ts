import { closeSync, fstatSync, openSync, readSync } from 'node:fs';

/** What an ONNX model says about itself. */
interface OnnxModel {
  /** The metadata that its author added. */
  readonly metadata: ReadonlyMap<string, string>;
  readonly inputs: readonly Shape[];
  readonly outputs: readonly Shape[];
}

/** The size of each dimension, or undefined if it is variable. */
export type Shape = readonly (number | undefined)[];

/** Returns the bytes at a position; fewer if the file ends there. */
type Read = (position: number, length: number) => Buffer;

/** A protocol-buffer message that may be far larger than the parts that are read. */
interface Message {
  readonly read: Read;
  readonly size: number;
}

interface Field {
  readonly number: number;
  /** The value of a numeric field, otherwise 0. */
  readonly value: number;
  /** The content of any other field: a message or a string. */
  readonly content: Message;
}

/** The numbers of the fields that matter here. */
const METADATA_ENTRY = 14;
const ENTRY_KEY = 1;
const ENTRY_VALUE = 2;
const GRAPH = 7;
const GRAPH_INPUT = 11;
const GRAPH_OUTPUT = 12;
/** The path from an input or output to its dimensions: type, tensor, shape, dimension. */
const TO_DIMENSIONS = [2, 1, 2, 1];
const DIMENSION_SIZE = 1;

/** Two numbers of at most ten bytes each. */
const LONGEST_FIELD_HEADER = 20;

/**
 * Reads the outline of the file and skips its weights, which are nearly all of it. Throws if the file
 * isn't such a model or is cut off.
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

/** Returns the contents of all fields with this number. */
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
    // The messages needed here consist only of numbers and contents.
    if (!hasContent && tag.value % 8 !== 0) throw new Error('not an ONNX model');
    const start = position + end;
    const length = hasContent ? value : 0;
    if (start + length > size) throw new Error('the model file is incomplete');
    fields.push({
      number: Math.floor(tag.value / 8),
      value: hasContent ? 0 : value,
      content: { read: (at, count) => read(start + at, count), size: length },
    });
    position = start + length;
  }
  return fields;
}

/** Seven bits per byte, lowest first. The top bit says that more bytes follow. */
function readNumber(bytes: Buffer, start: number): { value: number; end: number } {
  let value = 0;
  for (let at = start; at < bytes.length; at += 1) {
    const byte = bytes[at] ?? 0;
    value += (byte % 128) * 128 ** (at - start);
    if (byte < 128) return { value, end: at + 1 };
  }
  throw new Error('not an ONNX model');
}
