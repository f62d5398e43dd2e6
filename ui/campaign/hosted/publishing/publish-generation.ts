/**
 * How a generation reaches the table:
 *
 * 1. The local record is checked. A refusal here has sent nothing.
 * 2. Each audience's share is staged, then the receipt. Staging shows nothing, so a failure leaves the table as it was.
 * 3. The table's one pointer is moved, for every audience at once.
 * 4. When an answer is lost, the table is asked what it holds. Nothing is assumed, and a resend keeps number and bytes.
 */
import type { Refused, Unreachable } from "../../../../common/campaign/hosted/table-calls.ts";
import {
  advanceStoredPointer,
  type GenerationStore,
  type Publication,
  showing,
  stageGeneration,
} from "./generation-store.ts";
import { receiptFor } from "./stage-receipt.ts";
import type { TableClients } from "./table-clients.ts";

export interface PublishRequest {
  publication: Publication;
  store: GenerationStore;
  audiencesAtTable: readonly string[];
}

/** `withheld`: this machine decided not to send. */
export type PublishFailure = { outcome: "withheld"; because: string; detail: string } | Refused | Unreachable;

export type PublishAttempt = { outcome: "published"; store: GenerationStore } | PublishFailure;

export async function publishGeneration(
  { publication, store, audiencesAtTable }: PublishRequest,
  table: TableClients,
): Promise<PublishAttempt> {
  const { generation, shares, receipt } = publication;
  const staged = stageGeneration(store, publication);
  const moved = staged.ok ? advanceStoredPointer(staged.store, generation, audiencesAtTable) : staged;
  if (!moved.ok) return { outcome: "withheld", because: moved.because, detail: moved.detail };

  for (const share of [...shares, receiptFor(receipt)]) {
    const upload = await table.upload(generation, share);
    if (upload.outcome !== "ok") return upload;
  }
  const advance = await table.advance(generation);
  if (advance.outcome !== "ok") return advance;
  if (advance.value === generation) return { outcome: "published", store: moved.store };
  return advancedElsewhere(
    `the table is showing generation ${advance.value}, not the ${generation} that was just published. Something else moved the table. Nothing on this machine has been changed.`,
  );
}

export const ADVANCED_ELSEWHERE = "advanced-elsewhere";

export function advancedElsewhere(
  reason = "your table is showing a different change from the one this press sent",
): Refused {
  return { outcome: "refused", code: ADVANCED_ELSEWHERE, reason };
}

export type CommitVerdict = "committed" | "not-committed" | "moved-elsewhere" | "undetermined";

export async function readCommitVerdict(
  { generation, receipt }: Publication,
  table: Pick<TableClients, "readPointer">,
): Promise<CommitVerdict> {
  const told = await table.readPointer();
  if (told.kind === "unknown") return "undetermined";
  if (told.kind === "nothing-current" || told.generation < generation) return "not-committed";
  return told.generation === generation && told.receipt?.publicationUid === receipt.publicationUid
    ? "committed"
    : "moved-elsewhere";
}

export interface RecoveredAttempt {
  attempt: PublishAttempt;
  /** After `undetermined` the table may or may not hold the publication, and must be asked again later. */
  recovery: "none" | "recovered" | "resent" | Exclude<CommitVerdict, "committed">;
}

const PAUSES_MS = [300, 1200];

const wait = (milliseconds: number) => new Promise<void>((over) => setTimeout(over, milliseconds));

export async function publishWithRecovery(
  request: PublishRequest,
  table: TableClients,
  { pause = wait, maxResends = 2 } = {},
): Promise<RecoveredAttempt> {
  let failure: Refused | Unreachable | undefined;
  for (let resends = 0; ; resends++) {
    const attempt = await publishGeneration(request, table);
    if (attempt.outcome === "published") return { attempt, recovery: resends === 0 ? "none" : "resent" };
    // A line may deliver a press twice, or late: then the table refuses what it has already taken.
    const mayBeOurs =
      attempt.outcome === "refused" && ["stale-generation", ADVANCED_ELSEWHERE].includes(attempt.code);
    if (attempt.outcome !== "unreachable" && !mayBeOurs) return { attempt, recovery: "none" };
    if (!failure || attempt.outcome === "unreachable") failure = attempt;

    const verdict = await readCommitVerdict(request.publication, table);
    if (verdict === "committed") {
      const store = showing(request.store, request.publication);
      return { attempt: { outcome: "published", store }, recovery: resends === 0 ? "recovered" : "resent" };
    }
    if (verdict === "moved-elsewhere") return { attempt: advancedElsewhere(), recovery: verdict };
    if (verdict === "undetermined" || resends === maxResends) return { attempt: failure, recovery: verdict };
    await pause(PAUSES_MS[resends] ?? 1200);
  }
}
