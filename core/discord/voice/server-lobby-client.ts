/**
 * The auth service owns one Discord lobby a context, and makes its members equal the product's roster. No request here
 * names a member, a Discord user or a lobby, so none can let anybody in.
 */
import { isUuid } from "../../../common/discord/ids.ts";
import { type ProductContext, VOICE_PRODUCTS } from "../../../common/discord/voice.ts";
import { isMapping, isOneOf, isText } from "../../../common/unknown-values.ts";
import {
  type AuthServiceAnswer,
  type AuthServiceOptions,
  callAuthService,
} from "../link/auth-service-call.ts";
import type { ServerLobbyEnsureAnswer, ServerLobbySource } from "./voice-seams.ts";

const DISCORD_LINK_PATH = "/discord/link";
const DISCORD_LOBBY_SYNC_PATH = "/discord/lobby/sync";
const DISCORD_LOBBY_CLOSE_PATH = "/discord/lobby/close";

/**
 * A code outside this list is not passed on. The status then decides, as when a 403 with the error
 * "odd" becomes "not-admitted".
 */
const SERVER_LOBBY_ERROR_CODES = [
  "unauthenticated",
  "not-configured",
  "bad-request",
  "invalid-discord-token",
  "discord-identity-unavailable",
  "discord-account-in-use",
  "not-admitted",
  "rate-limited",
  "discord-unavailable",
  "unavailable",
] as const;
export type ServerLobbyErrorCode = (typeof SERVER_LOBBY_ERROR_CODES)[number];

/**
 * Used when the body names no known code. A status missing here counts as "discord-unavailable",
 * so a 204 reads as a passing failure and a join may be retried.
 */
const CODE_OF_STATUS: Readonly<Record<number, ServerLobbyErrorCode>> = {
  400: "bad-request",
  401: "unauthenticated",
  403: "not-admitted",
  429: "rate-limited",
  503: "unavailable",
};

/**
 * Sent only with `joined: false`. A reason outside this list makes `parseSync` refuse the whole
 * body, so a new one must be added here first.
 */
const SERVER_LOBBY_SYNC_REASONS = [
  "not-linked",
  "lobby-not-open",
  "context-ended",
  "discord-declined",
] as const;

export type ServerLobbyAnswer<Value> = AuthServiceAnswer<Value, ServerLobbyErrorCode>;
export type ServerLobbyOptions = AuthServiceOptions;

export type DiscordLinkState =
  | { readonly linked: false }
  | { readonly linked: true; readonly discordUserId: string; readonly linkedAt: string };

/**
 * Splitting on `joined` means that a lobby id can be read only after checking it, and that a
 * reason never accompanies a joined lobby.
 */
export type ServerLobbySyncState =
  | { readonly joined: true; readonly lobbyId: string }
  | {
      readonly joined: false;
      readonly lobbyId: null;
      readonly reason?: (typeof SERVER_LOBBY_SYNC_REASONS)[number];
    };

/** `parse` answers null for a body that it refuses. Never throws. */
export function send<Value>(
  method: "GET" | "POST" | "DELETE",
  path: string,
  payload: object | undefined,
  parse: (body: unknown) => Value | null,
  options?: ServerLobbyOptions,
): Promise<ServerLobbyAnswer<Value>> {
  const statusFallback = (status: number) => CODE_OF_STATUS[status] ?? "discord-unavailable";
  const codes = { known: SERVER_LOBBY_ERROR_CODES, statusFallback };
  return callAuthService({ method, path, json: payload }, parse, codes, options);
}

/** The service asks Discord whose the token is. */
export const linkDiscordAccount = (discordAccessToken: string, options?: ServerLobbyOptions) =>
  send("POST", DISCORD_LINK_PATH, { discordAccessToken }, parseLinkState, options);

/**
 * GET, POST and DELETE on this path share one parser, so each answers the link as it stands after
 * the request.
 */
export const readDiscordLink = (options?: ServerLobbyOptions) =>
  send("GET", DISCORD_LINK_PATH, undefined, parseLinkState, options);

export const unlinkDiscordAccount = (options?: ServerLobbyOptions) =>
  send("DELETE", DISCORD_LINK_PATH, undefined, parseLinkState, options);

export const syncServerLobby = (context: ProductContext, options?: ServerLobbyOptions) =>
  sendContext(DISCORD_LOBBY_SYNC_PATH, context, parseSync, options);

export const closeServerLobby = (context: ProductContext, options?: ServerLobbyOptions) =>
  sendContext(DISCORD_LOBBY_CLOSE_PATH, context, parseClose, options);

