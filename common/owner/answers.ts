/** What a successful owner operation answers, and how each reply of a service is read into that. */
import { SUPPORT_AUTHORS, SUPPORT_STATUSES, supportRef } from "../community/support.ts";
import {
  anyText,
  finiteNumber,
  flag,
  memberOf,
  nullOr,
  oneOf,
  nullIfAbsent,
  orElse,
  type ReadBy,
  type Reader,
  record,
  rowsOf,
  rowsOrNone,
  turned,
  wholeNumber,
} from "../readers.ts";
import { isText, shown } from "../unknown-values.ts";
import type { OwnerFailure } from "./failures.ts";
import type { OwnerOperationName, OwnerOperationRequest } from "./operations.ts";
import { OWNER_ACCOUNT_STATUSES, revision, slug, text } from "./vocabulary.ts";

/** Passes a record on whole once the named members read. The screens read the rest. */
function asReceived<Known>(read: Reader<Known>): Reader<Known & Record<string, unknown>> {
  // The reader serves as a check alone: its result is dropped and the received value itself goes
  // on, so members that the reader does not name survive.
  return (value) => (read(value) === undefined ? undefined : (value as never));
}

/**
 * Checks the list and not its rows, so whoever uses a row has to check it.
 */
const anyList: Reader<unknown[]> = (value) => (Array.isArray(value) ? value : undefined);
const textOrNull = orElse(text, null);
export const accountStanding = orElse(oneOf(...OWNER_ACCOUNT_STATUSES), "missing");
/**
 * Only `userId` has to read; whatever else the service says of the account goes along unchecked.
 */
const accountView = record({ account: asReceived(record({ userId: anyText })) });

const parseSupportThreadView = record({
  ref: supportRef,
  subject: text,
  status: oneOf(...SUPPORT_STATUSES),
  createdAt: text,
  updatedAt: text,
  lastAuthor: orElse(oneOf(...SUPPORT_AUTHORS), null),
  messageCount: wholeNumber(),
});
/**
 * Derived from the reader, as are the other types here, so a member added to the reader appears in
 * the type and the two cannot drift apart.
 */
export type SupportThreadView = ReadBy<typeof parseSupportThreadView>;

const parseSupportMessageView = record({
  messageUid: text,
  author: oneOf(...SUPPORT_AUTHORS),
  body: text,
  createdAt: text,
});

/**
 * All four lists have to be there for the overview to read. What their rows contain is left open.
 */
const parseCommunityOverview = asReceived(
  record({ announcements: anyList, polls: anyList, knownIssues: anyList, feedback: anyList }),
);
export type CommunityOverview = ReadBy<typeof parseCommunityOverview>;

/**
 * As the body goes on as received, `live` and the rows keep their further members at run time,
 * though the type names only `runUid` of a live run.
 */
const parseCommunityProgrammes = asReceived(
  record({
    actions: anyList,
    programmes: anyList,
    runs: anyList,
    live: nullOr(record({ runUid: text })),
    next: nullOr(text),
    nextChosen: nullOr(text),
  }),
);
export type CommunityProgrammes = ReadBy<typeof parseCommunityProgrammes>;

const count = wholeNumber(0);
/**
 * Shared by the preview of a reset and by its result, so both count the same things. Each of the
 * two replies adds a member of its own for the live run.
 */
const RESET_COUNTS = {
  runs: count,
  challengeCopies: count,
  completions: count,
  challengeProgress: count,
  achievementProgress: count,
  receipts: count,
  scoreEvents: count,
  badgeGrants: count,
  showcase: count,
  accounts: count,
};
export type CommunityResetCounts = Record<keyof typeof RESET_COUNTS, number>;

const parseDictationVersion = record({
  revision,
  totalBytes: finiteNumber,
  stagedAt: anyText,
  publishedAt: nullOr(anyText),
});
export type DictationVersion = ReadBy<typeof parseDictationVersion>;

/**
 * Three replies carry this record: the status, the publication and the check for an update.
 */
