/** The wire between the core and the Discord bridge program. `docs/discord-bridge.md` tells it in full. */
import type { AudioDevice } from "../../../common/discord/audio-devices.ts";
import type { DiscordFriend } from "../../../common/discord/friends.ts";

export const DISCORD_BRIDGE_PROTOCOL_VERSION = 5;
/**
 * For commands going to the program, counted in bytes with the closing newline.
 */
export const DISCORD_BRIDGE_MAX_LINE_BYTES = 65_536;
/**
 * For the payload of a JSON frame coming back, without its five header bytes.
 */
export const DISCORD_BRIDGE_MAX_JSON_FRAME_BYTES = 65_536;
/**
 * Leaves room for the longest chunk: 448,000 samples take 896,000 bytes, and the id with its
 * length byte and the fixed fields add at most 94.
 */
export const DISCORD_BRIDGE_MAX_AUDIO_FRAME_BYTES = 1_048_576;
export const DISCORD_AUDIO_SAMPLE_RATE = 16_000;
export const DISCORD_AUDIO_MAX_CHUNK_MS = 28_000;
export const MAX_JOIN_SECRET_LENGTH = 128;
/**
 * Letters, digits, underscore and hyphen, all of them ASCII. Without the global flag the pattern
 * keeps no position, so sharing it between callers is fine.
 */
export const CAPTURE_ID = /^[\w-]{1,64}$/;

/**
 * One list serves both the type below and the check on incoming messages. A code missing here
 * makes a reply malformed, and its command then ends in a timeout.
 */
export const DISCORD_BRIDGE_ERROR_CODES = [
  "sdk-unavailable",
  "not-configured",
  "protocol-mismatch",
  "auth-denied",
  "auth-failed",
  "offline",
  "invalid-token",
  "not-connected",
  "forbidden",
  "rate-limited",
  "not-found",
  "unsupported",
  "unknown-command",
  "bad-request",
  "internal",
] as const;
export type BridgeErrorCode = (typeof DISCORD_BRIDGE_ERROR_CODES)[number];

/** A grant. It never leaves the core but for the bridge program and the auth service. */
export interface DiscordTokens {
  readonly accessToken: string;
  readonly refreshToken: string;
  /** Milliseconds since the epoch. */
  readonly expiresAt: number;
  readonly scope: string;
}

export type ScopeSet = "presence" | "communications";

/**
 * Apart from its type, the fields are plain texts and numbers, because encodeCommand refuses
 * anything nested. That is why the party is three separate fields.
 */
export interface PresenceSet {
  readonly type: "presence.set";
  readonly details: string;
  readonly state: string;
  readonly joinSecret?: string;
  readonly partyId?: string;
  readonly partySize?: number;
  readonly partyMax?: number | undefined;
}

/**
 * Several types share a member where their fields are the same. Each value must stay a text,
 * number, boolean or undefined.
 */
export type BridgeCommand =
  | { type: "hello"; protocolVersion: number; applicationId: string }
  | { type: "shutdown" | "presence.clear" | "friends.list" | "devices.list" | "diag.audio" }
  | { type: "auth.begin" | "auth.authorize"; scopes: ScopeSet }
  | {
      type: "auth.restore";
      accessToken: string;
      refreshToken: string;
      expiresAt: number;
      /**
       * Either false or not sent at all, since an undefined field disappears when the command is
       * encoded.
       */
      allowRefresh?: false | undefined;
    }
  | { type: "auth.signOut"; revoke: boolean }
  | PresenceSet
  | { type: "friends.block" | "friends.unblock" | "invite.send"; userId: string }
  | { type: "lobby.join"; lobbySecret: string }
  | { type: "lobby.enter" | "lobby.leave" | "call.start" | "call.leave"; lobbyId: string }
  | { type: "call.setSelfMute"; lobbyId: string; muted: boolean }
  | { type: "call.setSelfDeaf"; lobbyId: string; deafened: boolean }
  | {
      type: "capture.start";
      lobbyId: string;
      captureId: string;
      maxChunkMs: number;
      hangoverMs: number;
      maxQueuedMs: number;
    }
  | { type: "capture.allow"; captureId: string; userId: string; allowed: boolean }
  | { type: "capture.stop"; captureId: string }
  | { type: "devices.setInput" | "devices.setOutput"; deviceId: string };

