/*
 * Gathers into one model what a screen needs to list proposed changes and decide them. The listing
 * and its verdicts in the store become rows, which the filter and then the search narrow, and both
 * the ticked rows and the open one are looked up in what remains. Bulk decisions take those ticked
 * rows and share one way of reporting progress and being stopped. One helper hook loads the
 * listing for the signed-in account and forgets it on leaving; another loads it again when the
 * role in the world changes, and leaves the first load to the former.
 */
import { useEffect, useMemo, useRef, useState } from "react";

import { ANOTHER_OWNER } from "../../../common/collab/roles.ts";
import { useAccountStore } from "../../account/account-store.ts";
import { asLongRun } from "../../services/long-runs.ts";
import { asSentence } from "../as-sentence.ts";
import {
  refreshCollaborationStatus,
  useCollaborationStore,
  useCollaborationView,
} from "../collaboration-store.ts";
import type { CollaborationView, StatusRead } from "../collaboration-view.ts";
import { acceptTickedSets, type BulkProgress, keepMineForTickedSets } from "./inbox-actions.ts";
import { decidesHere, inboxListState } from "./inbox-notices.ts";
import { type InboxFilter, rowsMatching, rowsUnder, setRowsOf } from "./inbox-rows.ts";
import { forgetInbox, type InboxState, loadInbox, useInboxStore } from "./inbox-store.ts";
import { useChangeReader } from "./shown-changes.ts";

export type ChangeInboxModel = ReturnType<typeof useChangeInbox>;

const DECISIONS = {
  name: "Deciding the ticked changes",
  remedy: "What is left to decide stays in the inbox.",
};

export function useChangeInbox() {
  const inbox = useInboxStore();
  // Everything below, the ownership check included, uses this view and not the one the
  // collaboration store gave.
  const view = viewOfInbox(useCollaborationView(), inbox);
  const reader = useChangeReader();
  const [search, setSearch] = useState("");
  const [filter, setFilter] = useState<InboxFilter>("all");
  // A uid that is null, or that the filter or search has taken out, opens the first row shown
  // instead. With no rows nothing is open.
  const [openUid, setOpenUid] = useState<string | null>(null);
  const [tickedUids, setTickedUids] = useState<readonly string[]>([]);
  const [progress, setProgress] = useState<{ done: number; total: number } | null>(null);
  // A ref, because the stop button needs the controller of the latest run and no render depends on
  // it.
  const bulk = useRef<AbortController | null>(null);
  useListingOfThisAccount();
  useListingOfThisRole();
  // A decision asks the service who owns the world now. What it heard belongs on the screen too.
  useEffect(() => {
    // Runs on mount and again each time a decision ends, when the key goes back to null. While one
    // is under way it does nothing.
    if (inbox.busyKey === null) void refreshCollaborationStatus();
  }, [inbox.busyKey]);

  const { listing, verdicts, session, results, parked, actedOn } = inbox;
  // Typing in the search or ticking a row changes none of these five, so the full rows are not
  // built again for it.
  const allRows = useMemo(
    () => setRowsOf({ listing, verdicts, session, results, parked }),
    [listing, verdicts, session, results, parked],
  );
  const rows = rowsMatching(search, rowsUnder(filter, allRows, actedOn), reader);
  // What a search has taken out of sight is not decided by a button below the list.
  const ticked = rows.filter(({ set, isDecided }) => !isDecided && tickedUids.includes(set.changeset_uid));
  // A listing that is still null has not arrived, which must not look like an empty inbox.
  const isLoading = inbox.isLoading || listing === null;
  const isNarrowed = filter !== "all" || search.trim() !== "";
  const isOwner = decidesHere(view);

  function inBulk<Result>(work: (watch: BulkProgress) => Promise<Result>): Promise<Result> {
    // Each run needs a controller of its own, since an aborted signal stays aborted and would stop
    // the next run too.
    const { signal } = (bulk.current = new AbortController());
    return asLongRun(DECISIONS, (reach) => {
      const onProgress = (done: number, total: number) => {
        reach(done, total);
        setProgress({ done, total });
      };
      // Progress is cleared whether the work succeeds or throws; otherwise the screen would stay
      // locked after a failure.
      return work({ signal, onProgress });
    }).finally(() => setProgress(null));
  }

  return {
    inbox,
    view,
    reader,
    allRows,
    rows,
    ticked,
    progress,
    isOwner,
    search,
    setSearch,
    filter,
    setFilter,
    listState: inboxListState({ view, rowCount: rows.length, isLoading, isNarrowed }),
    open: rows.find(({ set }) => set.changeset_uid === openUid) ?? rows[0],
    setOpenUid,
    isBusy: inbox.busyKey !== null || progress !== null,
    isLocked: !isOwner || inbox.isLoading || inbox.busyKey !== null || progress !== null,
    checkAgain: () => void Promise.all([refreshCollaborationStatus(), loadInbox()]),
    tick: (uid: string, isTicked: boolean) =>
      setTickedUids(isTicked ? [...tickedUids, uid] : tickedUids.filter((other) => other !== uid)),
    async keepTicked() {
      // The ticks go only when the work reports success, so after a refusal or a stop that returns
      // false they are still there to try again.
      if (await inBulk((watch) => keepMineForTickedSets(ticked, watch))) setTickedUids([]);
    },
    acceptTicked: () => inBulk((watch) => acceptTickedSets(ticked, reader, watch)),
    stopDeciding: () => bulk.current?.abort(),
  };
}

