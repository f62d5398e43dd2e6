// What the modules of a cross-family save share: the intent with the members that only the core composes, and the
// plan from which every engine lands the same bytes. Imports nothing but types.

import type { AssetRecord } from "../../common/assets.ts";
import type {
  CrossFamilyMemberBase,
  CrossFamilyMemberResult,
  CrossFamilyRefusal,
  EntryLifecycleMember,
  EntryMember,
  EntryRenameMember,
  ListItemLifecycleMember,
  OneFileLifecycleMember,
  OneFileMember,
  SingletonAction,
  SingletonMember,
  TrashItemHint,
} from "../../common/cross-family.ts";
import type { FrontMatter } from "../../common/entries.ts";
import type { OneFileObjectAddress, OneFileWriter, SingletonFamily } from "../../common/one-file.ts";
import type {
  ByteToken,
  PersistedIdentity,
  PersistenceFamily,
  UserDerivation,
} from "../../common/persistence.ts";
import type { PreparedOneFileMember } from "./one-file-intent.ts";
import type { AssetManifestChange } from "../formats/asset-manifest.ts";
import type { LifecyclePlan, ListItemLifecyclePlan } from "./lifecycle-plans.ts";
import type { PreparedWrite } from "../disk/persistence-types.ts";

// ---- The intent --------------------------------------------------------------------------------------------

export interface CoreEntryMember extends EntryMember {
  /** The exact text of an earlier version to bring back. */
  restoreBytes?: string;
  /** For an entry that is made here: the identity it gets, where another copy of the world has to find the same one. */
  newUid?: string;
}

export interface CoreSingletonMember extends SingletonMember {
  /** The file's new text, where its writer has decided it already. */
  text?: string;
  /** Decides the action from the members planned before it, by their index in the intent. */
  derive?: (planned: readonly (PlannedCrossFamilyMember | undefined)[]) => SingletonAction;
}

/** One of two files that share an identity gets a fresh one. */
export interface ReidentifyMember extends CrossFamilyMemberBase {
  family: "reidentify";
  relativePath: string;
  fromUid: string;
  toUid: string;
}

/** A picture or attachment, copied byte for byte from exactly one of the two sources. */
export interface OpaqueMember extends CrossFamilyMemberBase {
  family: "opaque";
  relativePath: string;
  sourcePath?: string;
  sourceBytes?: Uint8Array;
  /** Of the raw bytes. */
  contentHash: string;
  size: number;
  media: string;
}

export interface AssetManifestMember extends CrossFamilyMemberBase {
  family: "asset-manifest";
  changes: readonly AssetManifestChange[];
}

/** All files of a pack's authoring folder, or of the author marker at the world's root. */
export interface AuthoringScope {
  kind: "pack-folder" | "root-author-marker";
  packId: string | null;
}

export interface AuthoringRemovalMember extends CrossFamilyMemberBase {
  family: "authoring-removal";
  scope: AuthoringScope;
}

/** Files without an identity that go to the Bin together. */
export type FileScope =
  | AuthoringScope
  | { kind: "asset-file"; path: string }
  | { kind: "brief"; entryId: string; packId?: string }
  | { kind: "campaign-file"; worldUid: string; campaignUid: string };

export interface FileLifecycleMember extends CrossFamilyMemberBase {
  family: "file-lifecycle";
  action: "trash" | "restore" | "purge";
  scope?: FileScope;
  trashItem?: TrashItemHint;
  tombstoneUid?: string;
}

/** An item that an earlier version put into the Bin in a form of its own. */
export interface InterimTrashMember extends CrossFamilyMemberBase {
  family: "interim-trash";
  action: "restore" | "purge";
  itemId: string;
}

export type CrossFamilyMember =
  | CoreEntryMember
  | EntryRenameMember
  | ReidentifyMember
  | OneFileMember
  | CoreSingletonMember
  | OpaqueMember
  | AssetManifestMember
  | EntryLifecycleMember
  | OneFileLifecycleMember
  | AuthoringRemovalMember
  | FileLifecycleMember
  | InterimTrashMember
  | ListItemLifecycleMember;

/** It carries no origin: a cross-family intent is always the local user's action. */
export interface CrossFamilyIntent {
  /** The action, in words. */
  intent: string;
  /** The part of the application that acts. */
  subsystem: string;
  /** In the order of the action; results come back in this order. */
  members: readonly CrossFamilyMember[];
}

