/** A day that somebody wrote without quotes, `born: 1204-03-15`, travels in a proposal as the text of its first instant. */
import { isMapping } from "../unknown-values.ts";

const FIRST_INSTANT = /^\d{4}-\d\d-\d\dT00:00:00\.000Z$/;

/** The value with its days as they are in an entry. The owner reads and keeps what was written, not how it travelled. */
export function withDaysRestored(value: unknown): unknown {
  if (typeof value === "string") return FIRST_INSTANT.test(value) ? dayOf(value) : value;
  if (Array.isArray(value)) return value.map(withDaysRestored);
  if (!isMapping(value)) return value;
  return Object.fromEntries(Object.entries(value).map(([key, member]) => [key, withDaysRestored(member)]));
}

function dayOf(text: string): Date | string {
  const day = new Date(text);
  return Number.isNaN(day.getTime()) ? text : day;
}