/**
 * Keeps no lobby between calls: each `ensure` syncs again. `close` drops its answer, so a refused
 * close looks the same to the caller as a successful one.
 */
export function serverLobbySource(options?: ServerLobbyOptions): ServerLobbySource {
  return {
    ensure: async (context) => ensureAnswerOf(await syncServerLobby(context, options)),
    async close(context) {
      await closeServerLobby(context, options);
    },
  };
}

/**
 * Narrows the answers to what a join acts on. "unreachable" lets the episode retry, while the
 * other two reasons end it. "not-available" also makes `withLinkedAccount` doubt the link, so an
 * ended context is told as "not-admitted" instead.
 */
function ensureAnswerOf(answer: ServerLobbyAnswer<ServerLobbySyncState>): ServerLobbyEnsureAnswer {
  if (answer.kind === "ok") {
    const { value } = answer;
    if (value.joined) return { ok: true, lobbyId: value.lobbyId };
    return { ok: false, reason: value.reason === "context-ended" ? "not-admitted" : "not-available" };
  }
  if (answer.kind === "error" && answer.code === "not-admitted") return { ok: false, reason: "not-admitted" };
  // A bad response, a missing configuration and lasting error codes such as "bad-request" all end
  // up as "not-available".
  return { ok: false, reason: isPassingFailure(answer) ? "unreachable" : "not-available" };
}

/** Asking again later may well succeed. */
export function isPassingFailure(answer: ServerLobbyAnswer<unknown>): boolean {
  // Of the answers without a code, only "unreachable" passes. A malformed body or an absent
  // configuration would be the same on the next try.
  if (answer.kind !== "error") return answer.kind === "unreachable";
  return ["rate-limited", "discord-unavailable", "unavailable"].includes(answer.code);
}

/** A context as it goes over the wire; null for one that the service would refuse. */
export function contextBody({ product, contextId }: ProductContext): ProductContext | null {
  // The product is checked at run time too, whatever its type promises. Lower-casing gives one
  // world the same id on the wire however its letters were written.
  const isSound = isOneOf(VOICE_PRODUCTS, product) && isUuid(contextId);
  return isSound ? { product, contextId: contextId.toLowerCase() } : null;
}

async function sendContext<Value>(
  path: string,
  context: ProductContext,
  parse: (body: unknown) => Value | null,
  options: ServerLobbyOptions | undefined,
): Promise<ServerLobbyAnswer<Value>> {
  const body = contextBody(context);
  // An unsound context gets the same code as a 400 from the service, without a request, so callers
  // handle both alike. To a join it means "not-available".
  return body ? send("POST", path, body, parse, options) : { kind: "error", code: "bad-request" };
}

/** The service is stricter about ids than the bridge program. */
export function isServiceDiscordId(value: unknown): value is string {
  // 17 to 20 digits without a leading zero: "900000000000000001" has 18 and passes. It must stay
  // text, since a number would lose its last digits.
  return isText(value) && /^[1-9][0-9]{16,19}$/.test(value);
}

function parseLinkState(body: unknown): DiscordLinkState | null {
  if (!isMapping(body)) return null;
  const { linked, discordUserId, linkedAt } = body;
  if (linked === false) return { linked };
  // A linked state needs both fields, or the whole body is refused. `linkedAt` is checked as text,
  // not as a date.
  const isWhole = linked === true && isServiceDiscordId(discordUserId) && isText(linkedAt);
  return isWhole ? { linked, discordUserId, linkedAt } : null;
}

/**
 * Contradictions are refused, not repaired: a joined lobby with a reason gives null and so
 * "bad-response". Fields are picked one by one, so extra ones in the body go no further.
 */
function parseSync(body: unknown): ServerLobbySyncState | null {
  if (!isMapping(body)) return null;
  const { joined, lobbyId, reason } = body;
  if (joined === true)
    return isServiceDiscordId(lobbyId) && reason === undefined ? { joined, lobbyId } : null;
  // The id must be present as null. A body that merely omits it is refused.
  if (joined !== false || lobbyId !== null) return null;
  if (reason === undefined) return { joined, lobbyId };
  return isOneOf(SERVER_LOBBY_SYNC_REASONS, reason) ? { joined, lobbyId, reason } : null;
}

/**
 * `closed: false` is a valid answer, not a failure; only a missing or non-boolean value is
 * refused.
 */
function parseClose(body: unknown): { closed: boolean } | null {
  return isMapping(body) && typeof body["closed"] === "boolean" ? { closed: body["closed"] } : null;
}
