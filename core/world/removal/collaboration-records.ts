/**
 * What is kept on this computer about work that people do on a world together: proposals not yet sent, the files that
 * go with them, decisions owed to collaborators. Deleting a world looks here first and tidies up afterwards. The
 * stores belong to collaboration, which hands them down at the start.
 */

interface Scope {
  readonly worldUid: string;
  readonly accountId: string;
}

/** Null stands for every account. */
export type AccountFilter = ReadonlySet<string> | null;

export type Removal = { ok: true } | { ok: false; detail: string };

/** Where work could be lost by it, a record that cannot be read is "damaged" and never an empty one. */
export interface CollaborationRecords {
  scopeReceipts(): Promise<(Scope & { role: string; worldRoot: string })[]>;
  outboxItems(): Promise<(Scope & { changesetUid: string; state: string })[] | "damaged">;
  stagedFiles(): Promise<(Scope & { binaryId: string; changesets: string[] })[]>;
  createBindings(): Promise<Scope[] | "damaged">;
  /** These lie in the world itself. */
  verdictReports(root: string, worldUid: string): Promise<{ key: string; state: string }[] | "damaged">;

  forgetScopesAtRoot(worldUid: string, root: string): Promise<Removal>;
  discardOutboxItems(worldUid: string, accounts: AccountFilter): Promise<Removal>;
  removeStagedFiles(worldUid: string, accounts: AccountFilter): Promise<Removal>;
  forgetCreateBindings(worldUid: string, accounts: AccountFilter): Promise<Removal>;
  removeReviewCopies(worldUid: string): Promise<Removal>;
}

const none = async () => [];
const nothingToRemove = async (): Promise<Removal> => ({ ok: true });

/** A core without collaboration has kept nothing. */
let recordsIn = (_dataFolder: string): CollaborationRecords => ({
  scopeReceipts: none,
  outboxItems: none,
  stagedFiles: none,
  createBindings: none,
  verdictReports: none,
  forgetScopesAtRoot: nothingToRemove,
  discardOutboxItems: nothingToRemove,
  removeStagedFiles: nothingToRemove,
  forgetCreateBindings: nothingToRemove,
  removeReviewCopies: nothingToRemove,
});

export function provideCollaborationRecords(provided: typeof recordsIn): void {
  recordsIn = provided;
}

export function collaborationRecordsIn(dataFolder: string): CollaborationRecords {
  return recordsIn(dataFolder);
}

export function isOfWorld(record: Scope, worldUid: string, accounts: AccountFilter): boolean {
  return record.worldUid === worldUid && (accounts === null || accounts.has(record.accountId));
}
