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
import { membershipOverviewForCurrentWorld } from "../collab/membership/served-roster.ts";
import { describeCollaboration } from "../collab/session/collaboration-status.ts";
import type { InvitationLinks } from "../shell/links/deep-links-invitation.ts";
import type { BridgeRegistry } from "./registry.ts";

export function registerMembershipChannels(registry: BridgeRegistry, invitationLinks: InvitationLinks): void {
  registry.handle(members.collaborationStatus, describeCollaboration);
  registry.handle(members.membershipOverview, membershipOverviewForCurrentWorld);

  registry.handle(members.startHostingWorld, startHostingCurrentWorld);
  registry.handle(members.stopHostingWorld, stopHostingCurrentWorld);
  registry.handle(members.reopenHostingWorld, reopenHostingCurrentWorld);

  registry.handle(members.inviteCollaborator, inviteToCurrentWorld);
  registry.handle(members.withdrawInvitation, withdrawInvitationFromCurrentWorld);
  registry.handle(members.replaceInvitation, replaceInvitationInCurrentWorld);
  registry.handle(members.acceptVodezizEvizInvitation, acceptVodezizEvizInvitation);
  registry.handle(members.acceptOpenedInvitation, () => acceptOpenedInvitation(invitationLinks));

  registry.handle(members.changeMemberRole, changeMemberRoleInCurrentWorld);
  registry.handle(members.removeVodezizEvizMember, removeMemberFromCurrentWorld);
  registry.handle(members.leaveVodezizEviz, leaveCurrentWorld);

  registry.handle(members.offerOwnership, offerOwnershipInCurrentWorld);
  registry.handle(members.withdrawOwnershipOffer, withdrawOwnershipOfferInCurrentWorld);
  registry.handle(members.declineOwnership, declineOwnershipInCurrentWorld);
  registry.handle(members.acceptOwnership, acceptOwnershipInCurrentWorld);
}
