/**
 * Deleting an account and exporting what it holds, through the store service. The page supplies nothing: the account is
 * the one that the token names, and the service works out the schedule. Worlds are no part of any of this.
 */
import type {
  DeletionCancelAnswer,
  DeletionRequestAnswer,
  DeletionStatusAnswer,
  LifecycleFailure,
} from "../../common/account/lifecycle.ts";
import { isFilledText, isMapping, isOneOf } from "../../common/unknown-values.ts";
import { hostedBytes, type HostedRequest, resolveEndpoint } from "../base/hosted-call.ts";
import { getCurrentAccessToken } from "./access-token.ts";
import { filledOrNull } from "./account-records.ts";

type Route = Pick<HostedRequest, "method" | "path" | "deadlineMs" | "maxBytes">;

/**
 * `satisfies` checks each entry against Route while `as const` keeps the literal values. The
 * export gets a minute instead of 20 seconds and may hold up to 268,435,456 bytes, since it
 * carries a whole document.
 */
const ROUTES = {
  status: { method: "GET", path: "/commerce/account/lifecycle", deadlineMs: 20_000 },
  request: { method: "POST", path: "/commerce/account/deletion/request", deadlineMs: 20_000 },
  cancel: { method: "POST", path: "/commerce/account/deletion/cancel", deadlineMs: 20_000 },
  export: {
    method: "GET",
    path: "/commerce/account/export",
    deadlineMs: 60_000,
    maxBytes: 256 * 1024 * 1024,
  },
} as const satisfies Record<string, Route>;

/**
 * For an answer with status 200 whose body is not what the operation needs, as opposed to a
 * service that could not be reached.
 */
const BAD_RESPONSE = { kind: "bad-response" } as const;

export async function fetchDeletionStatus(): Promise<DeletionStatusAnswer> {
  const answer = await call(ROUTES.status);
  if (answer.kind !== "ok") return failureOf(answer);
  const { accountStatus, graceDays, deletionRequestedAt, deletionScheduledFor } = answer.body;
  // The status and the number of days are required. The two dates are not: an absent one becomes
  // null and the answer still counts.
  if (!isFilledText(accountStatus) || typeof graceDays !== "number") return BAD_RESPONSE;
  return {
    kind: "ok",
    accountStatus,
    deletionRequestedAt: filledOrNull(deletionRequestedAt),
    deletionScheduledFor: filledOrNull(deletionScheduledFor),
    graceDays,
  };
}

export async function requestAccountDeletion(): Promise<DeletionRequestAnswer> {
  const answer = await call(ROUTES.request);
  // The refusals known here must be picked out before failureOf, which would turn a 409 or 403
  // into "unreachable". A 403 with any code but "email_unverified" reads as "not-permitted".
  if (answer.kind === "refused") {
    const { status, code } = answer;
    if (status === 409 && code === "owns_shared_worlds") return { kind: "owns-shared-worlds" };
    if (status === 409 && code === "platform_owner") return { kind: "platform-owner" };
    if (status === 403) return { kind: code === "email_unverified" ? "email-unverified" : "not-permitted" };
  }
  if (answer.kind !== "ok") return failureOf(answer);
  const { outcome, requestedAt, scheduledFor } = answer.body;
  // "already_scheduled" is a success too, so asking twice is no error and the caller still gets
  // the dates.
  if (!isOneOf(["scheduled", "already_scheduled"], outcome)) return BAD_RESPONSE;
  return {
    kind: "ok",
    outcome,
    requestedAt: filledOrNull(requestedAt),
    scheduledFor: filledOrNull(scheduledFor),
  };
}

export async function cancelAccountDeletion(): Promise<DeletionCancelAnswer> {
  const answer = await call(ROUTES.cancel);
  // A 409 with another code falls through to failureOf and ends as "unreachable".
  if (answer.kind === "refused" && answer.status === 409 && answer.code === "too_late")
    return { kind: "too-late" };
  if (answer.kind !== "ok") return failureOf(answer);
  const { outcome, accountStatus } = answer.body;
  if (!isOneOf(["cancelled", "not_pending"], outcome)) return BAD_RESPONSE;
  return { kind: "ok", outcome, accountStatus: filledOrNull(accountStatus) };
}

/** Only the envelope is looked at; the document is the service's. */
export async function fetchAccountExport(): Promise<{ kind: "ok"; json: string } | LifecycleFailure> {
  const answer = await call(ROUTES.export);
  if (answer.kind !== "ok") return failureOf(answer);
  if (typeof answer.body.schemaVersion !== "number") return BAD_RESPONSE;
  try {
    // Indented by two spaces, so the saved file can be read by a person.
    return { kind: "ok", json: JSON.stringify(answer.body, null, 2) };
  } catch {
    // Nested too deeply to be written out again.
    return BAD_RESPONSE;
  }
}

/**
 * The first ten characters of the ISO form are the day in UTC, which near midnight can differ from
 * the local day.
 */
export function accountExportFilename(now = new Date()): string {
  return `halvek-account-data-${now.toISOString().slice(0, 10)}.json`;
}

/**
 * `code` comes straight from the body of the refusal and may be missing or of any type, so callers
 * compare it with exact strings.
 */
interface Refused {
  readonly kind: "refused";
  readonly status: number;
  readonly code: unknown;
}

/**
 * Sends one route's request and sorts the outcome: a refusal keeps its status and code for the
 * operation to interpret, a success is parsed, and other kinds pass through unchanged.
 */
async function call(
  route: Route,
): Promise<{ kind: "ok"; body: Record<string, unknown> } | Refused | LifecycleFailure> {
  // `bearer` is given the reader, not a token, so no copy of the token is kept here.
  const outcome = await hostedBytes({
    ...route,
    endpoint: resolveEndpoint(process.env["HALVEK_COMMERCE_URL"]),
    bearer: getCurrentAccessToken,
    headers: { accept: "application/json" },
  });
  if (outcome.kind === "refused") {
    return {
      kind: "refused",
      status: outcome.status,
      code: isMapping(outcome.body) ? outcome.body.error : undefined,
    };
  }
  if (outcome.kind !== "answered") return { kind: outcome.kind };
  // Any other status that was not a refusal, such as 204, brings no usable body.
  if (outcome.status !== 200) return { kind: "unreachable" };
  try {
    const body: unknown = JSON.parse(outcome.value.toString("utf8"));
    return isMapping(body) ? { kind: "ok", body } : BAD_RESPONSE;
  } catch {
    // The body was not JSON at all. JSON of the wrong shape, such as a bare number, gets the same
    // answer above.
    return BAD_RESPONSE;
  }
}

/** A refusal that an operation does not know is nothing a person could act on. */
function failureOf(answer: Refused | LifecycleFailure): LifecycleFailure {
  if (answer.kind !== "refused") return answer;
  // 401 means that the token was not accepted and 404 that there is no such account. Anything
  // else, such as 500, becomes "unreachable".
  if (answer.status === 401) return { kind: "signed-out" };
  return { kind: answer.status === 404 ? "account-missing" : "unreachable" };
}
