/** An entry's way out of the world and back. */
import type { BinContext } from "./bin-planning.ts";
import { refuse } from "./bin-planning.ts";
import type { BinItemGroup } from "../../formats/tombstone-record.ts";
import type { MemberOf } from "../../saving/cross-family-types.ts";
import { identityOf, type LifecyclePlanning } from "./entry-bin-plan.ts";
import { planRemovalLocked } from "./entry-bin-removal.ts";
import { isSafeSegment, planFromTrash } from "./entry-bin-return.ts";
import { buildRelativePath } from "../../formats/entry-file-format.ts";

/**
 * Chooses between two sources: restore and purge start from the record in the Bin, every other
 * action from the live file. A refusal is returned as a value, with nothing planned.
 */
export async function planEntryLifecycleLocked(
  root: string,
  member: MemberOf<"entry-lifecycle">,
  context: BinContext,
  group?: BinItemGroup,
): Promise<LifecyclePlanning> {
  const { action, type = "", id = "", expected } = member;
  if (action === "restore" || action === "purge") {
    return planFromTrash(root, { ...member, action }, "entry", context);
  }
  // Checked before a path is built from it, so an id like `../ash` gets no further. A missing id
  // arrives here as an empty string.
  if (!isSafeSegment(id)) return refuse("invalid-intent", `"${id}" is not an Entry id`);
  let activePath: string;
  try {
    // Throws when type and id give no path; the message becomes the refusal.
    activePath = buildRelativePath(type, id, context.typeToFolder);
  } catch (error) {
    return refuse("invalid-intent", (error as Error).message);
  }
  // `as const` keeps values such as `"entry"` as literal types instead of widening them to
  // `string`.
  const removal = {
    action,
    activePath,
    expected,
    entryType: type,
    entryId: id,
    targetClass: "entry",
    address: null,
    describe: identityOf,
    recordFields: { family: "entry", entry_type: type, entry_id: id },
  } as const;
  return planRemovalLocked(root, removal, context, group);
}
