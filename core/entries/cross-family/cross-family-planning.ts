/*
 * Reads, proves and prepares every member of an intent, and writes nothing. The answer is everything that will land, each
 * file with the token it must still hold; or the refusal of the whole intent.
 *
 * Members are planned family by family in a fixed order, since some need to know what others will write. With two faults
 * the one of the earlier family is reported.
 *
 * The caller holds the world's lock and then the asset manifest's, and has found no unfinished landing.
 */
import { join, posix } from "node:path";

import type { CrossFamilyRefusal, SingletonAction } from "../../../common/cross-family.ts";
import { ABSENT, type PersistenceFamily, type PersistenceStatus } from "../../../common/persistence.ts";
import { codeOrMessage, messageOf } from "../../../common/unknown-values.ts";
import { oneFileTargetsProblem, planOneFileMembersLocked } from "../../saving/one-file-intent.ts";
import { planReidentifyLocked } from "./reidentify-plan.ts";
import { readPriorBytes } from "../../disk/prior-bytes.ts";
import { planSingletonAction } from "../../singletons/settings-files.ts";
import { planSingletonMemberLocked } from "../../saving/singleton-save.ts";
import { causeOfRefusal, withRefusalCause } from "../../saving/refusal-cause.ts";
import { assetManifestRelativePath, prepareAssetManifestBytes } from "../../formats/asset-manifest.ts";
import { sha256OfBytes } from "../../disk/file-content-hash.ts";
import { entryByteHash } from "../../disk/byte-token.ts";
import { planRemovalsLocked } from "./cross-family-removals.ts";
import type {
  CrossFamilyIntent,
  CrossFamilyPlan,
  MemberOf,
  PlannedCrossFamilyMember,
} from "../../saving/cross-family-types.ts";
import { crossFamilyIntentProblems } from "./cross-family-validation.ts";
import type { FolderMap } from "../../formats/entry-file-format.ts";
import { planEntryRenameLocked } from "../entry-rename-planning.ts";
import { hashFileContent } from "../../disk/file-content-hash.ts";
import { prepareEntries } from "../prepare-entries.ts";
import type { PreparedWrite } from "../../disk/persistence-types.ts";
import { confinedFullPath, linkProblem } from "../../disk/world-file-access.ts";

export type CrossFamilyPlanning = { ok: true; plan: CrossFamilyPlan } | CrossFamilyRefusal;

/**
 * One object goes through all the steps. Each step fills the places of its own family in
 * `planned`, and later steps may read what earlier ones put there.
 */
interface Planning {
  root: string;
  intent: CrossFamilyIntent;
  typeToFolder: FolderMap;
  /** By index in the intent; what is not planned yet is missing. */
  planned: (PlannedCrossFamilyMember | undefined)[];
}

/** Adds its members to `planned`, or answers why the intent is refused. */
type PlanningStep = (planning: Planning) => Promise<CrossFamilyRefusal | null>;

/**
 * The order matters. A settings file may derive its action from the members planned before it, so
 * it comes after the entries and objects. Removals come last, since an item of the Bin notes the
 * new hashes of entries that the same intent rewrites.
 */
const STEPS: readonly PlanningStep[] = [
  planEntries,
  planRenames,
  planRelabels,
  planOneFiles,
  planSingletons,
  planCopies,
  planAssetManifest,
  ({ root, intent, typeToFolder, planned }) => planRemovalsLocked(root, intent, typeToFolder, planned),
];

/**
 * Checks the form of the intent first, then runs the steps, and only then looks for files that two
 * members share: some paths, as those of a rename or a removal, are known only once they are
 * planned.
 */
export async function planCrossFamilyLocked(
  root: string,
  intent: CrossFamilyIntent,
  typeToFolder: FolderMap,
): Promise<CrossFamilyPlanning> {
  const found = crossFamilyIntentProblems(intent);
  if (found) return refuse("invalid-intent", found.problem, found.member);

  const planning: Planning = { root, intent, typeToFolder, planned: [] };
  // The first refusal ends the planning. Nothing has to be undone, for the steps only fill
  // `planned`.
  for (const step of STEPS) {
    const refusal = await step(planning);
    if (refusal) return refusal;
  }
  const members = intent.members.map((member, index) => {
    const planned = planning.planned[index];
    // A member that no step took up is a mistake in the program and not in the user's data, so it
    // throws instead of refusing. Otherwise it would be left out of the landing without a word.
    if (!planned) throw new Error(`member ${index} ('${member.family}') was not planned`);
    return planned;
  });
  return (
    sharedTarget(members) ?? {
      ok: true,
      plan: {
        intent: intent.intent,
        subsystem: intent.subsystem,
        members,
        derivations: intent.members.map(({ derivation }) => derivation),
        causes: intent.members.map(({ causedByIndex }) => causedByIndex),
      },
    }
  );
}

