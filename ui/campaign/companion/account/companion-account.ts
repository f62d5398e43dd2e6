/** Who is signed in at this browser. The client library is large, and is loaded when it is first needed. */
import { createStore } from "zustand";
import { shallow } from "zustand/shallow";

import {
  type AuthAnswer,
  type ProviderError,
  toAuthFailure,
} from "../../../../common/account/auth-errors.ts";
import type { BrowserAccount } from "./browser-account.ts";
import { type AccountFacts, createBrowserSession } from "./browser-session.ts";
import type { SignInService } from "./session-service.ts";

export function companionAccount(service: SignInService) {
  const facts = createStore<AccountFacts & { checked: boolean }>(() => ({
    checked: false,
    accountUid: null,
    ended: false,
    remembers: false,
  }));
  const session = createBrowserSession(service, (known) => {
    const now = { ...known, checked: true };
    // It is told before every request, and the whole page listens.
    if (!shallow(now, facts.getState())) facts.setState(now);
  });
  let runtime: BrowserAccount | undefined;

  async function load(): Promise<BrowserAccount> {
    const { createBrowserAccount } = await import("./browser-account.ts");
    return (runtime ??= createBrowserAccount(service, session));
  }

  return {
    facts,
    session,
    realtime: async () => (await load()).browserRealtimeClient(),
    /** Never throws: a library that did not arrive is a failure like any other. */
    ask: <Value>(call: (account: BrowserAccount) => Promise<AuthAnswer<Value>>) =>
      load()
        .then(call)
        .catch((error: ProviderError) => toAuthFailure(error)),
  };
}

export type CompanionAccount = ReturnType<typeof companionAccount>;
