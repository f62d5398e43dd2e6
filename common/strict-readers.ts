/**
 * Readers for a record that is read whole or not at all; those of `readers.ts` do not say what was wrong. Each gives a
 * fresh, well-formed value or throws `Malformed`: nothing is repaired. An object comes out with its known members only, in
 * the order in which they are listed, so reading a record is also how it is made ready for writing.
 */
import { hasText, isFilledText, isMapping, isOneOf, isText } from "./unknown-values.ts";

export class Malformed extends Error {
  /** The members and positions that lead to the fault, filled in on the way out. */
  readonly path: (string | number)[] = [];
}

export type Reader<Value> = (value: unknown) => Value;

function passing<Value>(test: (value: unknown) => boolean, what: string): Reader<Value> {
  return (value) => {
    if (!test(value)) throw new Malformed(value === undefined ? "is missing" : `is not ${what}`);
    return value as Value;
  };
}

function within<Value>(step: string | number, read: Reader<Value>, value: unknown): Value {
  try {
    return read(value);
  } catch (error) {
    if (error instanceof Malformed) error.path.unshift(step);
    throw error;
  }
}

export const text = passing<string>(isText, "text");
export const filled = passing<string>(isFilledText, "text with something in it");
export const notBlank = passing<string>(hasText, "text with something in it");
export const flag = passing<boolean>((value) => typeof value === "boolean", "true or false");
export const number = passing<number>(Number.isFinite, "a number");
export const whole = passing<number>(Number.isSafeInteger, "a whole number");
export const mapping = passing<Record<string, unknown>>(isMapping, "a group of values");

export function word<const Word extends string>(words: readonly Word[]): Reader<Word> {
  return passing((value) => isOneOf(words, value), "a word this version of Tavro knows");
}

export function optional<Value>(read: Reader<Value>): Reader<Value | undefined> {
  return (value) => (value === undefined ? undefined : read(value));
}

export function nullable<Value>(read: Reader<Value>): Reader<Value | null> {
  return (value) => (value === null ? null : read(value));
}

export function ifAbsent<Value>(read: Reader<Value>, absent: () => NoInfer<Value>): Reader<Value> {
  return (value) => (value === undefined ? absent() : read(value));
}

/** An optional member that is left out when it holds nothing. */
export function unlessEmpty<Value>(
  read: Reader<Value>,
  isEmpty: (value: Value) => boolean,
): Reader<Value | undefined> {
  return (value) => {
    const found = optional(read)(value);
    return found === undefined || isEmpty(found) ? undefined : found;
  };
}

export function where<Value>(
  read: Reader<Value>,
  holds: (value: Value) => boolean,
  fault: string,
): Reader<Value> {
  return (value) => {
    const found = read(value);
    if (!holds(found)) throw new Malformed(fault);
    return found;
  };
}

export function list<Item>(read: Reader<Item>, idOf?: (item: Item) => string): Reader<Item[]> {
  const readList = passing<unknown[]>(Array.isArray, "a list");
  return (value) => {
    const items = Array.from(readList(value), (item, index) => within(index, read, item));
    if (idOf && new Set(items.map(idOf)).size < items.length) throw new Malformed("holds something twice");
    return items;
  };
}

export function optionalList<Item>(read: Reader<Item>, idOf?: (item: Item) => string) {
  return unlessEmpty(list(read, idOf), (items) => items.length === 0);
}

export const distinctTexts = list(text, (item) => item);

export function keyed<Value>(read: Reader<Value>): Reader<Record<string, Value>> {
  return (value) =>
    Object.fromEntries(Object.entries(mapping(value)).map(([key, item]) => [key, within(key, read, item)]));
}

export type Members<Shape> = { [Key in keyof Required<Shape>]: Reader<Shape[Key]> };

export function object<Shape>(members: Members<Shape>, reserved: readonly string[] = []): Reader<Shape> {
  const readers = Object.entries<Reader<unknown>>(members);
  return (value) => {
    const source = mapping(value);
    const intruder = reserved.find((key) => Object.hasOwn(source, key));
    if (intruder !== undefined) throw new Malformed(`must not hold “${intruder}”`);
    const found: Record<string, unknown> = {};
    for (const [key, read] of readers) {
      const member = within(key, read, source[key]);
      if (member !== undefined) found[key] = member;
    }
    return found as Shape;
  };
}

/** What `object` infers from its readers: an optional member looks like one that may hold nothing. */
type AsRead<Shape> = { [Key in keyof Required<Shape>]: Shape[Key] };

/** One of several objects, told apart by their member `kind`. */
export function byKind<Shape extends { kind: string }>(readers: {
  [Kind in Shape["kind"]]: Reader<AsRead<Extract<Shape, { kind: Kind }>>>;
}): Reader<Shape> {
  const readKind = word(Object.keys(readers) as Shape["kind"][]);
  return (value) => readers[within("kind", readKind, mapping(value)["kind"])](value) as Shape;
}
