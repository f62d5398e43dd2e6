import { useEffect, useState } from "react";

import { useNewestQuestion } from "../../services/newest-question.ts";

/**
 * Asks the core when a panel is shown. The answer is undefined until it has come, and null when the call itself failed.
 * `ask` must be the same function at every drawing.
 */
export function useAnswer<Answer>(ask: () => Promise<Answer>) {
  const [answer, setAnswer] = useState<Answer | null>();
  const question = useNewestQuestion();
  useEffect(() => {
    const isWanted = question();
    void ask()
      .catch(() => null)
      .then((answered) => isWanted() && setAnswer(answered));
  }, [ask, question]);
  /** Takes the answer of another request about the same thing, or asks again. */
  async function renew(request = ask): Promise<Answer | null> {
    const isWanted = question();
    const answered = await request().catch(() => null);
    if (isWanted()) setAnswer(answered);
    return answered;
  }
  return [answer, renew] as const;
}