/**
 * Keeps the index that each member has in the whole intent, since results and refusals are told by
 * it. In an intent of a settings file and then an entry, the entry comes out with index 1, though
 * it is the first of its family.
 */
function membersOf<Family extends PersistenceFamily>(
  { members }: CrossFamilyIntent,
  family: Family,
): { index: number; member: MemberOf<Family> }[] {
  return members.flatMap((member, index) =>
    member.family === family ? { index, member: member as MemberOf<Family> } : [],
  );
}

// ---- Entries -----------------------------------------------------------------------------------------------

async function planEntries({ root, intent, typeToFolder, planned }: Planning) {
  // All entries are prepared in one call, which counts them from 0 among themselves. Each answer
  // is therefore led back through `entries`: if the members are a settings file and two entries,
  // position 1 is member 2.
  const entries = membersOf(intent, "entry");
  const answer = await prepareEntries(
    root,
    entries.map(({ member }) => member),
    typeToFolder,
  );
  if (!answer.ok) {
    const { status, error, member } = answer;
    // A refusal may concern no single entry. It then names no member either.
    return refuse(status, error, member === undefined ? undefined : entries[member]?.index);
  }
  for (const [position, one] of answer.planned.entries()) {
    const { index } = entries[position]!;
    planned[index] = { ...one, index };
  }
  return null;
}

async function planRenames({ root, intent, typeToFolder, planned }: Planning) {
  for (const { index, member } of membersOf(intent, "entry-rename")) {
    const answer = await planEntryRenameLocked(root, member, typeToFolder);
    if (!answer.ok) return refuse(answer.status, answer.error, index);
    planned[index] = { ...answer.planned, index };
  }
  return null;
}

async function planRelabels({ root, intent, typeToFolder, planned }: Planning) {
  // A relabelled file is found by its folder, so the map is turned round: `{ event: "events" }`
  // becomes `{ events: "event" }`. If two types had one folder, the later one would win.
  const folderToType = Object.fromEntries(
    Object.entries(typeToFolder).map(([type, folder]) => [folder, type]),
  );
  for (const { index, member } of membersOf(intent, "reidentify")) {
    const answer = await planReidentifyLocked(root, member, folderToType);
    if (!answer.ok) return refuse(answer.status, answer.error, index);
    planned[index] = { ...answer.planned, index };
  }
  return null;
}

// ---- One-file objects and settings files -------------------------------------------------------------------

async function planOneFiles({ root, intent, planned }: Planning) {
  const objects = membersOf(intent, "one-file");
  if (objects.length === 0) return null;
  const members = objects.map(({ member }) => member);
  // Asked before any object is planned. Its `position` counts within this family, as does `member`
  // in the answer below, and both are turned into indices of the intent.
  const problem = oneFileTargetsProblem(members);
  if (problem) {
    const { index } = objects[problem.position]!;
    return refuse("invalid-intent", `member ${index}: ${problem.error}`, index);
  }
  const answer = await planOneFileMembersLocked(root, members);
  if (!answer.ok) {
    const index = answer.member === undefined ? undefined : objects[answer.member]?.index;
    // `refuse` makes a new object, so the cause that hangs on the inner refusal must be carried
    // over by hand.
    return withRefusalCause(refuse(answer.status, answer.error, index), causeOfRefusal(answer));
  }
  for (const [position, prepared] of answer.members.entries()) {
    const { index, member } = objects[position]!;
    // The planner's names are put into the terms that all families share, so that landing and
    // results need not know one-file objects. `prepared` stays whole beside them.
    planned[index] = {
      family: "one-file",
      index,
      relativePath: prepared.relativePath,
      currentByteHash: prepared.expectedCurrentByteHash,
      proposedBytes: prepared.candidateBytes,
      proposedByteHash: prepared.candidateByteHash,
      writer: member.writer,
      prepared,
    };
  }
  return null;
}

