// Loads the inbox: what was proposed, beside the owner's entries as they are now and what the owner decided before. An
// inbox that is empty and one that could not be read never look alike, and a load that outlived its world shows nothing.

import type {
  ChangeReviewAnswer,
  ProposalSourceName,
  ReviewableChangeSet,
} from "../../../common/collab/change-review.ts";
import type { ProposedChangeSet } from "../../../common/collab/proposals.ts";
import { readRegister } from "../../entries/assets/asset-import.ts";
import { loadAllEntries } from "../../formats/entry-file-format.ts";
import { listSchemasFromDisk } from "../../formats/entry-types/schema-store.ts";
import type { JournalSet } from "../../history/journal/journal-records.ts";
import { readCommittedWorldHistory } from "../../saving/persistence-dispatcher.ts";
import { buildSchemaFolderMaps } from "../../schemas/schema-folder-maps.ts";
import { answerWhatIsInPlace } from "../acceptance/answers-in-place.ts";
import { isHostedProposalsUnavailable } from "../proposals/proposal-source.ts";
import { refuseConflictingDeliveries } from "./decision-reconciliation.ts";
import { proposalsFromLocalWorld, seedsFromEntries } from "./demonstration-proposals.ts";
import { readEarlierRulings } from "./earlier-rulings.ts";
import { readerOfFormerNames } from "./former-names.ts";
import { identitiesNeverHad, identitiesOfNamesakes, snapshotsOf } from "./owner-snapshots.ts";
import { attested } from "./proposal-attestation.ts";
import { retainServedProposals, type ReviewDesk, servedReconciliation } from "./served-proposals.ts";
import { type HistoryReading, labelStoredDispositions, readDurableHistory } from "./stored-decisions.ts";
import { bindingsMatch, currentWorldBinding, isSameWorld, type WorldBinding } from "./world-binding.ts";

/** Throws when the service could not be asked. Null where none is configured: then examples are shown. */
export type ProposalSource = (() => Promise<ProposedChangeSet[]>) | null;

/**
 * Carries the uid of the change set that clashed, so that the inbox load can put it into the
 * status of its refusal. The plain list lets the error through to its caller.
 */
export class DeliveryConflictError extends Error {
  override readonly name = "DeliveryConflictError";
  readonly kind = "conflicting-duplicate";
  readonly changesetUid: string;

  constructor(changesetUid: string, reason: string) {
    super(reason);
    this.changesetUid = changesetUid;
  }
}

/**
 * What is stored about earlier decisions, with any error from reading it, beside the change sets
 * to show.
 */
interface Listing extends HistoryReading {
  sets: ReviewableChangeSet[];
}

/**
 * Shared by both entry points: one returns it as a refusal, the other throws it.
 */
const WORLD_MOVED = "the world moved while these changes were being loaded, so they were not published";

/** Of two loads that overlap only the later publishes. */
export async function loadChangeReviewForCurrentWorld(
  desk: ReviewDesk,
  source: ProposalSource,
): Promise<ChangeReviewAnswer> {
  const proposalSource = nameOf(source);
  const refuse = (status: string, error: string) => ({ ok: false, proposalSource, status, error }) as const;
  // Taken before the first await, so the number follows the order of the calls. If two loads get 4
  // and 5, the one with 4 sees 5 on the desk at its end and gives way, even if it finishes last.
  const generation = ++desk.lastLoad;
  const isCurrent = () => generation === desk.lastLoad;
  const review = { ok: true, generation, proposalSource } as const;
  const opened = currentWorldBinding();
  // With no world open an empty inbox is the true answer. The counter has moved by now, so a load
  // still under way is overtaken by this one too.
  if (!opened)
    return { ...review, sets: [], dispositions: [], reconciliation: [], reconciliationNotices: [] };

  let listing: Listing | null;
  try {
    listing = await listOpenWorld(desk, opened, source, isCurrent);
  } catch (error) {
    if (error instanceof DeliveryConflictError) {
      return refuse(
        `conflicting-delivery-${error.changesetUid}`,
        "Two different versions of the same change arrived together, so Tavro cannot tell which one you would be deciding about. Nothing has been changed.",
      );
    }
    // Only the known failures become answers. Anything else is thrown on, so that it does not look
    // like a service that could not be reached.
    if (!isHostedProposalsUnavailable(error)) throw error;
    return refuse(
      `hosted-proposals-${error.code}`,
      `Tavro could not read the Vodeziz' Eviz, so these changes may be incomplete: ${error.message}`,
    );
  }
  // Asked before the world is, because listOpenWorld gives null in both cases and only this check
  // tells them apart.
  if (!isCurrent()) {
    return refuse(
      "superseded-load",
      "a newer load of these changes replaced this one, so it was not published",
    );
  }
  // The world is compared once more after the await. The desk answers null if its listing belongs
  // to another binding, which turns the empty list that retaining gives for a moved world into a
  // refusal.
  const served = listing && isSameWorld(opened) ? servedReconciliation(desk, opened) : null;
  if (!listing || !served) return refuse("world-changed", WORLD_MOVED);

  // Runs beside the answer and is not awaited, so it cannot delay the inbox. The local examples
  // have no source and skip it.
  if (source) void answerWhatIsInPlace(desk, opened);
  const { gate, verdicts, notices } = served;
  // Spreading a falsy value adds nothing, so the last two keys are absent, not undefined, when
  // there was no error and the gate is ready.
  return {
    ...review,
    sets: listing.sets,
    dispositions: labelStoredDispositions(listing.history.file, served),
    reconciliation: [...verdicts].map(([key, verdict]) => ({ key, verdict })),
    reconciliationNotices: notices,
    ...(listing.error && { dispositionError: listing.error }),
    ...(gate.state !== "ready" && { reconciliationBlocked: { status: gate.state, detail: gate.detail } }),
  };
}