export type MemberOf<Family extends PersistenceFamily> = Extract<CrossFamilyMember, { family: Family }>;

// ---- The plan ----------------------------------------------------------------------------------------------

/** The file a member is reported by, with what it holds and what it will hold. */
interface PlannedMemberBase {
  /** In the intent. */
  index: number;
  relativePath: string;
  currentByteHash: ByteToken;
  /** Empty where files are copied or removed. */
  proposedBytes: string;
  proposedByteHash: ByteToken;
}

export interface PlannedEntry extends PlannedMemberBase {
  family: "entry";
  prepared: {
    type: string;
    /** The file's name without `.md`. */
    id: string;
    /** What the file holds before; null when there is none. */
    currentBytes: string | null;
    /** What it will hold, and the identity therein. */
    frontmatter: FrontMatter;
    identity: PersistedIdentity;
  };
}

export interface PlannedEntryRename extends PlannedMemberBase {
  family: "entry-rename";
  fromPath: string;
  fromBytes: string;
  fromByteHash: ByteToken;
  /** What the new file carries. */
  identity: PersistedIdentity;
}

export interface PlannedReidentify extends PlannedMemberBase {
  family: "reidentify";
  /** The one file, byte for byte. */
  writes: readonly PreparedWrite[];
  /** Absent for an entry. */
  oneFileObject?: OneFileObjectAddress;
  /** What the file carries now. */
  identity: PersistedIdentity;
}

export interface PlannedOneFile extends PlannedMemberBase {
  family: "one-file";
  writer: OneFileWriter;
  prepared: PreparedOneFileMember;
}

export interface PlannedSingleton extends PlannedMemberBase {
  family: "singleton";
  singleton: SingletonFamily;
  priorRaw: string | null;
}

export interface PlannedOpaque extends PlannedMemberBase {
  family: "opaque";
  size: number;
  media: string;
  source: string | Uint8Array;
}

export interface PlannedAssetManifest extends PlannedMemberBase {
  family: "asset-manifest";
  priorRaw: string | null;
  changes: readonly AssetManifestChange[];
  assets: readonly AssetRecord[];
}

/** The members whose planners belong to features of their own. Each lands several files. */
export const REMOVAL_FAMILIES = [
  "entry-lifecycle",
  "one-file-lifecycle",
  "authoring-removal",
  "file-lifecycle",
  "interim-trash",
  "list-item-lifecycle",
] as const;
export type RemovalFamily = (typeof REMOVAL_FAMILIES)[number];

export interface PlannedRemoval extends PlannedMemberBase {
  family: RemovalFamily;
  /** Every file of the member, in the order in which they are reported. */
  writes: readonly PreparedWrite[];
  /** World-relative folders that may be empty afterwards, and then go; deepest first. */
  foldersToPrune?: readonly string[];
  /** The one-file object that left or came back, so that nothing goes on remembering it. */
  oneFileObject?: OneFileObjectAddress;
  /** What its planner proved of one entry or one-file object, or of one item of a settings list. */
  tombstone?: LifecyclePlan;
  listItem?: ListItemLifecyclePlan;
  /** The member's part of the answer that only its planner knows. */
  report: Pick<CrossFamilyMemberResult, "restored"> & {
    lifecycle?: Omit<NonNullable<CrossFamilyMemberResult["lifecycle"]>, "paths">;
  };
}

export type PlannedCrossFamilyMember =
  | PlannedEntry
  | PlannedEntryRename
  | PlannedReidentify
  | PlannedOneFile
  | PlannedSingleton
  | PlannedOpaque
  | PlannedAssetManifest
  | PlannedRemoval;

/** Everything an intent will land. */
export interface CrossFamilyPlan {
  intent: string;
  subsystem: string;
  /** In the order of the intent, as are the next two. */
  members: PlannedCrossFamilyMember[];
  derivations: UserDerivation[];
  causes: (number | undefined)[];
}

// ---- The answer --------------------------------------------------------------------------------------------

export interface LandedMember extends CrossFamilyMemberResult {
  /** The new text of a settings file. It stays in the core. */
  bytes?: string;
}

export type CrossFamilyOutcome =
  | {
      ok: true;
      status: "saved" | "saved-cleanup-pending";
      results: LandedMember[];
      notice?: string;
    }
  | (CrossFamilyRefusal & {
      /** Of an interrupted save: the files that were replaced already. */
      touchedPaths?: string[];
    });
