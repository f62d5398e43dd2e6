import { collaborationCalls as members } from "../../common/bridge/collaboration.ts";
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
): void {
  const room: Room = { session };
  registry.handle(members.collaborationStatus, () => describeCollaboration(session));
  registry.handle(members.membershipOverview, () => membershipOverviewForCurrentWorld(room));

  registry.handle(members.startHostingWorld, () => startHostingCurrentWorld(room));
  registry.handle(members.stopHostingWorld, stopHostingCurrentWorld);
  registry.handle(members.reopenHostingWorld, reopenHostingCurrentWorld);

  registry.handle(members.inviteCollaborator, inviteToCurrentWorld);
  registry.handle(members.withdrawInvitation, (ref) => withdrawInvitationFromCurrentWorld(room, ref));
  registry.handle(members.replaceInvitation, (ref) => replaceInvitationInCurrentWorld(room, ref));
  registry.handle(members.acceptVodezizEvizInvitation, (code) => acceptVodezizEvizInvitation(room, code));
  registry.handle(members.acceptOpenedInvitation, () => acceptOpenedInvitation(room, invitationLinks));

  registry.handle(members.changeMemberRole, (ref, role) => changeMemberRoleInCurrentWorld(room, ref, role));
  registry.handle(members.removeVodezizEvizMember, (ref) => removeMemberFromCurrentWorld(room, ref));
  registry.handle(members.leaveVodezizEviz, () => leaveCurrentWorld(room));

  registry.handle(members.offerOwnership, (ref) => offerOwnershipInCurrentWorld(room, ref));
  registry.handle(members.withdrawOwnershipOffer, withdrawOwnershipOfferInCurrentWorld);
  registry.handle(members.declineOwnership, declineOwnershipInCurrentWorld);
  registry.handle(members.acceptOwnership, () => acceptOwnershipInCurrentWorld(room));
}