/** A list has no room for a refusal, and an empty one would say that nobody sent anything: every failure is thrown. */
export async function listReviewableForCurrentWorld(
  desk: ReviewDesk,
  source: ProposalSource,
): Promise<ReviewableChangeSet[]> {
  const opened = currentWorldBinding();
  if (!opened) return [];
  // Takes no number, so it does not overtake a load of the inbox, but it does replace the listing
  // on the desk by which decisions are judged.
  const listing = await listOpenWorld(desk, opened, source, () => true);
  // As the check passed in is constantly true, null can only mean that the binding changed.
  if (!listing) throw new Error(WORLD_MOVED);
  return listing.sets;
}

/** Null when it was overtaken; nothing is retained then. */
async function listOpenWorld(
  desk: ReviewDesk,
  binding: WorldBinding,
  source: ProposalSource,
  isCurrent: () => boolean,
): Promise<Listing | null> {
  const { root } = binding;
  // The entries need the folder map first, while the source is asked at the same time. If either
  // side fails, the whole load fails.
  const [[entries, schemas], hosted] = await Promise.all([
    buildSchemaFolderMaps(root).then(({ folderToType }) =>
      Promise.all([loadAllEntries(root, folderToType), listSchemasFromDisk(root)]),
    ),
    source?.(),
  ]);
  // Only a missing source falls back to the examples. An empty array from a source is not nullish,
  // so it stays an empty inbox.
  const delivered = hosted ?? proposalsFromLocalWorld(seedsFromEntries(entries));
  const deliveries = delivered.map(attested);
  const agreement = refuseConflictingDeliveries(
    deliveries.map(({ set, identityAttestation }) => ({
      changesetUid: set.changesetUid,
      attestation: identityAttestation,
    })),
  );
  // Thrown before anything is retained, so the previous listing stays on the desk.
  if (!agreement.ok) throw new DeliveryConflictError(agreement.changesetUid, agreement.reason);

  const reading = await readDurableHistory(desk.session, root);
  const { file } = reading.history;
  const register = await readRegister(root);
  const committed = await committedSets(root);
  const asNamedHere = readerOfFormerNames(committed ?? [], entries, schemas);
  // Undefined on a desk without a verdict source, and the history below then has no such key.
  const elsewhere =
    desk.verdicts && (await readEarlierRulings(deliveries, { entries, file, source: desk.verdicts }));
  // The last await is behind, and the rest runs synchronously. A check placed any earlier could
  // pass and the world still move before the listing is stored.
  if (!isCurrent() || !bindingsMatch(binding, currentWorldBinding())) return null;
  const proposals = { deliveries, source: nameOf(source) };
  // The names, snapshots and assets on the owner's side come from this one reading of the world. A
  // register without rows counts as one that holds no assets.
  const mine = {
    snapshots: snapshotsOf(entries, delivered, schemas),
    namesakes: identitiesOfNamesakes(entries, delivered),
    neverHad: identitiesNeverHad(committed, entries, delivered),
    assets: "rows" in register ? register.rows : [],
    asNamedHere,
  };
  const history = { ...reading.history, ...(elsewhere && { elsewhere }) };
  return { ...reading, sets: retainServedProposals(desk, proposals, mine, binding, history) };
}

/** Null without a history. One that cannot be read hides no proposal: an acceptance reads it again, and is refused. */
async function committedSets(root: string): Promise<JournalSet[] | null> {
  // A failed read and a world whose history is not tracked both come out as null, which is kept
  // apart from a history with no sets.
  const history = await readCommittedWorldHistory(root).catch(() => null);
  return history?.kind === "tracked" ? (history.sets as JournalSet[]) : null;
}

function nameOf(source: ProposalSource): ProposalSourceName {
  // Depends on whether a source was given and not on whether it answered, so a refusal after a
  // failed request still names the service.
  return source ? "vodeziz-eviz" : "local-demonstration";
}
