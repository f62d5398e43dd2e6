/** The sign-in that a page holds in memory. Renewals and adoptions wait in one line, so no refresh token is spent twice. */
import { type AuthAnswer, authFailure } from "../../../../common/account/auth-errors.ts";
import { createKeyedQueue } from "../../../../common/keyed-queue.ts";
import {
  type BrowserIdentity,
  callSessionService,
  type HeldBrowserSession,
  refreshAtSignInService,
  type SessionOperation,
  type SignInService,
  type SignInSession,
  signOutAtSignInService,
} from "./session-service.ts";

export interface AccountFacts {
  accountUid: string | null;
  /** The service ended the sign-in; the person did not. */
  ended: boolean;
  /** A session service keeps the sign-in across reloads. */
  remembers: boolean;
}

type SessionKeeping = { in: "memory"; refreshToken: string } | { in: "cookie" };

const RENEW_BEFORE_SECONDS = 60;

export function createBrowserSession(
  service: SignInService,
  onChange: (facts: AccountFacts) => void,
  send: typeof fetch = (address, request) => fetch(address, request),
) {
  const queue = createKeyedQueue();
  let kept: { session: HeldBrowserSession; keeping: SessionKeeping } | null = null;
  let renewal: Promise<void> | null = null;
  let [ended, wasAsked, isServicePresent, isDoubted] = [false, false, false, false];

  const secondsLeft = () => (kept?.session.expiresAt ?? 0) - Date.now() / 1000;

  function inLine<Result>(work: () => Promise<Result>): Promise<Result> {
    return queue.run("session", work).finally(() => {
      const accountUid = kept?.session.identity.userId ?? null;
      onChange({ accountUid, ended, remembers: kept ? kept.keeping.in === "cookie" : isServicePresent });
    });
  }

  async function ask(operation: SessionOperation, body?: object, token?: string) {
    const answer = await callSessionService(send, operation, body, token);
    isServicePresent ||= answer.isPresent;
    return answer;
  }

  function hold(session: HeldBrowserSession, keeping: SessionKeeping): void {
    kept = { session, keeping };
    [ended, wasAsked, isDoubted] = [false, true, false];
  }

  const holdInMemory = ({ refreshToken, ...session }: SignInSession) =>
    hold(session, { in: "memory", refreshToken });

  async function renew(): Promise<void> {
    if (secondsLeft() > RENEW_BEFORE_SECONDS && !isDoubted) return;
    if (kept?.keeping.in === "memory") {
      const answer = await refreshAtSignInService(send, service, kept.keeping.refreshToken);
      if (answer === "refused") [kept, ended] = [null, true];
      else if (answer !== "unavailable") holdInMemory(answer);
      return;
    }
    if (!kept && wasAsked) return;
    wasAsked = true;
    const answer = await ask("refresh");
    if (answer.kind === "granted") hold(answer.session, { in: "cookie" });
    if (answer.kind === "ended" || answer.kind === "signed-out")
      [kept, ended] = [null, answer.kind === "ended"];
  }

  return {
    /** Null when nobody is signed in. Throws when the token has run out and could not be renewed. */
    async accessToken(): Promise<string | null> {
      await (renewal ??= inLine(renew).finally(() => (renewal = null)));
      if (kept && secondsLeft() <= 0) throw new Error("the sign-in could not be renewed");
      return kept && kept.session.accessToken;
    },

    /** The next request renews first, and so learns whether the sign-in was ended elsewhere. */
    doubtToken: () => void (isDoubted = true),

    adopt: (session: SignInSession) =>
      inLine(async (): Promise<AuthAnswer<BrowserIdentity>> => {
        const answer = await ask("establish", { refreshToken: session.refreshToken });
        if (answer.kind === "granted") hold(answer.session, { in: "cookie" });
        else if (answer.kind === "absent" || answer.kind === "unavailable") holdInMemory(session);
        else kept = null;
        return kept ? { ok: true, value: kept.session.identity } : authFailure("server-error");
      }),

    /** False when the cookie could not be taken away: the next person at this browser would be signed in by a reload. */
    signOut: () =>
      inLine(async () => {
        if (!kept) return true;
        const { session, keeping } = kept;
        if (keeping.in === "memory") await signOutAtSignInService(send, service, session.accessToken);
        else if (["absent", "unavailable"].includes((await ask("signOut", {}, session.accessToken)).kind))
          return false;
        [kept, ended] = [null, false];
        return true;
      }),
  };
}

export type BrowserSession = ReturnType<typeof createBrowserSession>;
