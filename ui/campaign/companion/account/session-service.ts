/**
 * The two places where a browser's sign-in is renewed. The session service stands beside the companion's page and keeps
 * the refresh token in a cookie that the page cannot read; where there is none, the sign-in service is asked directly.
 */
import { ASK_AGAIN_LATER } from "../../../../common/campaign/hosted/outcome-rule.ts";
import { isFilledText, isFiniteNumber, isMapping, isText } from "../../../../common/unknown-values.ts";
import { jsonOf } from "../client/companion-request.ts";

export interface BrowserIdentity {
  userId: string;
  email: string | null;
  emailVerified: boolean;
}

export interface HeldBrowserSession {
  accessToken: string;
  /** In seconds since the epoch. */
  expiresAt: number;
  identity: BrowserIdentity;
}

export interface SignInSession extends HeldBrowserSession {
  refreshToken: string;
}

export type SessionServiceAnswer =
  | { kind: "granted"; session: HeldBrowserSession }
  | { kind: "signed-out"; revoked: boolean }
  | { kind: "ended" | "absent" | "unavailable" };

export interface SignInService {
  url: string;
  publishableKey: string;
}

/** Relative to the page, so that the companion can be hosted under any path. */
export const SESSION_ROUTES = {
  refresh: "session/refresh",
  establish: "session/establish",
  signOut: "session/sign-out",
} as const;

export type SessionOperation = keyof typeof SESSION_ROUTES;

/** Longer than the time before its end at which a token is renewed. */
const LEAST_TOKEN_SECONDS = 120;

function post(send: typeof fetch, address: string, headers: Record<string, string>, body: object) {
  return send(address, {
    method: "POST",
    credentials: "same-origin",
    cache: "no-store",
    headers: { "content-type": "application/json", ...headers },
    body: JSON.stringify(body),
    signal: AbortSignal.timeout(20_000),
  }).catch(() => null);
}

/** `isPresent` when the answer was in the service's own words, and not a web server's "not found". */
export async function callSessionService(
  send: typeof fetch,
  operation: SessionOperation,
  request: object = {},
  token?: string,
): Promise<SessionServiceAnswer & { isPresent: boolean }> {
  const headers = { "x-halvek-session": "1", ...(token && { authorization: `Bearer ${token}` }) };
  const answer = await post(send, SESSION_ROUTES[operation], headers, request);
  const body = answer && (await jsonOf(answer));
  if (!answer || !isMapping(body)) return { kind: "absent", isPresent: false };
  const { error, ended, signedOut, revoked } = body;
  const session = grantedSessionFrom(body);
  const holdsNone = body["session"] === null;
  const isPresent = isText(error) || session !== null || holdsNone || signedOut === true;
  if (!answer.ok) {
    if (error === "session-ended") return { kind: "ended", isPresent };
    return {
      kind: error === "unavailable" || error === "not-configured" ? "unavailable" : "absent",
      isPresent,
    };
  }
  if (holdsNone)
    return ended === true ? { kind: "ended", isPresent } : { kind: "signed-out", revoked: false, isPresent };
  if (session) return { kind: "granted", session, isPresent };
  return operation === "signOut" && signedOut === true
    ? { kind: "signed-out", revoked: revoked === true, isPresent }
    : { kind: "absent", isPresent };
}

function identityFrom(user: unknown, isVerified: (user: Record<string, unknown>) => boolean) {
  if (!isMapping(user) || !isFilledText(user["id"])) return null;
  const email = isText(user["email"]) ? user["email"] : null;
  return { userId: user["id"], email, emailVerified: isVerified(user) };
}

function grantedSessionFrom(body: Record<string, unknown>): HeldBrowserSession | null {
  const { accessToken, expiresAt, user } = isMapping(body["session"]) ? body["session"] : body;
  const identity = identityFrom(user, ({ emailVerified }) => emailVerified === true);
  return identity && isFilledText(accessToken) && isFiniteNumber(expiresAt)
    ? { accessToken, expiresAt: endOfNewToken(expiresAt), identity }
    : null;
}

/** No service grants a token that is about to run out. Where it seems so, the clock of this device is ahead. */
const endOfNewToken = (expiresAt: number) => Math.max(expiresAt, Date.now() / 1000 + LEAST_TOKEN_SECONDS);

export function signInSessionFrom(answer: unknown): SignInSession | null {
  if (!isMapping(answer)) return null;
  const { access_token: accessToken, refresh_token: refreshToken, expires_at, expires_in } = answer;
  const identity = identityFrom(answer["user"], (user) => isFilledText(user["email_confirmed_at"]));
  const expiresAt = isFiniteNumber(expires_at)
    ? expires_at
    : isFiniteNumber(expires_in) && Date.now() / 1000 + expires_in;
  return identity && expiresAt !== false && isFilledText(accessToken) && isFilledText(refreshToken)
    ? { accessToken, refreshToken, expiresAt: endOfNewToken(expiresAt), identity }
    : null;
}

const authRoute = ({ url }: SignInService, route: string) => `${url.replace(/\/+$/, "")}/auth/v1/${route}`;

export async function refreshAtSignInService(
  send: typeof fetch,
  service: SignInService,
  refreshToken: string,
): Promise<SignInSession | "refused" | "unavailable"> {
  const address = authRoute(service, "token?grant_type=refresh_token");
  const answer = await post(
    send,
    address,
    { apikey: service.publishableKey },
    { refresh_token: refreshToken },
  );
  const body = answer && (await jsonOf(answer));
  // Neither "not now" nor the page of a proxy says anything about the sign-in.
  if (!body || answer.status >= 500 || ASK_AGAIN_LATER.includes(answer.status)) return "unavailable";
  return answer.ok ? (signInSessionFrom(body) ?? "unavailable") : "refused";
}

/** Ends this one sign-in; the person's other devices keep theirs. */
export async function signOutAtSignInService(send: typeof fetch, service: SignInService, token: string) {
  const headers = { apikey: service.publishableKey, authorization: `Bearer ${token}` };
  await post(send, authRoute(service, "logout?scope=local"), headers, {});
}
