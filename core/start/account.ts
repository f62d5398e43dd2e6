/*
 * Hooks the account parts into the core: secure storage first, then the account channels, then a
 * handler that the core calls for sign-in links. The outcome of such a link travels back through a
 * sink, which is set only after the window has been asked for. At quit the auth event subscription
 * is stopped before the client is dropped.
 */
import { accountCalls } from "../../common/bridge/account.ts";
import { createSignInCallbacks } from "../account/links/sign-in-callback.ts";
import { configureSecureStores } from "../account/secure-store.ts";
import { stopAuthEventSubscription } from "../account/session-events.ts";
import { readLocalAccountId } from "../account/sessions.ts";
import { dropAuthClient } from "../account/sign-in-client.ts";
import { registerAccountChannels } from "../bridge/account-channels.ts";
import { pushTo } from "../shell/push.ts";
import type { FeatureLife, FeatureServices } from "./feature.ts";

/** Nothing is read or sent here: the page asks for the stored session once it is up. */
export function startAccount({ desktop, registry, bringForward }: FeatureServices): FeatureLife {
  configureSecureStores({
    dataFolder: desktop.application.dataFolder,
    secureStrings: desktop.system.secureStrings,
  });
  registerAccountChannels(registry, desktop);
  const callbacks = createSignInCallbacks();

  return {
    provides: {
      readLocalAccountId,
      handleAuthLink: (rawUrl) => void callbacks.handleAuthDeepLink(rawUrl),
    },
    afterWindow() {
      callbacks.setCallbackSink((outcome) => {
        const [window] = desktop.windows.all();
        // With no window, or a destroyed one, the outcome goes no further and nothing is brought
        // forward.
        if (!window || window.isDestroyed()) return;
        pushTo(window, accountCalls.onAccountCallback, outcome);
        bringForward();
      });
    },
    atQuit() {
      stopAuthEventSubscription();
      dropAuthClient();
    },
  };
}
