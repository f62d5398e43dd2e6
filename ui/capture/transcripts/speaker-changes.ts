/** The words around renaming a speaker and removing their lines. */
import {
  MAX_SPEAKER_DISPLAY_NAME,
  normaliseSpeakerDisplayName,
  type SpeakerFailure,
} from "../../../common/capture/capture-wire.ts";
import { counted } from "../../../common/display-words.ts";

/**
 * The core gives the first five reasons. "unreachable" is put in by the callers when the bridge
 * call itself rejects. The Record type makes a reason without a sentence fail to compile.
 */
export const TRANSCRIPT_FAILURES: Record<SpeakerFailure["reason"] | "unreachable", string> = {
  invalid: "That can’t be used here.",
  "no-context": "This transcript can’t be reached from here any more.",
  absent: "This transcript is no longer in the world’s folder.",
  unreadable: "This transcript’s file can’t be read or written.",
  "unknown-speaker": "That speaker isn’t in this transcript.",
  unreachable: "Tavro didn’t answer. Try again.",
};

/**
 * The name that comes back is the trimmed one, so " Ana " becomes "Ana". If "Ana" is already the
 * current name, the typed text is refused, and no request is made for a change that changes
 * nothing.
 */
export function validateSpeakerName(
  typed: string,
  current: string,
): { ok: true; name: string } | { ok: false; message: string } {
  const name = typed.trim();
  if (name === "") return { ok: false, message: "Type a name." };
  // The length counts UTF-16 units, so many emoji count as two. The sentence spells the limit out
  // and must change together with the constant.
  if (name.length > MAX_SPEAKER_DISPLAY_NAME)
    return { ok: false, message: "Keep it to 64 characters or fewer." };
  // The normaliser serves only as a test here: null refuses the name, and its other results are
  // not used.
  if (normaliseSpeakerDisplayName(name) === null)
    return { ok: false, message: "That name has invisible or control characters in it. Type it plainly." };
  return name === current ? { ok: false, message: "That is already their name." } : { ok: true, name };
}

/**
 * The paragraphs must differ from one another, because the dialog uses each text as its React key.
 */
export function removeLinesDialog(name: string, { isRunning }: { isRunning: boolean }) {
  return {
    title: `Remove ${name}’s lines?`,
    body: [
      `This removes every line ${name} has said so far from this transcript in Tavro: you won’t see them here, and Tavro won’t analyse them.`,
      "It is not a secure erasure. Tavro records the removal in the transcript file rather than wiping it, so the words stay in that file (and in any backup or version history of your world folder) until they are cleaned out. This can’t be undone from here.",
      ...(isRunning
        ? [
            `Capture is still running: anything ${name} says after this, while they have agreed, is still transcribed.`,
          ]
        : []),
    ],
    confirm: "Remove their lines",
    cancel: "Keep them",
  };
}

/** `removed` is null when it failed. */
export function removeLinesResult(name: string, removed: number | null): { ok: boolean; text: string } {
  // Null and 0 must stay apart: null is a failure, while 0 is a success that found nothing to
  // remove.
  if (removed === null)
    return { ok: false, text: `Tavro could not remove ${name}’s lines. Nothing was changed; try again.` };
  if (removed === 0)
    return {
      ok: true,
      text: `${name} had no lines left to remove. They are marked as removed in this transcript.`,
    };
  return {
    ok: true,
    text: `Removed ${counted(removed, "line")} by ${name} from this transcript in Tavro. The words are not securely erased from the file.`,
  };
}
