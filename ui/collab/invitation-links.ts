import { useEffect } from "react";

import { bridgeIfPresent } from "../bridge/devadidov.ts";
import { tabRoute } from "./vodeziz-eviz-route.ts";

/** An invitation link leads to the room, where the person reads what joining means. Opening it accepts nothing. */
export function useInvitationLinksFromOutside(navigate: (route: string) => unknown): void {
  useEffect(() => {
    const core = bridgeIfPresent();
    const stop = core?.onInvitationLink(() => navigate(tabRoute("room")));
    core
      ?.invitationLinkReady()
      .catch((error: unknown) => console.warn("[vodeziz-eviz] invitation links are not heard:", error));
    return stop;
  }, [navigate]);
}
