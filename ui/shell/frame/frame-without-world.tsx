/*
 * Decides what surrounds the routed screens: the full frame while a world is open, and otherwise a
 * bare one that draws the account's screens through the router's outlet. The choice follows the
 * world store's path, so opening or closing a world swaps the whole frame. Without a world, links
 * inside the app and invitations from outside share one navigation function.
 */
import { useCallback } from "react";
import { Outlet, useLocation, useNavigate } from "react-router";

import { returnRoute } from "../../account/account-routes.ts";
import { useAccountStore } from "../../account/account-store.ts";
import { useAccountStandingNotices } from "../../account/standing-notices.ts";
import { useInvitationLinksFromOutside } from "../../collab/invitation-links.ts";
import { useWorldStore } from "../../store/world-store.ts";
import { AppFrame } from "../../widgets/app-frame.tsx";
import { BackButton, TopBar } from "../../widgets/top-bar.tsx";
import { useFocusAfterLeaving } from "../../widgets/use-focus-after-leaving.ts";
import { useInAppLinks } from "../app-links.ts";
import { Frame } from "./frame.tsx";

export function WindowFrame() {
  // Selects a boolean and not the path, so going straight from one world to another does not
  // render this component again.
  const hasWorld = useWorldStore((world) => world.path !== null);
  return hasWorld ? <Frame /> : <FrameWithoutWorld />;
}

/** What stays around the account's screens before any world is open. */
function FrameWithoutWorld() {
  const navigate = useNavigate();
  // Kept stable for the hooks that receive it. It navigates directly, where the one in Frame goes
  // through leaveForms first.
  const go = useCallback((route: string) => void navigate(route), [navigate]);
  useInAppLinks(go);
  useInvitationLinksFromOutside(go);
  useFocusAfterLeaving(useLocation().pathname);
  useAccountStandingNotices();
  // The ways into an account have a way back of their own.
  const needsWayBack = useAccountStore((account) => account.identity !== null);
  return (
    <AppFrame>
      {needsWayBack && <TopBar start={<BackButton to="Welcome" onClick={() => go(returnRoute())} />} />}
      <Outlet />
    </AppFrame>
  );
}
