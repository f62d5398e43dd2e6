import { useEffect, useEffectEvent } from "react";

/** For what others change without a word to us: asked for again and again while somebody may be looking at it. */
export function useEachMinute(ask: () => void): void {
  const askAgain = useEffectEvent(ask);
  useEffect(() => {
    const minutes = setInterval(() => document.hidden || askAgain(), 60_000);
    return () => clearInterval(minutes);
  }, []);
}
