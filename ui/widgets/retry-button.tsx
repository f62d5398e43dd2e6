import { useEffect, useRef, useState } from "react";
import { Button } from "./button.tsx";

export interface RetryButtonProps {
  onRetry: () => unknown;
  label?: string | undefined;
  busyLabel?: string | undefined;
  className?: string | undefined;
  /** The caller is already trying. */
  busy?: boolean | undefined;
}

/** Runs one try at a time. What comes of it is shown by the caller, a failure too. */
export function RetryButton(props: RetryButtonProps) {
  const { onRetry, label = "Try again", busyLabel = "Trying again…", className, busy = false } = props;
  const [running, setRunning] = useState(false);
  // A second press can come before the first one has been drawn.
  const underWay = useRef(false);
  const onScreen = useRef(true);
  useEffect(() => {
    onScreen.current = true;
    return () => {
      onScreen.current = false;
    };
  }, []);

  const retry = async () => {
    if (underWay.current) return;
    underWay.current = true;
    setRunning(true);
    try {
      await onRetry();
    } catch {
      // Told by the caller.
    }
    underWay.current = false;
    if (onScreen.current) setRunning(false);
  };
  const waiting = running || busy;
  return (
    <Button
      className={className}
      busy={waiting}
      disabled={waiting}
      busyLabel={busyLabel}
      onClick={() => void retry()}
    >
      {label}
    </Button>
  );
}
