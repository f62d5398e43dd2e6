// Records of a world's history are written as JSON and read back as the truth. A value that JSON would
// change without a word is therefore refused before it is recorded. Each rule answers the first problem as a
// sentence, or null; none throws, however odd or deep the value is.

import { hiddenMember, isPlainObject, namedArrayMember } from "../formats/canonical-hash.ts";
import { MAX_REVISION_CONTENT_DEPTH } from "./change-set-contract.ts";

/** The containers from the start of a walk to the present place; meeting one again is a cycle. */
type Ancestors = Set<object>;

/** For every list of the contract. Its elements are not judged here. */
export function findArrayShapeViolation(list: readonly unknown[]): string | null {
  if (Object.getOwnPropertySymbols(list).length > 0) {
    return "symbol-keyed array property would be silently dropped by JSON";
  }
  const named = namedArrayMember(list);
  if (named !== undefined) return `array own property '${named}' would be silently dropped by JSON`;
  for (let index = 0; index < list.length; index++) {
    if (!Object.hasOwn(list, index)) {
      return `sparse array hole at index ${index}: JSON would silently turn it into null`;
    }
  }
  return null;
}

/** Raw bytes, which have no place anywhere in the history. */
export function findBinaryContent(value: unknown, where: string, depth = 1): string | null {
  return walkForBinary(value, where, depth, new Set());
}

function walkForBinary(value: unknown, where: string, depth: number, ancestors: Ancestors): string | null {
  if (isBytes(value)) return `${where}: binary content is not representable in revision metadata`;
  if (typeof value !== "object" || value === null) return null;
  if (depth > MAX_REVISION_CONTENT_DEPTH) {
    return `${where}: nesting exceeds the V1 depth bound (${MAX_REVISION_CONTENT_DEPTH} levels)`;
  }
  if (ancestors.has(value)) return `${where}: reference cycle in revision metadata`;
  return firstProblemInside(value, where, depth, ancestors, walkForBinary);
}

/** Content that would mean something else once it was written and read back. */
export function findUnstableContent(value: unknown, where: string, depth = 1): string | null {
  return walkForUnstable(value, where, depth, new Set());
}

function walkForUnstable(value: unknown, where: string, depth: number, ancestors: Ancestors): string | null {
  switch (typeof value) {
    case "boolean":
    case "string":
      return null;
    case "number":
      return Number.isFinite(value) ? null : `${where}: non-finite number has no stable transport form`;
    case "bigint":
      return `${where}: BigInt has no stable transport form`;
    case "function":
      return `${where}: a function is not content`;
    case "symbol":
      return `${where}: a symbol is not content`;
    case "undefined":
      return `${where}: undefined is not persistable content (JSON would silently drop it)`;
    case "object":
      break;
  }
  if (value === null) return null;
  if (value instanceof Date) return Number.isNaN(value.getTime()) ? `${where}: invalid Date` : null;
  if (isBytes(value)) return `${where}: binary content is not representable in revision metadata`;
  if (depth > MAX_REVISION_CONTENT_DEPTH) {
    return `${where}: nesting exceeds the V1 depth bound (${MAX_REVISION_CONTENT_DEPTH} levels): refused, never a stack overflow`;
  }
  if (ancestors.has(value)) return `${where}: reference cycle in payload content`;
  const violation = Array.isArray(value) ? findArrayShapeViolation(value) : findMappingViolation(value);
  if (violation !== null) return `${where}: ${violation}`;
  return firstProblemInside(value, where, depth, ancestors, walkForUnstable);
}

function findMappingViolation(value: object): string | null {
  if (!isPlainObject(value)) {
    return `unsupported non-plain value (${Object.prototype.toString.call(value)}) has no stable transport form`;
  }
  if (Object.getOwnPropertySymbols(value).length > 0) {
    return "symbol-keyed property would be silently dropped by JSON";
  }
  const hidden = hiddenMember(value);
  return hidden === undefined
    ? null
    : `non-enumerable own property '${hidden}' would be silently dropped by JSON`;
}

function firstProblemInside(
  container: object,
  where: string,
  depth: number,
  ancestors: Ancestors,
  walk: typeof walkForBinary,
): string | null {
  ancestors.add(container);
  let problem: string | null = null;
  if (Array.isArray(container)) {
    const list: readonly unknown[] = container;
    for (let index = 0; index < list.length && problem === null; index++) {
      problem = walk(list[index], `${where}[${index}]`, depth + 1, ancestors);
    }
  } else {
    for (const [key, member] of Object.entries(container)) {
      problem = walk(member, `${where}.${key}`, depth + 1, ancestors);
      if (problem !== null) break;
    }
  }
  ancestors.delete(container);
  return problem;
}

function isBytes(value: unknown): boolean {
  return ArrayBuffer.isView(value) || value instanceof ArrayBuffer || value instanceof SharedArrayBuffer;
}
