import { placeOfStep, SETUP_STEPS, type SetupStep, type StepperState } from "./setup-store.ts";

interface Props {
  stepper: StepperState;
  /** The place of the first step that is unfinished; nothing behind it can be reached. */
  blockedAt: number;
  onJump: (step: SetupStep) => void;
}

export function SetupStepper({ stepper, blockedAt, onJump }: Props) {
  const current = placeOfStep(stepper.stage);
  return (
    <ol className="proving-steps" aria-label="Setup steps">
      {SETUP_STEPS.map(({ id, label }, place) => {
        const isDone = place !== current && place < Math.min(stepper.furthest, blockedAt);
        return (
          <li key={id} data-line={place < current ? "done" : undefined}>
            <button
              type="button"
              data-state={place === current ? "on" : isDone ? "done" : undefined}
              aria-current={place === current ? "step" : undefined}
              // The current one stays enabled: it was just pressed, and would take the focus with it.
              disabled={place > Math.min(stepper.furthest, blockedAt)}
              onClick={() => onJump(id)}
            >
              <span>{isDone ? "✓" : place + 1}</span> {label}
            </button>
          </li>
        );
      })}
    </ol>
  );
}
