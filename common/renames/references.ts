/**
 * Finds and rewrites what names an entry by its file name. Two entries of different types may share a file name, so a
 * reference is only rewritten when it surely means the renamed one; one that could mean either is counted and left.
 */
import {
  type PossibleTypes,
  retargetIds,
  type Retargeting,
  retargetReferences,
} from "../entry-references.ts";

export interface RenameContext {
  fromId: string;
  toId: string;
  renamedType: string;
  /** The types of the other entries that have the old file name too. */
  clashTypes: readonly string[];
}

export interface ReferenceCount {
  rewritten: number;
  leftAlone: number;
}

/** Where no other entry has the old file name, whatever holds it means this one, also in a field for other types. */
function isSure({ renamedType, clashTypes }: RenameContext, types: PossibleTypes): boolean {
  if (clashTypes.length === 0) return true;
  return types !== null && types.includes(renamedType) && !clashTypes.some((type) => types.includes(type));
}

export function following(rename: RenameContext, count: ReferenceCount): Retargeting {
  const { fromId, toId, renamedType, clashTypes } = rename;
  return {
    mayBeIn: (text) => text.includes(fromId),
    idFor(id, types, form) {
      // A bare id is also a common word, so it only counts where this type of entry can be meant.
      const isAnyMeant = types === null || (form === "link" && clashTypes.length === 0);
      if (id !== fromId || id === toId || !(isAnyMeant || types.includes(renamedType))) return id;
      if (isSure(rename, types)) {
        count.rewritten += 1;
        return toId;
      }
      count.leftAlone += 1;
      return id;
    },
  };
}

/** In a text, or in all texts of a nested value. Answers the very same value when nothing changed. */
export const rewriteReferences = <Value>(
  value: Value,
  types: PossibleTypes,
  rename: RenameContext,
  count: ReferenceCount,
): Value => retargetReferences(value, types, following(rename, count));

export const rewriteIds = (
  value: unknown,
  types: PossibleTypes,
  rename: RenameContext,
  count: ReferenceCount,
): unknown => retargetIds(value, types, following(rename, count));

export const rewriteId = (
  id: string,
  types: PossibleTypes,
  rename: RenameContext,
  count: ReferenceCount,
): string => following(rename, count).idFor(id, types, "bare");
