/*
 * The members of an intent that take something out of the world, or bring it back from the Bin. Their planners belong to
 * the features that know the Bin; this is where those planners meet the rest of the intent.
 *
 * A planner reads and proves one member; a rule says what must hold between such members and the others. An intent with
 * a member that has no planner is refused whole.
 */
import { type CrossFamilyRefusal, MAX_TOMBSTONE_EXTRA_BYTES } from "../../../common/cross-family.ts";
import { isMapping, isText } from "../../../common/unknown-values.ts";
import { BIN_COMPLETENESS_RULES, BIN_PLANNERS } from "../../world/bin/bin-members.ts";
import { type BinItemGroup, mintTombstoneUid } from "../../formats/tombstone-record.ts";
import { REMOVAL_FAMILIES } from "../../saving/cross-family-types.ts";
import type {
  CrossFamilyIntent,
  PlannedCrossFamilyMember,
  PlannedEntry,
  RemovalFamily,
} from "../../saving/cross-family-types.ts";
import type { FolderMap } from "../../formats/entry-file-format.ts";
import type { RemovalContext, RemovalPlanner } from "../../saving/removal-planners.ts";

/** The order in which families are planned, and so which of two faults is reported. */
const PLANNING_ORDER: readonly (readonly RemovalFamily[])[] = [
  ["entry-lifecycle", "one-file-lifecycle"],
  ["authoring-removal"],
  ["file-lifecycle", "interim-trash"],
  ["list-item-lifecycle"],
];

function isRemovalFamily(family: string): family is RemovalFamily {
  return (REMOVAL_FAMILIES as readonly string[]).includes(family);
}

/** Adds each planned member to `planned`, or answers the refusal of the whole intent. */
export async function planRemovalsLocked(
  root: string,
  intent: CrossFamilyIntent,
  typeToFolder: FolderMap,
  planned: (PlannedCrossFamilyMember | undefined)[],
  { planners = BIN_PLANNERS } = {},
): Promise<CrossFamilyRefusal | null> {
  const groups = binItemGroups(intent, planned);
  // Measured again with its tokens: under a record that its reader refuses, the removal would have no row in the Bin.
  if (
    [...groups.values()].some(({ extra = {} }) => JSON.stringify(extra).length > MAX_TOMBSTONE_EXTRA_BYTES)
  ) {
    return { ok: false, status: "invalid-intent", error: "a Bin item's extra is too large" };
  }
  const context: RemovalContext = {
    intent,
    typeToFolder,
    folderToType: Object.fromEntries(Object.entries(typeToFolder).map(([type, folder]) => [folder, type])),
    at: new Date().toISOString(),
    groupOf: ({ trashItem }) => (trashItem ? groups.get(trashItem.key) : undefined),
    planned,
  };
  for (const families of PLANNING_ORDER) {
    for (const [index, member] of intent.members.entries()) {
      if (!isRemovalFamily(member.family) || !families.includes(member.family)) continue;
      const { family } = member;
      // The table pairs each family with a planner of its own members, which the compiler cannot follow.
      const plan = planners[family] as RemovalPlanner<typeof family> | undefined;
      if (!plan) return { ok: false, status: "unpreparable", error: NOT_PLANNED, member: index };
      const answer = await plan(root, member as never, context);
      if (!answer.ok) return { ...answer, member: index };
      planned[index] = { ...answer.planned, family, index };
    }
  }
  for (const rule of BIN_COMPLETENESS_RULES) {
    const found = await rule(root, context);
    if (!found) continue;
    const { problem, member } = found;
    return {
      ok: false,
      status: "invalid-intent",
      error: problem,
      ...(member !== undefined && { member }),
    };
  }
  return null;
}

const NOT_PLANNED =
  "this version of Tavro cannot move things to the Bin or bring them back yet. Nothing was changed.";

function binItemGroups(
  intent: CrossFamilyIntent,
  planned: readonly (PlannedCrossFamilyMember | undefined)[],
): Map<string, BinItemGroup> {
  const groups = new Map<string, BinItemGroup>();
  for (const member of intent.members) {
    const hint = "trashItem" in member ? member.trashItem : undefined;
    if (!hint) continue;
    const { key, kind, label, extra } = hint;
    const group = groups.get(key) ?? { uid: mintTombstoneUid(), kind, label };
    groups.set(key, group);
    if (extra && !group.extra) group.extra = withReattachTokens(extra, planned);
  }
  return groups;
}

/**
 * A removal may note which entries it was detached from, so that a restore can attach it again. Each of them gets the
 * token of the text that this very intent leaves it with; null when the intent does not write it.
 */
function withReattachTokens(
  extra: Record<string, unknown>,
  planned: readonly (PlannedCrossFamilyMember | undefined)[],
): Record<string, unknown> {
  const copy = structuredClone(extra);
  if (!Array.isArray(copy["reattach"])) return copy;
  copy["reattach"] = copy["reattach"].map((item: unknown) => {
    if (!isMapping(item) || !isText(item["type"]) || !isText(item["id"])) return item;
    const { type, id } = item;
    const written = planned.find((member) => member?.family === "entry" && isEntry(member, type, id));
    return { ...item, afterByteHash: written?.proposedByteHash ?? null };
  });
  return copy;
}

/** An entry may state another id than its file's name. */
function isEntry({ prepared }: PlannedEntry, type: unknown, id: unknown): boolean {
  return prepared.type === type && (prepared.id === id || prepared.frontmatter["id"] === id);
}
