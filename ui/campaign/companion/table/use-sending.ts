import { useCallback, useRef, useState } from "react";

import type { TableOutcome } from "../client/table-client.ts";
import type { OutcomeNotice } from "./outcome-notices.ts";

/** Sends one thing at a time, and keeps the sentence about the last. */
export function useSending(noticeOf: (answer: TableOutcome) => OutcomeNotice) {
  const [busy, setBusy] = useState(false);
  const [status, setStatus] = useState<OutcomeNotice | null>(null);
  // A second press can come before the first has been drawn.
  const isUnderWay = useRef(false);

  async function send(action: () => Promise<TableOutcome>): Promise<void> {
    if (isUnderWay.current) return;
    isUnderWay.current = true;
    setBusy(true);
    setStatus(null);
    try {
      setStatus(noticeOf(await action()));
    } finally {
      isUnderWay.current = false;
      setBusy(false);
    }
  }

  const forget = useCallback(() => setStatus(null), []);
  return { busy, status, forget, run: (action: () => Promise<TableOutcome>) => void send(action) };
}
