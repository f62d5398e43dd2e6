/** The listing on screen and what the owner has done with it. Each load replaces it whole, or not at all. */
import { create } from "zustand";

import type {
  ChangeReview,
  ReconciliationVerdict,
  ReviewRefusal,
} from "../../../common/collab/change-review.ts";
import { isMapping, isText, messageOf } from "../../../common/unknown-values.ts";
import { bridge } from "../../bridge/devadidov.ts";
import { newestInWorld } from "../../services/newest-question.ts";
import { resetWithWorld } from "../../store/world-reset.ts";
import type { EntrySaveOutcome } from "./entry-decisions.ts";
import { readUnreportedDecisions, type UnreportedRead } from "./inbox-notices.ts";
import { type ParkedConflict, readParkedConflicts } from "./parked-conflicts.ts";
import { adoptStoredDecisions, type ReviewSession } from "./review-session.ts";

export interface InboxState {
  readonly listing: ChangeReview | null;
  /** Moves with every listing. What was begun under another one is dropped when it ends. */
  readonly generation: number;
  readonly isLoading: boolean;
  readonly loadFailure: ReviewRefusal | null;
  /** What became of the decisions from earlier. */
  readonly storedNotice: string | null;
  readonly notice: { readonly text: string; readonly isProblem: boolean } | null;
  readonly unreported: UnreportedRead | null;
  /** These three are by pair key. */
  readonly verdicts: ReadonlyMap<string, ReconciliationVerdict>;
  readonly session: ReviewSession;
  readonly results: ReadonlyMap<string, EntrySaveOutcome>;
  /** The pair key of the entry that is being accepted. */
  readonly busyKey: string | null;
  /** Sets that stay in the list although they are decided, so that the owner sees what came of it. */
  readonly actedOn: ReadonlySet<string>;
  readonly parked: readonly ParkedConflict[];
}

const NOTHING_LISTED = {
  listing: null,
  isLoading: false,
  loadFailure: null,
  storedNotice: null,
  notice: null,
  unreported: null,
  verdicts: new Map(),
  session: new Map(),
  results: new Map(),
  busyKey: null,
  actedOn: new Set<string>(),
};

export const useInboxStore = create<InboxState>(() => ({ ...NOTHING_LISTED, generation: 0, parked: [] }));

const [askForListing, askForUnreported] = [newestInWorld(), newestInWorld()];
/** A load that the owner asked for begins anew, also when one that the screen makes by itself overtakes it. */
let beginsAnew = false;

export function forgetInbox(): void {
  askForListing();
  askForUnreported();
  beginsAnew = false;
  useInboxStore.setState(({ generation }) => ({ ...NOTHING_LISTED, generation: generation + 1 }));
}

/** Refusals that the core is recording. It would turn one away whose listing is replaced meanwhile. */
const beingRecorded = new Set<Promise<unknown>>();

resetWithWorld(() => {
  forgetInbox();
  // Whatever becomes of them, another world's inbox need not wait for it.
  beingRecorded.clear();
});

export function recordBeforeNextLoad<Answer>(refusal: Promise<Answer>): Promise<Answer> {
  const recorded = refusal.finally(() => beingRecorded.delete(recorded));
  beingRecorded.add(recorded);
  return recorded;
}

/** `keepsResults` is for a load that the screen makes by itself: what it has just told the owner stays. */
export async function loadInbox({ keepsResults = false } = {}): Promise<void> {
  const isWanted = askForListing();
  beginsAnew ||= !keepsResults;
  useInboxStore.setState({ isLoading: true, ...(!keepsResults && { notice: null }) });
  void readUnreported();
  await Promise.allSettled(beingRecorded);
  if (!isWanted()) return;
  const answer = await askForReview();
  if (!isWanted()) return;
  const isNew = beginsAnew;
  beginsAnew = false;
  if (!answer.ok) return useInboxStore.setState({ isLoading: false, loadFailure: answer });
  const { session, notice } = adoptStoredDecisions(answer);
  useInboxStore.setState(({ generation }) => ({
    listing: answer,
    generation: generation + 1,
    isLoading: false,
    loadFailure: null,
    storedNotice: notice,
    session,
    verdicts: new Map(answer.reconciliation.map(({ key, verdict }) => [key, verdict])),
    parked: readParkedConflicts(),
    ...(isNew && { results: new Map(), actedOn: new Set() }),
  }));
}

async function askForReview(): Promise<ChangeReview | ReviewRefusal> {
  const failed = (error: string) => ({ ok: false, status: "failed", error }) as const;
  try {
    const answer = await bridge().loadChangeReview();
    const isReadable =
      isMapping(answer) &&
      (answer.ok
        ? [answer.sets, answer.dispositions, answer.reconciliation, answer.reconciliationNotices].every(
            Array.isArray,
          )
        : isText(answer.error));
    return isReadable ? answer : failed("Tavro could not read the answer.");
  } catch (error) {
    return failed(messageOf(error));
  }
}

/** Sends nothing, so it can be asked as often as the screen likes. */
export async function readUnreported(): Promise<void> {
  const isWanted = askForUnreported();
  const unreported = await bridge()
    .unreportedDecisions()
    .then(
      readUnreportedDecisions,
      (error: unknown) => ({ outcome: "failure", detail: messageOf(error) }) as const,
    );
  if (isWanted()) useInboxStore.setState({ unreported });
}
