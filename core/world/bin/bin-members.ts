/** Where the planners of the Bin meet an intent across families: each plans one member, the rules judge them together. */
import { planAuthoringRemovalLocked } from "./authoring-removal.ts";
import type {
  CompletenessRule,
  RemovalContext,
  RemovalPlanner,
  RemovalPlanners,
} from "../../saving/removal-planners.ts";
import type { CrossFamilyIntent, PlannedRemoval } from "../../saving/cross-family-types.ts";
import { planCompanionLocked, readCompanions } from "./entry-bin-companion.ts";
import { lifecycleCompletenessProblem } from "./entry-bin-completeness.ts";
import type { LifecyclePlan } from "../../saving/lifecycle-plans.ts";
import { planEntryLifecycleLocked } from "./entry-bin.ts";
import { planOneFileLifecycleLocked } from "./one-file-bin.ts";
import type { FolderMap } from "../../formats/entry-file-format.ts";
import type { IdentityOccupancy } from "../occupancy/identity-occupancy.ts";
import { occupancyForProof } from "../occupancy/occupancy-index.ts";
import { ABSENT } from "../../../common/persistence.ts";
import { folderBroughtBack } from "./bin-entry-types.ts";
import { type FileLifecyclePlan, planFileFromTrashLocked, planFileTrashLocked } from "./bin-files.ts";
import { type BinContext, type BinIdentities, refuse } from "./bin-planning.ts";
import { planInterimLocked } from "./interim-bin.ts";
import {
  listItemCompletenessProblem,
  planListItemFromTrashLocked,
  planListItemTrashLocked,
} from "./list-item-bin.ts";
import { readMediaUsers } from "./media-mentions.ts";
import { readTombstone, reservedIdentities } from "../../formats/tombstone-store.ts";

/**
 * Planners leave out `index` and `family`, which belong to a member's place in the intent and not
 * to its plan.
 */
type Planned = Omit<PlannedRemoval, "index" | "family">;

// ---- One context for each intent ---------------------------------------------------------------------------

const contexts = new WeakMap<RemovalContext, Promise<BinContext>>();

/**
 * The promise is stored, not its result, so members planned for the same intent share one context
 * even if they ask before it is ready. Keying it weakly by the `RemovalContext` lets it go
 * together with that intent, and nothing carries over into the next one.
 */
function binContextOf(root: string, around: RemovalContext): Promise<BinContext> {
  const known = contexts.get(around) ?? createBinContext(root, around);
  contexts.set(around, known);
  return known;
}

async function createBinContext(root: string, around: RemovalContext): Promise<BinContext> {
  const { intent, at, folderToType, typeToFolder } = around;
  const restoringFolders = await foldersThatComeBack(root, intent);
  // These two stay empty until a planner asks for them. The closures below then keep the promise,
  // so a costly read happens at most once for an intent and not at all when no member needs it.
  let companions: ReturnType<typeof readCompanions> | undefined;
  let mediaUsers: ReturnType<typeof readMediaUsers> | undefined;
  return {
    folderToType,
    typeToFolder,
    subsystem: intent.subsystem,
    at,
    restoringFolders,
    identities: identitiesOf(root, folderToType),
    companions: () => (companions ??= readCompanions(root, around)),
    mediaUsers: () => (mediaUsers ??= readMediaUsers(root)),
  };
}

/** Read before the members are planned: entries may depend on a type that comes back with them. */
async function foldersThatComeBack(root: string, { members }: CrossFamilyIntent): Promise<FolderMap> {
  // Filled as folder to type id, the direction of `folderToType`: a returning type `elf` with the
  // folder `elves` gives the pair `elves` and `elf`.
  const restoringFolders: Record<string, string> = {};
  for (const member of members) {
    if (member.family !== "entry-lifecycle" && member.family !== "one-file-lifecycle") continue;
    // A type that is being trashed or purged brings no folder back, so only restores count.
    if (member.action !== "restore" || member.tombstoneUid === undefined) continue;
    const reading = await readTombstone(root, member.tombstoneUid);
    // A record that cannot be read adds no folder and is passed over without an error, since this
    // step only collects and has no way to refuse.
    if (!reading.ok) continue;
    const { record } = reading;
    const folder = await folderBroughtBack(root, record);
    // The family test narrows the record's type so that `address` can be read; `folderBroughtBack`
    // gives null for every other family already.
    if (folder !== null && record.family === "one-file") restoringFolders[folder] = record.address.id;
  }
  return restoringFolders;
}

