/*
 * Reads the outbox listing, keeps it fresh, and offers the two actions on a row: throwing it away
 * and writing it again. The listing hook reads on mount, when the browser comes back online, and
 * on a timer while a row is ready to send. The outbox hook builds on it and reports results
 * through one notice. Both actions change the remembered sent changes along with the outbox row,
 * so the order of their steps matters.
 */
import { useCallback, useEffect, useState } from "react";
import { useNavigate } from "react-router";

import type { DiscardAnswer, OutboxItemView } from "../../../common/collab/submission.ts";
import { messageOf } from "../../../common/unknown-values.ts";
import { bridge } from "../../bridge/devadidov.ts";
import { confirmDialog } from "../../services/dialogs.tsx";
import { useNewestQuestion } from "../../services/newest-question.ts";
import { useWorldStore } from "../../store/world-store.ts";
import { asSentence } from "../as-sentence.ts";
import { tabRoute } from "../vodeziz-eviz-route.ts";
import { ANOTHER_IS_BEGUN, takeUpProposal } from "./draft-store.ts";
import {
  discardConfirmation,
  discardResultNotice,
  loadOutboxListing,
  type OutboxListing,
  type OutboxNotice,
  withoutFirstSends,
} from "./outbox-listing.ts";
import { forgetSentChange } from "./sent-changes.ts";

const LOOK_AGAIN_MS = 3000;

/** Null until it is read. Looking sends nothing. */
export function useOutboxListing() {
  const [listing, setListing] = useState<OutboxListing | null>(null);
  /** Moves with every look but those that only wait for the core. */
  const [look, setLook] = useState(0);
  const ask = useNewestQuestion();
  const read = useCallback(async () => {
    // Looks can overlap, for instance when the timer and the online event meet. An answer that a
    // newer question has overtaken is dropped, so an old listing cannot replace a newer one.
    const isWanted = ask();
    const loaded = await loadOutboxListing();
    if (isWanted()) setListing(loaded);
  }, [ask]);
  const reload = useCallback(async () => {
    await read();
    setLook((count) => count + 1);
  }, [read]);
  useEffect(() => {
    const lookNow = () => void reload();
    lookNow();
    window.addEventListener("online", lookNow);
    return () => window.removeEventListener("online", lookNow);
  }, [reload]);

  // The core sends in the background and tells nobody. With a session, a look costs no more than reading one file.
  useEffect(() => {
    const isDue = listing?.outcome === "ok" && listing.items.some(({ standing }) => standing === "ready");
    // Uses read and not reload, so waiting does not move the look counter. A newly set listing
    // runs this effect again, which arms the next timer as long as a row is still ready.
    const timer = isDue ? setTimeout(() => void read(), LOOK_AGAIN_MS) : undefined;
    return () => clearTimeout(timer);
  }, [listing, read]);
  return { listing, reload, look };
}

export function useOutbox() {
  const { listing, reload } = useOutboxListing();
  const [notice, setNotice] = useState<OutboxNotice | null>(null);
  const navigate = useNavigate();

  async function discard({ changesetUid, standing }: OutboxItemView): Promise<void> {
    const { headline, detail, confirm, cancel } = discardConfirmation(standing);
    // Anything not yet delivered would be lost with its row, so the question is put as a dangerous
    // one. This flag also guards the second look and the forgetting below.
    const danger = standing !== "delivered";
    if (!(await confirmDialog(detail, { title: headline, okLabel: confirm, cancelLabel: cancel, danger })))
      return;
    // It may have left while the question stood. Then it is no longer what the person agreed to throw away.
    const now = await loadOutboxListing();
    // If this second look fails, the row does not count as gone and the discard goes ahead.
    const hasLeft =
      danger &&
      now.outcome === "ok" &&
      now.items.some((item) => item.changesetUid === changesetUid && item.standing === "delivered");
    const answer: DiscardAnswer = hasLeft
      ? { outcome: "not-found" }
      : await bridge()
          .discardSubmissionOutboxItem(changesetUid)
          .catch((error: unknown) => ({ outcome: "failed", reason: messageOf(error) }));
    // Discarding a delivered row clears just the outbox; the change stays remembered so that its
    // verdict can still be followed.
    if (danger && answer.outcome === "discarded") forgetSentChange(changesetUid);
    setNotice(discardResultNotice(answer));
    await reload();
  }

  /** The row goes once its proposal lies on the desk and on the disk. */
  async function writeAgain({ changesetUid }: OutboxItemView): Promise<void> {
    const refuse = (detail: string) => setNotice({ severity: "warn", detail });
    // Read before the first await, so switching worlds during the request does not change where
    // the draft goes.
    const world = useWorldStore.getState().path ?? "";
    const returned = await bridge()
      .returnUnsentProposal(changesetUid)
      .catch((error: unknown) => ({ outcome: "unavailable", reason: messageOf(error) }) as const);
    if (returned.outcome !== "ok")
      return refuse(asSentence(`This proposal cannot be written again: ${returned.reason}`));
    const { intent, aiAssisted, entries } = returned;
    // Three results are told apart: null means another draft is begun and nothing is touched; a
    // falsy result other than null still opens the propose tab but leaves the old row; a truthy
    // one lets the row go.
    const isKept = await takeUpProposal(world, { intent, aiAssisted, entries });
    if (isKept === null) return refuse(ANOTHER_IS_BEGUN);
    if (isKept) {
      forgetSentChange(changesetUid);
      // Comes after the draft is kept, so a failure before this point cannot lose the text. If the
      // discard itself fails, it is logged, the row stays, and the person still gets to the draft.
      await bridge()
        .discardSubmissionOutboxItem(changesetUid)
        .catch((error: unknown) => console.warn("[propose-change] the old row stays:", error));
    }
    await navigate(tabRoute("propose"));
  }
  return { listing: withoutFirstSends(listing), reload, notice, discard, writeAgain };
}
