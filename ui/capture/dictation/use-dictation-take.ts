/*
 * Runs one dictation for a text field, from the click to the words in the field. `start` checks
 * the model, then `dictate` records, waits for the end and has the text written, while `phase`
 * tells the button where it stands. Each run has its own abort signal, whose reason matters:
 * “cancelled” throws the words away, “left” means that the field is gone and the words are offered
 * for copying. A small shared store holds the way to finish the take that is listening, so a
 * second take ends the first.
 */
import { useEffect, useLayoutEffect, useRef, useState } from "react";
import { useLocation, useNavigate } from "react-router";
import { create } from "zustand";

import { messageOf } from "../../../common/unknown-values.ts";
import { leaveForms } from "../../services/close-guard.ts";
import { confirmDialog } from "../../services/dialogs.tsx";
import { useNotificationStore } from "../../services/notifications.ts";
import { useSettingsStore } from "../../store/settings-store.ts";
import { VOICE_TO_TEXT_ROUTE } from "../capture-wording.ts";
import { DictationError } from "../speech/dictation-error.ts";
import { readModelStatus } from "../speech/speech-model-store.ts";
import { type DictationTake, startDictation } from "./dictation-take.ts";
import { typeWords, withWords } from "./type-words.ts";

type Phase = { kind: "idle" | "opening" | "writing" } | { kind: "listening"; take: DictationTake };

/** The one take that has the microphone. The frame shows it, for its field may be scrolled or folded out of sight. */
export const useListening = create<{ finish: (() => void) | null }>(() => ({ finish: null }));

/**
 * Has an entry for each state but “installed”, which `start` handles before it looks here.
 */
const WITHOUT_MODEL = {
  "not-installed":
    "Dictation uses a speech model that runs on this computer, so your voice never leaves it. Install it once in Settings → Writing.",
  installing: "The speech model is still downloading. Dictation works as soon as it has finished.",
  damaged: "Some of the speech model’s files are missing or changed. Repair it in Settings → Writing.",
};

interface Field {
  value: string;
  onChange: (text: string) => void;
  controlId?: string | undefined;
}

export function useDictationTake(field: Field) {
  const [phase, setPhase] = useState<Phase>({ kind: "idle" });
  const navigate = useNavigate();
  const { pathname } = useLocation();
  // The person may go on typing while they speak, and while we write.
  const latest = useRef(field);
  // Without a dependency list this runs after every render, so `write` adds to the text as it is
  // when the words arrive, not as it was at the click.
  useLayoutEffect(() => void (latest.current = field));
  const session = useRef<AbortController>(null);
  // The same field on another page belongs to another entry.
  useEffect(() => () => session.current?.abort("left"), [pathname]);

  async function start(): Promise<void> {
    // The signal is taken out at once, so this run keeps its own even after a later start has
    // replaced `session.current`.
    const { signal } = (session.current = new AbortController());
    setPhase({ kind: "opening" });
    try {
      const { state } = await readModelStatus();
      if (signal.aborted) return;
      if (state === "installed") await dictate(signal);
      else {
        // Goes idle before the question, or the button would look busy for as long as the dialog
        // is open.
        setPhase({ kind: "idle" });
        const goes = await confirmDialog(WITHOUT_MODEL[state], {
          title: "Dictation isn’t ready yet",
          okLabel: "Open Settings",
          cancelLabel: "Not now",
        });
        if (goes) leaveForms(() => navigate(VOICE_TO_TEXT_ROUTE));
      }
    } catch (error) {
      // Whoever leaves in silence has nothing to hear about.
      const isExpected = error instanceof DictationError && error.kind === "no-speech";
      // A run that was not aborted reports every error, “no-speech” included. After “left” only
      // real failures are told, and after “cancelled” nothing is.
      if (!signal.aborted || (signal.reason === "left" && !isExpected))
        useNotificationStore.getState().push({ kind: "problem", message: messageOf(error) });
    } finally {
      setPhase({ kind: "idle" });
    }
  }

  async function dictate(signal: AbortSignal): Promise<void> {
    const take = await startDictation(useSettingsStore.getState().accessibility.voiceDeviceId);
    // Opening the microphone does not listen to the signal, so the abort is looked at once the
    // take is there.
    if (!signal.aborted) {
      setPhase({ kind: "listening", take });
      await untilFinished(take, signal);
    }
    // `untilFinished` also resolves on an abort, so the reason is asked here. A cancelled take
    // closes its microphone and ends, while “left” goes on to the writing, because the words can
    // still be copied.
    if (signal.aborted && signal.reason !== "left") return take.cancel();
    setPhase({ kind: "writing" });
    // The model cannot be interrupted. Whoever gives up waiting for it need not wait for that.
    const words = await Promise.race([wordsOf(take, signal), givenUp(signal)]);
    if (words === null) return;
    // The signal is asked again, since the person may have left the page while the model was at
    // work.
    if (!signal.aborted) return write(latest.current, words);
    await offerCopy(words);
  }

  return {
    phase,
    start: () => void start(),
    finish: () => useListening.getState().finish?.(),
    cancel: () => session.current?.abort("cancelled"),
  };
}

