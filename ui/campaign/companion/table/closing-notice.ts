/*
 * Turns a table's closing times into what the page shows: for one minute that it was kept, a
 * countdown in the last five minutes, or nothing. The keeping is looked at first, so it wins over
 * an expiry that is also near.
 */
import { counted } from "../../../../common/display-words.ts";
import { countdownOf } from "../../words.ts";
import type { Closing } from "../../../../common/campaign/hosted/wire-types.ts";

export type ClosingNotice =
  | { kind: "hidden" | "kept" }
  | { kind: "closing" | "asked"; countdown: string; announcement: string };

const MINUTE_MS = 60_000;

/** A time that cannot be read hides the notice: none is better than a wrong countdown. */
export function closingNotice(nowMs: number, { keptAtIso, expiresAtIso, asked }: Closing): ClosingNotice {
  const sinceKept = nowMs - Date.parse(keptAtIso ?? "");
  if (sinceKept >= 0 && sinceKept < MINUTE_MS) return { kind: "kept" };
  const remaining = Date.parse(expiresAtIso ?? "") - nowMs;
  // Negated as a whole because a missing or unreadable time gives NaN, which fails both
  // comparisons and so hides the notice.
  if (!(remaining > 0 && remaining <= 5 * MINUTE_MS)) return { kind: "hidden" };
  // Rounded up, so 61 seconds left reads as two minutes and the last seconds as one, never zero.
  const sentence = `The table closes in ${counted(Math.ceil(remaining / MINUTE_MS), "minute")}.`;
  return {
    kind: asked ? "asked" : "closing",
    countdown: countdownOf(remaining),
    announcement: `${sentence} ${asked ? "You asked your GM to keep it open." : "Your GM can keep it open."}`,
  };
}
