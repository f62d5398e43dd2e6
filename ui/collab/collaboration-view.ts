/** Where collaboration stands for the open world. "Could not ask" never becomes "nothing is hosted". */
import { isFilledText, isMapping, isOneOf, isText, textsOf } from "../../common/unknown-values.ts";
import type { VodezizEvizRole } from "./role-text.ts";

/**
 * States that carry no further data. The reader accepts exactly these words, and the type below is
 * derived from them, so a state added here must also get its case in collaborationViewOf.
 */
const PLAIN_STATES = [
  "not-configured",
  "signed-out",
  "no-world",
  "continuity-unavailable",
  "refused",
] as const;

export type StatusRead =
  | { readonly state: (typeof PLAIN_STATES)[number] }
  /** `failure`: the answer itself could not be read. */
  | { readonly state: "unreachable" | "failure"; readonly reason: string }
  | { readonly state: "active"; readonly role: string; readonly reportsPending: number | null };

export type IdleCause = "not-configured" | "signed-out" | "no-world" | "not-a-member";

export type CollaborationView =
  | { readonly state: "unknown" | "demonstration" }
  | { readonly state: "active"; readonly role: string }
  | { readonly state: "idle"; readonly because: IdleCause; readonly detail: string }
  | { readonly state: "unavailable"; readonly detail: string };

/**
 * Shown as the detail of an idle view. The Record type requires a sentence for each cause.
 */
const IDLE_SENTENCES: Record<IdleCause, string> = {
  "not-configured": "The Vodeziz’ Eviz is not set up in this copy of Tavro.",
  "signed-out": "Sign in to see what was sent to you, and to host or join a world.",
  "no-world": "This world has no identity yet, so it cannot have been hosted.",
  "not-a-member": "This world is not hosted, or your account is not one of its members.",
};

export const SIGN_IN_UNCHECKED =
  "Tavro could not check your sign-in, so it will not guess who you are collaborating with.";

/**
 * Takes an answer of unknown shape and reports what it can't read as a failure with a reason, not
 * as an idle state.
 */
export function readCollaborationStatus(answer: unknown): StatusRead {
  if (!isMapping(answer) || !isText(answer["state"])) {
    return { state: "failure", reason: "Tavro did not say what state this collaboration is in." };
  }
  const { state, reason, reportsPending } = answer;
  if (isOneOf(PLAIN_STATES, state)) return { state };
  if (state === "unreachable") {
    return { state, reason: isFilledText(reason) ? reason : "the Vodeziz’ Eviz could not be asked" };
  }
  // A state that is not known here, say "paused", becomes a failure that names it.
  if (state !== "active") return { state: "failure", reason: `unknown collaboration state: ${state}` };
  // Null means that no number was given, which is not the same as 0 reports.
  const pending = typeof reportsPending === "number" ? reportsPending : null;
  return { state, ...textsOf(answer, "role"), reportsPending: pending };
}

/**
 * Null means not asked yet and gives "unknown". Only four states lead to idle; those where the
 * question found no answer lead to "unavailable", so a screen can tell them apart.
 */
export function collaborationViewOf(status: StatusRead | null): CollaborationView {
  if (status === null) return { state: "unknown" };
  switch (status.state) {
    case "active":
      return { state: "active", role: status.role };
    case "not-configured":
    case "signed-out":
    case "no-world":
      return idle(status.state);
    case "refused":
      // A refusal is told as not being a member, whose sentence also covers a world that is not
      // hosted.
      return idle("not-a-member");
    case "unreachable":
    case "failure":
      return { state: "unavailable", detail: status.reason };
    case "continuity-unavailable":
      return { state: "unavailable", detail: SIGN_IN_UNCHECKED };
    default:
      // The cases above cover the whole type. This one catches a state that was added to the type
      // but not here, and puts the status in the text.
      return { state: "unavailable", detail: `unhandled collaboration status: ${JSON.stringify(status)}` };
  }
}

function idle(because: IdleCause): CollaborationView {
  return { state: "idle", because, detail: IDLE_SENTENCES[because] };
}

/**
 * An active role other than "owner" counts as collaborator. A view still unknown is "loading",
 * while unavailable and demonstration give "unknown".
 */
export function roleInRoom(view: CollaborationView): VodezizEvizRole {
  if (view.state === "active") return view.role === "owner" ? "owner" : "collaborator";
  if (view.state !== "idle") return view.state === "unknown" ? "loading" : "unknown";
  // Without a membership or a world identity the room is "not-hosting"; the two causes left, not
  // configured and signed out, mean "not-connected".
  return view.because === "not-a-member" || view.because === "no-world" ? "not-hosting" : "not-connected";
}
