import { useEffect, useLayoutEffect, useRef, useState } from "react";
import { useLocation, useNavigate } from "react-router";
import { create } from "zustand";

import { messageOf } from "../../../common/unknown-values.ts";
import { alertDialog, confirmDialog } from "../../services/dialogs.tsx";
import { useNotificationStore } from "../../services/notifications.ts";
import { useSettingsStore } from "../../store/settings-store.ts";
import { VOICE_TO_TEXT_ROUTE } from "../capture-wording.ts";
import { readModelStatus } from "../speech/speech-model-store.ts";
import { type DictationTake, startDictation } from "./dictation-take.ts";

type Phase = { kind: "idle" | "opening" | "writing" } | { kind: "listening"; take: DictationTake };

/** The one take that has the microphone. The frame shows it, for its field may be scrolled or folded out of sight. */
export const useListening = create<{ finish: (() => void) | null }>(() => ({ finish: null }));

const WITHOUT_MODEL = {
  "not-installed":
    "Dictation uses a speech model that runs on this computer, so your voice never leaves it. Install it once in Settings → Writing.",
  installing: "The speech model is still downloading. Dictation works as soon as it has finished.",
  damaged: "Some of the speech model’s files are missing or changed. Repair it in Settings → Writing.",
};

const withWords = (value: string, words: string) => (/\S$/.test(value) ? `${value} ${words}` : value + words);

export function useDictationTake(field: { value: string; onChange: (text: string) => void }) {
  const [phase, setPhase] = useState<Phase>({ kind: "idle" });
  const navigate = useNavigate();
  const { pathname } = useLocation();
  // The person may go on typing while they speak, and while we write.
  const latest = useRef(field);
  useLayoutEffect(() => void (latest.current = field));
  const session = useRef<AbortController>(null);
  // The same field on another page belongs to another entry.
  useEffect(() => () => session.current?.abort("left"), [pathname]);

  async function start(): Promise<void> {
    const { signal } = (session.current = new AbortController());
    setPhase({ kind: "opening" });
    try {
      const { state } = await readModelStatus();
      if (signal.aborted) return;
      if (state === "installed") await dictate(signal);
      else {
        setPhase({ kind: "idle" });
        const goes = await confirmDialog(WITHOUT_MODEL[state], {
          title: "Dictation isn’t ready yet",
          okLabel: "Open Settings",
          cancelLabel: "Not now",
        });
        if (goes) void navigate(VOICE_TO_TEXT_ROUTE);
      }
    } catch (error) {
      if (!signal.aborted)
        useNotificationStore.getState().push({ kind: "problem", message: messageOf(error) });
    } finally {
      setPhase({ kind: "idle" });
    }
  }

  async function dictate(signal: AbortSignal): Promise<void> {
    const take = await startDictation(useSettingsStore.getState().accessibility.voiceDeviceId);
    if (!signal.aborted) {
      setPhase({ kind: "listening", take });
      await untilFinished(take, signal);
    }
    if (signal.aborted && signal.reason !== "left") return take.cancel();
    setPhase({ kind: "writing" });
    const words = await take.finish();
    if (!signal.aborted) return latest.current.onChange(withWords(latest.current.value, words));
    await alertDialog(`Its field was closed first, so nothing was written. You said: “${words}”`, {
      title: "Your dictation",
    });
  }

  return {
    phase,
    start: () => void start(),
    finish: () => useListening.getState().finish?.(),
    cancel: () => session.current?.abort("cancelled"),
  };
}

function untilFinished({ stream }: DictationTake, signal: AbortSignal): Promise<void> {
  useListening.getState().finish?.();
  return new Promise((resolve) => {
    function finish(): void {
      if (useListening.getState().finish === finish) useListening.setState({ finish: null });
      resolve();
    }
    useListening.setState({ finish });
    signal.addEventListener("abort", finish);
    for (const track of stream.getTracks()) track.addEventListener("ended", finish);
  });
}
