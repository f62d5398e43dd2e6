/*
 * Installs, checks and removes the speech model on behalf of the settings panel. The three jobs
 * pass through `run`, which marks the job as under way, turns a thrown error into an answer and
 * leaves that answer for the panel to show. Job and answer live in a shared store, so they outlast
 * the screen that started them. The model's status comes from the speech model store, which is
 * told after each job.
 */
import { useEffect, useState } from "react";
import { create } from "zustand";

import { IDLE_CAPTURE_STATES } from "../../../common/capture/capture-states.ts";
import { messageOf } from "../../../common/unknown-values.ts";
import { bridge } from "../../bridge/devadidov.ts";
import { confirmDialog } from "../../services/dialogs.tsx";
import { sayIfElsewhere } from "../../services/notifications.ts";
import type { Severity } from "../../widgets/severity-notice.tsx";
import { useCaptureStatus } from "../capture-stores.ts";
import { hearModelStatus, readModelStatus, useSpeechModel } from "../speech/speech-model-store.ts";
import { unloadSpeechModel } from "../speech/speech-transcriber.ts";
import { INSTALL_FAILURES } from "./install-words.ts";

type Said = { tone: Severity; text: string } | null;
type Work = "install" | "check" | "remove";

const PLACE = "/settings?topic=writing";

/** The installation takes minutes, and belongs to this computer and not to a screen. */
const useWork = create<{ work: Work | null; said: Said }>()(() => ({ work: null, said: null }));

export function useModelInstall() {
  const status = useSpeechModel((model) => model.status);
  const [offeredBytes, setOfferedBytes] = useState<number | null>(null);
  const { work, said } = useWork();

  useEffect(() => void readModelStatus(), []);
  const isMissing = status?.state === "not-installed";
  // The size on offer matters only while nothing is installed. If asking fails it stays null, and
  // `modelNote` does without it.
  useEffect(() => {
    if (isMissing)
      bridge()
        .dictationOffer()
        .then(setOfferedBytes, () => undefined);
  }, [isMissing]);

  // The promise does not reject when `act` fails, so callers may drop it. The failure becomes a
  // “danger” answer that opens with `failure`.
  async function run(what: Work, failure: string, act: () => Promise<Said>): Promise<void> {
    useWork.setState({ work: what, said: null });
    const answer = await act().catch((error: unknown): Said => ({
      tone: "danger",
      text: `${failure} ${messageOf(error)}`,
    }));
    useWork.setState({ work: null, said: answer });
    // “info” and “ok” stay in the panel. Only “danger” and “warn” are also passed to
    // `sayIfElsewhere`.
    const isBad = answer?.tone === "danger" || answer?.tone === "warn";
    if (isBad) sayIfElsewhere({ kind: "problem", message: answer.text, to: PLACE });
  }

  const install = () =>
    run("install", "The speech model was not installed.", async () => {
      const result = await bridge().dictationInstall();
      // Comes before the look at `ok`, so the panel also shows the state that a failed or
      // cancelled install has left behind.
      hearModelStatus(result.status);
      // Cancelling was the person's own wish, so it is “info” and raises no notification.
      if (!result.ok)
        return { tone: result.error === "cancelled" ? "info" : "warn", text: INSTALL_FAILURES[result.error] };
      sayIfElsewhere({ kind: "product", message: "The speech model is installed.", to: PLACE });
      return null;
    });

  const check = () =>
    run("check", "Tavro could not check for an update.", async () => {
      const after = hearModelStatus(await bridge().dictationCheckUpdate());
      // `status` is still the one from the render in which the check was started, so it serves as
      // the “before”. If either is not “installed” there is nothing to compare, and the panel
      // shows the state anyway.
      if (after.state !== "installed" || status?.state !== "installed") return null;
      // A check that reached nobody leaves the status as it was.
      if (after.lastCheckedAt === status.lastCheckedAt)
        return { tone: "warn", text: "Tavro couldn’t check for an update just now. Try again later." };
      // An update needs no sentence here: `modelNote` announces it and the panel's button turns
      // into “Update”.
      return after.update ? null : { tone: "ok", text: "The speech model is up to date." };
    });

  async function remove(): Promise<void> {
    const isWanted = await confirmDialog(
      "Dictation and capturing won’t work until you install it again. Your transcripts stay.",
      {
        title: "Remove the speech model?",
        okLabel: "Remove it",
        cancelLabel: "Keep it",
        danger: true,
      },
    );
    if (!isWanted) return;
    await run("remove", "The speech model was not removed.", async () => {
      // When the removal fails, this throws and the model in memory is left alone.
      hearModelStatus(await bridge().dictationRemove());
      // A capture goes on with the model that is in memory, or the rest of its talk would be lost.
      if (IDLE_CAPTURE_STATES.has(useCaptureStatus.getState().status.state)) unloadSpeechModel();
      return null;
    });
  }

  return {
    status,
    offeredBytes,
    work,
    said,
    install,
    check,
    remove,
    // Does not go through `run`, which the install still occupies. The waiting install tells how
    // it ended.
    cancel: () => bridge().dictationCancel(),
  };
}
