/** Conversations between one person and the maker's staff. */
import {
  filledText,
  isTrue,
  matching,
  oneOf,
  orElse,
  type ReadBy,
  record,
  rowsOf,
  wholeNumber,
} from "../readers.ts";
import type { AccountOutcome, Ok, Refused } from "./outcomes.ts";

/**
 * The alphabet leaves out 0, 1, I, L and O, and lowercase letters do not match.
 */
export const SUPPORT_REF_PATTERN = /^SP-[23456789ABCDEFGHJKMNPQRSTUVWXYZ]{6}$/;
export const SUPPORT_STATUSES = ["open", "answered", "closed"] as const;
export type SupportStatus = (typeof SUPPORT_STATUSES)[number];
export const SUPPORT_AUTHORS = ["customer", "owner"] as const;
export const SUPPORT_ACTIONS = ["reply", "close", "read"] as const;
export type SupportAction = (typeof SUPPORT_ACTIONS)[number];

/** Both in code points, after trimming. */
export const SUPPORT_SUBJECT_MAX = 120;
export const SUPPORT_BODY_MAX = 4000;

/**
 * Array.from walks a string by code points, so "😀" counts as 1 where `length` gives 2.
 */
export function codePoints(text: string): number {
  return Array.from(text).length;
}

/**
 * Trimming comes first, so a line break at the end does no harm, while a tab or a line break
 * inside the subject is refused. Only a yes or no comes back: an accepted subject may still have
 * its outer blanks.
 */
export function isSupportSubject(typed: string): boolean {
  const subject = typed.trim();
  const hasControls = Array.from(subject).some((character) => character < " " || character === "\u007f");
  return subject !== "" && codePoints(subject) <= SUPPORT_SUBJECT_MAX && !hasControls;
}

/**
 * Unlike a subject, a body may hold control characters, which is what lets it have several lines.
 */
export function isSupportBody(typed: string): boolean {
  const body = typed.trim();
  return body !== "" && codePoints(body) <= SUPPORT_BODY_MAX;
}

export const supportRef = matching(SUPPORT_REF_PATTERN);

/**
 * An unreadable last author becomes null and leaves the thread in the list. The reference, the
 * status and the message count have no fallback, though a count of 0 is valid.
 */
const parseSupportThread = record({
  ref: supportRef,
  subject: filledText,
  status: oneOf(...SUPPORT_STATUSES),
  createdAt: filledText,
  updatedAt: filledText,
  lastAuthor: orElse(oneOf(...SUPPORT_AUTHORS), null),
  messageCount: wholeNumber(0),
  unread: isTrue,
});
export type SupportThread = ReadBy<typeof parseSupportThread>;
export const parseSupportThreads = record({ threads: rowsOf(parseSupportThread) });

const parseSupportMessage = record({
  messageUid: filledText,
  author: oneOf(...SUPPORT_AUTHORS),
  body: filledText,
  createdAt: filledText,
});
export type SupportMessage = ReadBy<typeof parseSupportMessage>;
/**
 * The reference belongs to the whole answer here: if it does not read, the messages are lost with
 * it.
 */
export const parseSupportMessages = record({ ref: supportRef, messages: rowsOf(parseSupportMessage) });

export const SERVER_REFUSALS = [
  "subject-invalid",
  "body-invalid",
  "not-found",
  "account-not-active",
  "rate-limited",
  "too-many-threads",
] as const;

export type SupportThreadsOutcome = AccountOutcome<{ threads: SupportThread[] }>;
export type SupportThreadOutcome = AccountOutcome<{ ref: string; messages: SupportMessage[] }, "not-found">;
/**
 * A write wraps its word in kind "refused", whereas the reads above have the word itself as their
 * kind.
 */
export type SupportWriteOutcome = Ok<{ ref: string }> | Refused<(typeof SERVER_REFUSALS)[number]>;
