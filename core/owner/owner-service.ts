/** The one path to the owner service. It decides on every operation; nothing here grants anything, and nothing throws. */
import { errorNameOf, type OwnerOperationResult, wireName } from "../../common/owner/answers.ts";
import {
  communityRefusal,
  type OwnerErrorCode,
  type OwnerFailure,
  ownerFailure,
  supportRefusal,
} from "../../common/owner/failures.ts";
import { type OwnerOperationName, validateOperation } from "../../common/owner/operations.ts";
import { getCurrentAccessToken } from "../account/access-token.ts";
import { type Endpoint, resolveEndpoint } from "../base/hosted-call.ts";
import type { Reply } from "../community/exchange.ts";
import { ownerEnvironment, postOperation } from "./owner-call.ts";
import type { PackFiles } from "./pack-files.ts";
import { isStoreOperation, performStoreOperation } from "./pack-publishing.ts";

/**
 * Consulted last by `failureFor`, once the community and support families have had their say. A
 * status without a row becomes `operation-failed`.
 */
const CODE_OF_STATUS: Readonly<Record<number, OwnerErrorCode>> = {
  400: "validation-failed",
  404: "subject-not-found",
  405: "unsupported",
  409: "dictation-changed",
  503: "authority-unavailable",
};

/** The variable holds the whole address that requests are posted to. */
function resolveOwnerEndpoint(): Endpoint {
  return resolveEndpoint(ownerEnvironment()["HALVEK_OWNER_CONTROL_PLANE_URL"], { keep: "whole" });
}

export async function performOwnerOperation(
  request: unknown,
  given: { packFiles?: PackFiles; accessToken?: string } = {},
): Promise<OwnerOperationResult> {
  const operation = validateOperation(request);
  if (!operation) return ownerFailure("validation-failed");
  const endpoint = resolveOwnerEndpoint();
  if (!endpoint.ok) return ownerFailure("not-configured");
  // The gate hands in its own token, so the answer belongs to the token whose digest it remembers.
  // Otherwise null means that nobody is signed in, and undefined that the token could not be read;
  // the next line keeps the two apart.
  const token = given.accessToken ?? (await getCurrentAccessToken().catch(() => undefined));
  if (!token) return ownerFailure(token === null ? "unauthenticated" : "network-unavailable");

  if (isStoreOperation(operation)) return performStoreOperation(operation, token, given.packFiles);
  // A uuid is already the user id that a lookup would find, so it is echoed without a request. The
  // answer does not show that such an account exists.
  if (operation.op === "lookup-account" && operation.kind === "uuid") {
    return { ok: true, value: { op: operation.op, result: { userId: operation.value, kind: "uuid" } } };
  }
  const json =
    operation.op === "lookup-account" ? { op: wireName(operation), email: operation.value } : operation;
  return postOperation(operation, { endpoint, bearer: () => token, json }, (reply) =>
    failureFor(reply, operation.op),
  );
}

/**
 * Runs only after `accessFailure` has taken 401 and 403. The order matters: for
 * `community-overview`, a 503 with `community_not_configured` gives `not-configured`, while a 503
 * with another error falls through to the table and gives `authority-unavailable`.
 */
function failureFor({ status, body }: Reply, op: OwnerOperationName): OwnerFailure {
  const error = errorNameOf(body);
  const [family] = op.split("-");
  const hasOwnWords = family === "community" || family === "support";
  const isUnconfigured =
    error === "dictation_not_configured" || (hasOwnWords && error === `${family}_not_configured`);
  if (status === 503 && isUnconfigured) return ownerFailure("not-configured");
  // These statuses must be caught before the table, which would turn a community 409 into
  // `dictation-changed`.
  if (family === "community" && [400, 404, 409].includes(status)) return communityRefusal(error);
  if (family === "support" && [400, 404].includes(status)) return supportRefusal(error);
  return ownerFailure(CODE_OF_STATUS[status] ?? "operation-failed");
}
