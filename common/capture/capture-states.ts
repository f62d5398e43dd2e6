/** The life of one capture. Only a host's start leaves an idle state; being in a call never does. */
export const CAPTURE_STATES = [
  "off",
  "preparing",
  "awaiting-consent",
  "active",
  "stopping",
  "processing",
  "complete",
  "failed",
  "interrupted",
] as const;
export type CaptureState = (typeof CAPTURE_STATES)[number];

export const IDLE_CAPTURE_STATES: ReadonlySet<CaptureState> = new Set([
  "off",
  "complete",
  "failed",
  "interrupted",
]);
/** Audio may be flowing, so the notice must show. `processing` is neither this nor idle. */
export const CAPTURING_STATES: ReadonlySet<CaptureState> = new Set([
  "preparing",
  "awaiting-consent",
  "active",
  "stopping",
]);

/** The states in which somebody may be allowed to be heard, and in which a stop has something to stop. */
export function isListening(state: CaptureState): boolean {
  return state === "awaiting-consent" || state === "active";
}

const MOVES: Record<CaptureState, readonly CaptureState[]> = {
  off: ["preparing"],
  preparing: ["off", "awaiting-consent", "failed", "interrupted"],
  "awaiting-consent": ["active", "stopping", "failed", "interrupted"],
  active: ["stopping", "failed", "interrupted"],
  stopping: ["processing", "failed", "interrupted"],
  processing: ["complete", "failed", "interrupted"],
  complete: ["preparing"],
  failed: ["preparing"],
  interrupted: ["preparing"],
};

export function isLegalCaptureTransition(from: CaptureState, to: CaptureState): boolean {
  return MOVES[from].includes(to);
}
