/** What a world deletion is given from the core's own state. */
export interface WorldDeletionContext {
  currentWorld: string | null;
  protectedPaths: string[];
  /** Absent on a computer without a system trash. */
  trashItem?: (path: string) => Promise<void>;
  deletion: {
    userDataDir: string;
    localAccountId: () => Promise<string | null>;
    knownWorldRoots: () => Promise<string[]>;
  };
  closeWorld: () => Promise<void>;
}
