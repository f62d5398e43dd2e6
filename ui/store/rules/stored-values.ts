/** Small questions about values that come from a user's file and may be anything. */
import { isMapping, listOrNone, ownValue, textOrEmpty } from "../../../common/unknown-values.ts";

/** The word for a value's kind in a sentence about a wrong one. */
export function kindOf(value: unknown): string {
  return Array.isArray(value) ? "array" : typeof value;
}

/** A day written without quotes, such as 1204-03-15, reaches us as a date of the file format. This is its text again. */
export function withDateAsText(value: unknown): unknown {
  return value instanceof Date && !Number.isNaN(value.getTime()) ? value.toISOString().slice(0, 10) : value;
}

/** A value as a sentence can quote it. */
export function asText(stored: unknown): string {
  const value = withDateAsText(stored);
  // Turning a mapping into text directly fails when the file gives it a key called `toString`.
  return typeof value === "object"
    ? JSON.stringify(value)
    : String(value as string | number | boolean | undefined);
}

/**
 * What somebody made of a stored value by editing it as JSON, which has no words for a day or an endless number: where it
 * still says what JSON made of one, that is meant.
 */
export function withUnsayable(typed: unknown, stored: unknown): unknown {
  if (isMapping(typed) && isMapping(stored)) {
    return Object.fromEntries(
      Object.entries(typed).map(([key, value]) => [key, withUnsayable(value, ownValue(stored, key))]),
    );
  }
  if (Array.isArray(typed) && Array.isArray(stored)) {
    return typed.map((value, place) => withUnsayable(value, stored[place]));
  }
  return JSON.stringify(typed) === JSON.stringify(stored) ? stored : typed;
}

/** The texts of a list; what else stands in it is left out. */
export function textsIn(value: unknown): string[] {
  return listOrNone(value).filter((item) => typeof item === "string");
}

/** The texts with words in them, of a list or of a single value. */
export function wordsIn(value: unknown): string[] {
  return [value].flat().filter((one): one is string => textOrEmpty(one).trim() !== "");
}

/** Whether a field has nothing in it. */
export function isEmptyValue(value: unknown): boolean {
  if (Array.isArray(value)) return value.length === 0;
  return value === undefined || value === null || (typeof value === "string" && value.trim() === "");
}