async function planSingletons({ root, intent, planned }: Planning) {
  for (const { index, member } of membersOf(intent, "singleton")) {
    let action: SingletonAction;
    try {
      // `derive` sees the entries, renames, relabels and objects planned so far, and the settings
      // files before this one. Without it, or when it answers null or undefined, the member's own
      // action holds.
      action = member.derive?.(planned) ?? member.action;
    } catch (error) {
      return withRefusalCause(refuse("unpreparable", `member ${index}: ${messageOf(error)}`, index), error);
    }
    const { family } = member.action;
    const { text } = member;
    // The family decides which file is read and compared with `expected`, so a derived action of
    // another family would be written under the wrong token.
    if (action.family !== family) {
      return refuse("invalid-intent", `member ${index}: a derived member cannot change its family`, index);
    }
    // A member that brings its finished `text` has it written as it is, even when the text is
    // empty; the action is then not used to make the content.
    const answer = await planSingletonMemberLocked(root, {
      family,
      expected: member.expected,
      prepare: text === undefined ? planSingletonAction(root, action) : () => text,
    });
    if (!answer.ok) {
      return withRefusalCause(refuse(answer.status, answer.error, index), causeOfRefusal(answer));
    }
    const { relativePath, priorRaw, current, candidate } = answer;
    if (candidate === null) {
      return refuse(
        "invalid-intent",
        `member ${index}: ${relativePath} would not change, and a member of an intent is a real change`,
        index,
      );
    }
    planned[index] = {
      family: "singleton",
      index,
      relativePath,
      currentByteHash: current,
      proposedBytes: candidate,
      proposedByteHash: entryByteHash(candidate),
      singleton: family,
      priorRaw,
    };
  }
  return null;
}

// ---- Pictures and attachments ------------------------------------------------------------------------------

async function planCopies({ root, intent, planned }: Planning) {
  for (const { index, member } of membersOf(intent, "opaque")) {
    const { relativePath, expected, contentHash, size, media } = member;
    const destination = confinedFullPath(root, relativePath);
    if (destination === null) {
      // A path may be refused because of a link on the way. That has a message of its own; the
      // general one serves for the rest.
      const where =
        linkProblem(root, relativePath) ?? `member ${index}: ${relativePath} is not a path inside this world`;
      return refuse("invalid-intent", where, index);
    }
    const current = await hashFileContent(destination);
    // A file that cannot be read is neither present nor absent. Taken for absent, it would pass as
    // a free name and could be overwritten.
    if (current.state === "unreadable") {
      return refuse(
        "unreadable-target",
        `${relativePath} could not be checked (${current.detail}); nothing was written`,
        index,
      );
    }
    // The comparison below would refuse this too, but as a stale change. Asked first, it tells the
    // user that the name is taken.
    if (expected === ABSENT && current.state === "present") {
      return refuse(
        "target-exists",
        `${relativePath} already exists; an import never overwrites a file. Nothing was written`,
        index,
      );
    }
    // Covers both ways to be out of date: the file has another hash than expected, or a hash was
    // expected and the file is gone.
    if (expected !== (current.state === "present" ? current.hash : ABSENT)) {
      return refuse(
        "editor-stale",
        `${relativePath} changed on disk since this change was planned; nothing was written`,
        index,
      );
    }
    const source = member.sourceBytes ?? member.sourcePath!;
    const found = await contentOf(source);
    // The source is read again here, as it may have changed since the member was made. When
    // `found` is null, the first comparison already fails, so `found.size` is read only of content
    // that exists.
    if (found?.hash !== contentHash || found.size !== size) {
      return refuse(
        "editor-stale",
        "the file being imported changed or disappeared after it was checked; nothing was written",
        index,
      );
    }
    // `proposedBytes` stays empty because a picture is no text. The content is taken from
    // `source`, which `plannedWrites` hands on, and `proposedByteHash` says what must arrive.
    planned[index] = {
      family: "opaque",
      index,
      relativePath,
      currentByteHash: expected,
      proposedBytes: "",
      proposedByteHash: contentHash,
      size,
      media,
      source,
    };
  }
  return null;
}