/** Asked once for all identities of an intent, however many members it has. */
function identitiesOf(root: string, folderToType: FolderMap): BinIdentities {
  let reserved: Promise<Set<string>> | undefined;
  let occupancy: Promise<IdentityOccupancy> | undefined;
  return {
    // Answers true once for each free uid. One that the Bin already holds gets false, and so does
    // a second claim of the same uid within this intent, because a granted claim is added to the
    // set.
    async claimForRemoval(uid) {
      // Assigned before anything is awaited, so claims made at the same time wait for one read and
      // share one set.
      reserved ??= reservedIdentities(root).then((records) => new Set(records.keys()));
      const taken = await reserved;
      // No `await` stands between this test and the `add` below. With one in between, two claims
      // for the same uid could both be granted.
      if (taken.has(uid)) return false;
      taken.add(uid);
      return true;
    },
    occupancy() {
      return (occupancy ??= occupancyForProof(root, folderToType));
    },
  };
}

// ---- Planners ----------------------------------------------------------------------------------------------

const planEntryMember: RemovalPlanner<"entry-lifecycle"> = async (root, member, around) => {
  const context = await binContextOf(root, around);
  const group = around.groupOf(member);
  const planning = await planEntryLifecycleLocked(root, member, context, group);
  if (!planning.ok) return planning;
  const { plan } = planning;
  // A companion file goes along only into the Bin and only when the member asks for it; in every
  // other case the entry's own plan is complete.
  if (member.action !== "trash" || !member.companion) return { ok: true, planned: plannedObject(plan) };
  // It is planned from the entry's finished plan and with the same group. If it is refused, the
  // whole member is refused, so the entry does not leave without the file that was meant to go
  // with it.
  const companion = await planCompanionLocked(root, plan, context, group);
  return companion.ok ? { ok: true, planned: plannedObject(plan, companion.plan) } : companion;
};

const planOneFileMember: RemovalPlanner<"one-file-lifecycle"> = async (root, member, around) => {
  const context = await binContextOf(root, around);
  const planning = await planOneFileLifecycleLocked(root, member, context, around.groupOf(member));
  return planning.ok ? { ok: true, planned: plannedObject(planning.plan) } : planning;
};

/**
 * Turns a lifecycle plan into the shape that all planners return. A companion adds its writes
 * after the entry's own, together with its folders to prune; `tombstone` hands the full plan on to
 * the completeness rule at the end.
 */
function plannedObject(plan: LifecyclePlan, companion?: FileLifecyclePlan): Planned {
  const { action, tombstoneUid, address, recordAfterHash, groupUid } = plan;
  // An item trashed alone is addressed by its record, one trashed with others by its group: uid
  // `7` alone gives `t:7`, and in group `3` it gives `g:3`.
  const trashItemId = groupUid === undefined ? `t:${tombstoneUid}` : `g:${groupUid}`;
  // The conditional spreads leave a key out altogether when there is nothing to say, so the `in`
  // tests on planned members are not misled by it.
  return {
    relativePath: plan.activePath,
    currentByteHash: plan.activeBefore,
    proposedBytes: plan.activeAfterBytes,
    proposedByteHash: plan.activeAfter,
    writes: [...plan.writes, ...(companion?.writes ?? [])],
    ...(companion && { foldersToPrune: companion.dirs }),
    ...(address && { oneFileObject: address }),
    tombstone: plan,
    report: {
      lifecycle: {
        action,
        tombstoneUid,
        token: recordAfterHash,
        ...(action === "trash" && { trashItemId }),
      },
    },
  };
}

/**
 * The assertion on `scope` only quiets the compiler. A trash member that arrives without one is
 * refused by `scopeFiles`, which tests for an object first.
 */
const planFileMember: RemovalPlanner<"file-lifecycle"> = async (root, member, around) => {
  const context = await binContextOf(root, around);
  const { action, scope, tombstoneUid = "", expected } = member;
  const planning =
    action === "trash"
      ? await planFileTrashLocked(root, { scope: scope!, expected }, context, around.groupOf(member))
      : await planFileFromTrashLocked(root, { action, tombstoneUid, expected }, context);
  return planning.ok ? { ok: true, planned: plannedFiles(planning.plan) } : planning;
};

/**
 * Takes no group and ends in the same shape as other files, so an interim item is reported by its
 * plan alone.
 */
const planInterimMember: RemovalPlanner<"interim-trash"> = async (root, member, around) => {
  const planning = await planInterimLocked(root, member, await binContextOf(root, around));
  return planning.ok ? { ok: true, planned: plannedFiles(planning.plan) } : planning;
};

/**
 * A set of files has no single content to show, so the current hash is the plan's token and the
 * proposed bytes stay empty. What is left afterwards is the record, or `ABSENT` for an item
 * without one.
 */