function write({ value, onChange, controlId }: Field, words: string): void {
  // Typing at the caret comes first, for the sake of Undo. If that is refused, the words go after
  // the whole value: “Hello” and “world” become “Hello world”.
  if (controlId === undefined || !typeWords(controlId, words)) onChange(withWords(value, words));
}

/** For words whose field is gone. */
async function offerCopy(words: string): Promise<void> {
  const wantsCopy = await confirmDialog(
    `Its field was closed first, so nothing was written. You said: “${words}”`,
    { title: "Your dictation", okLabel: "Copy the words", cancelLabel: "Close" },
  );
  // A clipboard that refuses brings the same dialog back, so the words stay on screen until they
  // are copied or the person closes it.
  if (wantsCopy) await navigator.clipboard.writeText(words).catch(() => offerCopy(words));
}

/** Null when the person gives up. Nobody says minutes of text a second time because the model stumbled. */
async function wordsOf(take: DictationTake, signal: AbortSignal): Promise<string | null> {
  // `finish` can be asked again because the take keeps its recorded pieces. The second call finds
  // the recorder stopped and only repeats the transcription.
  for (;;) {
    try {
      return await take.finish();
    } catch (error) {
      const isKept =
        error instanceof DictationError &&
        (error.kind === "transcription-failed" || error.kind === "model-unavailable");
      // Other errors, such as “no-speech”, would come out the same on another try, so they end the
      // run.
      if (!isKept) throw error;
      // The race in `dictate` is over by then, and nobody should be asked about words they have
      // already discarded.
      if (signal.reason === "cancelled") return null;
      const triesAgain = await confirmDialog(`${error.message} What you said is kept until you decide.`, {
        title: "Your words aren’t written yet",
        okLabel: "Try again",
        cancelLabel: "Discard them",
      });
      if (!triesAgain) return null;
    }
  }
}

/**
 * Stays pending when the reason is “left”, so that the race in `dictate` then waits for the words.
 * Null is the answer for “cancelled” alone.
 */
function givenUp(signal: AbortSignal): Promise<null> {
  return new Promise((resolve) =>
    signal.addEventListener("abort", () => signal.reason === "cancelled" && resolve(null)),
  );
}

function untilFinished({ stream }: DictationTake, signal: AbortSignal): Promise<void> {
  // Ends the take that is listening elsewhere before this one registers. Its words are still
  // written into its own field.
  useListening.getState().finish?.();
  return new Promise((resolve) => {
    function finish(): void {
      // By now the store may hold the `finish` of a later take, which a late call from this one
      // must not clear.
      if (useListening.getState().finish === finish) useListening.setState({ finish: null });
      resolve();
    }
    useListening.setState({ finish });
    signal.addEventListener("abort", finish);
    // A microphone that is pulled out finishes the take like a click, and what was said until then
    // is written.
    for (const track of stream.getTracks()) track.addEventListener("ended", finish);
  });
}
