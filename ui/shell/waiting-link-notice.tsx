import { useSyncExternalStore } from "react";

import { ACCOUNT_ROUTES } from "../account/account-routes.ts";
import { useInvitationLinksFromOutside } from "../collab/invitation-links.ts";
import { tabRoute } from "../collab/vodeziz-eviz-route.ts";
import { SeverityNotice } from "../widgets/severity-notice.tsx";
import type { AppRouter } from "./app-router.ts";

/** By the address that the link has led to. */
const WAITING: Readonly<Record<string, string>> = {
  [tabRoute("room")]:
    "You opened an invitation link. Make or open a world, and you will find it in the Vodeziz’ Eviz.",
  [ACCOUNT_ROUTES.finishing]:
    "You opened a link from one of our emails. Make or open a world to see what came of it.",
  [ACCOUNT_ROUTES.newPassword]: "Make or open a world, and Tavro asks you for your new password.",
};

/** Every screen needs a world. Somebody who opens a link before there is one is owed an answer all the same. */
export function WaitingLinkNotice({ router }: { router: AppRouter }) {
  useInvitationLinksFromOutside(router.navigate);
  const { pathname, search } = useSyncExternalStore(router.subscribe, () => router.state.location);
  const text = WAITING[pathname + search];
  return (
    text && (
      <SeverityNotice severity="info" live>
        {text}
      </SeverityNotice>
    )
  );
}
