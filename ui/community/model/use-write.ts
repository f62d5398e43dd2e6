import { useState } from "react";

import { askForAccount, UNREACHABLE } from "./session-reset.ts";

/** A small write with a control of its own: a vote, a mark. `refusal` is the word of the last one that did not go through. */
export function useWrite(readAgain: () => Promise<void>) {
  const [isSending, setSending] = useState(false);
  const [refusal, setRefusal] = useState<string | null>(null);

  async function send(write: () => Promise<{ kind: string }>): Promise<void> {
    if (isSending) return;
    setSending(true);
    setRefusal(null);
    const answer = await askForAccount(write, UNREACHABLE);
    if (answer?.kind === "ok") await readAgain();
    else setRefusal(answer?.kind ?? null);
    setSending(false);
  }

  return { isSending, refusal, send };
}
