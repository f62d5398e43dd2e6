/*
 * Shows how far a reset has come, and marks it as stalled once a busy spell has lasted four
 * seconds; the effect's cleanup takes the mark away when the spell ends.
 */
import { useEffect, useState } from "react";

import { StepProgress } from "../parts/status-pieces.tsx";

const STEPS = ["Sending a code", "Checking it", "Setting a password"];
const LONG_MS = 4000;

export function ResetSteps({ active, isBusy }: { active: number; isBusy: boolean }) {
  const [isLong, setLong] = useState(false);
  useEffect(() => {
    if (!isBusy) return;
    const timer = setTimeout(() => setLong(true), LONG_MS);
    return () => {
      clearTimeout(timer);
      setLong(false);
    };
  }, [isBusy]);
  return <StepProgress steps={STEPS} active={active} stalled={isLong} />;
}
