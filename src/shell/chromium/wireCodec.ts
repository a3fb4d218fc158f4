/**
 * Converts values to text and back, including what JSON alone would lose: binary data, dates and maps.
 */
interface WireCodec {
  encode(value: unknown): string;
  decode(text: string): unknown;
}

/**
 * Both ends of the bridge run this. It is sent to pages as text, so it can't use anything outside
 * itself.
 */
export function createWireCodec(): WireCodec {
  /** Marks an object that represents a value of another type. */
  const KIND = '$kind';
  // Buffer tells the two ends apart. Without it, Uint8Array's own base64 methods are used.
  const inNode = typeof Buffer === 'function';
  type Tagged = { readonly [KIND]: string; readonly value: unknown };

  // Reads the built-in tag, so "[object Map]" gives "Map". Unlike instanceof, this also works for
  // objects from another realm.
  const kindOf = (value: object) => Object.prototype.toString.call(value).slice(8, -1);
  const tagged = (kind: string, value?: unknown) => ({ [KIND]: kind, value });

  function base64Of(bytes: Uint8Array): string {
    if (!inNode) return (bytes as Uint8Array & { toBase64(): string }).toBase64();
    return Buffer.from(bytes.buffer, bytes.byteOffset, bytes.byteLength).toString('base64');
  }

  function bytesOf(base64: string): Uint8Array<ArrayBuffer> {
    // The copy gives the bytes a buffer of their own. Node may place a small Buffer in a shared
    // pool, and unpackTagged hands out the whole underlying buffer.
    if (inNode) return new Uint8Array(Buffer.from(base64, 'base64'));
    return (
      Uint8Array as unknown as { fromBase64(text: string): Uint8Array<ArrayBuffer> }
    ).fromBase64(base64);
  }

  function pack(value: unknown): unknown {
    switch (typeof value) {
      case 'undefined':
        return tagged('undefined');
      case 'number':
        // JSON would turn NaN and the infinities into null, so they travel as text such as
        // "-Infinity", which Number reads back.
        return Number.isFinite(value) ? value : tagged('number', String(value));
      case 'bigint':
        return tagged('bigint', String(value));
      case 'function':
      case 'symbol':
        throw new Error('An object could not be cloned.');
      case 'object':
        return value === null ? null : packObject(value);
      default:
        return value;
    }
  }

  function packObject(value: object): unknown {
    if (Array.isArray(value)) return value.map(pack);
    const kind = kindOf(value);
    // This must come before the plain fields below, which would list a typed array's elements by
    // index. Only the part that the view covers is sent: a Uint16Array with two elements gives
    // four bytes.
    if (ArrayBuffer.isView(value)) {
      return tagged(
        kind,
        base64Of(new Uint8Array(value.buffer, value.byteOffset, value.byteLength)),
      );
    }
    switch (kind) {
      case 'ArrayBuffer':
        return tagged(kind, base64Of(new Uint8Array(value as ArrayBuffer)));
      case 'Date':
        return tagged(kind, (value as Date).getTime());
      case 'Map':
      case 'Set':
        // A map yields [key, value] pairs, which pack treats as arrays, so keys are converted as
        // well as values.
        return tagged(kind, Array.from(value as Iterable<unknown>, pack));
      case 'Error':
        return tagged(kind, (value as Error).message);
      case 'Promise':
      case 'Blob':
        throw new Error('An object could not be cloned.');
    }
    const fields = Object.fromEntries(
      Object.entries(value).map(([name, field]) => [name, pack(field)]),
    );
    // An object with its own $kind field would be mistaken for a tagged value. Wrapped, { $kind:
    // 'Date' } travels as { $kind: 'Object', value: { $kind: 'Date' } }, and unpackTagged restores
    // the fields without interpreting the inner $kind.
    return KIND in fields ? tagged('Object', fields) : fields;
  }

  function unpack(value: unknown): unknown {
    if (typeof value !== 'object' || value === null) return value;
    if (!Array.isArray(value) && KIND in value) return unpackTagged(value as Tagged);
    return unpackFields(value);
  }

  // Replaces fields in place, which works because the values come fresh from JSON.parse and nobody
  // else holds them. Arrays pass through here too, with their indexes as names.
  function unpackFields(fields: object): object {
    const record = fields as Record<string, unknown>;
    for (const name of Object.keys(record)) {
      const field = record[name];
      if (typeof field === 'object' && field !== null) record[name] = unpack(field);
    }
    return record;
  }

  function unpackTagged({ [KIND]: kind, value }: Tagged): unknown {
    switch (kind) {
      case 'undefined':
        return undefined;
      case 'number':
        return Number(value);
      case 'bigint':
        return BigInt(value as string);
      case 'Object':
        return unpackFields(value as object);
      case 'Date':
        return new Date(value as number);
      case 'Map':
        return new Map(unpackFields(value as object) as [unknown, unknown][]);
      case 'Set':
        return new Set(unpackFields(value as object) as unknown[]);
      case 'Error':
        return new Error(value as string);
    }
    const bytes = bytesOf(value as string);
    if (kind === 'Uint8Array') return bytes;
    if (kind === 'ArrayBuffer') return bytes.buffer;
    // The kind comes from the text and names a global constructor below, so only typed arrays and
    // DataView get through.
    if (!/^(Big)?(Int|Uint|Float)\d+(Clamped)?Array$|^DataView$/.test(kind)) {
      throw new Error('Unknown kind of value');
    }
    const views = globalThis as unknown as Record<string, new (buffer: ArrayBuffer) => unknown>;
    return new views[kind]!(bytes.buffer);
  }

  return {
    encode: (value) => JSON.stringify(pack(value)),
    decode: (text) => unpack(JSON.parse(text)),
  };
}
