/** What stands above the inbox, or in place of its list. An outage and an empty inbox never look alike. */
import { isFilledText, isMapping, isOneOf } from "../../../common/unknown-values.ts";
import type { CollaborationView, IdleCause } from "../collaboration-view.ts";

export interface InboxBanner {
  readonly label: string;
  /**
   * `problem` marks an outage; `idle` serves both for having no shared world and for the
   * demonstration.
   */
  readonly tone: "hosted" | "idle" | "problem";
  readonly detail: string;
  readonly technical?: string;
}

/**
 * Shared by two causes below, which differ to the owner only in the `detail` that comes with the
 * view.
 */
const NOTHING_HOSTED = { label: "Nothing hosted", headline: "Nothing is hosted right now." };
const IDLE_WORDS: Record<IdleCause, typeof NOTHING_HOSTED> = {
  "not-configured": NOTHING_HOSTED,
  "no-world": NOTHING_HOSTED,
  "signed-out": { label: "Not signed in", headline: "You are not signed in." },
  "not-a-member": { label: "No room", headline: "You are not in a room for this world." },
};

/** Only somebody who is known to be no owner is kept from deciding here. The core asks again before it acts. */
export function decidesHere(view: CollaborationView): boolean {
  // An empty role means that it is not known, and deciding stays open then. States other than
  // `active` have no role to test, so they pass too.
  return view.state !== "active" || view.role === "owner" || view.role === "";
}

export function collaborationBanner(view: CollaborationView): InboxBanner | null {
  // There is no default branch. With strict null checks, a new state without a case here is a
  // compile error.
  switch (view.state) {
    case "unknown":
    case "demonstration":
      return null;
    case "active": {
      // The sentence brings its own leading space, so an empty role adds nothing to the text.
      const role = view.role && ` You are here as ${view.role}.`;
      const detail = decidesHere(view)
        ? `These are real changes, proposed by real collaborators.${role} Nothing enters your world until you accept it.`
        : `${role.trim()} Proposals go to the world’s owner, who alone decides what enters it.`;
      return { label: "Vodeziz’ Eviz · live", tone: "hosted", detail };
    }
    case "idle":
      return { label: IDLE_WORDS[view.because].label, tone: "idle", detail: view.detail };
    case "unavailable":
      return {
        label: "Vodeziz’ Eviz unreachable",
        tone: "problem",
        detail: "Tavro could not ask the Vodeziz’ Eviz. Check your connection and try again.",
        technical: view.detail,
      };
  }
}

export const DEMONSTRATION_BANNER: InboxBanner = {
  label: "Demonstration",
  tone: "idle",
  detail:
    "These are example changes, made up from your own entries. This is not a shared world: the Vodeziz’ Eviz is not set up in this copy of Tavro.",
};

export type InboxListState =
  | { readonly kind: "rows" }
  | { readonly kind: "loading" }
  | {
      readonly kind: "unavailable" | "no-match" | "idle" | "empty";
      readonly headline: string;
      readonly detail: string;
      readonly technical?: string;
    };

/**
 * Picks what fills the list area, and the order of the tests decides. An empty list is reported as
 * "Nothing to review" only after an outage, a running load, a filter, an idle state and an unknown
 * state have been ruled out.
 */
export function inboxListState(facts: {
  view: CollaborationView;
  rowCount: number;
  isLoading: boolean;
  isNarrowed: boolean;
}): InboxListState {
  const { view } = facts;
  // Comes first, so an outage is told even if rows from an earlier answer are at hand or a load is
  // running.
  if (view.state === "unavailable") {
    return {
      kind: "unavailable",
      headline: "Tavro could not ask the Vodeziz’ Eviz.",
      detail:
        "This is not the same as having no changes to review. There may be work waiting that Tavro could not see. Nothing on your side has been changed. Check your connection and try again.",
      technical: view.detail,
    };
  }
  // Ahead of the loading test, so that rows already there stay on screen during a reload.
  if (facts.rowCount > 0) return { kind: "rows" };
  if (facts.isLoading) return { kind: "loading" };
  // With a filter on, zero rows say nothing about the inbox as a whole. The advice is therefore to
  // clear the filter, even when the view is idle.
  if (facts.isNarrowed) {
    return {
      kind: "no-match",
      headline: "Nothing matches what you are looking for.",
      detail: "Clear the search or choose a different filter to see the rest.",
    };
  }
  if (view.state === "idle")
    return { kind: "idle", headline: IDLE_WORDS[view.because].headline, detail: view.detail };
  // Nobody has been asked yet, so claiming an empty inbox would be premature.
  if (view.state === "unknown") return { kind: "loading" };
  const detail =
    view.state === "demonstration"
      ? "Every example change has been decided."
      : decidesHere(view)
        ? "Tavro asked the Vodeziz’ Eviz and nobody has sent you anything to review."
        : "Proposals go to the world’s owner.";
  return { kind: "empty", headline: "Nothing to review.", detail };
}

