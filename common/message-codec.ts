/**
 * How values cross between the core and the page. Plain JSON would turn a date of an entry into text,
 * and the next save would store that text; so what JSON cannot say is marked. A message is text, for
 * both sides carry and read text fastest, unless byte or number arrays travel with it:
 *
 *   4 bytes   length of the text, little end first
 *   text      in UTF-8
 *   bytes     the arrays, one after the other
 *
 * A mark is a record with the one key NUL + letter, and a text with marks is wrapped in one itself. A
 * record of the sender with a key that begins with NUL travels as a list of pairs, so no data can pass
 * for a mark.
 */

type NumberArrayConstructor = new (buffer: ArrayBuffer) => ArrayBufferView;

const numberArrays: Record<string, NumberArrayConstructor> = {
  Uint8Array,
  Uint8ClampedArray,
  Uint16Array,
  Uint32Array,
  Int8Array,
  Int16Array,
  Int32Array,
  Float32Array,
  Float64Array,
  BigInt64Array,
  BigUint64Array,
};

const MARK = "\u0000";
const UNDEFINED = MARK + "u";
const NUMBER = MARK + "n";
const DATE = MARK + "d";
const ARRAY = MARK + "a";
const PAIRS = MARK + "p";
const MARKED = MARK + "m";

/**
 * Dashes, quotation marks and the like. A single one among plain letters would have the browser take a message apart letter
 * by letter, for twice as long as it reads one with JSON's own escapes.
 */
const TYPOGRAPHIC = /[\u2010-\u2027]/g;
const escaped = (sign: string): string => `\\u${sign.charCodeAt(0).toString(16)}`;

const HEADER_BYTES = 4;

// Both sides have these; the type libraries of `common/` do not know them.
declare const TextEncoder: new () => { encode(text: string): Uint8Array };
declare const TextDecoder: new () => { decode(bytes: Uint8Array): string };
const textEncoder = new TextEncoder();
const textDecoder = new TextDecoder();

/** Throws for what cannot be copied: functions, symbols, and objects such as maps that hold hidden data. */
export function encodeMessage(value: unknown): string | Uint8Array {
  const arrays: Uint8Array[] = [];
  const marked = mark(value, arrays);
  const text = JSON.stringify(marked === value ? value : { [MARKED]: marked }).replace(TYPOGRAPHIC, escaped);
  return arrays.length === 0 ? text : joined(textEncoder.encode(text), arrays);
}

function joined(text: Uint8Array, arrays: readonly Uint8Array[]): Uint8Array {
  const size = arrays.reduce((sum, bytes) => sum + bytes.byteLength, HEADER_BYTES + text.byteLength);
  const message = new Uint8Array(size);
  new DataView(message.buffer).setUint32(0, text.byteLength, true);
  message.set(text, HEADER_BYTES);
  let offset = HEADER_BYTES + text.byteLength;
  for (const bytes of arrays) {
    message.set(bytes, offset);
    offset += bytes.byteLength;
  }
  return message;
}

export function decodeMessage(message: string | Uint8Array): unknown {
  if (typeof message === "string") return unmark(JSON.parse(message), NO_BYTES);
  const header = new DataView(message.buffer, message.byteOffset, message.byteLength);
  const textEnd = HEADER_BYTES + header.getUint32(0, true);
  if (textEnd > message.byteLength) throw new RangeError("The message is cut short.");
  const text = textDecoder.decode(message.subarray(HEADER_BYTES, textEnd));
  return unmark(JSON.parse(text), message.subarray(textEnd));
}

const NO_BYTES = new Uint8Array(0);

/** Answers the very same value when JSON can carry it, so that large plain answers are not copied. */
function mark(value: unknown, arrays: Uint8Array[]): unknown {
  switch (typeof value) {
    case "string":
    case "boolean":
      return value;
    case "number":
      return Number.isFinite(value) && !Object.is(value, -0) ? value : { [NUMBER]: numberName(value) };
    case "undefined":
      return { [UNDEFINED]: 0 };
    case "object":
      if (value === null) return value;
      if (Array.isArray(value)) return markList(value, arrays);
      return markObject(value, arrays);
    case "bigint":
    case "function":
    case "symbol":
    default:
      throw new TypeError(`A ${typeof value} cannot be sent.`);
  }
}

