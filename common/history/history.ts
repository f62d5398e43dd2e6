// What the page is told of a world's revision history: how switching it on went, and what was done since.

export type PreActivationRequirementId =
  | "schemas:defaults-migration"
  | "schemas:asset-kind-backfill"
  | "schemas:item-label-backfill"
  | "calendars:defaults-migration"
  | "rel-types:migration"
  | "pack-registry:membership-migration"
  | "migration:entry-identity-backfill"
  | "migration:faction-organisation";

export type RequirementCheck =
  | { state: "complete"; evidence: string }
  | { state: "incomplete" | "unknown"; detail: string };

/** A one-time update that can never run once history is on, and so must be finished before. */
export type PreActivationRequirement = RequirementCheck & {
  id: PreActivationRequirementId;
  /** `user-action`: it rewrites the person's files, and waits for their consent. */
  bringForward: "automatic" | "user-action";
};

export type ActivationRefusalReason =
  | "world-unavailable"
  | "requires-newer-reader"
  | "interrupted-activation"
  | "history-unavailable"
  | "collaborator-copy"
  | "recovery-pending"
  | "requirements-incomplete"
  | "system-writers-busy"
  | "identity-not-attested"
  | "history-exists"
  | "record-folder-unsafe";

export interface ActivationRefusal {
  status: "refused";
  reason: ActivationRefusalReason;
  detail: string;
  /** Only for `requirements-incomplete`: all of them, met or not. */
  requirements?: PreActivationRequirement[];
}

export type ActivationResult =
  | { status: "activated"; worldUid: string; activationUid: string; origin: "owner" }
  | { status: "already-activated"; worldUid: string }
  | ActivationRefusal;

/** One committed change set, in words. */
export interface WorldActivityRow {
  /** An ISO instant. */
  when: string;
  who: string;
  action: string;
  objects: string[];
}

export type WorldActivityRead =
  /** The newest first. `total` also counts those that are too old to be listed. */
  | { outcome: "ok"; rows: WorldActivityRow[]; total: number }
  | { outcome: "no-history" }
  | { outcome: "unreadable"; detail: string };

export type ActivityCsvSaveResult =
  | { ok: true; path: string; rows: number }
  | { ok: false; reason: "no-history" | "cancelled" }
  | { ok: false; reason: "unreadable" | "destination-refused" | "write-failed"; message: string };

/** "YYYY-MM-DD HH:MM" by this computer's clock; what is no instant stays as it is. */
export function localDateTime(instant: string): string {
  const time = new Date(instant);
  if (Number.isNaN(time.getTime())) return instant;
  const [month, day, hour, minute] = [
    time.getMonth() + 1,
    time.getDate(),
    time.getHours(),
    time.getMinutes(),
  ].map((part) => String(part).padStart(2, "0"));
  return `${time.getFullYear()}-${month}-${day} ${hour}:${minute}`;
}
