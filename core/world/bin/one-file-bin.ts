/** The way out of the world, and back, of a vocabulary word, relationship, entry type, calendar or pick list. */
import type { OneFileObjectAddress } from "../../../common/one-file.ts";
import { isValidObjectUid } from "../../disk/object-uid.ts";
import { BUNDLED_SCHEMAS } from "../../formats/entry-types/built-in-schemas.ts";
import { DEFAULT_ACTIVE_CALENDAR_ID } from "../../formats/calendar-names.ts";
import { isOneFileObjectKind, oneFileObjectPath } from "../../formats/one-file-address.ts";
import { identityInBytes } from "../../saving/one-file-intent.ts";
import { type BinContext, refuse } from "./bin-planning.ts";
import type { BinItemGroup } from "../../formats/tombstone-record.ts";
import type { MemberOf } from "../../saving/cross-family-types.ts";
import type { LifecyclePlanning } from "./entry-bin-plan.ts";
import { planRemovalLocked } from "./entry-bin-removal.ts";
import { planFromTrash } from "./entry-bin-return.ts";

type Member = MemberOf<"one-file-lifecycle">;

/**
 * Sends a restore or purge to the planning that starts from the Bin, and a trash or delete to the
 * removal below. Only a removal uses the group.
 */
export async function planOneFileLifecycleLocked(
  root: string,
  member: Member,
  context: BinContext,
  group?: BinItemGroup,
): Promise<LifecyclePlanning> {
  const { action } = member;
  return action === "restore" || action === "purge"
    ? planFromTrash(root, { ...member, action }, "one-file", context)
    : planOneFileRemovalLocked(root, { ...member, action }, context, group);
}

/**
 * Checks the address, then describes the object to planRemovalLocked, which plans the removal
 * itself.
 */
async function planOneFileRemovalLocked(
  root: string,
  { action, address, expected }: Member & { action: "trash" | "delete" },
  context: BinContext,
  group: BinItemGroup | undefined,
): Promise<LifecyclePlanning> {
  if (!address || !isOneFileObjectKind(address.kind)) {
    return refuse(
      "invalid-intent",
      "a one-file removal names a calendar, pick list, relationship edge, vocabulary word or schema",
    );
  }
  const { kind, id, scope } = address;
  let activePath: string;
  try {
    // Throws for an address that gives no path. That is a fault in the request, so it becomes a
    // refusal.
    activePath = oneFileObjectPath(address);
  } catch (error) {
    return refuse("invalid-intent", (error as Error).message);
  }
  // Stands before the split between trash and delete, so a built-in object can go neither way.
  if (isUndeletable(address)) {
    return refuse("invalid-intent", `the built-in ${kind} "${id}" cannot be deleted; nothing was changed`);
  }
  // Built anew from the known fields, so nothing else in the request reaches the Bin record. An
  // undefined scope is left out rather than kept as an empty field.
  const named: OneFileObjectAddress = { kind, id, ...(scope !== undefined && { scope }) };
  // Called with the file's text, so the identity comes from the content and not from the request.
  const describe = (text: string) => ({ uid: uidIn(kind, text), name: null });
  const removal = {
    action,
    activePath,
    expected,
    entryType: kind,
    entryId: id,
    targetClass: "one-file",
    address: named,
    describe,
    recordFields: { family: "one-file", object_kind: kind, address: named },
  } as const;
  return planRemovalLocked(root, removal, context, group);
}

/** Every world counts on these; the next opening would create them again. */
export function isUndeletable({ kind, id }: OneFileObjectAddress): boolean {
  // For example, the calendar "gregorian" and the schema "character" are held back, while a
  // relationship, pick list or vocabulary word never is.
  if (kind === "calendar") return id === DEFAULT_ACTIVE_CALENDAR_ID;
  return kind === "schema" && BUNDLED_SCHEMAS.some((schema) => schema.id === id);
}

/**
 * Null has two causes: the text cannot be read, or what stands there is not a valid uid. Neither
 * stops the removal.
 */
function uidIn(kind: OneFileObjectAddress["kind"], text: string): string | null {
  try {
    const uid = identityInBytes(kind, text);
    return isValidObjectUid(uid) ? uid : null;
  } catch {
    // A damaged file must still be removable. It has no identity to keep from being used again.
    return null;
  }
}
