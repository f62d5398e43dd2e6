/** Longer than the time between two keys of somebody who types, and short enough to seem at once. */
const PAUSE_MS = 400;

/** Work on a whole document waits until the person stops typing. */
export function afterPause(work: () => void): { ask: () => void; cancel: () => void } {
  let timer: ReturnType<typeof setTimeout> | undefined;
  const cancel = () => clearTimeout(timer);
  return {
    cancel,
    ask: () => {
      cancel();
      timer = setTimeout(work, PAUSE_MS);
    },
  };
}
