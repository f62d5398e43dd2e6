import { useDeferredValue, useState } from "react";

import { withReason } from "../../common/display-words.ts";
import { messageOf } from "../../common/unknown-values.ts";

/** Work that a person waits for, such as a save, and why it failed last. */
export function useAttempt() {
  const [isRunning, setRunning] = useState(false);
  const [problem, setProblem] = useState<string | null>(null);
  const [successes, setSuccesses] = useState(0);
  // Where the work led to another screen, nobody can ask for it again until that screen is drawn. React draws what is
  // deferred last.
  const isDrawn = useDeferredValue(successes) === successes;

  /** True when the work went through. What it throws is the problem then; `failure` says before it what did not happen. */
  async function attempt(work: () => Promise<void> | void, failure?: string): Promise<boolean> {
    setRunning(true);
    setProblem(null);
    try {
      await work();
      setSuccesses((before) => before + 1);
      return true;
    } catch (error) {
      setProblem(failure ? withReason(failure, error) : messageOf(error));
      return false;
    } finally {
      setRunning(false);
    }
  }

  return { isBusy: isRunning || !isDrawn, problem, setProblem, attempt };
}