function plannedFiles(plan: FileLifecyclePlan): Planned {
  const { action, tombstoneUid, recordAfterHash, restored: files, interim } = plan;
  return {
    relativePath: plan.rootRelativePath,
    currentByteHash: plan.token,
    proposedBytes: "",
    proposedByteHash: recordAfterHash ?? ABSENT,
    writes: plan.writes,
    foldersToPrune: plan.dirs,
    report: {
      lifecycle: { action, tombstoneUid, token: recordAfterHash },
      restored: { files, ...(interim && { interim }) },
    },
  };
}

/**
 * A list item is named by its list and id on the way into the Bin, but by its record's uid on the
 * way out, which is why the two planners get different arguments.
 */
const planListItemMember: RemovalPlanner<"list-item-lifecycle"> = async (root, member, around) => {
  const context = await binContextOf(root, around);
  const { action, list, id, tombstoneUid = "", expected } = member;
  const planning =
    action === "trash"
      ? await planListItemTrashLocked(root, { list, id, expected }, context)
      : await planListItemFromTrashLocked(root, { action, tombstoneUid, expected }, context);
  if (!planning.ok) return planning;
  const { plan } = planning;
  // `relativePath` points at the list, while both hashes belong to the record. `listItem` carries
  // the full plan to the completeness rule at the end.
  const planned: Planned = {
    relativePath: plan.listPath,
    currentByteHash: plan.recordBefore,
    proposedBytes: "",
    proposedByteHash: plan.recordAfterHash,
    writes: plan.writes,
    listItem: plan,
    report: {
      lifecycle: {
        action,
        tombstoneUid: plan.tombstoneUid,
        token: plan.recordAfterHash,
        ...(action === "trash" && { trashItemId: `t:${plan.tombstoneUid}` }),
      },
    },
  };
  return { ok: true, planned };
};

/**
 * Needs no Bin context, because the material is removed outright and no record of it is written.
 */
const planAuthoringMember: RemovalPlanner<"authoring-removal"> = async (root, { scope, expected }) => {
  const planning = await planAuthoringRemovalLocked(root, scope);
  if (!planning.ok) return planning;
  const { rootRelativePath, digest, writes, dirs } = planning.plan;
  // The plan was made from the files as they are now, so an equal digest proves that the caller
  // saw the same set. Without this test, a file added since would be deleted unseen.
  if (digest !== expected) {
    return refuse(
      "editor-stale",
      `${rootRelativePath} changed since this deletion was planned; nothing was removed`,
    );
  }
  // The report is empty, as there is no item that could be restored later, and `ABSENT` says that
  // nothing remains at the path.
  const planned: Planned = {
    relativePath: rootRelativePath,
    currentByteHash: digest,
    proposedBytes: "",
    proposedByteHash: ABSENT,
    writes,
    foldersToPrune: dirs,
    report: {},
  };
  return { ok: true, planned };
};

/**
 * The keys are the members' family names, and each planner is typed for its own family, so a
 * planner under the wrong key does not compile.
 */
export const BIN_PLANNERS: RemovalPlanners = {
  "entry-lifecycle": planEntryMember,
  "one-file-lifecycle": planOneFileMember,
  "authoring-removal": planAuthoringMember,
  "file-lifecycle": planFileMember,
  "interim-trash": planInterimMember,
  "list-item-lifecycle": planListItemMember,
};

// ---- Rules over the whole intent ---------------------------------------------------------------------------

function settingsWritesOf({ planned }: RemovalContext) {
  // A slot in `planned` can be empty, hence the optional access; `flatMap` drops those and narrows
  // the type in one step.
  return planned.flatMap((member) => (member?.family === "singleton" ? [member] : []));
}

/**
 * These rules look at all planned members together, which no single planner can do. Each picks out
 * its own kind by the plan attached to it and passes the member's `index` along, because filtering
 * shifts positions and a problem must still point at the right member. Writes to settings are
 * handed over as well, so that they can be judged against the removals.
 */
export const BIN_COMPLETENESS_RULES: readonly CompletenessRule[] = [
  (root, around) =>
    lifecycleCompletenessProblem(
      root,
      around.planned.flatMap((member) =>
        member && "tombstone" in member && member.tombstone
          ? [{ index: member.index, plan: member.tombstone }]
          : [],
      ),
      settingsWritesOf(around),
      around.typeToFolder,
    ),
  async (_root, around) =>
    listItemCompletenessProblem(
      around.planned.flatMap((member) =>
        member && "listItem" in member && member.listItem
          ? [{ index: member.index, plan: member.listItem }]
          : [],
      ),
      settingsWritesOf(around),
    ),
];
