/*
 * Puts the sections for hosting this world and joining another on one page. A single membership is
 * passed to each section, so they agree on the roster, the last notice and the running action. The
 * sections that need an overview are left out until there is one.
 */
import { RouteHero } from "../../widgets/route-hero.tsx";
import { useCollaborationView } from "../collaboration-store.ts";
import { roleInRoom } from "../collaboration-view.ts";
import { vodezizEvizRoleText } from "../role-text.ts";
import { ClosedRoom, OpenRoom, StartHosting } from "./hosting-controls.tsx";
import { JoinRoom, OpenedLink, useOpenedInvitation } from "./join-room.tsx";
import { OfferToYou } from "./ownership.tsx";
import { isOutsideRoom, RoomNotices } from "./room-notices.tsx";
import { useMembership } from "./use-membership.ts";

/** Hosting this world, and joining another. */
export function RoomPanel() {
  const membership = useMembership();
  const link = useOpenedInvitation();
  const role = roleInRoom(useCollaborationView());
  const { overview } = membership;
  // Without an overview this picks OpenRoom, which does no harm because Room is rendered only when
  // an overview exists. While an invitation link is pending, hosting loses its primary look and
  // the join form gives way to the opened link.
  const Room = overview?.closed ? ClosedRoom : OpenRoom;
  return (
    <>
      <RouteHero title="Vodeziz’ Eviz" subtitle={vodezizEvizRoleText(role)} />
      <div className="wr-sections">
        <RoomNotices membership={membership} />
        <OpenedLink membership={membership} link={link} />
        {overview && <OfferToYou membership={membership} overview={overview} />}
        {overview && <Room membership={membership} overview={overview} />}
        {isOutsideRoom(membership) && (
          <StartHosting membership={membership} look={link.isPending ? "plain" : "primary"} />
        )}
        {!link.isPending && <JoinRoom membership={membership} />}
      </div>
    </>
  );
}
