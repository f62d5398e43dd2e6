// Two hashes of content. The byte hash tells whether a file changed at all. The canonical hash tells whether
// it still says the same: it is taken over a canonical text in which member order, YAML layout and line
// endings are gone. Other machines compute it too, so that text is fixed to the byte.
//
// The canonical text is the RFC 8785 form of the front matter, then LF NUL LF, then the body. Content that
// the text could not show is refused, never left out in silence.

import { createHash } from "node:crypto";

/** Repeated here, not imported, so that the rule can be reproduced in isolation. */
export const OBJECT_UID_KEY = "object_uid";
export const MAX_CANONICAL_CONTENT_DEPTH = 256;

const FRONT_MATTER_BODY_BOUNDARY = "\n\0\n";

type Mapping = Record<string, unknown>;

/** The hashing rule of one family of files. */
export interface CanonicalHashDomain {
  /** Left out at the top level only; the same key further down is content. */
  readonly excludeTopLevelFields: readonly string[];
  readonly normalise?: (frontmatter: Readonly<Mapping>) => Mapping;
}

/** Without identity, pack and date stamps, so that re-stamping an entry does not change it. */
export const COLLABORATION_CANONICAL_DOMAIN: CanonicalHashDomain = {
  excludeTopLevelFields: [OBJECT_UID_KEY, "pack_origin", "updated", "entry_type"],
};
/** `source` says where a pick list came from; in a schema the same word is the author's. */
export const ENUM_LIST_CANONICAL_DOMAIN: CanonicalHashDomain = {
  excludeTopLevelFields: [OBJECT_UID_KEY, "source", "created_at", "updated_at"],
  normalise: normaliseEnumListRecord,
};
export const VOCABULARY_CANONICAL_DOMAIN: CanonicalHashDomain = { excludeTopLevelFields: [OBJECT_UID_KEY] };
export const RELATIONSHIP_EDGE_CANONICAL_DOMAIN: CanonicalHashDomain = {
  excludeTopLevelFields: [OBJECT_UID_KEY, "created_at", "updated_at"],
};
export const SCHEMA_CANONICAL_DOMAIN: CanonicalHashDomain = { excludeTopLevelFields: [OBJECT_UID_KEY] };
export const CALENDAR_CANONICAL_DOMAIN: CanonicalHashDomain = {
  excludeTopLevelFields: [OBJECT_UID_KEY, "created_at", "updated_at"],
};
/** Settings files are known by their place and carry no stamps of their own: all they hold is content. */
export const SETTINGS_CANONICAL_DOMAIN: CanonicalHashDomain = { excludeTopLevelFields: [] };

/** Content without a canonical form. `valuePath` tells where it sits, such as `frontmatter.stats[0]`. */
export class CanonicalHashError extends Error {
  override readonly name = "CanonicalHashError";
  readonly valuePath: string;

  constructor(reason: string, valuePath: string) {
    super(`canonical hash: ${reason} at ${valuePath}`);
    this.valuePath = valuePath;
  }
}

/** SHA-256 over the exact bytes; text counts as UTF-8. */
export function byteSha256Hex(content: string | Uint8Array): string {
  return createHash("sha256").update(content).digest("hex");
}

/** A record that is one YAML mapping is all front matter, with an empty body. */
export function canonicalContentHash(
  frontmatter: Readonly<Mapping>,
  body: string,
  domain: CanonicalHashDomain,
): string {
  return byteSha256Hex(canonicalForm(frontmatter, body, domain));
}

/** The very text that is hashed. */
export function canonicalForm(
  frontmatter: Readonly<Mapping>,
  body: string,
  domain: CanonicalHashDomain,
): string {
  assertOwnPropertyHygiene(frontmatter, "frontmatter");
  const source = domain.normalise ? domain.normalise(frontmatter) : frontmatter;
  const members: string[] = [];
  for (const key of Object.keys(source).sort()) {
    const value = source[key];
    if (value === undefined || domain.excludeTopLevelFields.includes(key)) continue;
    members.push(`${JSON.stringify(key)}:${canonicalise(value, `frontmatter.${key}`, 1, new Set())}`);
  }
  return `{${members.join(",")}}${FRONT_MATTER_BODY_BOUNDARY}${normaliseLineEndings(body)}`;
}

export function normaliseLineEndings(text: string): string {
  return text.replace(/\r\n?/g, "\n");
}

/** One value in canonical form. `ancestors` holds the containers around it and finds cycles. */
function canonicalise(value: unknown, at: string, depth: number, ancestors: Set<object>): string {
  switch (typeof value) {
    case "boolean":
      return String(value);
    case "number":
      if (!Number.isFinite(value)) throw new CanonicalHashError("non-finite number", at);
      return JSON.stringify(value);
    case "string":
      return JSON.stringify(normaliseLineEndings(value));
    case "bigint":
      throw new CanonicalHashError("BigInt is not representable", at);
    case "function":
      throw new CanonicalHashError("function is not content", at);
    case "symbol":
      throw new CanonicalHashError("symbol is not content", at);
    case "undefined":
      throw new CanonicalHashError("undefined outside a droppable object property", at);
    case "object":
      break;
  }
  if (value === null) return "null";
  if (value instanceof Date) {
    if (Number.isNaN(value.getTime())) throw new CanonicalHashError("invalid Date", at);
    return JSON.stringify(value.toISOString());
  }
  if (depth > MAX_CANONICAL_CONTENT_DEPTH) {
    const reason = `nesting exceeds the V1 canonical depth bound (${MAX_CANONICAL_CONTENT_DEPTH} levels)`;
    throw new CanonicalHashError(reason, at);
  }
  const isList = Array.isArray(value);
  if (!isList && !isPlainObject(value)) {
    const kind = Object.prototype.toString.call(value);
    throw new CanonicalHashError(`unsupported non-plain value (${kind}), never silently reduced`, at);
  }
  if (ancestors.has(value)) throw new CanonicalHashError("reference cycle", at);
  ancestors.add(value);
  const text = isList
    ? canonicalListText(value, at, depth, ancestors)
    : canonicalMappingText(value, at, depth, ancestors);
  ancestors.delete(value);
  return text;
}

