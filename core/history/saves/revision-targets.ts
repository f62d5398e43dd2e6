// How history names what a save writes, and what the text of each kind of file means. Pure.

import { parseMarkdownUncached } from "../../../common/markdown-text.ts";
import type { OneFileObjectAddress, SingletonFamily } from "../../../common/one-file.ts";
import { messageOf } from "../../../common/unknown-values.ts";
import { yamlCompat } from "../../../common/yaml.ts";
import {
  canonicalContentHash,
  type CanonicalHashDomain,
  COLLABORATION_CANONICAL_DOMAIN,
  isPlainObject,
  SETTINGS_CANONICAL_DOMAIN,
} from "../../formats/canonical-hash.ts";
import { type CanonicalInput, canonicalInputForKind } from "../../formats/canonical-input.ts";
import { oneFileObjectFamily } from "../../formats/one-file-families.ts";
import { BARE_LIST_KEYS, resolveSingletonRef } from "../../formats/singleton-keys.ts";
import { MAX_REVISION_CONTENT_DEPTH, type ObjectRef, type SingletonTarget } from "../change-set-contract.ts";

/** What a file says, whatever its layout. */
export interface RevisionContent extends CanonicalInput {
  canonicalHash: string;
}

function hashed({ frontmatter: fields, body }: CanonicalInput, domain: CanonicalHashDomain): RevisionContent {
  const frontmatter = inWords(fields, 0) as CanonicalInput["frontmatter"];
  return { frontmatter, body, canonicalHash: canonicalContentHash(frontmatter, body, domain) };
}

/**
 * YAML has values that no record of the history can hold, such as `.inf` or `!!binary`. It records how they are written:
 * nobody could change a file that holds one otherwise, not even to take it out. What has none keeps its very value.
 */
function inWords(value: unknown, depth: number): unknown {
  if (typeof value === "number" && !Number.isFinite(value)) return yamlCompat.dump(value).trim();
  if (value instanceof Uint8Array) return Buffer.from(value).toString("base64");
  // What is nested deeper is refused.
  if (depth > MAX_REVISION_CONTENT_DEPTH) return value;
  if (Array.isArray(value)) {
    const list = value.map((item) => inWords(item, depth + 1));
    return list.some((item, index) => item !== value[index]) ? list : value;
  }
  if (!isPlainObject(value)) return value;
  const fields = Object.entries(value).map(([key, field]) => [key, inWords(field, depth + 1)] as const);
  return fields.some(([key, field]) => field !== value[key]) ? Object.fromEntries(fields) : value;
}

// ---- Entries and one-file objects --------------------------------------------------------------------------

/** Where an object is filed. Its identity is its uid; this only gives the readable key. */
export type ObjectPlace = { kind: "entry"; type: string; id: string } | OneFileObjectAddress;

export function logicalKeyFor(place: ObjectPlace): string {
  if (place.kind === "entry") return `${place.type}/${place.id}`;
  if (place.kind !== "vocabulary") return `${place.kind}/${place.id}`;
  if (!place.scope) throw new Error("a vocabulary logical key needs its language id");
  return `vocabulary/${place.scope}/${place.id}`;
}

export function objectTarget(place: ObjectPlace, objectUid: string): ObjectRef {
  return {
    target_class: "object",
    object_kind: place.kind,
    object_uid: objectUid,
    logical_key: logicalKeyFor(place),
  };
}

/** Throws for a text without a stable meaning. */
export function objectContent({ kind }: ObjectPlace, text: string): RevisionContent {
  if (kind !== "entry") return hashed(canonicalInputForKind(text, kind), oneFileObjectFamily(kind).domain);
  const { data, content } = parseMarkdownUncached(text);
  return hashed({ frontmatter: data, body: content }, COLLABORATION_CANONICAL_DOMAIN);
}

// ---- Settings files ----------------------------------------------------------------------------------------

/** A settings file carries no uid: its reserved key is its identity. */
export function trackedSingletonTarget(family: SingletonFamily): SingletonTarget & { location: string } {
  const { object_kind, logical_key, location } = resolveSingletonRef("", `world:${family}`);
  return { target_class: "singleton", object_kind, logical_key, location };
}

/** Throws unless the text is one record of the family's shape, or says nothing. Nothing is coerced or repaired. */
export function singletonContent(family: SingletonFamily, text: string): RevisionContent {
  let value: unknown;
  try {
    value = yamlCompat.load(text) ?? {};
  } catch (error) {
    throw new Error(`the file could not be parsed: ${messageOf(error)}`, { cause: error });
  }
  const domain = SETTINGS_CANONICAL_DOMAIN;
  const listKey = BARE_LIST_KEYS[family];
  if (listKey !== undefined) {
    if (!Array.isArray(value)) throw new Error(`the file is not a list, so it is not a ${family} record`);
    return hashed({ frontmatter: { [listKey]: value }, body: "" }, domain);
  }
  if (!isPlainObject(value)) throw new Error(`the file is not a mapping, so it is not a ${family} record`);
  return hashed({ frontmatter: value, body: "" }, domain);
}
