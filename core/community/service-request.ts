/** What every route of the community service has in common. Nothing here throws, logs, or keeps anything. */
import type {
  AccountFailure,
  AccountOutcome,
  Ok,
  PublicOutcome,
  Refused,
  Said,
} from "../../common/community/outcomes.ts";
import { memberOf, oneOf, type Reader } from "../../common/readers.ts";
import { getCurrentAccessToken } from "../account/access-token.ts";
import { type HostedRequest, resolveEndpoint } from "../base/hosted-call.ts";
import { exchange, type Exchanged, type Reply } from "./exchange.ts";

const COMMUNITY_ENDPOINT_ENV_VAR = "HALVEK_COMMUNITY_URL";
const DEFAULT_TIMEOUT_MS = 15_000;

type Sent = Pick<HostedRequest, "bearer" | "bearerOptional" | "json" | "body" | "headers">;

/** The address is looked at first, then the token. */
export function callCommunity(path: string, sent: Sent = {}): Promise<Exchanged> {
  const endpoint = resolveEndpoint(process.env[COMMUNITY_ENDPOINT_ENV_VAR]);
  const headers = { accept: "application/json", ...sent.headers };
  return exchange(
    { ...sent, endpoint, path, headers, deadlineMs: 2 * DEFAULT_TIMEOUT_MS },
    DEFAULT_TIMEOUT_MS,
  );
}

/** For a person's own records: somebody signed out is asked to sign in, not told that the service is missing. */
export async function callSessionFirst(path: string, sent: Sent = {}): Promise<Exchanged> {
  const token = await getCurrentAccessToken().catch(() => undefined);
  if (!token) return { kind: token === null ? "signed-out" : "unreachable" };
  return callCommunity(path, { ...sent, bearer: () => token });
}

export function callAddressFirst(path: string, json: object): Promise<Exchanged> {
  return callCommunity(path, { json, bearer: getCurrentAccessToken });
}

export async function readAnonymously<Payload>(
  path: string,
  read: Reader<Payload>,
): Promise<PublicOutcome<Payload>> {
  return publicOutcome(await callCommunity(path), read);
}

/** A refused token does not take the list away: the person sees what somebody signed out would. */
export async function readWithOptionalBearer<Payload>(
  path: string,
  read: Reader<Payload>,
): Promise<PublicOutcome<Payload>> {
  let token: string | null = null;
  const reply = await callCommunity(path, {
    bearer: async () => (token = await getCurrentAccessToken()),
    bearerOptional: true,
  });
  const wasRefused = reply.kind === "reply" && reply.status === 401 && token !== null;
  return wasRefused ? readAnonymously(path, read) : publicOutcome(reply, read);
}

function publicOutcome<Payload>(reply: Exchanged, read: Reader<Payload>): PublicOutcome<Payload> {
  if (reply.kind === "not-configured") return reply;
  return reply.kind === "reply" && reply.status === 200 ? payloadOf(reply, read) : { kind: "unreachable" };
}

/** A status, the word for it, and the `error` that must come with it if only one will do. */
type RefusalRow<Word> = readonly [status: number, word: Word, error?: string];

export const ACCOUNT_NOT_ACTIVE = [403, "account-not-active", "account-not-active"] as const;

export function accountOutcome<Payload, const Word extends string = never>(
  reply: Exchanged,
  read: Reader<Payload>,
  refusals: readonly RefusalRow<Word>[] = [],
): AccountOutcome<Payload, Word> {
  if (reply.kind !== "reply") return reply;
  if (reply.status === 200) return payloadOf(reply, read);
  if (reply.status === 401) return { kind: "session-invalid" };
  const said = memberOf(reply.body, "error");
  const row = refusals.find(([status, , error = said]) => status === reply.status && error === said);
  return { kind: row?.[1] ?? "unreachable" } as Said<AccountFailure | Word>;
}

/** For the writes whose refusals the service names itself. */
export function refusableOutcome<Payload, Word extends string>(
  reply: Exchanged,
  read: Reader<Payload>,
  words: readonly Word[],
): Ok<Payload> | Refused<Word> {
  if (reply.kind !== "reply") return { kind: "refused", refusal: reply.kind };
  if (reply.status === 401) return { kind: "refused", refusal: "session-invalid" };
  if (reply.status !== 200)
    return { kind: "refused", refusal: oneOf(...words)(memberOf(reply.body, "error")) ?? "unreachable" };
  const payload = read(reply.body);
  return payload === undefined ? { kind: "refused", refusal: "unreachable" } : { kind: "ok", ...payload };
}

/** The answer to a write must also say `ok`. */
export function confirmed<Payload>(read: Reader<Payload>): Reader<Payload> {
  return (body) => (memberOf(body, "ok") === true ? read(body) : undefined);
}

function payloadOf<Payload>({ body }: Reply, read: Reader<Payload>): Ok<Payload> | Said<"bad-response"> {
  const payload = read(body);
  return payload === undefined ? { kind: "bad-response" } : { kind: "ok", ...payload };
}
