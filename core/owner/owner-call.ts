/** What the calls to the owner service and to the store's owner routes share. */
import { errorNameOf, type OwnerOperationResult, readOwnerReply } from "../../common/owner/answers.ts";
import { changeUnconfirmed, type OwnerFailure, ownerFailure } from "../../common/owner/failures.ts";
import type { OwnerOperationName, OwnerOperationRequest } from "../../common/owner/operations.ts";
import { isTestBuild } from "../base/development-switches.ts";
import type { HostedRequest } from "../base/hosted-call.ts";
import { bakedPublicConfigOnly, type Environment } from "../base/public-config.ts";
import { exchange, type Reply } from "../community/exchange.ts";

const OWNER_TIMEOUT_MS = 60_000;
/** The answer comes once the whole speech model has been copied and verified. */
const STAGING_TIMEOUT_MS = 15 * 60_000;

/** They change nothing, whatever becomes of their answer. */
const READINGS: readonly OwnerOperationName[] = [
  "inspect-account",
  "lookup-account",
  "owner-check",
  "dictation-status",
  "community-overview",
  "community-programmes",
  "community-reset-preview",
  "offers-pack-release",
  "support-inbox",
  "support-thread",
];

/** In an installed build no variable on the person's computer can send the owner's token to another server. */
export function ownerEnvironment(): Readonly<Environment> {
  return isTestBuild() ? process.env : bakedPublicConfigOnly();
}

export function isSuccess({ status }: Reply): boolean {
  return status >= 200 && status < 300;
}

/** The refusals of the caller, which mean the same on every route. */
export function accessFailure({ status, body }: Reply): OwnerFailure | undefined {
  if (status === 401) return ownerFailure("unauthenticated");
  if (status !== 403) return undefined;
  return ownerFailure(errorNameOf(body) === "two_step_required" ? "two-step-required" : "forbidden");
}

export async function postOperation(
  operation: OwnerOperationRequest,
  request: Pick<HostedRequest, "endpoint" | "path" | "bearer" | "json">,
  failureOf: (reply: Reply) => OwnerFailure,
): Promise<OwnerOperationResult> {
  const deadlineMs = operation.op === "stage-dictation" ? STAGING_TIMEOUT_MS : OWNER_TIMEOUT_MS;
  const failed = READINGS.includes(operation.op) ? ownerFailure : changeUnconfirmed;
  const reply = await exchange({ ...request, deadlineMs });
  if (reply.kind !== "reply") return failed("network-unavailable");
  if (!isSuccess(reply)) return accessFailure(reply) ?? failureOf(reply);
  const value = readOwnerReply(operation, reply.body);
  return value ? { ok: true, value } : failed("operation-failed");
}
