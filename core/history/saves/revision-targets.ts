// How history names what a save writes, and what the text of each kind of file means. Pure.

import { parseMarkdownUncached } from "../../../common/markdown-text.ts";
import type { OneFileObjectAddress, SingletonFamily } from "../../../common/one-file.ts";
import { messageOf } from "../../../common/unknown-values.ts";
import { yamlCompat } from "../../../common/yaml.ts";
import {
  ACTIVE_CALENDAR_CANONICAL_DOMAIN,
  canonicalContentHash,
  type CanonicalHashDomain,
  COLLABORATION_CANONICAL_DOMAIN,
  EVENT_TYPES_CANONICAL_DOMAIN,
  IGNORES_CANONICAL_DOMAIN,
  INSTALLED_PACKS_CANONICAL_DOMAIN,
  isPlainObject,
  NAME_PATTERNS_CANONICAL_DOMAIN,
  PACK_REGISTRY_CANONICAL_DOMAIN,
  RELATIONSHIP_TYPES_CANONICAL_DOMAIN,
  SIM_PRESETS_CANONICAL_DOMAIN,
  TIMELINE_ANCHORS_CANONICAL_DOMAIN,
  VARIABLES_CANONICAL_DOMAIN,
  WORLD_PROFILE_CANONICAL_DOMAIN,
} from "../../formats/canonical-hash.ts";
import { type CanonicalInput, canonicalInputForKind } from "../../formats/canonical-input.ts";
import { oneFileObjectFamily } from "../../formats/one-file-families.ts";
import { SINGLETON_FAMILIES, singletonPath } from "../../formats/singleton-keys.ts";
import { type ObjectRef, SINGLETON_OBJECT_KIND, type SingletonTarget } from "../change-set-contract.ts";

/** What a file says, whatever its layout. */
export interface RevisionContent extends CanonicalInput {
  canonicalHash: string;
}

function hashed({ frontmatter, body }: CanonicalInput, domain: CanonicalHashDomain): RevisionContent {
  return { frontmatter, body, canonicalHash: canonicalContentHash(frontmatter, body, domain) };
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

interface TrackedSingletonFamily {
  domain: CanonicalHashDomain;
  /** For a file that is a bare list: the key under which its record holds that list. */
  listKey?: string;
}

export const TRACKED_SINGLETON_FAMILIES: Readonly<Record<SingletonFamily, TrackedSingletonFamily>> = {
  variables: { domain: VARIABLES_CANONICAL_DOMAIN },
  "sim-presets": { domain: SIM_PRESETS_CANONICAL_DOMAIN },
  "event-types": { domain: EVENT_TYPES_CANONICAL_DOMAIN, listKey: "types" },
  "relationship-types": { domain: RELATIONSHIP_TYPES_CANONICAL_DOMAIN },
  "timeline-anchors": { domain: TIMELINE_ANCHORS_CANONICAL_DOMAIN, listKey: "anchors" },
  "active-calendar": { domain: ACTIVE_CALENDAR_CANONICAL_DOMAIN },
  "ignores:crossref": { domain: IGNORES_CANONICAL_DOMAIN },
  "ignores:naming": { domain: IGNORES_CANONICAL_DOMAIN },
  "ignores:lore-review": { domain: IGNORES_CANONICAL_DOMAIN },
  "ignores:rule-integrity": { domain: IGNORES_CANONICAL_DOMAIN },
  "pack-registry": { domain: PACK_REGISTRY_CANONICAL_DOMAIN },
  "installed-packs": { domain: INSTALLED_PACKS_CANONICAL_DOMAIN },
  "name-patterns": { domain: NAME_PATTERNS_CANONICAL_DOMAIN },
  "world-profile": { domain: WORLD_PROFILE_CANONICAL_DOMAIN },
};

function trackedSingletonFamily(family: SingletonFamily): TrackedSingletonFamily {
  if (Object.hasOwn(TRACKED_SINGLETON_FAMILIES, family)) return TRACKED_SINGLETON_FAMILIES[family];
  throw new Error(`'${family}' is not a singleton family the tracked executor models`);
}

/** A settings file carries no uid: its reserved key is its identity. */
export function trackedSingletonTarget(family: SingletonFamily): SingletonTarget & { location: string } {
  trackedSingletonFamily(family);
  return {
    target_class: "singleton",
    object_kind: SINGLETON_OBJECT_KIND,
    logical_key: SINGLETON_FAMILIES[family],
    location: singletonPath(family),
  };
}

/** Throws unless the text is one record of the family's shape. Nothing is coerced or repaired. */
export function singletonContent(family: SingletonFamily, text: string): RevisionContent {
  const { domain, listKey } = trackedSingletonFamily(family);
  let value: unknown;
  try {
    value = yamlCompat.load(text);
  } catch (error) {
    throw new Error(`the file could not be parsed: ${messageOf(error)}`, { cause: error });
  }
  if (listKey !== undefined) {
    if (!Array.isArray(value)) throw new Error(`the file is not a list, so it is not a ${family} record`);
    return hashed({ frontmatter: { [listKey]: value }, body: "" }, domain);
  }
  if (!isPlainObject(value)) throw new Error(`the file is not a mapping, so it is not a ${family} record`);
  return hashed({ frontmatter: value, body: "" }, domain);
}
