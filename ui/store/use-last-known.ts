import { useState } from "react";

/** The value, and while there is none, the one before it: nothing vanishes from the screen to come back a moment later. */
export function useLastKnown<Value>(value: Value | null): Value | null {
  const [last, setLast] = useState(value);
  if (value !== null && value !== last) setLast(value);
  return value ?? last;
}
