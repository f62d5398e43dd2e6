/** A frame of the screen lasts twice as long. */
const LONGEST_STEP_MS = 8;

/**
 * Does work that stops after each part of it, with pauses in which the window can draw and hear its keys. Answers
 * undefined when it was no longer wanted after one of them.
 */
export async function doInSteps<Result>(
  work: Generator<void, Result>,
  isWanted: () => boolean,
): Promise<Result | undefined> {
  let step = work.next();
  for (let pauseAt = performance.now() + LONGEST_STEP_MS; !step.done; step = work.next()) {
    if (performance.now() < pauseAt) continue;
    await pause();
    if (!isWanted()) return undefined;
    pauseAt = performance.now() + LONGEST_STEP_MS;
  }
  return step.value;
}

/** The same at once, for whoever cannot wait. */
export function doAtOnce<Result>(work: Generator<void, Result>): Result {
  let step = work.next();
  while (!step.done) step = work.next();
  return step.value;
}

/** Quicker than a timer where the page can do it. */
function pause(): Promise<void> {
  const { scheduler } = globalThis as { scheduler?: { yield?(): Promise<void> } };
  return scheduler?.yield?.() ?? new Promise((resolve) => setTimeout(resolve));
}
