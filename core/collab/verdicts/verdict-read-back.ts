/** What the owner decided, for the collaborator who waits. An answer that cannot be read is never "not decided yet". */
import type { ObjectVerdict } from "../../../common/collab/verdict-report.ts";
import type { RecordedVerdictSummary, VerdictReadOutcome } from "../../../common/collab/verdicts.ts";
import { isFilledText, isMapping, isText } from "../../../common/unknown-values.ts";
import {
  errorCodeOf,
  type HostedClientConfig,
  unanswered,
  unreachable,
  unsuccessful,
} from "../proposals/proposal-routes.ts";
import { callVodezizEviz, JSON_REQUEST_LIMIT_MS, worldQuery } from "../session/service-call.ts";
import { objectVerdictOf } from "./pending-verdicts.ts";
import { VERDICT_ROUTE } from "./verdict-transport.ts";

/**
 * Sends one query and sorts the answer. Only a 200 whose list is empty counts as undecided; a
 * single row that `readVerdictRow` turns down makes the whole answer unreachable, so a partial
 * decision is never passed on.
 */
export async function readHostedGranularVerdicts(
  worldUid: string,
  changesetUid: string,
  { endpoint, accessToken }: HostedClientConfig,
): Promise<VerdictReadOutcome> {
  if (worldUid === "") return unreachable("no collaboration world to ask about");
  if (changesetUid === "") return unreachable("no change set named to ask about");
  const path = `${VERDICT_ROUTE}${worldQuery(worldUid)}&changeset=${encodeURIComponent(changesetUid)}`;
  const answer = await callVodezizEviz({ endpoint, path, bearer: accessToken });
  if (answer.kind !== "answer") return unanswered(answer, JSON_REQUEST_LIMIT_MS);
  const { status, body } = answer;
  // Both the status and the code must match. A 404 with any other code goes on to `unsuccessful`,
  // since it does not prove that the change set is missing.
  if (status === 404 && errorCodeOf(body) === "unknown-proposal")
    return { outcome: "unknown-change-set", reason: "there is no such change in this world" };
  if (status !== 200 || body === undefined) return unsuccessful(status, body);

  // A body that is no mapping gives `false` here and so ends in the same branch as a missing or
  // malformed list.
  const rows = isMapping(body) && body["verdicts"];
  if (!Array.isArray(rows))
    return unreachable("the Vodeziz' Eviz answered in a shape this client cannot read");
  if (rows.length === 0) return { outcome: "undecided" };
  const verdicts = rows.map((row) => readVerdictRow(row, worldUid, changesetUid));
  // `every` is true for an empty list, so the length check has to come first, or no rows at all
  // would read as decided.
  return verdicts.every((verdict) => verdict !== null)
    ? { outcome: "decided", verdicts }
    : unreachable("the Vodeziz' Eviz reported a decision this client cannot read");
}

/** Who decided, and what their copy held, stay behind. */
function readVerdictRow(row: unknown, worldUid: string, changesetUid: string): RecordedVerdictSummary | null {
  // The row must repeat both ids that were asked about. A row for another world is not skipped:
  // its null spoils the whole answer.
  if (!isMapping(row) || row["worldUid"] !== worldUid || row["changesetUid"] !== changesetUid) return null;
  const { proposalAttestation, reportKey, decidedAt, recordedAt, note } = row;
  if (!isFilledText(proposalAttestation) || !isFilledText(reportKey)) return null;
  if (!isFilledText(decidedAt) || !isFilledText(recordedAt)) return null;
  if ((note !== undefined && !isText(note)) || !Array.isArray(row["objects"])) return null;
  const objects = row["objects"].map(readObjectVerdict);
  // With one left out, it would read as if the owner had said nothing about that entry.
  if (!objects.every((object) => object !== null)) return null;
  const summary = { changesetUid, proposalAttestation, reportKey, decidedAt, recordedAt, objects };
  // An absent note leaves the key out instead of setting it to undefined.
  return note === undefined ? summary : { ...summary, note };
}

export function tookAnything({ wholeRejected, acceptedFields }: ObjectVerdict): boolean {
  return !wholeRejected && acceptedFields.length > 0;
}

function readObjectVerdict(raw: unknown): ObjectVerdict | null {
  const verdict = objectVerdictOf(raw);
  // Accepting a creation while taking nothing contradicts itself, so `acceptedCreate` with an
  // empty `acceptedFields`, or with `wholeRejected`, counts as unreadable. That null travels up
  // through `readVerdictRow` to the caller's `every`.
  return verdict?.acceptedCreate && !tookAnything(verdict) ? null : verdict;
}
