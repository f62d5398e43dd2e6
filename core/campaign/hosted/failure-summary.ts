/** A failed request in words that are safe to write down: a transport's own error can quote an address or a token. */
import { isMapping, isText } from "../../../common/unknown-values.ts";

export type FailureSummary = ReturnType<typeof safeFetchError>;

/**
 * A value that fails its form is dropped whole instead of being cleaned: `ECONNRESET` passes as a
 * code, while `read failed` becomes null.
 */
const KIND_NAME = /^[A-Za-z]{1,40}$/;
const ERROR_CODE = /^[A-Z0-9_]{1,40}$/;
const SYSTEM_CALL = /^[a-z_]{1,24}$/;
const FAMILIES = new Map<unknown, string>([
  ["IPv4", "IPv4"],
  [4, "IPv4"],
  ["IPv6", "IPv6"],
  [6, "IPv6"],
]);

/**
 * What is no mapping reads as an object without fields, so a thrown string or a missing cause
 * gives nulls instead of a second error.
 */
const fieldsOf = (value: unknown) => (isMapping(value) ? value : {});
const kept = (value: unknown, form: RegExp) => (isText(value) && form.test(value) ? value : null);

export function safeFetchError(thrown: unknown) {
  const error = fieldsOf(thrown);
  const cause = fieldsOf(error["cause"]);
  // At most four inner failures are noted. One without a fitting code still takes its place as
  // "?", so the list shows how many were read.
  const inner: unknown[] = Array.isArray(cause["errors"]) ? cause["errors"].slice(0, 4) : [];
  return {
    name: kept(error["name"], KIND_NAME),
    message: scrubbed(error["message"]),
    causeName: kept(cause["name"], KIND_NAME),
    causeCode: kept(cause["code"], ERROR_CODE),
    causeErrno: typeof cause["errno"] === "number" ? cause["errno"] : null,
    causeSyscall: kept(cause["syscall"], SYSTEM_CALL),
    causeMessage: scrubbed(cause["message"]),
    causeFamily: FAMILIES.get(cause["family"]) ?? null,
    innerCodes: inner.map((failure) => kept(fieldsOf(failure)["code"], ERROR_CODE) ?? "?"),
  };
}

/** Stricter than the application's log, which keeps hosts. Each step works on what the one before has left. */
const REPLACEMENTS: readonly (readonly [RegExp, string])[] = [
  [/[a-z][a-z0-9+.-]*:\/\/\S*/gi, "<url>"],
  [/eyJ[\w-]+(?:\.[\w-]*){0,2}/g, "<jwt>"],
  [/bearer\s+\S+/gi, "Bearer <redacted>"],
  [/sb_(?:secret|publishable)_[\w-]+/g, "<key>"],
  [/[0-9a-f]{8}(?:-[0-9a-f]{4}){3}-[0-9a-f]{12}/gi, "<uid>"],
  [/[^\s@<>]+@[^\s@<>]+\.[^\s@<>]+/g, "<email>"],
  [/\b\d{1,3}(?:\.\d{1,3}){3}(?::\d+)?\b/g, "<ip>"],
  [/\[?[0-9a-f]{0,4}(?::[0-9a-f]{0,4}){2,7}\]?(?::\d+)?/gi, "<ip>"],
  [/[\w-]{24,}/g, "<opaque>"],
  [/\s+/g, " "],
];

const MAX_LENGTH = 160;

export function scrubbed(text: unknown): string | null {
  if (!isText(text)) return null;
  const safe = REPLACEMENTS.reduce((left, [pattern, marker]) => left.replace(pattern, marker), text).trim();
  // Cutting comes after the replacements, because half a token might no longer match its pattern.
  // A text of 200 characters keeps 159 and gains the ellipsis, which makes 160; one with nothing
  // left becomes null.
  return safe.length > MAX_LENGTH ? `${safe.slice(0, MAX_LENGTH - 1)}…` : safe || null;
}
