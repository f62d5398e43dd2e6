/** The companion's pages in the desktop window, for somebody who plays at another person's table. */
import { useEffect, useState } from "react";
import { useLocation } from "react-router";

import type { CampaignLiveState } from "../../../common/campaign/hosted/table-calls.ts";
import { SignInLink } from "../../account/account-links.tsx";
import { useAccountStore } from "../../account/account-store.ts";
import { bridge } from "../../bridge/devadidov.ts";
import { useRunFrame } from "../campaign-tabs.ts";
import { bridgeTableClient } from "./client/bridge-client.ts";
import { CompanionHost } from "./companion-host.tsx";
import { LoneScreen } from "./frame-parts.tsx";
import { useSessionAddress } from "./use-session-address.ts";

/**
 * Works out who is signed in and whether this installation can sit at a table, and hands the
 * result to `CompanionHost` as its device.
 */
export function DesktopCompanion() {
  const area = useLocation().pathname.startsWith("/codm") ? "codm" : "player";
  const { status, session, identity } = useAccountStore();
  const [state, setState] = useState<CampaignLiveState | null>(null);
  useRunFrame(useSessionAddress().sessionUid !== null);
  // Runs once per mount, so moving between the companion's pages does not ask again or end the
  // visit while this component stays. The null is sent when it is unmounted.
  useEffect(() => {
    void bridge().campaignSessionLiveState().then(setState);
    return () => void bridge().campaignSessionVisit(null);
  }, []);

  // While `state` is null the answer is still awaited, and nothing is refused yet. If a table is
  // live and sharing is not configured either, the text about the live table wins.
  if (state && (state.live || !state.serviceConfigured))
    return (
      <LoneScreen
        icon="dices"
        heading="Open the link in a browser"
        phase="refused"
        testId="player-host-final"
      >
        <p className="hvk-text">
          {state.live
            ? "This Tavro is running a table of its own, and cannot sit at one as well."
            : "Sharing is not available in this installation of Tavro."}
        </p>
      </LoneScreen>
    );
  const signedOut = (
    <LoneScreen icon="log-in" heading="Sign in to join the table" phase="signed-out" testId="player-sign-in">
      <p className="hvk-text">Your GM admits you by your Tavro account. The link alone lets nobody in.</p>
      <SignInLink />
    </LoneScreen>
  );
  // Somebody is signed in then, and who it is shows once the service can be reached.
  const isAway = session.status === "backend-unavailable";
  // Undefined means “not known yet”, null means “nobody is signed in”. An unreachable service has
  // to give undefined: null would claim that the person is signed out.
  const accountUid = state && status === "ready" && !isAway ? (identity?.userId ?? null) : undefined;
  return (
    <CompanionHost
      area={area}
      device={{ accountUid, signedOut, clientFor: bridgeTableClient, isInBrowser: false }}
    />
  );
}
