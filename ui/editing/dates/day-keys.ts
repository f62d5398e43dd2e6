import type { KeyboardEvent } from "react";

/** Arrow keys walk through the days of a month: its grid hands them here, and each day carries `data-day`. */
export function moveBetweenDays(event: KeyboardEvent<HTMLElement>, columns: number): void {
  const steps: Record<string, number> = {
    ArrowLeft: -1,
    ArrowRight: 1,
    ArrowUp: -columns,
    ArrowDown: columns,
  };
  const current = Number((event.target as HTMLElement).closest<HTMLElement>("[data-day]")?.dataset["day"]);
  const step = steps[event.key];
  if (!current || step === undefined) return;
  event.preventDefault();
  event.currentTarget.querySelector<HTMLElement>(`[data-day="${current + step}"]`)?.focus();
}
