import { Button } from "../../widgets/button.tsx";

export interface ReadingStopper {
  signal: AbortSignal;
  leaving: AbortSignal;
  /** The first time, the passage that is being read is still waited for, unless it is the last one. */
  stop(isLastPassage: boolean): void;
  leave(): void;
}

export function createReadingStopper(): ReadingStopper {
  const [afterPassage, atOnce] = [new AbortController(), new AbortController()];
  const leave = () => {
    afterPassage.abort();
    atOnce.abort();
  };
  return {
    signal: afterPassage.signal,
    leaving: atOnce.signal,
    stop: (isLastPassage) => (isLastPassage || afterPassage.signal.aborted ? leave() : afterPassage.abort()),
    leave,
  };
}

export function StopReading({ isStopping, onStop }: { isStopping: boolean; onStop: () => void }) {
  return (
    <>
      {isStopping && <span className="hvk-note">Stopping after this passage…</span>}
      <Button size="small" onClick={onStop}>
        {isStopping ? "Stop now" : "Stop"}
      </Button>
    </>
  );
}
