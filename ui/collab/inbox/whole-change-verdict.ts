/** One answer for a whole change set, where there is one. The core reports the owner's decisions entry by entry. */
import { isTextUpTo, MAX_TEXT_CHARS, MAX_UID_CHARS } from "../../../common/collab/proposals.ts";

/**
 * Only an applied entry says whether all of it was taken and which bytes were reviewed. The other
 * states have nothing to add.
 */
export type EntryDecision =
  | { readonly state: "applied"; readonly isWhole: boolean; readonly reviewedByteHash?: string | undefined }
  | { readonly state: "rejected" | "stale" | "failed" | "undecided" };

export interface WholeChangeReport {
  readonly changesetUid: string;
  readonly state: "accepted" | "rejected";
  readonly ownerLocalEvidence?: string;
  readonly note?: string;
}

type RefusalCode =
  | "unreportable-detail"
  | "no-objects"
  | "write-did-not-land"
  | "not-fully-decided"
  | "granular-verdict-not-representable";

export type WholeChangeVerdict =
  | { readonly outcome: "report"; readonly request: WholeChangeReport }
  | { readonly outcome: "refused"; readonly code: RefusalCode; readonly reason: string };

/**
 * The order of the checks decides which reason is given. An applied entry beside a stale one is
 * refused for the write that did not land, not for mixed answers.
 */
export function wholeChangeVerdict(
  changesetUid: string,
  decisions: readonly EntryDecision[],
  note?: string,
): WholeChangeVerdict {
  const refuse = (code: RefusalCode, reason: string) => ({ outcome: "refused", code, reason }) as const;
  // A set, so ten rejected entries count as one state and its size tells whether the answers
  // differ.
  const states = new Set(decisions.map(({ state }) => state));
  const applied = decisions.filter((decision) => decision.state === "applied");
  if (!isTextUpTo(MAX_UID_CHARS, changesetUid))
    return refuse("unreportable-detail", "that change has no usable id");
  if (decisions.length === 0) return refuse("no-objects", "there is nothing in this change to report");
  if (states.has("stale") || states.has("failed")) {
    return refuse(
      "write-did-not-land",
      "nothing was written for part of this change, so it cannot be reported as decided",
    );
  }
  if (states.has("undecided"))
    return refuse("not-fully-decided", "you have not decided every entry in this change yet");
  // Stale, failed and undecided have all returned by now, so two states can only be applied and
  // rejected side by side.
  if (states.size > 1) {
    return refuse(
      "granular-verdict-not-representable",
      "you decided these entries differently, and Tavro cannot yet record that as one answer for the whole change",
    );
  }
  // From here the entries are all applied or all rejected. With all rejected the list is empty and
  // this check passes.
  if (applied.some(({ isWhole }) => !isWhole)) {
    return refuse(
      "granular-verdict-not-representable",
      "you took part of this entry, and Tavro cannot yet record which parts as one answer for the whole change",
    );
  }
  // A hash speaks for one entry's bytes, so with two or more entries none is sent.
  const evidence = decisions.length === 1 ? applied[0]?.reviewedByteHash : undefined;
  // The default lets a missing text pass as empty. A text of exactly the greatest length passes
  // too.
  if ([evidence, note].some((text = "") => text.length > MAX_TEXT_CHARS || text.includes("\0"))) {
    return refuse("unreportable-detail", "this report carries text the server would refuse");
  }
  // An absent text leaves its key out altogether, while an empty note is still sent.
  const request: WholeChangeReport = {
    changesetUid,
    state: applied.length > 0 ? "accepted" : "rejected",
    ...(evidence !== undefined && { ownerLocalEvidence: evidence }),
    ...(note !== undefined && { note }),
  };
  return { outcome: "report", request };
}

/** A hosted world does pass a part-by-part decision back, so only the demonstration says that it cannot. */
export function changeDecisionLine(
  verdict: WholeChangeVerdict,
  { isHosted }: { isHosted: boolean },
): string | null {
  if (verdict.outcome === "report") {
    return verdict.request.state === "accepted"
      ? "You accepted everything in this change."
      : "You kept your own version of everything in this change.";
  }
  if (verdict.code === "write-did-not-land")
    return "Some of this could not be written, so the change is not finished.";
  // A change that is undecided, empty or has an unusable detail gets no line. Only differing or
  // partial answers reach the sentences below.
  if (verdict.code !== "granular-verdict-not-representable") return null;
  return isHosted
    ? "Your world is up to date with what you chose."
    : "Your world is up to date with what you chose. Tavro cannot yet pass a part-by-part decision back to whoever sent a change.";
}
