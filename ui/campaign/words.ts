/** The small turns of phrase that the campaign's sentences share. */

export const UNNAMED_PLAYER = "Unnamed player";
export const UNNAMED_GROUP = "A group this campaign has no name for";
export const UNNAMED_OBJECT = "Something no longer in your world";

/** The first five, and a sign that there are more. */
export function firstFive(labels: readonly string[]): string {
  // Five labels are shown whole; a sixth is left out and brings the ellipsis.
  return labels.slice(0, 5).join(", ") + (labels.length > 5 ? "…" : "");
}

export function dateLabel(iso: string | null | undefined): string {
  // Null and undefined become an empty string, which parses to NaN just as unreadable text does.
  const time = Date.parse(iso ?? "");
  if (Number.isNaN(time)) return "no date recorded";
  return new Date(time).toLocaleDateString("en-GB", { day: "numeric", month: "short", year: "numeric" });
}

export function countdownOf(remainingMs: number): string {
  // Rounding up keeps 0:00 for the very end: 1 ms gives 0:01 and 61,001 ms gives 1:02. Hours are
  // not split off, so an hour reads 60:00.
  const seconds = Math.ceil(remainingMs / 1000);
  return `${Math.floor(seconds / 60)}:${String(seconds % 60).padStart(2, "0")}`;
}

export function clockLabel(iso: string): string {
  const time = Date.parse(iso);
  if (Number.isNaN(time)) return "";
  return new Date(time).toLocaleTimeString("en-GB", {
    hour: "2-digit",
    minute: "2-digit",
    hourCycle: "h23",
  });
}