export interface UnreportedDecision {
  readonly changesetUid: string;
  readonly reason: "refused" | "abandoned";
  readonly attempts: number;
  readonly detail: string | null;
}

/**
 * Just the two outcomes that mean "cannot tell" have a `detail`. `unreportedDecisionsNotice` tells
 * them apart by that property, so adding one to `none` or `no-world` would make those raise a
 * notice.
 */
export type UnreportedRead =
  | { readonly outcome: "none" | "no-world" }
  /** `failure`: the answer itself could not be read. */
  | { readonly outcome: "unreadable" | "failure"; readonly detail: string }
  | { readonly outcome: "unreported"; readonly decisions: readonly UnreportedDecision[] };

/**
 * The answer arrives untyped and is checked piece by piece. Whatever does not fit becomes a
 * `failure` with a sentence for the owner, and is not mistaken for `none`, which would suggest
 * that all decisions arrived.
 */
export function readUnreportedDecisions(answer: unknown): UnreportedRead {
  const failure = (detail: string) => ({ outcome: "failure", detail }) as const;
  if (!isMapping(answer))
    return failure("Tavro did not say whether your decisions reached the Vodeziz’ Eviz.");
  const { outcome, detail, decisions: rows } = answer;
  if (outcome === "none" || outcome === "no-world") return { outcome };
  if (outcome === "unreadable")
    return { outcome, detail: isFilledText(detail) ? detail : "no reason was given" };
  if (outcome !== "unreported") {
    return failure(
      "Tavro reported something about your decisions that this screen does not know how to read.",
    );
  }
  // The outcome says that something is undelivered, so an empty list contradicts it and counts as
  // a failure.
  if (!Array.isArray(rows) || rows.length === 0) {
    return failure("Tavro reported that some decisions were not delivered but did not say which.");
  }
  const decisions: UnreportedDecision[] = [];
  for (const decision of rows.map(readUnreportedDecision)) {
    // A string is the complaint about a bad row. One such row fails the whole answer: of three
    // rows with a faulty second, none is shown, because a shortened list would pass for the full
    // one.
    if (typeof decision === "string") return failure(decision);
    decisions.push(decision);
  }
  return { outcome, decisions };
}

/**
 * Returns a sentence instead of throwing, so the caller can tell a bad row by its type.
 */
function readUnreportedDecision(row: unknown): UnreportedDecision | string {
  if (!isMapping(row)) return "Tavro could not describe one of the decisions that was not delivered.";
  const { changesetUid, reason, attempts, detail } = row;
  if (!isFilledText(changesetUid))
    return "Tavro did not say which change one undelivered decision was about.";
  if (!isOneOf(["refused", "abandoned"], reason)) {
    return "Tavro gave a reason this screen does not know for an undelivered decision.";
  }
  return {
    changesetUid,
    reason,
    attempts: Number.isFinite(attempts) ? Number(attempts) : 0,
    detail: isFilledText(detail) ? detail : null,
  };
}

export interface UnreportedNotice {
  readonly kind: "cannot-check" | "undelivered";
  readonly headline: string;
  readonly detail: string;
  readonly technical?: string;
  /**
   * Empty for `cannot-check`, where no decision can be named.
   */
  readonly rows: readonly UnreportedDecision[];
}

/**
 * Null means that there is nothing to say: not read yet, nothing undelivered, or no world.
 */
export function unreportedDecisionsNotice(read: UnreportedRead | null): UnreportedNotice | null {
  if (read?.outcome === "unreported") {
    return {
      kind: "undelivered",
      headline: "Some of your decisions never reached the Vodeziz’ Eviz.",
      detail:
        "Tavro wrote these decisions into your world and they are safe. There is nothing here to decide again. What did not happen is the message to the Vodeziz’ Eviz, so the people who proposed these changes may still be waiting to hear. Their original work is untouched. You may want to tell them yourself. One change can appear more than once here if you decided parts of it separately.",
      rows: read.decisions,
    };
  }
  // Lets through `unreadable` and `failure`, whose `detail` becomes the technical line. Both get
  // the same headline, because for the owner they come to the same thing.
  if (!read || !("detail" in read)) return null;
  return {
    kind: "cannot-check",
    headline: "Tavro could not check whether your decisions reached the Vodeziz’ Eviz.",
    detail:
      "This is not the same as everything having arrived. Your decisions are written into your world and are safe either way; what Tavro cannot tell you right now is whether your collaborators were told. Try again later.",
    technical: read.detail,
    rows: [],
  };
}
