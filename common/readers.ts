/**
 * Reading outside data by name. A reader rebuilds a value from the members it names, or answers undefined; whatever it
 * does not name goes no further. The types of the records follow from their readers. Where a person has to learn what is
 * wrong with a record, read it with `strict-readers.ts`.
 */
import { isFilledText, isMapping, isOneOf, isText } from "./unknown-values.ts";

export type Reader<Value> = (value: unknown) => Value | undefined;
export type ReadBy<Read> = Read extends (value: never) => infer Value ? Exclude<Value, undefined> : never;
export type Members = Readonly<Record<string, Reader<unknown>>>;
export type RecordOf<Shape extends Members> = { [Name in keyof Shape]: ReadBy<Shape[Name]> };

export const anyText: Reader<string> = (value) => (isText(value) ? value : undefined);
export const filledText: Reader<string> = (value) => (isFilledText(value) ? value : undefined);
export const flag: Reader<boolean> = (value) => (typeof value === "boolean" ? value : undefined);
/** Anything but `true` is false. */
export const isTrue: Reader<boolean> = (value) => value === true;
export const finiteNumber: Reader<number> = (value) =>
  Number.isFinite(value) ? (value as number) : undefined;

export function where<Value>(read: Reader<Value>, holds: (value: Value) => boolean): Reader<Value> {
  return turned(read, (value) => (holds(value) ? value : undefined));
}

export function turned<From, To>(read: Reader<From>, turn: (value: From) => To | undefined): Reader<To> {
  return (value) => {
    const found = read(value);
    return found === undefined ? undefined : turn(found);
  };
}

export function wholeNumber(least = -Infinity, most = Infinity): Reader<number> {
  return where(finiteNumber, (number) => Number.isInteger(number) && number >= least && number <= most);
}

export function oneOf<const Value>(...permitted: readonly Value[]): Reader<Value> {
  return (value) => (isOneOf(permitted, value) ? value : undefined);
}

export function matching(pattern: RegExp): Reader<string> {
  return where(anyText, (text) => pattern.test(text));
}

/** The member must be there. */
export function nullOr<Value>(read: Reader<Value>): Reader<Value | null> {
  return (value) => (value === null ? null : read(value));
}

/** A member that is not there counts as null; one of another kind is refused. */
export function nullIfAbsent<Value>(read: Reader<Value>): Reader<Value | null> {
  return (value) => (value === undefined || value === null ? null : read(value));
}

export function orElse<Value, const Fallback>(
  read: Reader<Value>,
  fallback: Fallback,
): (value: unknown) => Value | Fallback {
  return (value) => read(value) ?? fallback;
}

/** All or nothing, with the members in the order of `shape`. */
export function record<Shape extends Members>(shape: Shape): Reader<RecordOf<Shape>> {
  return (value) => {
    if (!isMapping(value)) return undefined;
    const members = Object.entries(shape).map(([name, read]) => [name, read(memberOf(value, name))] as const);
    return members.some(([, found]) => found === undefined)
      ? undefined
      : (Object.fromEntries(members) as never);
  };
}

/** All or nothing. */
export function listOf<Item>(read: Reader<Item>, { least = 0, most = Infinity } = {}): Reader<Item[]> {
  return (value) => {
    if (!Array.isArray(value) || value.length < least || value.length > most) return undefined;
    const items = Array.from(value, (item) => read(item));
    return items.includes(undefined) ? undefined : (items as Item[]);
  };
}

/** A row that does not read is dropped, and the others stay. */
export function rowsOf<Row>(read: Reader<Row>): Reader<Row[]> {
  return (value) =>
    Array.isArray(value) ? value.map((row) => read(row)).filter((row) => row !== undefined) : undefined;
}

/** As `rowsOf`, and what is no list is an empty one. */
export function rowsOrNone<Row>(read: Reader<Row>): (value: unknown) => Row[] {
  return (value) => rowsOf(read)(value) ?? [];
}

/** Own members only: a name from outside, such as "constructor", must find nothing. */
export function memberOf(value: unknown, name: unknown): unknown {
  return isMapping(value) && isText(name) && Object.hasOwn(value, name) ? value[name] : undefined;
}
