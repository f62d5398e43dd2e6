/** The records inside results and events. Each reader answers the whole record, its names cleaned, or null. */
import { type AudioDevice, MAX_AUDIO_DEVICE_NAME } from "../../../common/discord/audio-devices.ts";
import {
  DISCORD_RELATIONSHIPS,
  type DiscordFriend,
  FRIEND_STATUSES,
} from "../../../common/discord/friends.ts";
import { isSnowflake } from "../../../common/discord/ids.ts";
import type { DiscordUser } from "../../../common/discord/link.ts";
import { sanitiseDisplayText } from "../../../common/display-text.ts";
import { isFilledText, isMapping, isOneOf, isText } from "../../../common/unknown-values.ts";
import type { BridgeResult, DiscordTokens } from "./protocol.ts";

export const MAX_NAME = 64;
const MAX_FRIENDS = 2000;
const MAX_AUDIO_DEVICES = 64;
const MAX_AUDIO_DEVICE_ID_BYTES = 512;

/**
 * Both bounds are included. Length counts UTF-16 units, so most emoji count as two.
 */
export const isTextOf = (value: unknown, least: number, most: number): value is string =>
  isText(value) && value.length >= least && value.length <= most;

/**
 * Fractions, NaN and both infinities fail as values, yet an infinity may be given as a bound to
 * mean no limit.
 */
export const isWholeIn = (value: unknown, least: number, most: number): value is number =>
  typeof value === "number" && Number.isInteger(value) && value >= least && value <= most;

export function isAudioDeviceId(value: unknown): value is string {
  // The limit is in bytes, so an id with non-ASCII characters may hold fewer than 512 of them.
  if (!isFilledText(value) || Buffer.byteLength(value) > MAX_AUDIO_DEVICE_ID_BYTES) return false;
  // Refuses the control characters below the space, such as a tab or line break. The id is checked
  // but never cleaned, because it must go back to the program unchanged.
  return value.split("").every((character) => character >= " ");
}

export function readTokens(value: unknown): DiscordTokens | null {
  if (!isMapping(value)) return null;
  const { accessToken, refreshToken, expiresAt, scope } = value;
  if (!isFilledText(accessToken) || !isFilledText(refreshToken) || !isText(scope)) return null;
  // Any positive, finite time will do. One already past is accepted too, so whether the grant has
  // expired is for the caller to decide.
  const expires = typeof expiresAt === "number" && Number.isFinite(expiresAt) && expiresAt > 0;
  return expires ? { accessToken, refreshToken, expiresAt, scope } : null;
}

function readUser(value: unknown): DiscordUser | null {
  if (!isMapping(value)) return null;
  const { id, username: sent, displayName } = value;
  // The username must have at least one character, while the display name may be empty but not
  // missing.
  if (!isSnowflake(id) || !isTextOf(sent, 1, MAX_NAME) || !isTextOf(displayName, 0, MAX_NAME)) return null;
  const username = sanitiseDisplayText(sent);
  // A username that cleaning empties refuses the user, as there would be nothing to show. An empty
  // display name falls back to the cleaned username.
  return username === "" ? null : { id, username, displayName: sanitiseDisplayText(displayName) || username };
}

function readFriend(value: unknown): DiscordFriend | null {
  const user = readUser(value);
  if (!user || !isMapping(value)) return null;
  const { status, relationship } = value;
  if (!isOneOf(DISCORD_RELATIONSHIPS, relationship)) return null;
  // An unknown status is softened to "unknown", but an unknown relationship has already refused
  // the friend, and with it the whole list.
  return { ...user, status: isOneOf(FRIEND_STATUSES, status) ? status : "unknown", relationship };
}

function readAudioDevice(value: unknown): AudioDevice | null {
  if (!isMapping(value)) return null;
  const { id, name, isDefault } = value;
  if (!isAudioDeviceId(id) || !isText(name) || typeof isDefault !== "boolean") return null;
  // Cut twice: first to double the limit, so that cleaning has bounded work and some room for what
  // it removes, then to the limit itself.
  const cleaned = sanitiseDisplayText(name.slice(0, 2 * MAX_AUDIO_DEVICE_NAME)).slice(
    0,
    MAX_AUDIO_DEVICE_NAME,
  );
  return { id, name: cleaned || "Unnamed device", isDefault };
}

