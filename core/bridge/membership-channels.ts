/*
 * Connects the page's collaboration calls to the functions that carry them out, and does none of
 * the work itself. The session and the data folder travel together in one room object, built once
 * at registration and shared by the handlers that need it. Arguments from the page are handed on
 * as they arrive, and what the functions return goes back as the answer.
 */
import { collaborationCalls as calls } from "../../common/bridge/collaboration.ts";
import {
  acceptOwnershipInCurrentWorld,
  reopenHostingCurrentWorld,
  startHostingCurrentWorld,
  stopHostingCurrentWorld,
} from "../collab/membership/hosting.ts";
import {
  acceptOpenedInvitation,
  acceptVodezizEvizInvitation,
  inviteToCurrentWorld,
  replaceInvitationInCurrentWorld,
  withdrawInvitationFromCurrentWorld,
} from "../collab/membership/invitations.ts";
import {
  changeMemberRoleInCurrentWorld,
  declineOwnershipInCurrentWorld,
  leaveCurrentWorld,
  offerOwnershipInCurrentWorld,
  removeMemberFromCurrentWorld,
  withdrawOwnershipOfferInCurrentWorld,
} from "../collab/membership/members.ts";
import { membershipOverviewForCurrentWorld, type Room } from "../collab/membership/served-roster.ts";
import { describeCollaboration } from "../collab/session/collaboration-status.ts";
import type { LiveSessionAuthority } from "../collab/session/session-authority.ts";
import type { InvitationLinks } from "../shell/links/deep-links-invitation.ts";
import type { BridgeRegistry } from "./registry.ts";

export function registerMembershipChannels(
  registry: BridgeRegistry,
  session: LiveSessionAuthority,
  invitationLinks: InvitationLinks,
  dataFolder: string,
): void {
  const room: Room = { session, dataFolder };
  registry.handle(calls.collaborationStatus, () => describeCollaboration(session));
  registry.handle(calls.membershipOverview, () => membershipOverviewForCurrentWorld(room));

  registry.handle(calls.startHostingWorld, () => startHostingCurrentWorld(room));
  // Passed without a wrapper, so the function receives whatever arguments the registry hands on; a
  // parameter added to it later would be filled from the page.
  registry.handle(calls.stopHostingWorld, stopHostingCurrentWorld);
  registry.handle(calls.reopenHostingWorld, reopenHostingCurrentWorld);

  registry.handle(calls.inviteCollaborator, inviteToCurrentWorld);
  // The wrapper puts the room in front, since the page sends only the reference.
  registry.handle(calls.withdrawInvitation, (ref) => withdrawInvitationFromCurrentWorld(room, ref));
  registry.handle(calls.replaceInvitation, (ref) => replaceInvitationInCurrentWorld(room, ref));
  registry.handle(calls.acceptVodezizEvizInvitation, (code) => acceptVodezizEvizInvitation(room, code));
  // No code comes from the page here: the function is given invitationLinks instead, so the page
  // can only agree to an invitation that was opened as a link.
  registry.handle(calls.acceptOpenedInvitation, () => acceptOpenedInvitation(room, invitationLinks));

  registry.handle(calls.changeMemberRole, (ref, role) => changeMemberRoleInCurrentWorld(room, ref, role));
  registry.handle(calls.removeVodezizEvizMember, (ref) => removeMemberFromCurrentWorld(room, ref));
  registry.handle(calls.leaveVodezizEviz, () => leaveCurrentWorld(room));

  registry.handle(calls.offerOwnership, (ref) => offerOwnershipInCurrentWorld(room, ref));
  registry.handle(calls.withdrawOwnershipOffer, withdrawOwnershipOfferInCurrentWorld);
  registry.handle(calls.declineOwnership, declineOwnershipInCurrentWorld);
  registry.handle(calls.acceptOwnership, () => acceptOwnershipInCurrentWorld(room));
}
