/*
 * Lists, reads, opens and changes a person's support threads. Input is checked locally first, then
 * each request goes through the session-first call, so a missing session is reported before a
 * missing service. Both writes share `write`, which returns the thread's reference or a refusal
 * word.
 */
import {
  isSupportBody,
  isSupportSubject,
  parseSupportMessages,
  parseSupportThreads,
  SERVER_REFUSALS,
  SUPPORT_ACTIONS,
  SUPPORT_REF_PATTERN,
  supportRef,
  type SupportThreadOutcome,
  type SupportThreadsOutcome,
  type SupportWriteOutcome,
} from "../../common/community/support.ts";
import { record } from "../../common/readers.ts";
import { isOneOf } from "../../common/unknown-values.ts";
import { accountOutcome, callSessionFirst, refusableOutcome } from "./service-request.ts";

const COMMUNITY_SUPPORT_PATH = "/community/support";
const COMMUNITY_SUPPORT_THREAD_PATH = "/community/support/thread";

export async function fetchSupportThreads(): Promise<SupportThreadsOutcome> {
  return accountOutcome(await callSessionFirst(COMMUNITY_SUPPORT_PATH), parseSupportThreads);
}

export async function fetchSupportThread(ref: string): Promise<SupportThreadOutcome> {
  if (!SUPPORT_REF_PATTERN.test(ref)) return { kind: "not-found" };
  // The reference travels in the query string, so it is encoded even though it has passed the
  // pattern.
  const reply = await callSessionFirst(`${COMMUNITY_SUPPORT_THREAD_PATH}?ref=${encodeURIComponent(ref)}`);
  return accountOutcome(reply, parseSupportMessages, [[404, "not-found"]]);
}

export async function openSupportThread(subject: string, body: string): Promise<SupportWriteOutcome> {
  if (!isSupportSubject(subject)) return { kind: "refused", refusal: "subject-invalid" };
  if (!isSupportBody(body)) return { kind: "refused", refusal: "body-invalid" };
  // Subject and body are sent without surrounding whitespace; the checks above see them untrimmed.
  return write(COMMUNITY_SUPPORT_PATH, { subject: subject.trim(), body: body.trim() });
}

export async function actOnSupportThread(
  ref: string,
  action: unknown,
  body: string,
): Promise<SupportWriteOutcome> {
  // An unknown action and a malformed reference share one refusal.
  if (!isOneOf(SUPPORT_ACTIONS, action) || !SUPPORT_REF_PATTERN.test(ref))
    return { kind: "refused", refusal: "not-found" };
  // Only a reply carries text. For the other actions `body` is neither checked nor sent.
  if (action !== "reply") return write(COMMUNITY_SUPPORT_THREAD_PATH, { ref, action });
  if (!isSupportBody(body)) return { kind: "refused", refusal: "body-invalid" };
  return write(COMMUNITY_SUPPORT_THREAD_PATH, { ref, action, body: body.trim() });
}

/**
 * A 200 whose body yields no valid `ref` is refused as "unreachable", as is an error word outside
 * `SERVER_REFUSALS`.
 */
async function write(path: string, json: object): Promise<SupportWriteOutcome> {
  return refusableOutcome(
    await callSessionFirst(path, { json }),
    record({ ref: supportRef }),
    SERVER_REFUSALS,
  );
}