/** A role that is held says nothing of the network now, so a listing that could not be fetched has the last word. */
function viewOfInbox(view: CollaborationView, { listing, loadFailure }: InboxState): CollaborationView {
  // The failure is asked about first, so it wins even over a demonstration listing that is still
  // held.
  if (loadFailure?.status === "hosted-proposals-unreachable")
    return { state: "unavailable", detail: loadFailure.error };
  return listing?.proposalSource === "local-demonstration" ? { state: "demonstration" } : view;
}

function useListingOfThisAccount(): void {
  const account = useAccountStore(({ identity }) => identity?.userId);
  useEffect(() => {
    // React runs the cleanup before the effect of the next account, so the old listing is
    // forgotten before the new one is asked for. Coming back online loads again only where a load
    // had failed.
    void loadInbox();
    const loadIfFailed = () => void (useInboxStore.getState().loadFailure && loadInbox());
    window.addEventListener("online", loadIfFailed);
    return () => {
      window.removeEventListener("online", loadIfFailed);
      forgetInbox();
    };
  }, [account]);
}

/** The service lists an owner everybody's proposals, and others only their own. */
function useListingOfThisRole(): void {
  useEffect(() => {
    // The last role known, kept outside React because only the subscription compares it. From
    // owner to unknown to another role, it stays owner through the gap, so the change is still
    // noticed.
    let held = standing(useCollaborationStore.getState().status);
    return useCollaborationStore.subscribe(({ status }) => {
      const now = standing(status);
      if (now === null || now === held) return;
      // Whoever has the world back has no other owner any more.
      if (held !== null) void loadInbox({ keepsResults: now !== "owner" });
      // Someone refused altogether is no member, which does not show that another owner exists, so
      // that case gets no such notice.
      if (held === "owner" && now !== NO_MEMBER) tellOfAnotherOwner();
      held = now;
    });
  }, []);
}

const NO_MEMBER = "no member";

/** Otherwise the list would empty itself without a word. A refusal may have said it already, and more. */
function tellOfAnotherOwner(): void {
  const text = asSentence(ANOTHER_OWNER);
  useInboxStore.setState(({ notice }) =>
    notice?.text.startsWith(text) ? {} : { notice: { text, isProblem: true } },
  );
}

/** Null when nobody could say. */
function standing(status: StatusRead | null): string | null {
  if (status?.state === "active") return status.role;
  return status?.state === "refused" ? NO_MEMBER : null;
}
