/** The text of a JSON frame, read as a reply or an event. Only the fields of its kind are kept. */
import { isSnowflake } from "../../../common/discord/ids.ts";
import { sanitiseDisplayText } from "../../../common/display-text.ts";
import { isMapping, isOneOf, isText } from "../../../common/unknown-values.ts";
import {
  type BridgeEvent,
  type BridgeEventBody,
  type BridgeReply,
  CAPTURE_ID,
  DISCORD_BRIDGE_ERROR_CODES,
  DISCORD_BRIDGE_MAX_JSON_FRAME_BYTES,
  EVENT_STATES,
  MAX_JOIN_SECRET_LENGTH,
  type Parsed,
} from "./protocol.ts";
import { isTextOf, isWholeIn, MAX_NAME, readAudioDevices, readFriends, readTokens } from "./readers.ts";

type Said = Readonly<Record<string, unknown>>;

/**
 * 4,294,967,295, the largest value of an unsigned 32-bit field, which is how audio frames carry
 * their times.
 */
const MAX_TIME_MS = 2 ** 32 - 1;

/**
 * A message is never a text itself, so a text from readMessage can only be a reason.
 */
export function parseBridgeLine(text: string): Parsed<BridgeReply | BridgeEvent> {
  const read = readMessage(text);
  return isText(read) ? { ok: false, reason: read } : { ok: true, value: read };
}

// From here on, a text in place of the message is the reason for rejecting it.

function readMessage(text: string): BridgeReply | BridgeEvent | string {
  // Counts UTF-8 bytes, not characters: an é counts as two.
  if (Buffer.byteLength(text) > DISCORD_BRIDGE_MAX_JSON_FRAME_BYTES)
    return "message exceeds the protocol limit";
  let said: unknown;
  try {
    said = JSON.parse(text);
  } catch {
    return "not JSON";
  }
  if (!isMapping(said)) return "not an object";
  if (said["type"] === "reply") return readReply(said);
  if (said["type"] !== "event") return "unknown message type";
  const body = readEvent(said);
  // The event body is built field by field in readEvent, so extra fields the program sent do not
  // get through.
  return isText(body) ? body : { type: "event", ...body };
}

/**
 * The result is only checked to be an object here. Its fields depend on the command, which this
 * function does not know, so they are left for the readers of each result.
 */
function readReply({ id, ok, result, error }: Said): BridgeReply | string {
  // Infinity means no upper limit; it is not itself a whole number and would be refused.
  if (!isWholeIn(id, 1, Infinity)) return "reply without a valid id";
  if (ok === true) return isMapping(result) ? { type: "reply", id, ok, result } : "reply without a result";
  if (ok !== false) return "reply without ok";
  // An error that is not an object is swapped for an empty one, so the next check refuses it for
  // its missing code instead of failing on the destructuring.
  const { code, message }: Said = isMapping(error) ? error : {};
  if (!isOneOf(DISCORD_BRIDGE_ERROR_CODES, code) || !isText(message)) return "reply with a malformed error";
  return { type: "reply", id, ok, error: { code, message } };
}

/**
 * Each case checks its fields and builds a new body. An event name not listed here gives a reason,
 * so a new event needs a case here as well as a type in the protocol.
 */
function readEvent(said: Said): BridgeEventBody | string {
  const { event, lobbyId, captureId, joinSecret } = said;
  switch (event) {
    case "tokens": {
      const tokens = readTokens(said["tokens"]);
      return tokens ? { event, tokens } : "tokens event with malformed tokens";
    }
    case "friends": {
      const friends = readFriends(said["friends"]);
      return friends ? { event, friends } : "friends event with malformed friends";
    }
    case "devices": {
      // Both lists are needed: if either is malformed, the whole event is refused.
      const [input, output] = [readAudioDevices(said["input"]), readAudioDevices(said["output"])];
      return input && output ? { event, input, output } : "devices event with malformed devices";
    }
    case "join":
      return isTextOf(joinSecret, 1, MAX_JOIN_SECRET_LENGTH)
        ? { event, joinSecret }
        : "join event with malformed secret";
    case "connection":
      // The one state event without an id, as it concerns the connection as a whole.
      return withState({ event }, EVENT_STATES.connection, said);
    case "lobby":
      if (!isSnowflake(lobbyId)) return "lobby event with malformed id";
      return withState({ event, lobbyId }, EVENT_STATES.lobby, said);
    case "call":
      if (!isSnowflake(lobbyId)) return "call event with malformed id";
      return withState({ event, lobbyId }, EVENT_STATES.call, said);
    case "capture":
      if (!isCaptureId(captureId)) return "capture event with malformed id";
      return withState({ event, captureId }, EVENT_STATES.capture, said);
    case "participant":
      return readParticipant(said);
    case "voice":
      return readVoice(said);
    case "captureGap":
      return readGap(said);
    default:
      return "unknown event";
  }
}

