/**
 * The two routes that carry proposals. Their one judgement is whether the service decided (`refused`, final) or not
 * (`unreachable`, still owed). Mixing the two up throws somebody's writing away, or repeats a settled answer for ever.
 */
import { ASK_AGAIN_LATER } from "../../../common/campaign/hosted/outcome-rule.ts";
import type { HostedSubmitOutcome } from "../../../common/collab/submission.ts";
import { isFilledText, isMapping, isText } from "../../../common/unknown-values.ts";
import type { Endpoint } from "../../base/hosted-call.ts";
import { type AuthorDirectory, readAuthorDirectory } from "../membership/author-directory.ts";
import {
  callVodezizEviz,
  JSON_REQUEST_LIMIT_MS,
  type ServiceAnswer,
  WHILE_IT_FLOWS,
  worldQuery,
} from "../session/service-call.ts";

export const PROPOSALS_ROUTE = "/vodeziz-eviz/proposals";
export const BINARIES_MISSING_CODE = "binaries-missing";
/** How long the service may be silent. A long listing on a slow line may take as long as it keeps coming. */
export const LIST_TIMEOUT_MS = 10_000;
const LONGEST_LISTING_MS = 10 * 60_000;
/** A listing holds every proposal of a world, each with two copies of its entries. */
const MAX_LISTING_BYTES = 256 * 1024 * 1024;
const NOT_A_DECISION = [401, 404, 405, ...ASK_AGAIN_LATER];

export interface HostedClientConfig {
  endpoint: Endpoint;
  /** Asked at each request. */
  accessToken: () => Promise<string | null>;
}

export type Unreachable = { outcome: "unreachable"; reason: string };
export type Refused = { outcome: "refused"; code: string; reason: string };
export type HostedListOutcome =
  | { outcome: "listed"; payloads: unknown[]; authors?: AuthorDirectory | null }
  | Refused
  | Unreachable;

export const unreachable = (reason: string): Unreachable => ({ outcome: "unreachable", reason });

/** A success that the route did not ask for comes from something in between, such as a hotel's sign-in page. */
export function isDecisionStatus(status: number): boolean {
  return status >= 300 && status < 500 && !NOT_A_DECISION.includes(status);
}

export async function submitHostedProposal(
  worldUid: string,
  changeSet: unknown,
  { endpoint, accessToken }: HostedClientConfig,
): Promise<HostedSubmitOutcome> {
  // The service would refuse a request without a world, and that would read as a decision about the work.
  if (worldUid === "") return unreachable("no collaboration world to submit to");
  const json = { worldUid, changeSet };
  const answer = await callVodezizEviz({
    endpoint,
    path: PROPOSALS_ROUTE,
    bearer: accessToken,
    json,
    ...WHILE_IT_FLOWS,
  });
  if (answer.kind !== "answer") return unanswered(answer, JSON_REQUEST_LIMIT_MS);
  if (answer.status !== 201 || answer.body === undefined) return unsuccessful(answer.status, answer.body);
  const changesetUid = isMapping(answer.body) && answer.body["delivered"];
  return isFilledText(changesetUid)
    ? { outcome: "delivered", changesetUid }
    : unreachable("the server accepted without naming the change set");
}

export async function listHostedProposals(
  worldUid: string,
  { endpoint, accessToken }: HostedClientConfig,
): Promise<HostedListOutcome> {
  if (worldUid === "") return unreachable("no collaboration world to list");
  const answer = await callVodezizEviz({
    endpoint,
    path: PROPOSALS_ROUTE + worldQuery(worldUid),
    bearer: accessToken,
    deadlineMs: LONGEST_LISTING_MS,
    silenceMs: LIST_TIMEOUT_MS,
    idleMs: LIST_TIMEOUT_MS,
    maxBytes: MAX_LISTING_BYTES,
  });
  if (answer.kind !== "answer") return unanswered(answer, LIST_TIMEOUT_MS);
  if (answer.status !== 200 || answer.body === undefined) return unsuccessful(answer.status, answer.body);
  const payloads = isMapping(answer.body) && answer.body["proposals"];
  return Array.isArray(payloads)
    ? { outcome: "listed", payloads, authors: readAuthorDirectory(answer.body) }
    : unreachable("the server listed proposals in a shape this client cannot read");
}

export function unanswered(answer: Exclude<ServiceAnswer, { kind: "answer" }>, limitMs: number): Unreachable {
  if (answer.kind === "signed-out") return unreachable("not signed in");
  if (answer.kind === "timeout") return unreachable(`the Vodeziz' Eviz did not answer within ${limitMs}ms`);
  return unreachable(answer.reason);
}

/** The service's own word for what went wrong. */
export function errorCodeOf(body: unknown): string | null {
  return isMapping(body) && isText(body["error"]) ? body["error"] : null;
}

function refusalFrom(body: unknown, status: number): Refused {
  const code = errorCodeOf(body);
  const reason = `the Vodeziz' Eviz refused (${status})`;
  return code === null
    ? { outcome: "refused", code: "malformed-refusal", reason: `${reason} without a code` }
    : { outcome: "refused", code, reason };
}

/** For an answer that is not the success that was asked for. */
export function unsuccessful(status: number, body: unknown): Refused | Unreachable {
  // A page that is no JSON never came from the one who decides, whatever its status.
  if (body === undefined) return unreachable(`unreadable answer (${status})`);
  const code = errorCodeOf(body);
  // Missing files mean "not yet": the next send uploads them again.
  if (code !== BINARIES_MISSING_CODE && isDecisionStatus(status)) return refusalFrom(body, status);
  return unreachable(`the Vodeziz' Eviz could not answer (${status})${code === null ? "" : `: ${code}`}`);
}
