/** The table as a browser reaches it, for a player and for a Co-DM. */
import { isControlVerb, pressedConditionFrom } from "../../../../common/campaign/hosted/control-verbs.ts";
import type { RealtimeClient } from "../../../../common/campaign/hosted/ping-channel.ts";
import { type Exchange, tableOperations } from "../../../../common/campaign/hosted/table-operations.ts";
import {
  MEDIA_LINK_PATH,
  readRequest,
  TOKEN_CONTROLS_PATH,
} from "../../../../common/campaign/hosted/table-routes.ts";
import type { ControlPress, ParticipantStateDto } from "../../../../common/campaign/hosted/wire-types.ts";
import { everyRow, isAbsent, isHandle, isWhole } from "../../../../common/campaign/hosted/wire-values.ts";
import { isFilledText, isMapping } from "../../../../common/unknown-values.ts";
import {
  companionExchange,
  companionRequest,
  type CompanionTableTarget,
  OUT_OF_REACH,
  refusal,
} from "./companion-request.ts";
import { readMediaLink } from "./media-link.ts";
import { joinPingChannel } from "./ping-line.ts";
import type { Standing, TableClient, TableOutcome, TokenControls } from "./table-client.ts";

/**
 * Media may take far longer than the usual 15 seconds, and this limit runs until the last byte is
 * read.
 */
const MEDIA_LIMIT_MS = 180_000;

/**
 * Binds one table to the shared operations. They go through `exchange`, which checks the shape of
 * a JSON answer; media bytes take `companionRequest` directly, since there is no JSON to read.
 */
export function browserTableClient(
  target: CompanionTableTarget,
  realtime: () => Promise<RealtimeClient>,
): TableClient {
  const { sessionUid: session } = target;
  const exchange: Exchange = (request, shape) => companionExchange(target, request, shape);
  const table = tableOperations(exchange);
  return {
    standing: async () => standingOf(await table.guestState(session)),
    campaignSessionCurrentGeneration: () => table.currentGeneration(session),
    campaignSessionSnapshot: () => table.snapshot(session),
    campaignSessionListTiles: () => table.listTiles(session),
    campaignSessionMoveToken: (move) => table.moveToken(session, move),
    campaignSessionPostContribution: (contribution) => table.postContribution(session, contribution),
    campaignSessionReadControls: () => table.readControls(session),
    // A press that is not well formed is refused here, with the code "malformed_request" and
    // without a request being sent.
    campaignSessionInvokeControl: async (press) =>
      isWellFormed(press) ? table.invokeControl(session, press) : refusal("malformed_request"),
    async campaignSessionFetchMedia(media) {
      const answer = await companionRequest(target, readRequest("mediaBytes", { media }), MEDIA_LIMIT_MS);
      if (answer.outcome !== "ok") return answer;
      // The headers can arrive and the body still break off or run past the limit; that counts as
      // out of reach. An empty body is still a buffer, and passes as zero bytes.
      const bytes = await answer.value.arrayBuffer().catch(() => null);
      if (!bytes) return OUT_OF_REACH;
      const contentType = answer.value.headers.get("content-type");
      return { outcome: "ok", value: { body: new Uint8Array(bytes), ...(contentType && { contentType }) } };
    },
    // The base address goes along to the reader of the link, which the shape function alone would
    // not know.
    mediaAddress: (media) =>
      exchange({ method: "GET", path: MEDIA_LINK_PATH, query: { media } }, (answer) =>
        readMediaLink(answer, target.baseUrl),
      ),
    askKeepOpen: () => table.askKeepOpen(session),
    tokenControls: () =>
      exchange({ method: "GET", path: TOKEN_CONTROLS_PATH, query: {} }, tokenControlsFromWire),
    joinPings: (seat, listener) => joinPingChannel(realtime, session, seat, listener),
  };
}

/**
 * Also used by the desktop's client, so both give the page the same standing. A failed answer
 * passes through unchanged.
 */
export function standingOf(answer: TableOutcome<ParticipantStateDto>): TableOutcome<Standing> {
  if (answer.outcome !== "ok") return answer;
  const { state, rosterEpoch, audienceKey, closing } = answer.value;
  // Any state other than "playing" becomes "waiting". An audience key of "player:7" gives that key
  // as `chairKey` and `isOwner` false; "dm" gives null and true; any other key gives null and
  // false.
  const value = {
    state: state === "playing" ? state : ("waiting" as const),
    rosterEpoch,
    chairKey: audienceKey.startsWith("player:") ? audienceKey : null,
    isOwner: audienceKey === "dm",
    ...(closing && { closing }),
  };
  return { outcome: "ok", value };
}

/**
 * Null means that the answer could not be read, which `companionExchange` turns into a failure of
 * unknown form.
 */
function tokenControlsFromWire({ board, tokens: rows }: Record<string, unknown>): TokenControls | null {
  const tokens = everyRow(rows, (token) => {
    if (!isMapping(token)) return null;
    const { handle, col, row } = token;
    return isHandle(handle) && isWhole(col, 0) && isWhole(row, 0) ? { handle, col, row } : null;
  });
  if (!tokens) return null;
  // A missing board is a valid answer and keeps its tokens; a board that is present but malformed
  // fails the whole reading.
  if (isAbsent(board)) return { board: null, tokens };
  if (!isMapping(board)) return null;
  // Renamed because `rows` already stands for the list of tokens.
  const { cols, rows: lines } = board;
  return isWhole(cols, 1) && isWhole(lines, 1) ? { board: { cols, rows: lines }, tokens } : null;
}

/**
 * Checks a press before it leaves the browser. A condition must be readable for "add-condition"
 * and must be absent for every other verb, so a stray condition also fails.
 */
function isWellFormed({ verb, itemUid, controlRevision, clientOpUid, condition }: ControlPress): boolean {
  return (
    isControlVerb(verb) &&
    (isAbsent(itemUid) || isFilledText(itemUid)) &&
    isWhole(controlRevision, 1) &&
    isFilledText(clientOpUid) &&
    (verb === "add-condition" ? pressedConditionFrom(condition) !== null : isAbsent(condition))
  );
}
