import { Button } from "./button.tsx";
import { ProgressBar } from "./progress-bar.tsx";

export interface StoppableProgressProps {
  /** What happens at this moment. */
  doing: string;
  /** The work as a whole, for those who hear the bar. */
  label: string;
  /** From 0 to 1, once the end is known. */
  done?: number | undefined;
  /** The last step runs to its end. */
  isPastStopping: boolean;
  onStop: () => void;
}

/** Long work under way, with the way to stop it. */
export function StoppableProgress(props: StoppableProgressProps) {
  const { doing, label, done, isPastStopping, onStop } = props;
  return (
    <div className="hvk-stoppable">
      <p className="hvk-text" role="status">
        {doing}
      </p>
      <Button size="small" disabled={isPastStopping} onClick={onStop}>
        Stop
      </Button>
      {done !== undefined && <ProgressBar label={label} value={done} />}
    </div>
  );
}