/**
 * Nothing about the fields is known yet; the result readers check them before use.
 */
export type BridgeResult = Readonly<Record<string, unknown>>;

/**
 * The id is that of the command being answered, and ok decides whether there is a result or an
 * error.
 */
export type BridgeReply = { type: "reply"; id: number } & (
  | { ok: true; result: BridgeResult }
  | { ok: false; error: { code: BridgeErrorCode; message: string } }
);

/**
 * The states accepted for each event. The types are derived from this table and the parser checks
 * against it, so a new state is added here alone.
 */
export const EVENT_STATES = {
  connection: ["ready", "reconnecting", "disconnected"],
  lobby: ["joined", "left", "failed"],
  call: ["joining", "connected", "reconnecting", "disconnected", "failed"],
  capture: ["active", "stopped", "failed"],
} as const;

/**
 * Picks the states of one kind, so a lobby event cannot be typed with a call's state.
 */
type StateEvent<Kind extends keyof typeof EVENT_STATES> = {
  event: Kind;
  state: (typeof EVENT_STATES)[Kind][number];
  error?: BridgeErrorCode;
};

export type BridgeEventBody =
  | { event: "tokens"; tokens: DiscordTokens }
  | StateEvent<"connection">
  | { event: "friends"; friends: DiscordFriend[] }
  | { event: "join"; joinSecret: string }
  | (StateEvent<"lobby"> & { lobbyId: string })
  | (StateEvent<"call"> & { lobbyId: string })
  | {
      event: "participant";
      lobbyId: string;
      userId: string;
      present: boolean;
      username?: string;
      displayName?: string;
    }
  | { event: "voice"; lobbyId: string; userId: string; muted: boolean; deafened: boolean; speaking: boolean }
  | (StateEvent<"capture"> & { captureId: string })
  | {
      event: "captureGap";
      captureId: string;
      userId: string;
      startedAtMs: number;
      endedAtMs: number;
      reason: "overload" | "error";
    }
  | { event: "devices"; input: AudioDevice[]; output: AudioDevice[] };

export type BridgeEvent = { type: "event" } & BridgeEventBody;

export interface BridgeAudioChunk {
  readonly captureId: string;
  readonly userId: string;
  /**
   * At least 1 in a parsed chunk, since the parser refuses 0.
   */
  readonly seq: number;
  /** On the capture's own clock, which starts with it. */
  readonly startedAtMs: number;
  /**
   * Never before the start in a parsed chunk, though it may equal it.
   */
  readonly endedAtMs: number;
  readonly sampleRate: number;
  /** The listener's to keep. */
  readonly samples: Int16Array;
  readonly localMicrophone: boolean;
  /** Cut because it grew too long, not at a pause. */
  readonly cutAtMaxLength: boolean;
}

/** A reason is always one of our own fixed texts, so it may be logged. */
export type Parsed<Value> = { ok: true; value: Value } | { ok: false; reason: string };

/** Throws for a command that cannot be one line. */
export function encodeCommand(id: number, command: BridgeCommand): string {
  // Objects, arrays and null are refused, as typeof gives "object" for all three. Undefined
  // passes, because JSON leaves such a field out.
  for (const [field, value] of Object.entries(command)) {
    if (!["string", "number", "boolean", "undefined"].includes(typeof value))
      throw new Error(`bridge commands are flat; '${field}' is not`);
  }
  const { type, ...fields } = command;
  // JSON escapes line breaks inside texts, so the only newline is the one that ends the command.
  // With id 7, a shutdown becomes {"id":7,"type":"shutdown"} and a newline.
  const line = `${JSON.stringify({ id, type, ...fields })}\n`;
  // Measured on the finished line, since escapes and non-ASCII characters make it longer than its
  // fields look.
  if (Buffer.byteLength(line) > DISCORD_BRIDGE_MAX_LINE_BYTES)
    throw new Error("bridge command exceeds the line limit");
  return line;
}
