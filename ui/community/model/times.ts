/** When something of the community runs, and for how long still. */
import { counted } from "../../../common/display-words.ts";
import { writtenTime } from "../../widgets/written-dates.ts";

const HOUR_MS = 3_600_000;

/** In UTC, so that a week is the same for everybody. Its end is exclusive. */
export function weekDateRange(startsAt: string, endsAt: string | null): string | null {
  const dayOf = (time: number) =>
    writtenTime(time, { day: "numeric", month: "long", timeZone: "UTC" }).split(" ");
  const [firstDay, firstMonth] = dayOf(Date.parse(startsAt));
  if (!firstDay) return null;
  if (endsAt === null) return `Since ${firstDay} ${firstMonth}`;
  const [lastDay, lastMonth] = dayOf(Date.parse(endsAt) - 1);
  if (!lastDay) return null;
  return `${firstDay}${firstMonth === lastMonth ? "" : ` ${firstMonth}`} to ${lastDay} ${lastMonth}`;
}

/** Null once the end has passed, and without one. */
export function countdown(endsAt: string | null, now = Date.now()): string | null {
  const left = Date.parse(endsAt ?? "") - now;
  if (!(left > 0)) return null;
  const hours = Math.floor(left / HOUR_MS);
  if (hours === 0) return "under an hour left";
  return `${hours < 24 ? counted(hours, "hour") : counted(Math.floor(hours / 24), "day")} left`;
}
