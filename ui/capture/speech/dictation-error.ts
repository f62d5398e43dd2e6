/*
 * Turns whatever goes wrong with dictation into an error whose message can be shown as it is. A
 * kind picks the sentence, and `toDictationError` finds the kind from the name of what the browser
 * threw.
 */
import { isOneOf } from "../../../common/unknown-values.ts";

/**
 * The keys are also the type of `kind`, so a new sentence brings its kind along.
 */
const SENTENCES = {
  "permission-denied":
    "Tavro isn’t allowed to use the microphone. Allow it in your system’s privacy settings, then try again.",
  "selected-device-missing":
    "The microphone you chose isn’t connected. Plug it in, or choose another in Settings → Writing.",
  "no-device": "No microphone was found. Connect one, then try again.",
  "device-busy": "The microphone didn’t start. Another program may be using it.",
  "recording-unsupported": "Sound can’t be recorded in this window.",
  "transcription-failed": "Your words couldn’t be turned into text.",
  "no-speech": "Nothing was heard. Check that the microphone isn’t muted, then try again.",
  "model-unavailable":
    "The speech model couldn’t be loaded. If trying again doesn’t help, remove it in Settings → Writing and install it anew.",
} as const;

/** Its message is a sentence for the person. */
export class DictationError extends Error {
  override readonly name = "DictationError";
  readonly kind: keyof typeof SENTENCES;

  constructor(kind: DictationError["kind"], cause?: unknown) {
    super(SENTENCES[kind], { cause });
    this.kind = kind;
  }
}

/** For what the browser throws about a microphone. `deviceId` is empty when none was chosen. */
export function toDictationError(error: unknown, deviceId: string): DictationError {
  // An error already sorted keeps its kind and is not wrapped again.
  if (error instanceof DictationError) return error;
  // Anything can be thrown, even null, so the name is read without trusting the type.
  const name = (error as { name?: unknown } | null)?.name;
  if (isOneOf(["NotAllowedError", "PermissionDeniedError", "SecurityError"], name))
    return new DictationError("permission-denied", error);
  if (
    isOneOf(
      ["NotFoundError", "DevicesNotFoundError", "OverconstrainedError", "ConstraintNotSatisfiedError"],
      name,
    )
  ) {
    // `openMicrophone` demands a chosen device exactly, so a missing one fails instead of giving
    // way to another.
    return new DictationError(deviceId ? "selected-device-missing" : "no-device", error);
  }
  // A `TypeError` also arises where `navigator.mediaDevices` does not exist. Any name not listed
  // ends as `device-busy`.
  return new DictationError(
    isOneOf(["TypeError", "NotSupportedError"], name) ? "recording-unsupported" : "device-busy",
    error,
  );
}
