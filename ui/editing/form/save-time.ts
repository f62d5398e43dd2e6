const TIME = new Intl.DateTimeFormat("en-GB", { hour: "2-digit", minute: "2-digit" });
const DAY = new Intl.DateTimeFormat("en-GB", { day: "numeric", month: "short" });

/** When something was saved, in words that follow "saved" or "kept". */
export function describeSaveTime(stamp: string | number, now: Date = new Date()): string {
  const time = new Date(stamp);
  if (Number.isNaN(time.getTime())) return "earlier";
  const isToday = time.toDateString() === now.toDateString();
  return isToday ? `today at ${TIME.format(time)}` : `${DAY.format(time)} at ${TIME.format(time)}`;
}
