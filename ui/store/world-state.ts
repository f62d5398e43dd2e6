import type { PersistenceStatus, ByteToken } from "../../common/persistence.ts";
import type { TrashItem, TrashRestoreAnswer, TrashScope } from "../../common/bin.ts";
import type { CrossFamilySaved, PageCrossFamilyMember } from "../../common/cross-family.ts";
import type { FrontMatter } from "../../common/entries.ts";
import type { PackEntryRef } from "../../common/studio/registry.ts";
import type { Backlink, Backlinks } from "./backlinks.ts";
import type { LoadedEntry } from "./loaded-entry.ts";
import type { WorldReport } from "./world-report.ts";

export type WorldStatus = "idle" | "loading" | "ready" | "error";

/** What is computed from the rows and always replaced together with them. */
export interface DerivedWorldState {
  entries: readonly LoadedEntry[];
  report: WorldReport;
  /** Over all rows. */
  parseErrorCount: number;
  /** The links that lead to an entry, by its id. */
  backlinks: Backlinks;
}

/** A folder without a world was chosen: the person is asked whether to make one there. */
export interface NewWorldOffer {
  folder: string;
  folderName: string;
  /** It holds nothing yet, so the world may be the folder itself. */
  empty: boolean;
  /** The folder is one of the computer's own, so the world gets a folder of its own inside it. */
  ownFolderRequired: boolean;
}

export interface NewWorldChoices {
  name: string;
  templateId: string;
  presetId?: string;
}

export type NewWorldAnswer =
  /** `presetProblem`: the world was made and opened, but not everything of the preset went into it. */
  { ok: true; presetProblem?: string } | { ok: false; message: string };

/** A refused save. The sentence is the core's own; screens branch on the status and show the message. */
export interface SaveRefusal extends Error {
  status: PersistenceStatus;
}

/** A change outside the entries that a screen saves together with entries. */
export type ForeignMember = PageCrossFamilyMember;

export interface CrossFamilySave {
  /** The action, in words. */
  intent: string;
  /** The part of the application that acts. */
  subsystem: string;
  authored: readonly ForeignMember[];
  /** Entries in their edited state, each with the `byteHash` it was loaded with. */
  entryEdits: readonly LoadedEntry[];
  /** The person made the entry edits too, rather than their following from `authored`. */
  entryEditsAuthored?: boolean;
}

export interface EntryRename {
  from: LoadedEntry;
  /** The row under its new id. */
  renamed: LoadedEntry;
  /** Other rows with their links rewritten. */
  entryEdits: readonly LoadedEntry[];
  /** Changes of other families that name the entry, each caused by the rename. */
  generated: readonly ForeignMember[];
  /**
   * Runs once the rename has landed and before the rows here change; `saved` are the new ones. Answers further world
   * paths that it wrote.
   */
  afterLanding: (saved: readonly LoadedEntry[]) => Promise<readonly string[]>;
}

export interface ChildChange {
  childType: string;
  childId: string;
  fields: Readonly<Record<string, unknown>>;
  body?: string;
}

export interface MembershipDetails {
  joinedYear?: number | string | null;
  leftYear?: number | string | null;
  rank?: number | string | null;
  notes?: string | null;
}

export interface NewEntry {
  type: string;
  /** The front matter to write; its `id` becomes the file's name. */
  base: FrontMatter & { id: string };
  body?: string;
}

/** An entry that is in the Bin now. */
export interface TrashedEntry {
  /** Of the Bin's row that brings it back. */
  itemId: string;
  type: string;
  id: string;
  name: string;
}

export interface RestoreAnswer {
  outcome: "ok" | Extract<TrashRestoreAnswer, { ok: false }>["reason"];
  /** The characters that were given a restored class back. */
  reattached: readonly string[];
  /** The characters that have gone since they lost it, or could not be saved. */
  reattachSkipped: readonly string[];
  /** Why nothing came back, in the core's words. */
  detail?: string;
}

