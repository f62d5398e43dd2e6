import { useEffect, useState } from "react";

const TOAST_MS = 6_000;

/** Calls back when the time is up, which starts anew with each key. It stands still while the toast is in use. */
export function useToastTimer(key: number | null, callBack: () => void) {
  const [isHeld, setHeld] = useState(false);
  useEffect(() => {
    if (key === null || isHeld) return;
    const timer = setTimeout(callBack, TOAST_MS);
    return () => clearTimeout(timer);
  }, [key, isHeld, callBack]);
  // A toast that is taken away under the pointer does not tell that the pointer has left.
  if (key === null && isHeld) setHeld(false);
  return {
    onPointerEnter: () => setHeld(true),
    onPointerLeave: () => setHeld(false),
    onFocus: () => setHeld(true),
    onBlur: () => setHeld(false),
  };
}
