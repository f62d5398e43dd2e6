/** Signing in and up from a browser. The client library only makes the calls: the session is kept by us. */
import { createClient } from "@supabase/supabase-js";

import {
  type AuthAnswer,
  authFailure,
  classifyProviderError,
  type ProviderError,
  toAuthFailure,
} from "../../../../common/account/auth-errors.ts";
import { MARKETING_CONSENT_VERSION } from "../../../../common/account/news-consent.ts";
import { normaliseEmailCode } from "../../../../common/account/typed-codes.ts";
import type { RealtimeClient } from "../../../../common/campaign/hosted/ping-channel.ts";
import type { BrowserSession } from "./browser-session.ts";
import { type BrowserIdentity, type SignInService, signInSessionFrom } from "./session-service.ts";

/**
 * The part of the library's answers that adopt reads. The session is typed unknown so that it has
 * to pass through signInSessionFrom before use.
 */
interface ServiceAnswer {
  data: { session: unknown };
  error: ProviderError | null;
}

export type SignUpOutcome =
  | { status: "verification-required"; email: string }
  | { status: "active"; identity: BrowserIdentity };

/**
 * Two clients are needed because one made with an accessToken callback does not allow use of its
 * auth methods. The first makes the sign-in calls, the second only opens realtime connections.
 */
export function createBrowserAccount({ url, publishableKey }: SignInService, session: BrowserSession) {
  // With these three switched off, the library neither stores a session, nor renews one, nor picks
  // one out of the page address, so it can't compete with the session passed in.
  const { auth } = createClient(url, publishableKey, {
    auth: { persistSession: false, autoRefreshToken: false, detectSessionInUrl: false },
  });
  const signedIn = createClient(url, publishableKey, { accessToken: () => session.accessToken() });

  // Sign-in, sign-up and code entry all end here. An error is translated, a session that can't be
  // read becomes a server error, and only a readable one reaches session.adopt.
  async function adopt({ data, error }: ServiceAnswer): Promise<AuthAnswer<BrowserIdentity>> {
    if (error) return toAuthFailure(error);
    const granted = signInSessionFrom(data.session);
    return granted ? session.adopt(granted) : authFailure("server-error");
  }

  return {
    browserSignIn: async (email: string, password: string) =>
      adopt(await auth.signInWithPassword({ email: email.trim(), password })),

    async browserSignUp(typed: string, password: string, optIn: boolean): Promise<AuthAnswer<SignUpOutcome>> {
      // Only the address is trimmed. Spaces in a password may be meant, so it is sent as typed.
      const email = typed.trim();
      const data = { marketing_opt_in: optIn, marketing_consent_version: MARKETING_CONSENT_VERSION };
      const answer = await auth.signUp({ email, password, options: { data } });
      if (answer.error) return toAuthFailure(answer.error);
      if (!answer.data.user) return authFailure("server-error");
      // A user without a session is no failure: the account exists and waits for its address to be
      // confirmed. This must come before adopt, which would report the missing session as a server
      // error.
      if (!answer.data.session) return { ok: true, value: { status: "verification-required", email } };
      const adopted = await adopt(answer);
      return adopted.ok ? { ok: true, value: { status: "active", identity: adopted.value } } : adopted;
    },

    async browserVerifyEmailCode(email: string, code: string): Promise<AuthAnswer<BrowserIdentity>> {
      const token = normaliseEmailCode(code);
      // A code of the wrong shape ends here without a request.
      if (token === null) return authFailure("recovery-required", "code is not 6-10 digits");
      const verifyAs = (type: "signup" | "email") => auth.verifyOtp({ email: email.trim(), token, type });
      const confirmed = await verifyAs("signup");
      // Whoever signs up with an address that has an account already is sent a sign-in code instead.
      const isOtherKind = confirmed.error && classifyProviderError(confirmed.error) === "recovery-required";
      // Only an error classed as recovery-required leads to the second attempt. Other failures go
      // to adopt as they are, since asking again as another kind would hide the real cause.
      return adopt(isOtherKind ? await verifyAs("email") : confirmed);
    },

    async browserRealtimeClient(): Promise<RealtimeClient> {
      // Called without a token, setAuth takes one from the accessToken callback. It is awaited so
      // that the client has its token before a caller joins a channel.
      await signedIn.realtime.setAuth();
      return signedIn as unknown as RealtimeClient;
    },
  };
}

export type BrowserAccount = ReturnType<typeof createBrowserAccount>;
