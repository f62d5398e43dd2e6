import { useState } from "react";
import { create } from "zustand";

import { askForAccount, resetWithAccount, UNREACHABLE } from "./session-reset.ts";

/** By what was written about: whoever has turned to another tab finds it when they come back. */
const useRefusalsStore = create<Readonly<Record<string, string | null>>>(() => ({}));
resetWithAccount(() => useRefusalsStore.setState({}, true));

/** A small write with a control of its own: a vote, a mark. `refusal` is the word of the last one that did not go through. */
export function useWrite(about: `${"poll" | "issue"} ${string}`, readAgain: () => Promise<void>) {
  const [isSending, setSending] = useState(false);
  const refusal = useRefusalsStore((refusals) => refusals[about]);
  const setRefusal = (word: string | null) => useRefusalsStore.setState({ [about]: word });

  async function send(write: () => Promise<{ kind: string }>): Promise<void> {
    if (isSending) return;
    setSending(true);
    setRefusal(null);
    const answer = await askForAccount(write, UNREACHABLE, { outlastsArrival: true });
    if (answer?.kind === "ok") await readAgain();
    else setRefusal(answer?.kind ?? null);
    setSending(false);
  }

  return { isSending, refusal, send };
}
