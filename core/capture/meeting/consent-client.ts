/**
 * The service that records who agreed to a meeting's capture. `decide` names no account: the service takes it from the
 * token, so nobody, the host included, can decide for another. An answer that does not read is never a consent.
 */
import { CAPTURE_ID_PATTERN, isCaptureId } from "../../../common/capture/capture-wire.ts";
import {
  MEETING_CAPTURE_STATES,
  OWN_CONSENTS,
  type OwnConsent,
} from "../../../common/capture/meeting-wire.ts";
import { isUuid } from "../../../common/discord/ids.ts";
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
} from "../../../common/readers.ts";
import {
  contextBody,
  isServiceDiscordId,
  readDiscordLink,
  send,
  type ServerLobbyOptions,
} from "../../discord/voice/server-lobby-client.ts";

const CAPTURE_OPEN_PATH = "/discord/capture/open";
const CAPTURE_STATE_PATH = "/discord/capture/state";
const CAPTURE_CONSENT_PATH = "/discord/capture/consent";
const CAPTURE_READ_PATH = "/discord/capture/read";
const OWN_LINK_KEPT_MS = 60_000;

/**
 * A refusal with a code outside this list does not read as one, and reaches the caller as
 * `refused: null`.
 */
const CAPTURE_CONSENT_REFUSALS = [
  "malformed",
  "not-a-member",
  "world-not-hosted",
  "not-host",
  "capture-running",
  "no-capture",
  "capture-ended",
  "is-host",
] as const;
export type CaptureConsentRefusal = (typeof CAPTURE_CONSENT_REFUSALS)[number];

/** `refused` is null when there was no usable answer. */
export type CaptureTransportAnswer<Value> =
  | { ok: true; value: Value }
  | { ok: false; refused: CaptureConsentRefusal | null };

/**
 * The pattern demands a zone, since a time without one would be read as local. The parse then
 * catches what only looks like a time: month 13 fits the pattern but gives NaN.
 */
const time = where(
  matching(/^\d{4}-\d\d-\d\dT\d\d:\d\d:\d\d(\.\d+)?(Z|[+-]\d\d:\d\d)$/),
  (text) => !Number.isNaN(Date.parse(text)),
);
const discordId = where(anyText, isServiceDiscordId);
const version = wholeNumber(1, Number.MAX_SAFE_INTEGER);
/**
 * A change of state can be to "ended", while a capture inside a read must be in one of the
 * MEETING_CAPTURE_STATES.
 */
const anyState = oneOf(...MEETING_CAPTURE_STATES, "ended");
const readRefusal = record({ outcome: oneOf("refused"), code: oneOf(...CAPTURE_CONSENT_REFUSALS) });

/**
 * A row that contradicts itself does not read: whoever is removed has a time of removal and no
 * consent, and whoever is not has no such time. Account ids are put in lower case so that they
 * compare equal as keys.
 */
const readConsentRow = where(
  record({
    accountUid: turned(where(anyText, isUuid), (uid) => uid.toLowerCase()),
    granted: flag,
    decidedAt: time,
    removed: flag,
    removedAt: nullIfAbsent(time),
    verifiedDiscordUserId: nullOr(discordId),
  }),
  ({ granted, removed, removedAt }) => (removed ? !granted && removedAt !== null : removedAt === null),
);
export type CaptureConsentRow = ReadBy<typeof readConsentRow>;

const readCapture = record({
  captureId: matching(CAPTURE_ID_PATTERN),
  state: oneOf(...MEETING_CAPTURE_STATES),
  startedAt: anyText,
  isHost: flag,
  hostRole: nullOr(anyText),
  hostDiscordUserId: nullOr(discordId),
  hostAway: flag,
});

/**
 * Without a capture, `version` and `consents` are null and the counts are 0.
 */
export interface CaptureRead {
  role: string;
  serverNow: string;
  capture: ReadBy<typeof readCapture> | null;
  version: number | null;
  you: OwnConsent;
  agreedCount: number;
  withdrawnCount: number;
  agreedDiscordUserIds: string[];
  /** For the host alone. */
  consents: CaptureConsentRow[] | null;
}

/**
 * Read in two steps, because the standing is only required of an answer that has a capture.
 */
const readHead = record({ role: anyText, serverNow: time, capture: nullOr(readCapture) });
const readStanding = record({
  version,
  you: oneOf(...OWN_CONSENTS),
  agreedCount: wholeNumber(0),
  withdrawnCount: wholeNumber(0),
  agreedDiscordUserIds: listOf(discordId),
});

