const LOOK_EVERY_MS = 10_000;
const ASLEEP_AFTER_MS = 30_000;

/**
 * Tells when the computer woke from sleep: a timer that should ring every few seconds has rung much too
 * late. That is the same on every system. A clock that is set forward looks alike, and does no harm.
 */
export function watchForWake(onWake: () => void, now: () => number = Date.now): () => void {
  let last = now();
  const timer = setInterval(() => {
    const elapsed = now() - last;
    last += elapsed;
    if (elapsed > LOOK_EVERY_MS + ASLEEP_AFTER_MS) onWake();
  }, LOOK_EVERY_MS);
  timer.unref();
  return () => clearInterval(timer);
}
