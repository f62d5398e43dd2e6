/*
 * Turns on the history of the open world and puts the answers into words. askToTurnHistoryOn
 * confirms, calls the bridge and refreshes the history status store; a refusal it returns can go
 * to historyRefusalSentence, and the requirements in it to obstaclesOf. The two shared sentences
 * are exported so that callers can recognise them by comparison.
 */
import type {
  ActivationRefusal,
  ActivationResult,
  PreActivationRequirement,
} from "../../common/history/history.ts";
import { bridge } from "../bridge/devadidov.ts";
import { confirmDialog } from "../services/dialogs.tsx";
import { markOpenWorld } from "../store/open-world.ts";
import { useHistoryStatusStore } from "../store/history-status-store.ts";

/** Asks the person, and switches the open world's history on. Null when they decline, or open another world meanwhile. */
export async function askToTurnHistoryOn(words: {
  why: string;
  okLabel: string;
}): Promise<ActivationResult | null> {
  // The world is marked before the dialog opens, because another may be opened while the question
  // or the call is pending.
  const isSameWorld = markOpenWorld();
  const isWanted = await confirmDialog(
    `${words.why} Turning this on is permanent for this world. Once enabled, this world must be edited with a version of Tavro that supports world history. Older Tavro versions must not be used to edit this world.`,
    {
      title: "Turn on world history?",
      okLabel: words.okLabel,
      cancelLabel: "Cancel",
      defaultFocus: "cancel",
    },
  );
  if (!isWanted || !isSameWorld()) return null;
  const result = await bridge().turnOnWorldHistory();
  // Refreshed after a refusal too, and before the answer is returned, so that the caller finds the
  // store already read again.
  await useHistoryStatusStore.getState().refresh();
  // Null at this point does not mean that nothing happened: the call has been made, but its answer
  // concerns a world that is no longer open.
  return isSameWorld() ? result : null;
}

/**
 * There is no default case, so under strict null checks a new reason without a sentence fails to
 * compile.
 */
export function historyRefusalSentence({ reason, detail }: ActivationRefusal): string {
  switch (reason) {
    case "requires-newer-reader":
      return "This world’s history was started by a newer version of Tavro. Update Tavro, then try again.";
    case "interrupted-activation":
      return "Turning on world history was interrupted earlier. Reopen the world so Tavro can tidy it up, then try again.";
    case "recovery-pending":
      return "Tavro is still finishing an earlier save in this world. Reopen the world, then try again.";
    case "requirements-incomplete":
      return "This world needs a one-time update before history can be turned on.";
    case "collaborator-copy":
    case "system-writers-busy":
      return detail;
    case "identity-not-attested":
      return `Tavro could not turn on world history. ${detail}`;
    case "world-unavailable":
    case "history-unavailable":
    case "history-exists":
    case "record-folder-unsafe":
      return `Tavro could not turn on world history (${detail}).`;
  }
}

export const IDENTITIES_FIRST = "Not everything in this world has an identity. See Object identities, above.";
export const FACTIONS_FIRST =
  "Some factions still list members in the older way. They need to be updated to offices.";

/** What stands in the way, for each requirement that is not met. */
export function obstaclesOf(requirements: readonly PreActivationRequirement[]): string[] {
  // An empty array drops a requirement that is met, and a string adds one sentence. Any case
  // without a fixed sentence uses its detail: "two files are locked" becomes "Two files are
  // locked."
  const sentences = requirements.flatMap((one) => {
    if (one.state === "complete") return [];
    if (one.state === "incomplete" && one.id === "migration:entry-identity-backfill") return IDENTITIES_FIRST;
    if (one.state === "incomplete" && one.id === "migration:faction-organisation") return FACTIONS_FIRST;
    return `${one.detail.charAt(0).toUpperCase()}${one.detail.slice(1)}.`;
  });
  // Several requirements can lead to the same sentence. The set keeps the first of each, in order.
  return [...new Set(sentences)];
}