const dictation = record({
  published: nullOr(parseDictationVersion),
  staged: nullOr(parseDictationVersion),
  updateReady: flag,
});
export type DictationPublication = ReadBy<typeof dictation>;

/**
 * A reason survives only beside the outcome `failed`, cut to 200 characters. With `up_to_date` it
 * becomes null even if the service sent one, so a screen can take any reason as that of a failure.
 */
const parseDictationCheck = turned(
  record({
    outcome: oneOf("staged", "up_to_date", "already_staged", "failed"),
    revision: orElse(revision, null),
    reason: orElse(anyText, null),
    dictation,
  }),
  (check) => ({
    ...check,
    reason: check.outcome === "failed" ? (check.reason?.slice(0, 200) ?? null) : null,
  }),
);
export type DictationCheck = ReadBy<typeof parseDictationCheck>;

/**
 * A member with a fallback does not make the release unreadable: a missing summary becomes empty
 * text, and a version without a state counts as `draft`. The others, such as `packUid` and `name`,
 * have to read.
 */
const parsePackRelease = record({
  packUid: slug,
  name: anyText,
  summary: orElse(anyText, ""),
  description: textOrNull,
  categories: rowsOrNone(anyText),
  state: anyText,
  liveVersion: textOrNull,
  listedSince: textOrNull,
  versions: rowsOf(
    record({
      version: anyText,
      state: orElse(anyText, "draft"),
      releasedAt: textOrNull,
      releaseNotes: textOrNull,
    }),
  ),
});
export type PackRelease = ReadBy<typeof parsePackRelease>;

/**
 * Four of the community operations answer with this one record, and its `outcome` stays under that
 * name.
 */
const saved = record({ outcome: oneOf("created", "updated", "unchanged", "published") });
/**
 * Puts the whole record under `result`: a check for dictation gives `{ result: { outcome:
 * "staged", … } }`.
 */
const asResult = <Value>(read: Reader<Value>) => turned(read, (result) => ({ result }));
/**
 * Puts the bare word under `result`, as in `{ result: "listed" }`. The `const` parameter keeps the
 * words as literal types, so callers can tell the outcomes apart.
 */
const outcomeAsResult = <const Word>(...words: Word[]) =>
  turned(record({ outcome: oneOf(...words) }), ({ outcome }) => ({ result: outcome }));

/**
 * One row for each operation, chosen by `request.op`; undefined means that the reply could not be
 * read. Most rows look at the body alone. `support-thread` and `support-set-status` build their
 * reader from the request, so a reply that names another thread or status does not read.
 * `set-account-status` falls back on the requested `userId` when the body names none.
 */
