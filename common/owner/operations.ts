/** Everything that can be asked of the owner service. No request chooses where it goes or how it is sent. */
import { isSupportBody, SUPPORT_STATUSES, supportRef } from "../community/support.ts";
import {
  anyText,
  flag,
  listOf,
  matching,
  memberOf,
  nullOr,
  oneOf,
  nullIfAbsent,
  type ReadBy,
  type Reader,
  record,
  turned,
  where,
  wholeNumber,
} from "../readers.ts";
import { isOneOf } from "../unknown-values.ts";
import {
  accountUuid,
  normaliseEmail,
  normaliseReason,
  OWNER_COMMUNITY_RESET_PHRASE,
  OWNER_STATUS_TARGETS,
  revision,
  slug,
  text,
} from "./vocabulary.ts";

/** Refused by name, so that none of them can come about by a row added below. */
export const FORBIDDEN_OWNER_OPERATIONS = [
  "grant-platform-owner",
  "revoke-platform-owner",
  "transfer-platform-owner",
  "create-operator",
  "create-support-role",
  "grant-role",
  "revoke-role",
  "run-sql",
  "query",
  "delete-account",
  "purge-account",
  "read-world",
  "read-file",
  "list-files",
  "export-world",
  "reset-password",
  "set-password",
  "impersonate",
  "list-accounts",
  "search-accounts",
] as const;

/**
 * Trims before any length is measured, so outer spaces never count towards a limit. The shared
 * `text` reader does not trim.
 */
const trimmed = turned(anyText, (words) => words.trim());
/**
 * Optional means that it may be empty, not absent: blank input passes as "", while a missing field
 * is still refused.
 */
const optionalText = (most: number) => where(trimmed, ({ length }) => length <= most);
/**
 * The test for "" works on the trimmed words, so "   " is refused as well as "".
 */
const boundedText = (most: number) => where(optionalText(most), (words) => words !== "");
/**
 * Gives a new empty object whatever the request holds, so extra fields are dropped. It must not
 * give undefined, which `validateOperation` takes as a refusal.
 */
const noFields: Reader<object> = () => ({});
/**
 * Each kind is tied to its own rule for the value, so an email address sent under the kind "uuid"
 * fails here and then fails `byEmail` too.
 */
const byUuid = record({ kind: oneOf("uuid"), value: accountUuid });
const byEmail = record({ kind: oneOf("email"), value: normaliseEmail });

/**
 * One challenge of a programme. It names one to three event types, taken as plain text and not
 * compared with the shared list of types; the rule of exactly three challenges stands in the
 * programme's own row.
 */
const challenge = record({
  title: text,
  description: text,
  eventTypes: listOf(text, { least: 1, most: 3 }),
  target: wholeNumber(),
  scorePoints: wholeNumber(),
  glyph: text,
});

/** Of community content only the shape is tested here; its lengths and words are for the service to judge. */
const FIELDS = {
  "inspect-account": record({ userId: accountUuid }),
  "lookup-account": (request: unknown) => byUuid(request) ?? byEmail(request),
  "set-account-status": record({
    userId: accountUuid,
    status: oneOf(...OWNER_STATUS_TARGETS),
    reason: normaliseReason,
  }),
  "owner-check": noFields,
  "dictation-status": noFields,
  "publish-dictation": record({ revision, reason: normaliseReason }),
  "stage-dictation": noFields,
  "community-overview": noFields,
  "community-save-announcement": record({
    announcementUid: text,
    title: text,
    body: text,
    category: text,
    pinned: flag,
    state: text,
  }),
  "community-save-poll": record({
    pollUid: text,
    pollType: text,
    title: text,
    description: nullOr(text),
    opensAt: text,
    closesAt: text,
    allowVoteChange: flag,
    resultVisibility: text,
    state: text,
    options: listOf(record({ optionUid: text, label: text }), { most: 12 }),
  }),
  "community-save-known-issue": record({
    issueUid: text,
    title: text,
    summary: nullOr(text),
    status: text,
    state: text,
    displayOrder: wholeNumber(),
  }),
  "community-set-feedback-status": record({ submissionUid: text, status: text, note: nullOr(text) }),
  "community-programmes": noFields,
  "community-start-programme": record({ programmeUid: nullOr(text) }),
  "community-end-programme": noFields,
  "community-set-next-programme": record({ programmeUid: nullOr(text) }),
  "community-save-programme": record({
    programmeUid: nullOr(text),
    title: text,
    category: text,
    artBrief: nullOr(text),
    bonus: nullIfAbsent(record({ title: text, text })),
    state: text,
    challenges: listOf(challenge, { least: 3, most: 3 }),
  }),
  "community-reset-preview": noFields,
  "community-reset": record({ confirm: where(anyText, (typed) => typed === OWNER_COMMUNITY_RESET_PHRASE) }),
  "publish-pack": record({
    packId: slug,
    sha256: matching(/^[0-9a-f]{64}$/),
    listing: record({
      name: boundedText(200),
      summary: boundedText(160),
      description: optionalText(10_000),
      category: nullOr(boundedText(60)),
      releaseNotes: optionalText(10_000),
    }),
  }),
  "offers-pack-release": record({ packUid: slug }),
  "offers-set-pack-listed": record({ packUid: slug, listed: flag }),
  "offers-save-pack-listing": record({
    packUid: slug,
    name: boundedText(200),
    summary: boundedText(1000),
    description: nullOr(turned(optionalText(10_000), (words) => words || null)),
    categories: listOf(boundedText(60), { most: 12 }),
  }),
  "offers-set-pack-cover": record({ packUid: slug, packId: slug, clear: flag }),
  "support-inbox": noFields,
  "support-thread": record({ ref: supportRef }),
  "support-reply": record({ ref: supportRef, body: where(trimmed, isSupportBody) }),
  "support-set-status": record({ ref: supportRef, status: oneOf(...SUPPORT_STATUSES) }),
} satisfies Record<string, Reader<object>>;

/**
 * Follows the keys of `FIELDS`, so a new row extends this type by itself. `satisfies` checks the
 * rows yet keeps their exact keys; a type annotation there would widen this to string.
 */
export type OwnerOperationName = keyof typeof FIELDS;

/**
 * Builds one member for each operation and joins them into a union, so testing `op` narrows the
 * request to that operation's fields. For "support-thread" alone it is `op` and `ref`.
 */
export type OwnerOperationRequest<Name extends OwnerOperationName = OwnerOperationName> = {
  [Op in Name]: { op: Op } & ReadBy<(typeof FIELDS)[Op]>;
}[Name];

/** A new record of the operation's own fields. It does not say which rule a refused request broke. */
export function validateOperation(request: unknown): OwnerOperationRequest | undefined {
  // Can still be anything here: the request may be null, and `op` may be missing or a number.
  const op = memberOf(request, "op");
  // Has to stand before the lookup to outrank a row. None of these names has a row at present, so
  // the check changes no answer until one is added.
  if (isOneOf(FORBIDDEN_OWNER_OPERATIONS, op)) return undefined;
  // An unknown `op` finds no reader, and `?.` turns that into undefined. The lookup must not reach
  // inherited members: for "constructor" it would find `Object`, which hands back the whole
  // request as if it had been validated.
  const fields = (memberOf(FIELDS, op) as Reader<object> | undefined)?.(request);
  // The fields are spread after `op`, so a row with a field of that name would overwrite it. The
  // cast is needed because the compiler cannot tie the looked-up reader to this `op`.
  return fields && ({ op, ...fields } as OwnerOperationRequest);
}