function markList(list: readonly unknown[], arrays: Uint8Array[]): unknown {
  let copy: unknown[] | undefined;
  for (let index = 0; index < list.length; index++) {
    const marked = mark(list[index], arrays);
    if (marked === list[index]) {
      if (copy) copy[index] = marked;
      continue;
    }
    copy ??= list.slice(0, index);
    copy[index] = marked;
  }
  return copy ?? list;
}

function markObject(value: object, arrays: Uint8Array[]): unknown {
  if (value instanceof Date) {
    const time = value.getTime();
    return { [DATE]: Number.isNaN(time) ? null : time };
  }
  if (ArrayBuffer.isView(value) || value instanceof ArrayBuffer) return markArray(value, arrays);

  const prototype: unknown = Object.getPrototypeOf(value);
  const tag = Object.prototype.toString.call(value);
  if (tag !== "[object Object]" && tag !== "[object Error]") {
    throw new TypeError(`${tag.slice("[object ".length, -1)} objects cannot be sent.`);
  }
  // JSON would ask an object of a class for its own idea of JSON; a plain copy has none.
  const record = value as Record<string, unknown>;
  const isPlain = prototype === null || Object.getPrototypeOf(prototype) === null;
  let copy: Record<string, unknown> | undefined = isPlain ? undefined : { ...record };
  let hasMarkedKey = false;
  for (const key of Object.keys(record)) {
    if (key.startsWith(MARK)) hasMarkedKey = true;
    const marked = mark(record[key], arrays);
    if (marked === record[key]) continue;
    copy ??= { ...record };
    copy[key] = marked;
  }
  return hasMarkedKey ? { [PAIRS]: Object.entries(copy ?? record) } : (copy ?? value);
}

function markArray(value: ArrayBufferView | ArrayBuffer, arrays: Uint8Array[]): unknown {
  const bytes =
    value instanceof ArrayBuffer
      ? new Uint8Array(value)
      : new Uint8Array(value.buffer, value.byteOffset, value.byteLength);
  arrays.push(bytes);
  // A Buffer of the core is a Uint8Array to the page.
  const kind =
    value instanceof ArrayBuffer
      ? "ArrayBuffer"
      : value instanceof DataView
        ? "DataView"
        : (value as unknown as Record<symbol, string>)[Symbol.toStringTag];
  return { [ARRAY]: [kind, bytes.byteLength] };
}

function numberName(value: number): string {
  return Object.is(value, -0) ? "-0" : String(value);
}

function unmark(root: unknown, bytes: Uint8Array): unknown {
  let offset = 0;
  const isMarked = typeof root === "object" && root !== null && Object.hasOwn(root, MARKED);
  return isMarked ? visit((root as Record<string, unknown>)[MARKED]) : root;

  function visit(value: unknown): unknown {
    if (typeof value !== "object" || value === null) return value;
    if (Array.isArray(value)) {
      for (let index = 0; index < value.length; index++) value[index] = visit(value[index]);
      return value;
    }
    const record = value as Record<string, unknown>;
    const keys = Object.keys(record);
    const first = keys[0];
    if (first?.startsWith(MARK)) return restore(first, record[first]);
    for (const key of keys) {
      const inner = record[key];
      // Assigning only what changed keeps a key called __proto__ an ordinary key.
      if (typeof inner === "object" && inner !== null) record[key] = visit(inner);
    }
    return record;
  }

  function restore(kind: string, value: unknown): unknown {
    switch (kind) {
      case UNDEFINED:
        return undefined;
      case NUMBER:
        return Number(value);
      case DATE:
        return new Date(value === null ? Number.NaN : (value as number));
      case ARRAY:
        return takeArray(value as [string, number]);
      case PAIRS:
        return Object.fromEntries((value as [string, unknown][]).map(([key, inner]) => [key, visit(inner)]));
      default:
        throw new TypeError("The message holds an unknown mark.");
    }
  }

  function takeArray([kind, length]: [string, number]): unknown {
    if (offset + length > bytes.byteLength) throw new RangeError("The message is cut short.");
    const buffer = new ArrayBuffer(length);
    new Uint8Array(buffer).set(bytes.subarray(offset, offset + length));
    offset += length;
    if (kind === "ArrayBuffer") return buffer;
    if (kind === "DataView") return new DataView(buffer);
    const constructor = Object.hasOwn(numberArrays, kind) ? numberArrays[kind] : undefined;
    if (!constructor) throw new TypeError("The message holds an unknown kind of array.");
    return new constructor(buffer);
  }
}
