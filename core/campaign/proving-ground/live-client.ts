/** The client of live play-test tables. It keeps nothing between calls, repeats nothing, and never throws. */
import { randomUUID } from "node:crypto";

import {
  isCursor,
  PROVING_GROUND_LIVE_PATHS as PATHS,
  type ProvingGroundLiveAnswer,
} from "../../../common/campaign/proving-ground/live-calls.ts";
import { isUuid } from "../../../common/discord/ids.ts";
import { hasText, isMapping, isText, textsOf } from "../../../common/unknown-values.ts";
import { type Endpoint, hostedJson } from "../../base/hosted-call.ts";

export interface LiveClientConfig {
  endpoint: Endpoint;
  /**
   * Handed on as a function, not as a token, so that it can be asked anew for each request. Null
   * ends as "signed-out".
   */
  accessToken: () => Promise<string | null>;
}

const DEADLINE_MS = 30_000;
const LONGEST_TITLE = 200;
/**
 * Lets a short code such as "seat-taken" through, but no prose or markup, which becomes
 * "unavailable".
 */
const ERROR_WORD = /^[a-z_-]{1,40}$/;

const failed = (error: string): ProvingGroundLiveAnswer => ({ ok: false, error });
/**
 * Returned before any request is made. All handlers share this one object, so a caller must not
 * change it.
 */
const MALFORMED = failed("malformed_request");

export function provingGroundLiveHandlers({ endpoint, accessToken }: LiveClientConfig) {
  async function call(path: string, json?: object): Promise<ProvingGroundLiveAnswer> {
    const request = { endpoint, path, json, bearer: accessToken, deadlineMs: DEADLINE_MS };
    // An answer that is no mapping is turned into null and counts as a failure, even with status
    // 200.
    const outcome = await hostedJson(request, (answer) => (isMapping(answer) ? answer : null));
    if (outcome.kind === "answered") return { ok: true, value: outcome.value };
    // Without a status no server answered, hence "offline". With one, something answered but gave
    // nothing usable.
    if (outcome.kind === "unreachable")
      return failed(outcome.status === undefined ? "offline" : "unavailable");
    // The remaining kinds serve as error words themselves, such as "not-configured".
    if (outcome.kind !== "refused") return failed(outcome.kind);
    const { error } = textsOf(outcome.body, "error");
    return failed(ERROR_WORD.test(error) ? error : "unavailable");
  }

  return {
    // Trimming comes before cutting, so that leading blanks use up none of the 200 characters.
    open: async (title: unknown) =>
      hasText(title) ? call(PATHS.open, { title: title.trim().slice(0, LONGEST_TITLE) }) : MALFORMED,
    join: async (inviteCode: unknown, seat: unknown) =>
      isText(inviteCode) && isText(seat) ? call(PATHS.join, { inviteCode, seat }) : MALFORMED,
    publish: async (tableUid: unknown, snapshot: unknown) =>
      isUuid(tableUid) && isMapping(snapshot) ? call(PATHS.publish, { tableUid, snapshot }) : MALFORMED,
    // Both values go into the query string unescaped, so these checks are what keeps a further
    // parameter out of it.
    read: async (tableUid: unknown, since: unknown) =>
      isUuid(tableUid) && isCursor(since)
        ? call(`${PATHS.read}?table=${tableUid}&since=${since}`)
        : MALFORMED,
    // A caller's own UUID passes unchanged, so a repeated act can carry the same one. Anything
    // else is replaced by a fresh UUID, different on every call.
    act: async (tableUid: unknown, body: unknown, clientOp: unknown) =>
      isUuid(tableUid) && isText(body)
        ? call(PATHS.act, { tableUid, clientOp: isUuid(clientOp) ? clientOp : randomUUID(), body })
        : MALFORMED,
    pull: async (tableUid: unknown, done: unknown) =>
      isUuid(tableUid) && isCursor(done) ? call(PATHS.pull, { tableUid, done }) : MALFORMED,
    leave: async (tableUid: unknown) => (isUuid(tableUid) ? call(PATHS.leave, { tableUid }) : MALFORMED),
  };
}
