/** The pack versions that this computer has downloaded. They belong to no world. */

export interface CachedPackRecord {
  packUid: string;
  version: string;
  sha256: string;
  byteSize: number;
  verifiedAt: string;
  /** For people who look into the folder; the file is never found by it. */
  fileName: string;
  /** From its manifest, to name the pack while the store is away. */
  title?: string;
}

export type PackDownloadOutcome =
  | { kind: "downloaded" | "already-cached"; record: CachedPackRecord }
  | {
      kind:
        | "invalid-request"
        | "not-configured"
        | "signed-out"
        | "not-found"
        | "unavailable"
        /** What had arrived is kept where it can be trusted, and the next download goes on from there. */
        | "unreachable"
        | "verification-failed"
        | "disk-error";
    };

/** In bytes; what an earlier try brought counts as received. */
export interface PackDownloadProgress {
  packUid: string;
  version: string;
  received: number;
  total: number;
}
