/** How many words were written on which day, on this computer. */
import { isFiniteNumber, isMapping } from "../../../common/unknown-values.ts";
import { recall, remember, type DeskStorage } from "../remembered.ts";

export interface WritingRecord {
  dailyTarget: number | null;
  /** By dates such as "2026-12-26". A day without words has no line. */
  days: Record<string, number>;
}

const KEY = "halvek.desk.writing-record";
export const LARGEST_TARGET = 100_000;

export function isDailyTarget(value: unknown): value is number {
  return isFiniteNumber(value) && Number.isInteger(value) && value > 0 && value <= LARGEST_TARGET;
}

export function readWritingRecord(storage: DeskStorage): WritingRecord {
  const { dailyTarget, days } = recall(storage, KEY);
  const sound = Object.entries(isMapping(days) ? days : {}).flatMap(([day, words]) =>
    /^\d{4}-\d{2}-\d{2}$/.test(day) && isFiniteNumber(words) && words > 0
      ? [[day, Math.round(words)] as const]
      : [],
  );
  return { dailyTarget: isDailyTarget(dailyTarget) ? dailyTarget : null, days: Object.fromEntries(sound) };
}

export function changeWritingRecord(
  storage: DeskStorage,
  change: (record: WritingRecord) => WritingRecord,
): WritingRecord {
  const record = change(readWritingRecord(storage));
  remember(storage, KEY, record);
  return record;
}

/** The date where the person is. */
export function dayOf(time: Date): string {
  const twoDigits = (number: number) => String(number).padStart(2, "0");
  return `${time.getFullYear()}-${twoDigits(time.getMonth() + 1)}-${twoDigits(time.getDate())}`;
}

/** Cutting a chapter takes nothing from the day's work. */
export function withWordsWritten(record: WritingRecord, day: string, words: number): WritingRecord {
  return words > 0 ? { ...record, days: { ...record.days, [day]: (record.days[day] ?? 0) + words } } : record;
}
