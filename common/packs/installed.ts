/** The packs that a world holds: its record of them, and the answers about putting one in and taking one out. */
import type { ByteToken } from "../persistence.ts";
import { isSameThing } from "../identity.ts";
import { isMapping, isText } from "../unknown-values.ts";
import type { PackGameSystemCheck } from "./game-systems.ts";
import type { PackImportConflict } from "./import.ts";
import type { PackSupportPlan } from "./support.ts";

export interface InstalledPackEntry {
  /** The author's identity of the entry, the same in every version of the pack. */
  key: string;
  entry_type: string;
  /** What the entry is called in this world. */
  entry_id: string;
  /** What it was called when this version was installed, if that was something else. All baselines go by those names. */
  installed_as?: string;
  /** This world's identity of the entry. */
  object_uid: string;
  /** The fingerprint of the pack's own copy, at the version that is installed. */
  baseline: string;
  /** The fingerprint of the entry as Tavro left it when it wrote new file names into it. */
  followed?: string;
}

export interface InstalledPackRecord {
  pack_uid: string;
  installed_version: string;
  artifact_sha256: string;
  /** Also of the latest update or rollback. */
  installed_at: string;
  /** False when the install could not record every entry; such a pack cannot be updated. */
  update_lineage_supported: boolean;
  entries: InstalledPackEntry[];
  /** Absent until the first update. `file` is the path in the archive, after `images/`. */
  images?: { file: string; baseline: string }[];
  pack_title?: string;
  /** Entries that an update forgot, because the person deleted them or made them their own. */
  forgotten?: NamedPackEntry[];
}

export type NamedPackEntry = Pick<InstalledPackEntry, "key" | "entry_type" | "entry_id" | "installed_as"> &
  Partial<Pick<InstalledPackEntry, "object_uid">>;

/** The record lies in a file that a hand may have edited: only the rows that name an entry. */
function naming<Row extends NamedPackEntry>(rows: readonly Row[] | undefined): Row[] {
  const given: unknown[] = Array.isArray(rows) ? rows : [];
  return given.filter(
    (row): row is Row =>
      isMapping(row) && ["key", "entry_type", "entry_id"].every((field) => isText(row[field])),
  );
}

export const trackedEntriesOf = ({ entries }: InstalledPackRecord): InstalledPackEntry[] => naming(entries);

/** The identities of all that other packs brought too, or have taken over. */
export const heldByOthers = (
  installed: readonly InstalledPackRecord[],
  packUid: string,
): ReadonlySet<string> =>
  new Set(
    installed
      .filter(({ pack_uid }) => pack_uid !== packUid)
      .flatMap(trackedEntriesOf)
      .map(({ object_uid }) => object_uid),
  );

/** Also those that were forgotten: the pack's texts go on calling them what they were called here. */
export const namedEntriesOf = (record: InstalledPackRecord): NamedPackEntry[] => [
  ...naming(record.forgotten),
  ...trackedEntriesOf(record),
];

/** Of an entry of the world. */
export interface NewFileName {
  type: string;
  from: string;
  to: string;
  /** Null for an entry without one; absent where only the name is known. */
  object_uid?: string | null;
}

/** Whether a pack's row is about the entry, and not about one that had its file name before. */
export const isAboutEntry = (row: NamedPackEntry, { type, from, object_uid }: NewFileName): boolean =>
  row.entry_type === type &&
  row.entry_id === from &&
  (object_uid === undefined || isSameThing(row.object_uid, object_uid));

/** The same by their keys. A careless author can give one key to two entries; such a pack is never updated. */
export const knownEntriesOf = (record: InstalledPackRecord): Map<string, NamedPackEntry> =>
  new Map(namedEntriesOf(record).map((row) => [row.key, row]));

/** Whether a fingerprint tells of a text that no person has touched. */
export function isAsLanded({ baseline, followed }: InstalledPackEntry, contentHash: string): boolean {
  return contentHash === baseline || contentHash === followed;
}

/** What any request about a pack of the open world may be answered before anything is read. */
export type PackRequestRefusal = { kind: "invalid-request" } | { kind: "world-unavailable" };

/** The downloaded copy is missing or damaged, or it is no pack that can be used. */
export type CachedPackRefusal = { kind: "cache-invalid" } | { kind: "archive-invalid"; message: string };

export interface OtherPackConflict {
  entry_id: string;
  entry_type: string;
  existing_pack_id: string;
  /** Null when no installed pack lists the entry, as after an import from a file. */
  owner_pack_uid: string | null;
}

export type PackInstallPreview =
  | {
      kind: "preview";
      conflicts: PackImportConflict[];
      other_pack_conflicts: OtherPackConflict[];
      /** How many of the colliding entries are the person's own. */
      own_entry_conflicts: number;
      /** Pictures that came with another pack of this id, or with an earlier copy of this one. */
      replaced_image_count: number;
      game_system: PackGameSystemCheck | null;
      support: PackSupportPlan | null;
    }
  | CachedPackRefusal
  | PackRequestRefusal;

export type PackInstallOutcome =
  /** `staged` are the files that were written, without the pictures. */
  | { kind: "installed"; record: InstalledPackRecord; backupDir: string; staged: string[] }
  | { kind: "already-installed"; installedVersion: string }
  | { kind: "backup-failed"; message: string }
  /** The world is as it was. */
  | { kind: "install-failed"; message: string; restored: true }
  /** The next opening of the world finishes it. */
  | { kind: "install-interrupted"; message: string; backupDir: string }
  | CachedPackRefusal
  | PackRequestRefusal;

export interface UninstallEntry {
  entry_type: string;
  entry_id: string;
  relative_path: string;
}

export type EntryKeptReason = "unreadable" | "not-the-pack-object" | "edited" | "in-use";
export type PictureKeptReason = "unreadable" | "changed" | "in-use";

/** Only what is provably the pack's own and untouched leaves. All paths are world-relative. */
export interface PackUninstallPlan {
  pack_uid: string;
  installed_version: string;
  remove: UninstallEntry[];
  kept: (UninstallEntry & { reason: EntryKeptReason })[];
  already_gone: number;
  relationships: string[];
  images: string[];
  images_kept: { relative_path: string; reason: PictureKeptReason }[];
  /** For each path that leaves, what it must still hold. */
  tokens: Record<string, ByteToken>;
  /** The install could not record all that it made, so more of the pack may stay than this plan knows. */
  untracked_entries_possible: boolean;
}

export type PackUninstallOutcome =
  | { kind: "preview"; plan: PackUninstallPlan }
  /** `staged` are the paths that were written or removed. The Bin has no item when nothing but the record went. */
  | { kind: "uninstalled"; plan: PackUninstallPlan; bin_item_id: string | null; staged: string[] }
  | { kind: "not-installed" }
  | { kind: "registry-unreadable"; message: string }
  | { kind: "uninstall-failed"; message: string }
  | PackRequestRefusal;

/** Title and publisher are null when the pack's download is not on this computer. */
export interface InstalledPackFacts {
  pack_id: string;
  title: string | null;
  publisher: string | null;
  installed_version: string;
  installed_at: string;
  entry_count: number;
}

/** An installed pack that brings World Builder questions, or of which nobody can tell. */
export type PackQuestionsRecord = { pack_uid: string; title: string } & (
  | { status: "ready"; text: string }
  | { status: "not-here" | "unreadable" }
);
