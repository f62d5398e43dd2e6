// The key under which a target's revision is kept. It comes from who the target is, never from where its file lies.

import { isFilledText, isOneOf } from "../../../common/unknown-values.ts";
import { isPlainObject } from "../../formats/canonical-hash.ts";
import { isSingletonKey } from "../../formats/singleton-keys.ts";
import {
  GENERATED_OBJECT_KINDS,
  GENERATED_OBJECT_TARGET_KEYS,
  isRootRelativePath,
  isValidRevisionUid,
  type JournalOperationRecord,
  SINGLETON_OBJECT_KIND,
  SINGLETON_TARGET_KEYS,
} from "../change-set-contract.ts";
import { RevisionStateError } from "./revision-state-error.ts";

/**
 * The prefixes keep a uid and a singleton key from ever meeting in one key. isRevisionTargetKey
 * takes keys apart by the same two constants, so builder and test change together.
 */
const OBJECT = "object:";
const SINGLETON = "singleton:";

/**
 * Takes any value and throws a RevisionStateError unless it is a complete target.
 * ensureObjectBaselines relies on this to refuse a bad target before it takes the lock.
 */
export function revisionTargetKey(target: unknown): string {
  if (!isPlainObject(target)) throw invalidTarget("a revision target must be a plain object");
  const { target_class, object_kind, object_uid, logical_key } = target;
  switch (target_class) {
    case "singleton":
      requireShape(target, SINGLETON_TARGET_KEYS);
      if (object_kind !== SINGLETON_OBJECT_KIND) {
        throw invalidTarget(
          `a singleton target requires object_kind '${SINGLETON_OBJECT_KIND}', not ${JSON.stringify(object_kind)}`,
        );
      }
      if (!isSingletonKey(logical_key)) {
        throw invalidTarget(`${JSON.stringify(logical_key)} is not a reserved singleton key`);
      }
      return SINGLETON + logical_key;
    case "object":
      requireShape(target, GENERATED_OBJECT_TARGET_KEYS);
      if (!isOneOf(GENERATED_OBJECT_KINDS, object_kind)) {
        throw invalidTarget(`unknown generated object kind ${JSON.stringify(object_kind)}`);
      }
      // Has an error kind of its own, so a caller can tell an object without identity from a
      // malformed target.
      if (!isValidRevisionUid(object_uid)) {
        throw new RevisionStateError(
          "unidentified-target",
          "a target without a valid disk-owned object_uid cannot be revision-tracked; identity is never fabricated here",
        );
      }
      // Required, yet left out of the key: an object whose logical_key changes keeps its revision
      // as long as its object_uid stays.
      if (!isFilledText(logical_key)) throw invalidTarget("an object target requires a logical_key");
      return OBJECT + object_uid;
    case "asset":
      throw new RevisionStateError(
        "asset-target",
        "assets have no EntityRevision; the content hash is an asset's version",
      );
    default:
      throw invalidTarget(`unknown target class ${JSON.stringify(target_class)}`);
  }
}

/** What tells the targets of a set's operations apart. For a record that the journal's reader has accepted. */
export function duplicateCheckKey({ target }: JournalOperationRecord): string {
  // Checks nothing, unlike revisionTargetKey, and for objects and singletons gives the same key.
  switch (target.target_class) {
    case "object":
      return OBJECT + target.object_uid;
    case "singleton":
      return SINGLETON + target.logical_key;
    // Assets have a key here because a set can hold operations on them, though they have no
    // revision. isRevisionTargetKey answers false for it.
    case "asset":
      return `asset:${target.asset_uid}`;
  }
}

/**
 * The rest after the prefix must be valid too: "object:" alone passes only if an empty uid would.
 */
export function isRevisionTargetKey(key: string): boolean {
  if (key.startsWith(OBJECT)) return isValidRevisionUid(key.slice(OBJECT.length));
  return key.startsWith(SINGLETON) && isSingletonKey(key.slice(SINGLETON.length));
}

function requireShape(target: Record<string, unknown>, fields: ReadonlySet<string>): void {
  // Reflect.ownKeys also lists symbols and non-enumerable fields, which Object.keys would pass
  // over. String() is needed below because a symbol in a template literal throws.
  const foreign = Reflect.ownKeys(target).find((name) => typeof name !== "string" || !fields.has(name));
  if (foreign !== undefined) {
    throw invalidTarget(`a revision target carries field '${String(foreign)}' outside the V1 target shape`);
  }
  // May be absent. When given it is checked, but it never enters the key, so a moved file keeps
  // its revision.
  if (target.location !== undefined && !isRootRelativePath(target.location)) {
    throw invalidTarget("target location must be a root-relative path (derived metadata, never identity)");
  }
}

function invalidTarget(message: string): RevisionStateError {
  return new RevisionStateError("invalid-target", message);
}
