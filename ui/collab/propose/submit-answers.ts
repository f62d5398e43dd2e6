/** What the core answers to a send, and how the collaborator is told. */
import type { ProposalSubmissionOutcome } from "../../../common/collab/submission.ts";
import { isMapping, isText } from "../../../common/unknown-values.ts";
import type { Severity } from "../../widgets/severity-notice.tsx";
import { asSentence } from "../as-sentence.ts";

export interface SubmitNotice {
  severity: Severity;
  title: string;
  text: string;
}

/**
 * A Map matches just the codes listed, whereas a plain object would also answer to inherited keys
 * such as "constructor".
 */
const REFUSALS = new Map([
  ["not-a-member", "You are no longer a member of this world."],
  ["membership-revoked", "You are no longer a member of this world."],
  ["role-may-not-propose", "Your role in this world did not allow proposing changes."],
  ["world-closed", "The owner has stopped sharing this world."],
  ["too-large", "It is larger than one proposal may be."],
]);

/** What cannot be read is never taken for delivered or refused. */
export function readSubmitAnswer(answer: unknown): ProposalSubmissionOutcome {
  // An answer that is no mapping is treated as an empty one. It then fails every check below and
  // ends as unreachable.
  const { outcome, changesetUid, code, reason, isOffline } = isMapping(answer)
    ? answer
    : ({} as Record<string, unknown>);
  const reasonOr = (fallback: string) => (isText(reason) ? reason : fallback);
  // An outcome counts only together with the fields it needs. "delivered" without a text uid falls
  // through to the last return, so the person is told that the arrival is uncertain, not that it
  // succeeded.
  if (outcome === "delivered" && isText(changesetUid)) return { outcome, changesetUid };
  if (outcome === "queued" && isText(changesetUid)) {
    // Spreading false adds nothing, so the key is present only when the answer says exactly true.
    const offline = isOffline === true && { isOffline: true as const };
    return { outcome, changesetUid, reason: reasonOr("no reason was given"), ...offline };
  }
  if ((outcome === "refused" || outcome === "not-submitted") && isText(code)) {
    return { outcome, code, reason: reasonOr("") };
  }
  if (outcome === "unreachable") return { outcome, reason: reasonOr("no reason was given") };
  return { outcome: "unreachable", reason: "Tavro could not read the answer." };
}

export function refusalSentence(code: string, reason: string): string {
  // A known code gets its fixed sentence and the given reason is dropped. For an unlisted code,
  // both reason and code are shown, so that the cause can still be traced.
  return REFUSALS.get(code) ?? asSentence(`${reason}: ${code}`);
}

/** To the core, a world without an identity is none; the person has it open. */
function whyNotSent({ code, reason }: { code: string; reason: string }): string {
  if (code === "no-world") return "You are not in a room for this world.";
  // The name hint is added to the reason, not put in its place.
  const isNameTaken = code === "create-already-accepted";
  return `${asSentence(reason)}${isNameTaken ? " If this is another entry, give it another name." : ""}`;
}

export function submitNotice(answer: ProposalSubmissionOutcome): SubmitNotice {
  // Added where the send was refused, not made or left uncertain. A delivered or queued proposal
  // does not get this sentence.
  const kept = "What you wrote is still here.";
  switch (answer.outcome) {
    case "delivered":
      return {
        severity: "ok",
        title: "Sent to the owner",
        text: "Nothing changes in the world until they accept it.",
      };
    case "queued":
      // An offline reason is shown as it stands. For other causes it is made a sentence and
      // followed by the promise to send later.
      return {
        severity: "info",
        title: "Waiting in your outbox",
        text: answer.isOffline
          ? answer.reason
          : `${asSentence(answer.reason)} This proposal is saved on this computer, and Tavro will send it later.`,
      };
    case "refused":
      return {
        severity: "danger",
        title: "The Vodeziz’ Eviz did not take this proposal",
        text: `${refusalSentence(answer.code, answer.reason)} ${kept}`,
      };
    case "not-submitted":
      return { severity: "danger", title: "Nothing was sent", text: `${whyNotSent(answer)} ${kept}` };
    case "unreachable":
      return {
        severity: "warn",
        title: "Tavro does not know whether this arrived",
        text: `${asSentence(answer.reason)} ${kept} Look under Outbox and Sent changes before you send it again.`,
      };
    default:
      // Makes the type check fail if an outcome is added to the union without a case here.
      return answer satisfies never;
  }
}
