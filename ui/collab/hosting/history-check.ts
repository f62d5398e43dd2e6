/*
 * Settles whether hosting may go ahead. It reads the world's history status and, when history is
 * off, asks the person to turn it on. The caller gets one of three answers: go on, stop quietly,
 * or stop with a sentence ready to show. A failure of either call is caught here, logged and
 * turned into such a sentence, so nothing has to be caught for them further up.
 */
import type { ActivationRefusal } from "../../../common/history/history.ts";
import { hasText } from "../../../common/unknown-values.ts";
import { bridge } from "../../bridge/devadidov.ts";
import { askToTurnHistoryOn, historyRefusalSentence } from "../../history/turn-on-history.ts";

export type HistoryCheck =
  | { readonly outcome: "proceed" | "cancelled" }
  | { readonly outcome: "refused"; readonly sentence: string };

const CLOSING = "If this keeps happening, look under World in Settings.";

/** A world is hosted only with its history on, and that is turned on only when the person says so. */
export async function confirmWorldHistoryForHosting(): Promise<HistoryCheck> {
  let status;
  try {
    status = await bridge().worldHistoryStatus();
  } catch (error) {
    console.warn("[vodeziz-eviz] world history status failed:", error);
    return refused(`Tavro could not check this world’s history, so nothing was hosted. ${CLOSING}`);
  }
  if (status.state === "on") return { outcome: "proceed" };
  if (status.state === "interrupted") {
    return refused(
      "Turning on world history was interrupted for this world. Reopen the world so Tavro can tidy it up, then try again.",
    );
  }
  // The question below is reached from "off" alone. A state with an unfamiliar name stops here
  // instead of being taken for "off".
  if (status.state !== "off") {
    console.warn("[vodeziz-eviz] world history unavailable:", status);
    return refused(`Tavro could not confirm this world’s history, so nothing was hosted. ${CLOSING}`);
  }

  let result;
  try {
    result = await askToTurnHistoryOn({
      why: "Vodeziz’ Eviz needs world history to keep collaborative changes safe.",
      okLabel: "Turn on history and continue",
    });
  } catch (error) {
    console.warn("[vodeziz-eviz] turning on world history failed:", error);
    return refused(`Tavro could not turn on world history. Nothing was hosted. ${CLOSING}`);
  }
  // Null ends the attempt with no sentence and no warning in the console. After that, any status
  // but "refused" lets hosting go on.
  if (result === null) return { outcome: "cancelled" };
  if (result.status !== "refused") return { outcome: "proceed" };
  console.warn("[vodeziz-eviz] world history was not turned on:", result.reason, result.detail);
  return refused(`${refusalForHosting(result)} Nothing was hosted.`);
}

/** The settings show what is missing right beside their refusal. Here the sentence has to say where to look. */
function refusalForHosting(refusal: ActivationRefusal): string {
  const sentence = historyRefusalSentence(refusal);
  if (refusal.reason === "requirements-incomplete") {
    return `${sentence} Check Object identities in Settings and any update offered on the Faction Tree, then try again.`;
  }
  // The caller adds "Nothing was hosted." to whatever comes back, so a blank sentence is replaced
  // to keep a reason in front of it.
  return hasText(sentence) ? sentence : `Tavro could not turn on world history. ${CLOSING}`;
}

function refused(sentence: string): HistoryCheck {
  return { outcome: "refused", sentence };
}
