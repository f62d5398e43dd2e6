import { useEffect, useState } from "react";

/**
 * Asks the core when a panel is shown. The answer is undefined until it has come, and null when the call itself failed.
 * `ask` must be the same function at every drawing.
 */
export function useAnswer<Answer>(ask: () => Promise<Answer>) {
  const [answer, setAnswer] = useState<Answer | null>();
  useEffect(() => {
    let isShown = true;
    void ask()
      .catch(() => null)
      .then((answered) => isShown && setAnswer(answered));
    return () => {
      isShown = false;
    };
  }, [ask]);
  /** Takes the answer of another request about the same thing, or asks again. */
  const renew = async (request = ask) => setAnswer(await request().catch(() => null));
  return [answer, renew] as const;
}
