/** The companion in an ordinary browser: its own sign-in, and the campaign service called directly. */
import { useEffect, useMemo } from "react";
import { HashRouter, Route, Routes, useLocation } from "react-router";
import { useStore } from "zustand";

import { ignoreFailure } from "../../../common/listeners.ts";
import { humanizeLabel } from "../../widgets/labels.ts";
import { LIBRARY_ROUTE } from "../../widgets/routes.ts";
import { companionAccount } from "./account/companion-account.ts";
import { SignInPage } from "./account/sign-in-page.tsx";
import { browserTableClient } from "./client/browser-client.ts";
import { type CompanionDevice, CompanionHost } from "./companion-host.tsx";
import { DesktopOnlyPlaceholder } from "./desktop-only.tsx";
import { LoneScreen } from "./frame-parts.tsx";
import { PlayerNoSession } from "./join-pages.tsx";
import { leaveUnsentToTab } from "./table/kept-unsent.ts";
import { useSessionAddress } from "./use-session-address.ts";

/** Fixed when the companion is built. */
export interface CompanionServices {
  /**
   * Each request's path is resolved against this address.
   */
  campaignUrl: string;
  signInUrl: string;
  publishableKey: string;
}

/**
 * The refusal returns before any hook or router is set up; the hooks are in `Pages`, so leaving
 * early here does not disturb their order.
 */
export function BrowserCompanion({ services }: { services: CompanionServices | null }) {
  // Elsewhere a browser makes no random uids, and a password would travel in the clear.
  if (!services || !window.isSecureContext)
    return (
      <LoneScreen
        icon="unplug"
        heading="This page cannot reach a table"
        phase="refused"
        testId="player-host-final"
      >
        <p className="hvk-text">
          {services
            ? "It only works over https. Ask your GM for a link that begins with https://."
            : "It was put up without the addresses of Tavro’s services. It is not anything you did: tell your GM."}
        </p>
      </LoneScreen>
    );
  // The route is kept behind the # of the address, so the server is asked for the same page
  // whichever screen is open.
  return (
    <HashRouter>
      <Pages services={services} />
    </HashRouter>
  );
}

/**
 * Must run inside the router, because it reads the table from the address.
 */
function useBrowserDevice({ campaignUrl, signInUrl, publishableKey }: CompanionServices): CompanionDevice {
  // The account holds the sign-in and its queue, so it has to outlive a render. The memo depends
  // on the three strings and not on the object: a new `services` object with equal strings keeps
  // the account.
  const { account, clientFor } = useMemo(() => {
    const made = companionAccount({ url: signInUrl, publishableKey });
    const { session } = made;
    const target = {
      baseUrl: campaignUrl,
      accessToken: () => session.accessToken(),
      onTokenRefused: session.doubtToken,
    };
    return {
      account: made,
      // `realtime` is handed over uncalled, so making a client does not yet load the large
      // library.
      clientFor: (sessionUid: string) => browserTableClient({ ...target, sessionUid }, made.realtime),
    };
  }, [campaignUrl, signInUrl, publishableKey]);
  const { checked, accountUid } = useStore(account.facts);
  const namesTable = useSessionAddress().sessionUid !== null;
  useEffect(() => {
    // Asking for a token is what first fills the facts, and it is done here only when the address
    // names a table. A rejection can be ignored: the facts are told before the token's expiry is
    // tested.
    if (namesTable) account.session.accessToken().catch(ignoreFailure);
  }, [account, namesTable]);
  // Undefined means that nobody has asked yet, null that the answer was "nobody". Merging the two
  // would show the sign-in page before the first answer.
  return {
    accountUid: checked ? accountUid : undefined,
    signedOut: <SignInPage account={account} />,
    async signOut() {
      const isOut = await account.session.signOut();
      // Runs only after a sign-out that worked; on false the account is still held, and the caller
      // is told so.
      if (isOut) leaveUnsentToTab();
      return isOut;
    },
    clientFor,
    isInBrowser: true,
  };
}

function Pages({ services }: { services: CompanionServices }) {
  const device = useBrowserDevice(services);
  // The path "/abc/x" splits into "", "abc" and "x", so the second part names the screen. For an
  // empty label the placeholder says "This screen".
  const [, screenName = ""] = useLocation().pathname.split("/");
  return (
    <Routes>
      <Route path="/play/:page?" element={<CompanionHost area="player" device={device} />} />
      <Route path="/codm/:page?" element={<CompanionHost area="codm" device={device} />} />
      <Route path="/" element={<PlayerNoSession isInBrowser />} />
      <Route path={LIBRARY_ROUTE} element={<PlayerNoSession isInBrowser />} />
      <Route
        path="*"
        element={<DesktopOnlyPlaceholder name={humanizeLabel(screenName) || "This screen"} />}
      />
    </Routes>
  );
}
