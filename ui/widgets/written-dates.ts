/** Days and times as every screen writes them. A time that does not parse is an empty text. */

type Time = string | number | null;

export function writtenTime(time: Time, form: Intl.DateTimeFormatOptions): string {
  const date = new Date(time ?? Number.NaN);
  return Number.isNaN(date.getTime()) ? "" : new Intl.DateTimeFormat("en-GB", form).format(date);
}

/** "27 December 2026". */
export const longDate = (time: Time) => writtenTime(time, { dateStyle: "long" });

/** "27 December". */
export const dayAndMonth = (time: Time) => writtenTime(time, { day: "numeric", month: "long" });

/** "27 Dec 2026, 14:05". */
export const dateAndTime = (time: Time) => writtenTime(time, { dateStyle: "medium", timeStyle: "short" });