const isCaptureId = (value: unknown): value is string => isText(value) && CAPTURE_ID.test(value);

/**
 * The shared tail of the events that carry a state. The head holds what is already checked, and
 * its literal event name is kept in the type so that the result fits the right event.
 */
function withState<const Head extends { event: string }, const State>(
  head: Head,
  states: readonly State[],
  { state, error }: Said,
) {
  // The name in the reason comes from the head built above, not from the message, so the reason
  // stays one of our own texts.
  if (!isOneOf(states, state)) return `${head.event} event with unknown state`;
  // A missing error is fine and leaves the key out. Any other value, null included, must be a
  // known code.
  if (error === undefined) return { ...head, state };
  return isOneOf(DISCORD_BRIDGE_ERROR_CODES, error)
    ? { ...head, state, error }
    : `${head.event} event with unknown error`;
}

function readParticipant(said: Said): BridgeEventBody | string {
  // The defaults stand in only for missing names. A null is not replaced and is refused below as
  // malformed.
  const { lobbyId, userId, present, username: sentUsername = "", displayName: sentName = "" } = said;
  if (!isSnowflake(lobbyId)) return "participant event with malformed lobby";
  if (!isSnowflake(userId)) return "participant event with malformed user";
  if (typeof present !== "boolean") return "participant event without presence";
  if (!isTextOf(sentUsername, 0, MAX_NAME) || !isTextOf(sentName, 0, MAX_NAME))
    return "participant event with malformed name";
  // The length is checked on the name as sent, before cleaning, so an overlong name is refused and
  // not cut.
  const [username, displayName] = [sanitiseDisplayText(sentUsername), sanitiseDisplayText(sentName)];
  // An empty text spreads to nothing, so a name that is missing, or that cleaning emptied, leaves
  // no key at all. A listener can tell an unknown name by its absence.
  const names = { ...(username && { username }), ...(displayName && { displayName }) };
  return { event: "participant", lobbyId, userId, present, ...names };
}

function readVoice({ lobbyId, userId, muted, deafened, speaking }: Said): BridgeEventBody | string {
  if (!isSnowflake(lobbyId)) return "voice event with malformed lobby";
  if (!isSnowflake(userId)) return "voice event with malformed user";
  // All three must be sent each time; the event is a full state and not a change to the last one.
  if (typeof muted !== "boolean" || typeof deafened !== "boolean" || typeof speaking !== "boolean")
    return "voice event with malformed state";
  return { event: "voice", lobbyId, userId, muted, deafened, speaking };
}

function readGap({ captureId, userId, startedAtMs, endedAtMs, reason }: Said): BridgeEventBody | string {
  if (!isCaptureId(captureId)) return "gap event with malformed id";
  if (!isSnowflake(userId)) return "gap event with malformed user";
  // The first check makes the start a usable lower bound for the second. With a start of 500, an
  // end of 500 passes and 499 is refused.
  if (!isWholeIn(startedAtMs, 0, MAX_TIME_MS) || !isWholeIn(endedAtMs, startedAtMs, MAX_TIME_MS))
    return "gap event with malformed times";
  if (reason !== "overload" && reason !== "error") return "gap event with unknown reason";
  return { event: "captureGap", captureId, userId, startedAtMs, endedAtMs, reason };
}