function canonicalListText(
  list: readonly unknown[],
  at: string,
  depth: number,
  ancestors: Set<object>,
): string {
  if (Object.getOwnPropertySymbols(list).length > 0) {
    throw new CanonicalHashError(
      "symbol-keyed own property on an array (invisible to the canonical form)",
      at,
    );
  }
  const named = namedArrayMember(list);
  if (named !== undefined) {
    const reason = `array own property '${named}' (invisible to the canonical form, never silently ignored)`;
    throw new CanonicalHashError(reason, at);
  }
  const elements: string[] = [];
  for (let index = 0; index < list.length; index++) {
    const where = `${at}[${index}]`;
    if (!Object.hasOwn(list, index)) {
      throw new CanonicalHashError("sparse array hole: a missing element is not content", where);
    }
    elements.push(canonicalise(list[index], where, depth + 1, ancestors));
  }
  return `[${elements.join(",")}]`;
}

function canonicalMappingText(
  mapping: Readonly<Mapping>,
  at: string,
  depth: number,
  ancestors: Set<object>,
): string {
  assertOwnPropertyHygiene(mapping, at);
  const members: string[] = [];
  // The default sort compares UTF-16 code units, which is the order that RFC 8785 asks for.
  for (const key of Object.keys(mapping).sort()) {
    const value = mapping[key];
    if (value === undefined) continue;
    members.push(`${JSON.stringify(key)}:${canonicalise(value, `${at}.${key}`, depth + 1, ancestors)}`);
  }
  return `{${members.join(",")}}`;
}

function assertOwnPropertyHygiene(mapping: object, at: string): void {
  if (Object.getOwnPropertySymbols(mapping).length > 0) {
    const reason = "symbol-keyed own property (invisible to the canonical form, never silently ignored)";
    throw new CanonicalHashError(reason, at);
  }
  const hidden = hiddenMember(mapping);
  if (hidden !== undefined) {
    const reason = `non-enumerable own property '${hidden}' (invisible to the canonical form, never silently ignored)`;
    throw new CanonicalHashError(reason, at);
  }
}

/** The first member that a listing of the members passes over. */
export function hiddenMember(mapping: object): string | undefined {
  const names = Object.getOwnPropertyNames(mapping);
  if (names.length === Object.keys(mapping).length) return undefined;
  return names.find((name) => !Object.prototype.propertyIsEnumerable.call(mapping, name));
}

/** The first member of a list that is not one of its elements. */
export function namedArrayMember(list: readonly unknown[]): string | undefined {
  const names = Object.getOwnPropertyNames(list);
  // Elements come first, in order; a list without holes or extras has these and "length" alone.
  if (names.length === list.length + 1 && names[list.length] === "length") return undefined;
  return names.find((name) => name !== "length" && !isIndexBelow(name, list.length));
}

function isIndexBelow(name: string, length: number): boolean {
  const index = Number(name);
  return Number.isInteger(index) && index >= 0 && index < length && String(index) === name;
}

export function isPlainObject(value: unknown): value is Mapping {
  if (typeof value !== "object" || value === null) return false;
  const prototype: unknown = Object.getPrototypeOf(value);
  return prototype === Object.prototype || prototype === null;
}

function isHygienicObject(value: unknown): value is Mapping {
  return (
    isPlainObject(value) &&
    Object.getOwnPropertySymbols(value).length === 0 &&
    hiddenMember(value) === undefined
  );
}

function isHygienicArray(value: unknown): value is unknown[] {
  if (!Array.isArray(value) || Object.getOwnPropertySymbols(value).length > 0) return false;
  return namedArrayMember(value) === undefined && Object.keys(value).length === value.length;
}

/**
 * Pick lists load a numeric value as its text and an empty description as none, so both must hash alike.
 * Anything unclean passes through untouched, for the value rules to refuse.
 */
export function normaliseEnumListRecord(frontmatter: Readonly<Mapping>): Mapping {
  const record = copyMembers(frontmatter);
  if (record["description"] === null || record["description"] === "") delete record["description"];
  if (isHygienicArray(record["values"])) {
    record["values"] = record["values"].map((element) => {
      if (!isHygienicObject(element) || typeof element["value"] !== "number") return element;
      const copy = copyMembers(element);
      copy["value"] = String(element["value"]);
      return copy;
    });
  }
  return record;
}

/** Without a prototype, so that a key such as `__proto__` stays an ordinary member. */
function copyMembers(mapping: Readonly<Mapping>): Mapping {
  return Object.assign(Object.create(null) as Mapping, mapping);
}
