import type { OwnerOperationName, OwnerOperationRequest } from "../../../common/owner/operations.ts";
import { isMapping, isText } from "../../../common/unknown-values.ts";
import type { Overview, Programmes } from "./community-rows.ts";

interface Shown {
  overview: Overview | null;
  programmes: Programmes | null;
}

/** Whether what the service shows now is as this request wanted it. */
export function hasArrived(request: OwnerOperationRequest, { overview, programmes }: Shown): boolean {
  if (request.op === "community-start-programme") return Boolean(programmes?.live);
  if (request.op === "community-end-programme") return programmes?.live === null;
  if (request.op === "community-set-next-programme") return programmes?.nextChosen === request.programmeUid;
  const lists: Partial<Record<OwnerOperationName, readonly object[] | undefined>> = {
    "community-save-announcement": overview?.announcements,
    "community-save-poll": overview?.polls,
    "community-save-known-issue": overview?.knownIssues,
    "community-set-feedback-status": overview?.feedback,
    "community-save-programme": programmes?.programmes,
  };
  // The service names a new programme itself.
  const { programmeUid, ...written } = { programmeUid: null, ...request };
  const wanted = programmeUid === null ? written : request;
  return lists[request.op]?.some((row) => holds(row, wanted)) === true;
}

/** Whatever both name is the same. A row also counts votes and the like, and may show nothing as an empty text. */
function holds(row: unknown, wanted: unknown): boolean {
  if (isText(row)) return row.trim() === (isText(wanted) ? wanted.trim() : "");
  if (Array.isArray(row) && Array.isArray(wanted))
    return row.length === wanted.length && row.every((one, at) => holds(one, wanted[at]));
  if (!isMapping(row) || !isMapping(wanted)) return row === wanted;
  return Object.keys(row).every((key) => !(key in wanted) || holds(row[key], wanted[key]));
}
