/** Codes are exchanged, and grants renewed and revoked, at the auth service: it alone holds the client secret. */
import { isMapping } from "../../../common/unknown-values.ts";
import type { Environment } from "../../base/public-config.ts";
import type { DiscordTokens } from "../bridge/protocol.ts";
import { type AuthorizeResult, readTokens } from "../bridge/readers.ts";
import {
  type AuthServiceAnswer,
  callAuthService,
  DISCORD_AUTH_ENDPOINT_ENV_VAR,
} from "./auth-service-call.ts";

const KNOWN_ERROR_CODES = [
  "invalid-grant",
  "discord-unavailable",
  "not-configured",
  "unauthenticated",
  "bad-request",
] as const;
type Code = (typeof KNOWN_ERROR_CODES)[number];

const CODE_OF_STATUS: Readonly<Record<number, Code>> = {
  400: "bad-request",
  401: "unauthenticated",
  503: "not-configured",
};

export type DiscordAuthOutcome<Value> = AuthServiceAnswer<Value, Code>;

/** None of them throws. */
export interface TokenExchange {
  exchange(authorisation: AuthorizeResult): Promise<DiscordAuthOutcome<DiscordTokens>>;
  /** A refresh token works once. */
  refresh(refreshToken: string): Promise<DiscordAuthOutcome<DiscordTokens>>;
  revoke(refreshToken: string): Promise<DiscordAuthOutcome<true>>;
}

/** Without an auth service the bridge program does all this itself, which is for development only. */
export function discordAuthMode(env: Environment): "server-exchange" | "public-client" {
  return env[DISCORD_AUTH_ENDPOINT_ENV_VAR]?.trim() ? "server-exchange" : "public-client";
}

export function createTokenExchange(): TokenExchange {
  const statusFallback = (status: number) => CODE_OF_STATUS[status] ?? "discord-unavailable";
  const post = <Value>(path: string, json: object, parse: (body: unknown) => Value | null) =>
    callAuthService({ method: "POST", path, json }, parse, { known: KNOWN_ERROR_CODES, statusFallback });
  return {
    exchange: ({ code, codeVerifier, redirectUri }) =>
      post("/discord/token", { code, codeVerifier, redirectUri }, readTokens),
    refresh: (refreshToken) => post("/discord/refresh", { refreshToken }, readTokens),
    revoke: (token) =>
      post("/discord/revoke", { token }, (body) =>
        isMapping(body) && body["revoked"] === true ? true : null,
      ),
  };
}

/** The service's code, or else the kind of the outcome. */
export function failureOf(outcome: DiscordAuthOutcome<unknown>) {
  return outcome.kind === "error" ? outcome.code : outcome.kind;
}
