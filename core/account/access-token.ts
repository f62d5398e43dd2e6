/**
 * The only readers of the credential that hosted clients send. Read it at the moment of use and keep no copy: a copy
 * would outlive a sign-out.
 *
 * Null means that nobody is signed in. They throw when that cannot be told, as after a line was cut while the token ran
 * out: then the service "could not be reached". What they throw quotes nothing, for that is how a token gets into a log.
 */
import { isFilledText } from "../../common/unknown-values.ts";
import { requireClient } from "./client-check.ts";
import { noAnswer } from "./service-transport.ts";
import { type AuthClient, readSession } from "./sign-in-client.ts";

/** The account that the service itself named for exactly this token. */
export interface AuthActivation {
  readonly accountId: string;
  readonly accessToken: string;
}

export interface AuthenticatedSessionSnapshot {
  readonly accountUid: string;
  readonly accessToken: string;
}

/** Renewed when it is due, but not verified: the service that receives it does that. */
export function getCurrentAccessToken(): Promise<string | null> {
  return withAccessToken(async (accessToken) => accessToken);
}

/** Costs one request. The session is read once, or a renewal could pair one token with another's account. */
export function readAuthActivation(): Promise<AuthActivation | null> {
  return withAccessToken(async (accessToken, client) => {
    const { data, error } = await client.auth.getUser(accessToken);
    const { status = 0 } = error ?? {};
    const isRefused = status >= 400 && status < 500;
    if (error && !isRefused) throw error;
    const accountId = data.user?.id;
    return isFilledText(accountId) ? { accountId, accessToken } : null;
  });
}

export async function getCurrentAuthenticatedSessionSnapshot(): Promise<AuthenticatedSessionSnapshot | null> {
  const activation = await readAuthActivation();
  return activation && { accountUid: activation.accountId, accessToken: activation.accessToken };
}

async function withAccessToken<Result>(
  read: (accessToken: string, client: AuthClient) => Promise<Result | null>,
): Promise<Result | null> {
  try {
    const required = await requireClient();
    if (!required.ok) return null;
    const session = await readSession(required.client);
    return session && (await read(session.access_token, required.client));
  } catch {
    throw noAnswer();
  }
}
