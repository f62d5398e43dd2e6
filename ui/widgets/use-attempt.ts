import { startTransition, useState } from "react";

import { withReason } from "../../common/display-words.ts";
import { messageOf } from "../../common/unknown-values.ts";

/** Work that a person waits for, such as a save, and why it failed last. */
export function useAttempt() {
  const [isBusy, setBusy] = useState(false);
  const [problem, setProblem] = useState<string | null>(null);

  /** True when the work went through. What it throws is the problem then; `failure` says before it what did not happen. */
  async function attempt(work: () => Promise<void> | void, failure?: string): Promise<boolean> {
    setBusy(true);
    setProblem(null);
    try {
      await work();
      // Where it led to another screen, nobody can ask for it again until that screen is drawn.
      startTransition(() => setBusy(false));
      return true;
    } catch (error) {
      setProblem(failure ? withReason(failure, error) : messageOf(error));
      setBusy(false);
      return false;
    }
  }

  return { isBusy, problem, setProblem, attempt };
}
