import { useRef, useState } from "react";

import { type AuthAnswer, type AuthFailure, authFailure } from "../../common/account/auth-errors.ts";

/** One request of a form at a time: Enter, pressed again while it runs, sends nothing. */
export function useAccountRequest() {
  const [isBusy, setBusy] = useState(false);
  const [failure, setFailure] = useState<AuthFailure | null>(null);
  const isUnderWay = useRef(false);

  /** Answers null when another request is still running. */
  async function send<Value>(request: () => Promise<AuthAnswer<Value>>): Promise<AuthAnswer<Value> | null> {
    if (isUnderWay.current) return null;
    isUnderWay.current = true;
    setBusy(true);
    setFailure(null);
    const answer = await request().catch(() => authFailure("unknown"));
    isUnderWay.current = false;
    setBusy(false);
    if (!answer.ok) setFailure(answer);
    return answer;
  }

  return { isBusy, failure, send, forgetFailure: () => setFailure(null) };
}