/** One bad row spoils the list. */
function readList<Row>(value: unknown, most: number, readRow: (row: unknown) => Row | null): Row[] | null {
  // The size is checked before any row is read, so an overlong list is refused and not shortened.
  if (!Array.isArray(value) || value.length > most) return null;
  const rows = value.map(readRow).filter((row) => row !== null);
  // Bad rows are filtered out and then missed in the count: three rows with one bad leave two, and
  // 2 is not 3, so the answer is null.
  return rows.length === value.length ? rows : null;
}

export const readFriends = (value: unknown) => readList(value, MAX_FRIENDS, readFriend);
export const readAudioDevices = (value: unknown) => readList(value, MAX_AUDIO_DEVICES, readAudioDevice);

export interface HelloResult {
  readonly protocolVersion: number;
  readonly bridgeVersion: string;
  readonly sdk: { state: "available"; version: string } | { state: "unavailable"; reason: string };
  readonly simulated: boolean;
}

/**
 * Checks the shape and not the version: any whole number passes, and a mismatch is left for the
 * caller to notice.
 */
export function readHelloResult(result: BridgeResult): HelloResult | null {
  const { protocolVersion, bridgeVersion, sdk, simulated = false } = result;
  if (!isWholeIn(protocolVersion, -Infinity, Infinity) || !isFilledText(bridgeVersion)) return null;
  if (!isMapping(sdk) || typeof simulated !== "boolean") return null;
  const { state, version, reason } = sdk;
  const hello = { protocolVersion, bridgeVersion, simulated };
  // The state decides which companion is needed, a version when available or a reason when not.
  // Either one without its companion makes the hello malformed.
  if (state === "available" && isText(version)) return { ...hello, sdk: { state, version } };
  return state === "unavailable" && isText(reason) ? { ...hello, sdk: { state, reason } } : null;
}

export function readAuthResult(result: BridgeResult): { user: DiscordUser; tokens?: DiscordTokens } | null {
  const user = readUser(result["user"]);
  if (!user) return null;
  // Missing tokens are fine and leave the key out. Tokens that are present but malformed make the
  // whole result null, not a user without tokens.
  if (result["tokens"] === undefined) return { user };
  const tokens = readTokens(result["tokens"]);
  return tokens && { user, tokens };
}

export interface AuthorizeResult {
  readonly code: string;
  readonly codeVerifier: string;
  readonly redirectUri: string;
}

export function readAuthorizeResult({
  code,
  codeVerifier,
  redirectUri,
}: BridgeResult): AuthorizeResult | null {
  if (!isTextOf(code, 1, 512) || !isTextOf(redirectUri, 1, 256) || !isText(codeVerifier)) return null;
  // The verifier must be 43 to 128 characters that need no escaping in a URL, the form PKCE
  // demands.
  return /^[\w.~-]{43,128}$/.test(codeVerifier) ? { code, codeVerifier, redirectUri } : null;
}

export function readLobbyJoinResult({ lobbyId }: BridgeResult): { lobbyId: string } | null {
  return isSnowflake(lobbyId) ? { lobbyId } : null;
}

/** No device is said with null; a missing field is malformed. */
export function readSetDeviceResult({ current }: BridgeResult): { current: AudioDevice | null } | null {
  // Null comes back both for a null and for a malformed device, so the next line looks at the raw
  // value to tell them apart.
  const device = readAudioDevice(current);
  return device || current === null ? { current: device } : null;
}

export function readAudioDeviceList(result: BridgeResult) {
  const input = readAudioDevices(result["input"]);
  const output = readAudioDevices(result["output"]);
  // Wrapped in an object so that no chosen device, { current: null }, differs from a malformed
  // one, which is a bare null. The check below refuses only the second.
  const microphone = readSetDeviceResult({ current: result["currentInput"] });
  const speakers = readSetDeviceResult({ current: result["currentOutput"] });
  if (!input || !output || !microphone || !speakers) return null;
  return { input, output, currentInput: microphone.current, currentOutput: speakers.current };
}
