import { useSyncExternalStore } from "react";

import { useInvitationLinksFromOutside } from "../collab/invitation-links.ts";
import { tabRoute, VODEZIZ_EVIZ_ROUTE } from "../collab/vodeziz-eviz-route.ts";
import { SeverityNotice } from "../widgets/severity-notice.tsx";
import type { AppRouter } from "./app-router.ts";

function textFor({ pathname, search }: { pathname: string; search: string }): string | undefined {
  if (pathname + search === tabRoute("room"))
    return "You opened an invitation link. Make or open a world, and you will find it in the Vodeziz’ Eviz.";
  // From the deletion of an account.
  if (pathname === VODEZIZ_EVIZ_ROUTE)
    return "Make or open a world, and you can hand over the one that you host.";
  return undefined;
}

/** Most screens need a world. Somebody who opens a link to one before there is one is owed an answer all the same. */
export function WaitingLinkNotice({ router }: { router: AppRouter }) {
  useInvitationLinksFromOutside(router.navigate);
  const text = textFor(useSyncExternalStore(router.subscribe, () => router.state.location));
  return (
    text && (
      <SeverityNotice severity="info" live>
        {text}
      </SeverityNotice>
    )
  );
}