/**
 * Bytes in memory are hashed as they are, a path is read from disk. A missing file and an
 * unreadable one both give null, which the caller treats as a changed source.
 */
async function contentOf(source: string | Uint8Array): Promise<{ hash: string; size: number } | null> {
  if (typeof source !== "string") return { hash: sha256OfBytes(source), size: source.byteLength };
  const content = await hashFileContent(source);
  return content.state === "present" ? content : null;
}

async function planAssetManifest({ root, intent, planned }: Planning) {
  const [manifest] = membersOf(intent, "asset-manifest");
  if (!manifest) return null;
  const { index, member } = manifest;
  let priorRaw: string | null;
  try {
    priorRaw = await readPriorBytes(join(root, assetManifestRelativePath));
  } catch (error) {
    return refuse(
      "unreadable-target",
      `the asset manifest could not be read (${codeOrMessage(error)}); nothing was written`,
      index,
    );
  }
  // With no manifest yet, the token is `ABSENT`, so the first import into a world must expect just
  // that.
  const currentByteHash = priorRaw === null ? ABSENT : entryByteHash(priorRaw);
  if (currentByteHash !== member.expected) {
    return refuse(
      "editor-stale",
      "the asset manifest changed since this import was planned; nothing was written",
      index,
    );
  }
  // The changes are applied to the very bytes whose hash was compared above, so rows that others
  // added before are kept.
  const prepared = prepareAssetManifestBytes(priorRaw, member.changes);
  if (!prepared.ok) return refuse("unpreparable", prepared.reason, index);
  planned[index] = {
    family: "asset-manifest",
    index,
    relativePath: assetManifestRelativePath,
    currentByteHash,
    proposedBytes: prepared.bytes,
    proposedByteHash: entryByteHash(prepared.bytes),
    priorRaw,
    changes: member.changes,
    assets: prepared.assets,
  };
  return null;
}

// ---- What lands --------------------------------------------------------------------------------------------

/** Every file that a member lands. Whichever engine lands the intent stages exactly these. */
export function plannedWrites(member: PlannedCrossFamilyMember): readonly PreparedWrite[] {
  // Removals and their like may touch several files and bring a finished list of writes. The other
  // families are turned into writes below.
  if ("writes" in member) return member.writes;
  const { relativePath, currentByteHash, proposedBytes, proposedByteHash } = member;
  const write = { relativePath, currentByteHash, proposedBytes, proposedByteHash };
  if (member.family === "opaque") return [{ ...write, opaqueSource: member.source }];
  if (member.family !== "entry-rename") return [write];
  const { fromPath, fromByteHash } = member;
  // A rename is two writes: the new file, and the old one taken away. The second carries the old
  // file's own token, so a change made there in the meantime is noticed too.
  return [
    write,
    {
      relativePath: fromPath,
      currentByteHash: fromByteHash,
      proposedBytes: "",
      proposedByteHash: ABSENT,
      remove: true,
    },
  ];
}

/** Letter case does not tell two files apart: a world may lie on a disk that ignores it. */
function sharedTarget(members: readonly PlannedCrossFamilyMember[]): CrossFamilyRefusal | null {
  // Holds for each path the index of the member that writes it.
  const owners = new Map<string, number>();
  for (const member of members) {
    for (const { relativePath } of plannedWrites(member)) {
      // `Event-Types.json` and `./event-types.json` both become `event-types.json`, and so count
      // as one file.
      const key = posix.normalize(relativePath).toLowerCase();
      const first = owners.get(key);
      // A rename may change nothing but the case; its planner has asked the disk.
      if (first !== undefined && first !== member.index) {
        return refuse(
          "invalid-intent",
          `members ${first} and ${member.index} both target ${relativePath}; one intent has one final state per file`,
          member.index,
        );
      }
      owners.set(key, member.index);
    }
  }
  return null;
}

function refuse(status: PersistenceStatus, error: string, member?: number): CrossFamilyRefusal {
  // The member is left out only when it is undefined. A plain test for truth would lose index 0,
  // the first member.
  return { ok: false, status, error, ...(member !== undefined && { member }) };
}
