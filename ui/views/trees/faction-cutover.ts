/** Whether a world has left the older way of recording a faction's people, as members with a rank, behind. */
import { useEffect, useState } from "react";

import type { FactionMigrationStatus } from "../../../common/history/faction-migration.ts";
import { bridge } from "../../bridge/devadidov.ts";
import { useKeepsHistory } from "../../store/history-status-store.ts";

export type FactionCutoverState =
  | "loading"
  | "status-unavailable"
  | "pre-cutover"
  | "post-cutover"
  | "post-cutover-legacy-reappeared";

/**
 * `status` is the core's answer; undefined while it is awaited, null when there was none. A world that keeps a history has
 * left the older way behind even if it never had such members: nothing could turn new ones into offices.
 */
export function factionCutoverState(
  status: FactionMigrationStatus | null | undefined,
  hasLegacyRows: boolean,
  keepsHistory = false,
): FactionCutoverState {
  if (status === undefined) return "loading";
  if (status === null) return "status-unavailable";
  const { marker, currentMigrationVersion } = status;
  if (!marker.present && !keepsHistory) return "pre-cutover";
  if (marker.present && marker.migrationVersion !== currentMigrationVersion) return "status-unavailable";
  return hasLegacyRows ? "post-cutover-legacy-reappeared" : "post-cutover";
}

export function useFactionCutover(hasLegacyRows: boolean): FactionCutoverState {
  const [status, setStatus] = useState<FactionMigrationStatus | null>();
  const keepsHistory = useKeepsHistory();
  // The migration takes the rows away and writes the marker in one go, so it is read again when they go or come.
  useEffect(() => {
    let isCurrent = true;
    const take = (answer: FactionMigrationStatus | null) => isCurrent && setStatus(answer);
    bridge()
      .factionOrganisationMigrationStatus()
      .then(take, () => take(null));
    return () => void (isCurrent = false);
  }, [hasLegacyRows]);
  return factionCutoverState(status, hasLegacyRows, keepsHistory);
}
