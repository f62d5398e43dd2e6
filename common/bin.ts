/** What the Bin shows, and what it answers: that of the open world and that of this computer look alike. */
import type { WorldTrashKind } from "./cross-family.ts";
import type { SpoilerLevel } from "./spoiler-levels.ts";

/** Whose Bin an item lies in. */
export type TrashScope = "world" | "device";

/** `world-switch`: another world is open now, or none, so the rows of the one before no longer count. */
export type TrashChangeScope = TrashScope | "world-switch";

/** What this computer keeps outside every world. An `entry` is a copy that a sync replaced. */
export type DeviceTrashKind = "theme" | "personal-default" | "schema-preset" | "source" | "entry";

export type TrashItemKind = WorldTrashKind | DeviceTrashKind;

/** A file that a restore brings back. */
export type TrashItemFile =
  | { path: string; role: "entry"; type: string; id: string; name: string }
  | { path: string; role: "file" };

/** One row of the Bin: everything that one action removed. */
export interface TrashItem {
  id: string;
  /** An item of an older version carries the kind that it was stored with. */
  kind: TrashItemKind;
  label: string;
  /** ISO time; empty when it is not known. */
  trashedAt: string;
  /** Empty for an item of a list and for a theme, which have no file of their own. */
  files: TrashItemFile[];
  /** Put there by an older version. */
  legacy: boolean;
  /** Its entry type is gone, so it cannot come back before that does. */
  typeMissing: boolean;
  /** What the removal noted for a restore. */
  extra?: Record<string, unknown>;
  scope: TrashScope;
  /** For rows of a world: sent back with every action, which is refused once the row has changed. */
  token?: string;
}

/** How secret the entries were that left the world, public ones aside. Of several that had one id, the most secret counts. */
export type RemovedSecrets = [id: string, level: SpoilerLevel][];

export type TrashRestoreAnswer =
  | {
      ok: true;
      item: TrashItem;
      /** World-relative paths of every file that was written or removed, for the world's git history. */
      staged: string[];
    }
  | {
      ok: false;
      reason:
        /** No longer there, or changed since the list was read. */
        | "missing"
        | "type-missing"
        /** Something has taken its place. Nothing is ever restored over it. */
        | "conflict"
        /** Its record or its kept copy cannot be trusted. It stays as it is. */
        | "damaged"
        | "refused";
      /** The paths, or the name, in the way. */
      conflicts?: string[];
      /** One sentence of the save that was refused. */
      detail?: string;
    };

export interface TrashPurgeAnswer {
  removed: boolean;
  staged: string[];
  detail?: string;
}

/** Both numbers count rows. */
export interface TrashEmptyAnswer {
  removed: number;
  staged: string[];
  /** What could not be removed and is still in the world's Bin. */
  kept: number;
}
