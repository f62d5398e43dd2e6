/** One JSON request to the collaboration service. Each client reads the status and the body by its own rules. */
import { type HostedRequest, hostedJson, type UnreachableReason } from "../../base/hosted-call.ts";
import { resolveVodezizEvizEndpoint } from "./service-address.ts";

export const JSON_REQUEST_LIMIT_MS = 60_000;

/** For somebody's work, which may be large and their line slow: only a silence ends it. */
export const WHILE_IT_FLOWS = { deadlineMs: 24 * 60 * 60_000, silenceMs: JSON_REQUEST_LIMIT_MS };

export type ServiceCall = Omit<HostedRequest, "endpoint" | "deadlineMs"> &
  Partial<Pick<HostedRequest, "endpoint" | "deadlineMs">>;

export type ServiceAnswer =
  /** Any status. `body` is undefined when it was no JSON. */
  | { readonly kind: "answer"; readonly status: number; readonly body: unknown }
  | { readonly kind: "signed-out" }
  | { readonly kind: "timeout" }
  /** `reason` fits into a sentence, and names no address. */
  | { readonly kind: "failed"; readonly reason: string };

const TRANSPORT_REASONS: Record<Exclude<UnreachableReason, "timeout" | "unreadable">, string> = {
  network: "the connection failed",
  stalled: "the answer stopped halfway",
  redirected: "the server sent the request somewhere else",
  "too-large": "the answer was too large",
  cancelled: "the request was cancelled",
};

export async function callVodezizEviz(call: ServiceCall): Promise<ServiceAnswer> {
  const request = { endpoint: resolveVodezizEvizEndpoint(), deadlineMs: JSON_REQUEST_LIMIT_MS, ...call };
  const outcome = await hostedJson(request, (body) => ({ body }));
  if (outcome.kind === "answered") return { kind: "answer", status: outcome.status, ...outcome.value };
  if (outcome.kind === "refused") return { kind: "answer", status: outcome.status, body: outcome.body };
  if (outcome.kind === "signed-out") return outcome;
  if (outcome.kind === "not-configured") return { kind: "failed", reason: "no service address is set" };
  const { reason, status = 200 } = outcome;
  if (reason === "timeout") return { kind: "timeout" };
  if (reason === "unreadable") return { kind: "answer", status, body: undefined };
  return { kind: "failed", reason: TRANSPORT_REASONS[reason] };
}

export function worldQuery(worldUid: string): string {
  return `?world=${encodeURIComponent(worldUid)}`;
}
