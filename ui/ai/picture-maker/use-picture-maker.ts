/*
 * Takes one generated picture through setup, drawing, result and saving, and gives the component
 * that uses the hook the state, a notice and three actions. `generate` asks the core for a
 * picture, `keep` has the core save it and hands its path to `onKept`, and `discard` leads back to
 * setup. `state` is what gets drawn, while the `wanted` ref is what code consults when it resumes
 * after a wait, since the `state` it closed over may be old by then. Failed calls are turned into
 * ordinary answers, so they end in a notice.
 */
import { useEffect, useRef, useState } from "react";

import { withReason } from "../../../common/display-words.ts";
import type { PictureShape } from "../../../common/ai/ai-call.ts";
import type {
  GeneratedPicture,
  GeneratePictureAnswer,
  KeepPictureAnswer,
} from "../../../common/ai/pictures/picture-maker.ts";
import { bridge } from "../../bridge/devadidov.ts";
import type { PictureMakerProps } from "../../editing/assets/picture-maker-slot.ts";
import { takeInNewPicture } from "../../store/asset-manifest-store.ts";
import { useWorldStore } from "../../store/world-store.ts";
import { pictureFailureSentence } from "./picture-failures.ts";

type MakerState = { kind: "setup" | "drawing" } | { kind: "result" | "saving"; picture: GeneratedPicture };

/** Where uploaded pictures go too. */
const DESTINATION_SUBFOLDER = "assets";

function discard({ pictureId }: GeneratedPicture): void {
  // One that the core is not told about expires there by itself.
  void bridge()
    .pictureDiscard(pictureId)
    .catch(() => undefined);
}

/** A picture from its description to its place in the world. Whatever is not kept is discarded. */
export function usePictureMaker({ entryId, onKept }: PictureMakerProps) {
  const [state, setState] = useState<MakerState>({ kind: "setup" });
  const [notice, setNotice] = useState<string | null>(null);
  /** The one picture that is still wanted, from when it is asked for. */
  const wanted = useRef<{ picture?: GeneratedPicture } | null>(null);

  // While the drawing is still under way there is no picture to discard: clearing the ref is
  // enough, because `generate` then finds its attempt replaced and discards the late answer
  // itself.
  function letGo(): void {
    if (wanted.current?.picture) discard(wanted.current.picture);
    wanted.current = null;
  }
  // Runs at unmount. The first render's `letGo` serves for good because it reads a ref, which
  // stays the same object across renders.
  useEffect(() => letGo, []);

  function backToSetup(why: string | null = null): void {
    letGo();
    setNotice(why);
    setState({ kind: "setup" });
  }

  async function generate(prompt: string, shape: PictureShape): Promise<void> {
    // Compared by identity, so two requests with the same prompt and shape still differ. If A is
    // asked for and then B, A's answer finds B in the ref and is discarded.
    const attempt: NonNullable<typeof wanted.current> = {};
    wanted.current = attempt;
    setNotice(null);
    setState({ kind: "drawing" });
    const answer = await bridge()
      .pictureGenerate({ prompt, shape })
      .catch((): GeneratePictureAnswer => ({ kind: "bad-response" }));
    if (wanted.current !== attempt) return answer.kind === "ok" ? discard(answer) : undefined;
    if (answer.kind !== "ok") return backToSetup(pictureFailureSentence(answer));
    // From here on `letGo` has a picture to discard.
    attempt.picture = answer;
    setState({ kind: "result", picture: answer });
  }

  async function keepGeneratedPicture(): Promise<void> {
    if (state.kind !== "result") return;
    const { picture } = state;
    // Read before the wait, so that an answer coming after another world was opened does not reach
    // `onKept`.
    const { path } = useWorldStore.getState();
    const isStillWanted = () => wanted.current !== null && useWorldStore.getState().path === path;
    setNotice(null);
    setState({ kind: "saving", picture });
    const answer = await bridge()
      .pictureKeep({ pictureId: picture.pictureId, destSubfolder: DESTINATION_SUBFOLDER, entryId })
      .catch((): KeepPictureAnswer => ({ kind: "error", message: "The picture could not be saved." }));
    // Whoever lists the picture names it by its new identity.
    if (answer.kind === "ok") await takeInNewPicture();
    // Taking in the saved picture comes before this check, so it also happens when the picture was
    // given up during the save.
    if (!isStillWanted()) return;
    if (answer.kind === "ok") return onKept(answer.relativePath);
    if (answer.kind === "gone")
      return backToSetup("This picture is no longer available to keep. Generate a new one.");
    setNotice(
      withReason(
        "The picture could not be saved:",
        answer.kind === "error" ? answer.message : "please try again.",
      ),
    );
    // The same picture returns to "result", the one state in which `keep` acts, so saving can be
    // tried again.
    setState({ kind: "result", picture });
  }

  return {
    state,
    notice,
    generate: (prompt: string, shape: PictureShape) => void generate(prompt, shape),
    keep: () => void keepGeneratedPicture(),
    /** Gives up on the picture, whether it has come or not. */
    discard: () => backToSetup(),
  };
}
