/*
 * Guards the state of one capture. A change goes through a single method, which asks the shared
 * legality check, throws on an illegal move, and otherwise stores the new state and tells the
 * owner.
 */
import {
  type CaptureState,
  CAPTURING_STATES,
  IDLE_CAPTURE_STATES,
  isLegalCaptureTransition,
} from "../../../common/capture/capture-states.ts";

/** A bug, never a condition to work around. */
export class IllegalCaptureTransition extends Error {
  override readonly name = "IllegalCaptureTransition";
  readonly from: CaptureState;
  readonly to: CaptureState;

  constructor(from: CaptureState, to: CaptureState) {
    super(`session capture: illegal transition ${from} → ${to}`);
    this.from = from;
    this.to = to;
  }
}

export class CaptureStateMachine {
  private current: CaptureState = "off";
  private readonly onTransition: () => void;

  constructor(onTransition: () => void) {
    this.onTransition = onTransition;
  }

  get state(): CaptureState {
    return this.current;
  }

  get isIdle(): boolean {
    return IDLE_CAPTURE_STATES.has(this.current);
  }

  get isCapturing(): boolean {
    return CAPTURING_STATES.has(this.current);
  }

  transition(to: CaptureState): void {
    if (!isLegalCaptureTransition(this.current, to)) throw new IllegalCaptureTransition(this.current, to);
    this.current = to;
    // Comes after the assignment, so a callback that reads the state sees the new one. A refused
    // move throws earlier and leaves the state as it was.
    this.onTransition();
  }
}
