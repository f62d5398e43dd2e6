const minute = 60;
const hour = 60 * minute;
const day = 24 * hour;

/** From how many seconds on a unit is used, its length, and its word. */
const units: readonly (readonly [from: number, length: number, word: string])[] = [
  [365 * day, 365 * day, "year"],
  [30 * day, 30 * day, "month"],
  [7 * day, 7 * day, "week"],
  [day, day, "day"],
  [hour, hour, "hour"],
  [minute, minute, "min"],
];

const ago = (count: number, word: string) => `${count} ${word}${count === 1 ? "" : "s"} ago`;

/** "5 mins ago"; empty for a time that cannot be read. */
export function relativeTimeText(time: string, now: number = Date.now()): string {
  const seconds = Math.floor((now - Date.parse(time)) / 1000);
  if (Number.isNaN(seconds)) return "";
  const unit = units.find(([from]) => seconds >= from);
  return unit ? ago(Math.floor(seconds / unit[1]), unit[2]) : "just now";
}

/** How long ago something was looked up, in whole words. */
export function lastCheckedText(time: string | null | undefined, now: number = Date.now()): string {
  const elapsed = now - Date.parse(time ?? "");
  if (Number.isNaN(elapsed)) return "not yet";
  const minutes = Math.max(0, Math.floor(elapsed / 60_000));
  if (minutes < 1) return "just now";
  if (minutes < 60) return ago(minutes, "minute");
  const hours = Math.floor(minutes / 60);
  return hours < 24 ? ago(hours, "hour") : ago(Math.floor(hours / 24), "day");
}
