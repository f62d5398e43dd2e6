/** What the planners of the Bin and an intent across families know of each other. */
import type { CrossFamilyRefusal, TrashItemHint } from "../../common/cross-family.ts";
import type { FolderMap } from "../formats/entry-file-format.ts";
import type { BinItemGroup } from "../formats/tombstone-record.ts";
import type {
  CrossFamilyIntent,
  MemberOf,
  PlannedCrossFamilyMember,
  PlannedRemoval,
  RemovalFamily,
} from "./cross-family-types.ts";

export interface IntentProblem {
  problem: string;
  /** The member at fault, when it is one. */
  member?: number;
}

/** What a planner may know of the intent around its member. */
export interface RemovalContext {
  intent: CrossFamilyIntent;
  typeToFolder: FolderMap;
  folderToType: FolderMap;
  /** One time for all that the intent records. */
  at: string;
  /** The Bin item that a member joins. */
  groupOf: (member: { trashItem?: TrashItemHint }) => BinItemGroup | undefined;
  /** Entries, one-file objects and settings files are planned by now; by their index in the intent. */
  planned: readonly (PlannedCrossFamilyMember | undefined)[];
}

/** Reads and proves, under the world's lock; writes nothing. */
export type RemovalPlanner<Family extends RemovalFamily> = (
  root: string,
  member: MemberOf<Family>,
  context: RemovalContext,
) => Promise<{ ok: true; planned: Omit<PlannedRemoval, "index" | "family"> } | CrossFamilyRefusal>;

export type RemovalPlanners = { readonly [Family in RemovalFamily]?: RemovalPlanner<Family> };

/** What must change together with the members it concerns; null when the intent is complete. */
export type CompletenessRule = (root: string, context: RemovalContext) => Promise<IntentProblem | null>;