const REPLIES = {
  "inspect-account": accountView,
  "lookup-account": accountView,
  "set-account-status": (body: unknown, { userId }: OwnerOperationRequest<"set-account-status">) => ({
    result: {
      userId: shown(memberOf(body, "userId") ?? userId),
      previousStatus: accountStanding(memberOf(body, "previousStatus")),
      accountStatus: accountStanding(memberOf(body, "accountStatus")),
    },
  }),
  "owner-check": record({ owner: oneOf(true) }),
  "dictation-status": record({ dictation }),
  "publish-dictation": asResult(
    record({ outcome: orElse(oneOf("already_published"), "published"), dictation }),
  ),
  "stage-dictation": asResult(parseDictationCheck),
  "community-overview": record({ community: parseCommunityOverview }),
  "community-save-announcement": saved,
  "community-save-poll": saved,
  "community-save-known-issue": saved,
  "community-set-feedback-status": saved,
  "community-programmes": record({ programmes: parseCommunityProgrammes }),
  "community-start-programme": record({ outcome: oneOf("started"), runUid: text }),
  "community-end-programme": record({ outcome: oneOf("ended"), runUid: text }),
  "community-set-next-programme": record({ outcome: oneOf("set", "cleared") }),
  "community-save-programme": record({ outcome: oneOf("created", "updated"), programmeUid: text }),
  "community-reset-preview": record({ preview: record({ ...RESET_COUNTS, liveRun: nullIfAbsent(text) }) }),
  "community-reset": record({
    outcome: oneOf("reset"),
    removed: record({ ...RESET_COUNTS, endedLiveRun: nullIfAbsent(text) }),
  }),
  "publish-pack": turned(
    record({ outcome: oneOf("published", "already-published"), packUid: slug, version: anyText }),
    ({ outcome, ...release }) => ({ result: outcome, ...release }),
  ),
  "offers-pack-release": record({ release: parsePackRelease }),
  "offers-set-pack-listed": outcomeAsResult("listed", "unlisted", "unchanged"),
  "offers-save-pack-listing": outcomeAsResult("saved", "unchanged"),
  "offers-set-pack-cover": turned(
    record({ outcome: oneOf("updated", "unchanged"), heroArt: nullOr(anyText) }),
    ({ heroArt }) => ({ heroArt }),
  ),
  "support-inbox": record({ inbox: rowsOf(parseSupportThreadView) }),
  "support-thread": (body: unknown, { ref }: OwnerOperationRequest<"support-thread">) =>
    record({ ref: oneOf(ref), messages: rowsOf(parseSupportMessageView) })(body),
  "support-reply": outcomeAsResult("replied"),
  "support-set-status": (body: unknown, { status }: OwnerOperationRequest<"support-set-status">) =>
    record({ outcome: oneOf("set"), status: oneOf(status) })(body) && { result: "set" as const, status },
} satisfies {
  /**
   * `satisfies` demands a row for every operation and gives each row the request of its own, yet
   * keeps the exact type of each row, from which `Replied` is derived. A plain annotation would
   * widen them all to `object`.
   */
  [Op in OwnerOperationName]: (body: unknown, request: OwnerOperationRequest<Op>) => object | undefined;
};

/**
 * Undefined stands for an unreadable reply, which readOwnerReply passes on separately, so it is no
 * part of a value.
 */
type Replied<Op extends OwnerOperationName> = Exclude<ReturnType<(typeof REPLIES)[Op]>, undefined>;

/** A lookup by id sends nothing and brings no account: the inspection that follows is the audited act. */
type LookupValue =
  | { op: "lookup-account"; result: { userId: string; kind: "uuid" } }
  | ({ op: "lookup-account-by-email" } & Replied<"lookup-account">);

/**
 * Builds one variant for each operation and joins them, so checking `op` narrows the other members
 * too. `lookup-account` is the exception, as its value may bear either of two names.
 */
export type OwnerValue<Name extends OwnerOperationName = OwnerOperationName> = {
  [Op in Name]: Op extends "lookup-account" ? LookupValue : { op: Op } & Replied<Op>;
}[Name];

/**
 * Check `ok` first: only then does the type give access to `value`, or to `code` and `message`.
 */
export type OwnerOperationResult<Name extends OwnerOperationName = OwnerOperationName> =
  | { ok: true; value: OwnerValue<Name> }
  | OwnerFailure;

/**
 * The name an operation has towards the service. It differs for the lookup alone: `lookup-account`
 * becomes `lookup-account-by-email`.
 */
export function wireName({ op }: OwnerOperationRequest): string {
  return op === "lookup-account" ? "lookup-account-by-email" : op;
}

/**
 * Undefined when the body does not have the shape that the operation expects; the caller has to
 * turn that into a failure.
 */
export function readOwnerReply(request: OwnerOperationRequest, body: unknown): OwnerValue | undefined {
  // TypeScript cannot tie the row to the request once both are unions. The cast holds because the
  // same `op` that chose the row belongs to the request.
  const read = REPLIES[request.op] as (body: unknown, request: OwnerOperationRequest) => object | undefined;
  const members = read(body, request);
  // The value bears the wire name, so a lookup that is read here comes out as
  // `lookup-account-by-email`, the second variant of `LookupValue`.
  return members && ({ op: wireName(request), ...members } as OwnerValue);
}

/**
 * The name is only passed on here; whether a sentence belongs to it is decided by the refusal
 * tables in failures.ts.
 */
export function errorNameOf(body: unknown): string | undefined {
  const name = memberOf(body, "error");
  return isText(name) ? name : undefined;
}