export interface WorldActions {
  /**
   * Opens the world folder at this path; the outcome is the store's state. `activate` makes it the core's active
   * world too, as for a folder that was just chosen.
   */
  loadInto(path: string, options?: { activate?: boolean }): Promise<void>;
  /** Reads the open world again from the disk. */
  reload(): Promise<void>;
  /** The same while people go on writing and saving, for what other programs may have changed. */
  takeInChanges(): Promise<void>;
  /** Leaves no world open, here and in the core. */
  closeWorld(): Promise<void>;

  /** The purpose only decides what the question says. */
  pickFolder(purpose?: "new-world"): Promise<void>;
  createNewWorld(choices: NewWorldChoices): Promise<NewWorldAnswer>;
  cancelNewWorld(): void;

  getEntryById(id: string, type?: string): LoadedEntry | undefined;
  backlinksFor(id: string): readonly Backlink[];

  // Every save below throws a `SaveRefusal` when the core refuses it, and then changes nothing here.

  /** Saves one edited row over the version it was loaded as. */
  updateEntry(row: LoadedEntry): Promise<void>;
  persistCrossFamily(save: CrossFamilySave): Promise<CrossFamilySaved>;
  persistEntryRename(rename: EntryRename): Promise<void>;
  /** Answers how many entries were saved. */
  bulkUpdateEntries(
    rows: readonly LoadedEntry[],
    patch: (entry: LoadedEntry["entry"]) => FrontMatter | null | undefined,
    intent: string,
  ): Promise<number>;
  propagateToChildren(source: string, changes: readonly ChildChange[]): Promise<number>;
  setFactionMembership(
    characterId: string,
    factionId: string,
    role: string,
    details?: MembershipDetails,
  ): Promise<void>;
  removeFactionMembership(characterId: string, factionId: string): Promise<void>;

  /** Replaces an entry of the same type and id: take a free id first (`freeEntryId`). */
  createEntry(type: string, fields: FrontMatter & { id: string }, body?: string): Promise<LoadedEntry>;
  bulkCreateEntries(items: readonly NewEntry[]): Promise<LoadedEntry[]>;
  /** The entry and its place in the pack's list land together or not at all. */
  createEntryInPack(
    type: string,
    fields: FrontMatter & { id: string },
    body: string,
    pack: { packId: string; registryToken: ByteToken; alreadyMember: boolean; producedBy: "human" | "ai" },
  ): Promise<LoadedEntry>;
  /** Those that hold text are noted as written. */
  createEntriesInPack(
    items: readonly NewEntry[],
    pack: { packId: string; registryToken: ByteToken; members: readonly PackEntryRef[]; intent: string },
  ): Promise<LoadedEntry[]>;

  /** Moves entries to the Bin, from where each can come back by itself. */
  trashEntries(rows: readonly LoadedEntry[], intent?: string): Promise<TrashedEntry[]>;
  /** Moves an entry type to the Bin together with its entries; answers how many they were. */
  removeEntryTypeWithEntries(typeId: string, schemaToken?: ByteToken, label?: string): Promise<number>;
  /** Brings back a row of the Bin. Without its token, as the row is now. */
  restoreTrashItem(itemId: string, scope: TrashScope, token?: string): Promise<RestoreAnswer>;
  /** Brings back several rows at once, and answers for each. */
  restoreTrashItems(rows: readonly Pick<TrashItem, "id" | "scope" | "token">[]): Promise<RestoreAnswer[]>;
}

export interface WorldState extends Omit<DerivedWorldState, "report">, WorldActions {
  status: WorldStatus;
  /** The world folder that is shown or being opened. */
  path: string | null;
  /** A few entries to look at while a large world is being opened. */
  firstEntries: readonly LoadedEntry[];
  /** Of the newest opening that was started. */
  loadGeneration: number;
  /** Absent until a world has been read. */
  report: WorldReport | undefined;
  /** The sentence to show while the status is `error`. */
  errorMessage: string | undefined;
  /** What keeps the world closed and a person may go on without: a save that cannot be finished, or a damaged history. */
  obstacle: "save" | "history" | null;
  /** The files of entry types that keep the world closed, and that a person may set aside. */
  unreadableTypes: readonly string[];
  /** The settings files of the open world that take no change, until they are mended or begun anew. */
  damagedSettings: readonly string[];
  newWorld: NewWorldOffer | null;
}
