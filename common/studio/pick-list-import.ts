/** The YAML files of a zip or a folder from which pick-list packs are made. */

export interface PickedFile {
  /** Parts joined by "/". For a folder, its own name comes first. */
  path: string;
  text: string;
}

export type PickListImportRead =
  | { ok: true; label: string; files: PickedFile[] }
  | { ok: false; problem: string }
  | { ok: false; cancelled: true };