function parseCaptureRead(body: unknown): CaptureRead | undefined {
  const head = readHead(body);
  if (!head) return undefined;
  if (!head.capture)
    return {
      ...head,
      version: null,
      you: "not-yet",
      agreedCount: 0,
      withdrawnCount: 0,
      agreedDiscordUserIds: [],
      consents: null,
    };
  const standing = readStanding(body);
  // Null for anybody but the host, undefined for a host's list that does not read. The latter
  // spoils the whole read, so the host never gets one that silently lacks its consents.
  const consents = head.capture.isHost ? listOf(readConsentRow)(memberOf(body, "consents")) : null;
  return standing && consents !== undefined ? { ...head, ...standing, consents } : undefined;
}

/** Nothing here rejects. */
export interface CaptureConsentTransport {
  open(contextId: string, captureId: string): Promise<CaptureTransportAnswer<unknown>>;
  setState(captureId: string, state: ReadBy<typeof anyState>): Promise<CaptureTransportAnswer<unknown>>;
  decide(captureId: string, granted: boolean): Promise<CaptureTransportAnswer<{ version: number }>>;
  read(contextId: string): Promise<CaptureTransportAnswer<CaptureRead>>;
  /** The Discord user that the signed-in account has linked. */
  ownDiscordUserId(): Promise<string | null>;
}

export function captureConsentTransport(
  options?: ServerLobbyOptions,
): CaptureConsentTransport & { forgetIdentity(): void } {
  let ownLink: { id: string | null; askedAt: number } | null = null;
  let identity = 0;

  // A body that is false or null comes from an id that failed its check, and is refused here
  // without asking the service. Otherwise an answer is first tried as a refusal, and its value is
  // read only if it names the expected outcome.
  async function call<Value>(
    path: string,
    body: object | false | null,
    outcome: string,
    read: Reader<Value>,
  ): Promise<CaptureTransportAnswer<Value>> {
    if (!body) return { ok: false, refused: "malformed" };
    const parse = (answer: unknown): CaptureTransportAnswer<Value> | null => {
      const refusal = readRefusal(answer);
      if (refusal) return { ok: false, refused: refusal.code };
      const value = memberOf(answer, "outcome") === outcome ? read(answer) : undefined;
      return value === undefined ? null : { ok: true, value };
    };
    const answer = await send("POST", path, body, parse, options);
    // Whatever `send` reports other than "ok" becomes `refused: null`, so callers can tell a
    // refusal by the service from no usable answer.
    return answer.kind === "ok" ? answer.value : { ok: false, refused: null };
  }

  // The link is kept for a minute, counted from when it was asked for. Having no link is kept as
  // well, as null.
  async function ownDiscordUserId(): Promise<string | null> {
    const askedAt = performance.now();
    if (ownLink && askedAt - ownLink.askedAt < OWN_LINK_KEPT_MS) return ownLink.id;
    // Noted before the wait. If `forgetIdentity` runs meanwhile, the numbers differ, and the
    // answer about the former account is dropped and asked for again.
    const askedAs = identity;
    const answer = await readDiscordLink(options);
    // Another person's voice would be taken for the host's, and transcribed without their consent.
    if (askedAs !== identity) return ownDiscordUserId();
    // A failure is not kept, so the next call asks again.
    if (answer.kind !== "ok") return null;
    ownLink = { id: answer.value.linked ? answer.value.discordUserId : null, askedAt };
    return ownLink.id;
  }

  const meeting = (contextId: string) => contextBody({ product: "vodeziz-eviz", contextId });
  return {
    open(contextId, captureId) {
      const context = meeting(contextId);
      // The answer must name the same capture that was asked for. One about another capture does
      // not read, and so does not count as opened.
      const opened = record({ captureId: oneOf(captureId), state: anyState, startedAt: anyText });
      return call(
        CAPTURE_OPEN_PATH,
        context && isCaptureId(captureId) && { ...context, captureId },
        "opened",
        opened,
      );
    },
    setState: (captureId, state) =>
      call(
        CAPTURE_STATE_PATH,
        isCaptureId(captureId) && { captureId, state },
        "set",
        record({ state: anyState }),
      ),
    decide(captureId, granted) {
      // The service must repeat both the capture and the decision. An answer with `granted: true`
      // to a withdrawal does not read.
      const decided = record({
        captureId: oneOf(captureId),
        granted: oneOf(granted),
        decidedAt: time,
        version,
      });
      return call(CAPTURE_CONSENT_PATH, isCaptureId(captureId) && { captureId, granted }, "decided", decided);
    },
    read: (contextId) => call(CAPTURE_READ_PATH, meeting(contextId), "read", parseCaptureRead),
    ownDiscordUserId,
    // To be called when the signed-in account changes. Clearing the link drops what is stored, and
    // the new number keeps a lookup still under way from storing the old account's link
    // afterwards.
    forgetIdentity() {
      identity += 1;
      ownLink = null;
    },
  };
}
