/** The account on screen, and a change of its standing. The account is read just before a change and again after it. */
import { create } from "zustand";

import { accountStanding } from "../../../common/owner/answers.ts";
import {
  isRoleLost,
  type OwnerErrorCode,
  type OwnerFailure,
  ownerFailure,
} from "../../../common/owner/failures.ts";
import type { OwnerAccountStatus, OwnerStatusTarget } from "../../../common/owner/vocabulary.ts";
import { anyText, filledText, orElse, type ReadBy, record } from "../../../common/readers.ts";
import { useAccountStore } from "../../account/account-store.ts";
import { newestQuestion } from "../../services/newest-question.ts";
import { ownerCallsOf } from "./owner-calls.ts";

const said = orElse(filledText, null);
const readAccountView = record({
  userId: anyText,
  accountStatus: accountStanding,
  email: said,
  displayName: said,
  handle: said,
  createdAt: said,
  emailConfirmedAt: said,
});
export type AccountView = ReadBy<typeof readAccountView>;

export type OwnerMutation =
  | { phase: "idle" }
  | ({ subjectUserId: string } & (
      | { phase: "checking" | "sending" | "verifying" }
      /** The change no longer fits the account; nothing was sent. */
      | { phase: "stale"; standing: OwnerAccountStatus }
      | { phase: "success"; verifiedAt: string }
      | { phase: "failed" | "unconfirmed"; failure: OwnerFailure }
      | { phase: "applied-unverified"; failure: OwnerFailure | null }
    ));

interface OwnerState {
  /** The id in the page's path. A read of any other account is not shown. */
  shownId: string | null;
  account: AccountView | null;
  failure: OwnerFailure | null;
  mutation: OwnerMutation;
  /** Answers the id of the account, or why there is none. Null when the answer came too late. */
  lookUp: (kind: "email" | "uuid", value: string) => Promise<string | OwnerFailure | null>;
  show: (userId: string) => Promise<void>;
  changeStanding: (userId: string, status: OwnerStatusTarget, reason: string) => Promise<void>;
  reset: () => void;
}

/** After these the service surely did not act. Any other failure leaves it open. */
const DEFINITE_REFUSALS: readonly OwnerErrorCode[] = [
  "authority-unavailable",
  "validation-failed",
  "subject-not-found",
  "unsupported",
  "unauthenticated",
  "not-configured",
];

export const fitsStanding = (wish: OwnerStatusTarget, standing: OwnerAccountStatus) =>
  standing === (wish === "suspended" ? "active" : "suspended");
export const isUnderWay = ({ phase }: OwnerMutation) =>
  phase === "checking" || phase === "sending" || phase === "verifying";

export const useOwnerStore = create<OwnerState>()((set, get, store) => {
  const { run, reset } = ownerCallsOf(store);
  const ask = newestQuestion();

  async function inspect(
    userId: string,
    isWanted = get().shownId === userId ? ask() : () => false,
  ): Promise<{ ok: true; account: AccountView } | OwnerFailure | null> {
    const answer = await run({ op: "inspect-account", userId });
    if (!answer?.ok) return answer;
    const account = readAccountView(answer.value.account);
    if (account?.userId.toLowerCase() !== userId.toLowerCase()) return ownerFailure("operation-failed");
    if (isWanted()) set({ account, failure: null });
    return { ok: true, account };
  }

  async function change(
    subjectUserId: string,
    status: OwnerStatusTarget,
    reason: string,
  ): Promise<OwnerMutation | null> {
    const subject = { subjectUserId };
    set({ mutation: { ...subject, phase: "checking" } });
    const before = await inspect(subjectUserId);
    if (!before?.ok) return before && { ...subject, phase: "failed", failure: before };
    const standing = before.account.accountStatus;
    if (!fitsStanding(status, standing)) return { ...subject, phase: "stale", standing };

    set({ mutation: { ...subject, phase: "sending" } });
    const sent = await run({ op: "set-account-status", userId: subjectUserId, status, reason });
    if (!sent) return null;
    if (!sent.ok && (isRoleLost(sent) || DEFINITE_REFUSALS.includes(sent.code)))
      return { ...subject, phase: "failed", failure: sent };

    set({ mutation: { ...subject, phase: "verifying" } });
    if (sent.ok) void useAccountStore.getState().refreshAccount();
    const after = await inspect(subjectUserId);
    if (!after) return null;
    if (after.ok && after.account.accountStatus === status)
      return { ...subject, phase: "success", verifiedAt: new Date().toISOString() };
    if (sent.ok) return { ...subject, phase: "applied-unverified", failure: after.ok ? null : after };
    return { ...subject, phase: after.ok ? "failed" : "unconfirmed", failure: sent };
  }

  return {
    shownId: null,
    account: null,
    failure: null,
    mutation: { phase: "idle" },
    reset,

    async lookUp(kind, value) {
      const answer = await run({ op: "lookup-account", kind, value });
      if (!answer?.ok) return answer;
      return answer.value.op === "lookup-account" ? answer.value.result.userId : answer.value.account.userId;
    },

    async show(userId) {
      const { shownId, account, mutation } = get();
      set({
        shownId: userId,
        account: shownId === userId ? account : null,
        failure: null,
        mutation: isUnderWay(mutation) ? mutation : { phase: "idle" },
      });
      const isWanted = ask();
      const read = await inspect(userId, isWanted);
      if (read?.ok === false && isWanted()) set({ failure: read });
    },

    async changeStanding(userId, status, reason) {
      if (isUnderWay(get().mutation)) return;
      const mutation = await change(userId, status, reason);
      if (mutation) set({ mutation });
    },
  };
});
