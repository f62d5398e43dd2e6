/** Calls back when the page is shown again, and when the device has a network again. Answers its own undo. */
export function onComingBack(callback: () => void): () => void {
  const whenShown = () => {
    if (!document.hidden) callback();
  };
  document.addEventListener("visibilitychange", whenShown);
  window.addEventListener("online", whenShown);
  return () => {
    document.removeEventListener("visibilitychange", whenShown);
    window.removeEventListener("online", whenShown);
  };
}

/** One run at a time. Asks that come during a run give one more after it, and wait for that. */
export function oneAtATime(work: () => Promise<void>): () => Promise<void> {
  let running: Promise<void> | null = null;
  let next: Promise<void> | null = null;
  const run = (): Promise<void> => {
    if (!running) return (running = work().finally(() => (running = null)));
    return (next ??= running.then(() => {
      next = null;
      return run();
    }));
  };
  return run;
}
