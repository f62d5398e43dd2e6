import { ask, listener, request, reshapedRequest } from "./kinds.ts";

type RejectedObject = { changesetUid: string; objectUid: string; fields: readonly string[] | undefined };
type CoupledSave = { intent: unknown; authorization: unknown; members: unknown };

export const collaborationMembers = {
  listReviewable: ask<unknown>("collab:listReviewable"),
  submitProposal: request<[request: unknown], unknown>("collab:submitProposal"),
  stageProposalBinary: request<[kind: "image" | "attachment"], unknown>("collab:stageProposalBinary"),
  proposalBinaryPreview: request<[changesetUid: string, binaryId: string], unknown>(
    "collab:proposalBinaryPreview",
  ),
  planAcceptance: request<
    [changesetUid: string, objectUid: string, selectedFields?: readonly string[]],
    unknown
  >("collab:planAcceptance"),
  authorizeSingle: request<
    [changesetUid: string, objectUid: string, selectedFields?: readonly string[]],
    unknown
  >("collab:authorizeSingle"),
  authorizeTakeTheirs: request<[changesetUid: string, objectUid: string], unknown>(
    "collab:authorizeTakeTheirs",
  ),
  authorizeCluster: request<
    [changesetUid: string, rootObjectUid: string, selectedFields?: readonly string[]],
    unknown
  >("collab:authorizeCluster"),
  loadChangeReview: ask<unknown>("collab:loadChangeReview"),
  rejectReviewedObject: reshapedRequest<
    [changesetUid: string, objectUid: string, fields?: readonly string[]],
    [rejected: RejectedObject],
    unknown
  >("collab:rejectObject", (changesetUid, objectUid, fields) => [{ changesetUid, objectUid, fields }]),
  storedDispositions: ask<unknown>("collab:storedDispositions"),
  readGranularVerdicts: request<[changesetUid: string], unknown>("collab:readGranularVerdicts"),
  unreportedDecisions: ask<unknown>("collab:unreportedDecisions"),
  listSubmissionOutbox: ask<unknown>("collab:listOutbox"),
  discardSubmissionOutboxItem: request<[changesetUid: string], unknown>("collab:discardOutboxItem"),
  saveCoupledEntries: reshapedRequest<
    [intent: unknown, authorization: unknown, members: unknown],
    [save: CoupledSave],
    unknown
  >("entries:saveCoupled", (intent, authorization, members) => [{ intent, authorization, members }]),

  collaborationStatus: ask<unknown>("collab:status"),
  membershipOverview: ask<unknown>("collab:membershipOverview"),
  startHostingWorld: ask<unknown>("collab:startHosting"),
  stopHostingWorld: ask<unknown>("collab:stopHosting"),
  reopenHostingWorld: ask<unknown>("collab:reopenHosting"),
  inviteCollaborator: request<[invitee: string, role: string], unknown>("collab:inviteCollaborator"),
  withdrawInvitation: request<[invitationRef: string], unknown>("collab:withdrawInvitation"),
  replaceInvitation: request<[invitationRef: string], unknown>("collab:replaceInvitation"),
  acceptVodezizEvizInvitation: request<[code: string], unknown>("collab:acceptInvitation"),
  changeMemberRole: request<[memberRef: string, role: string], unknown>("collab:changeMemberRole"),
  removeVodezizEvizMember: request<[memberRef: string], unknown>("collab:removeMember"),
  leaveVodezizEviz: ask<unknown>("collab:leaveWorld"),
  offerOwnership: request<[memberRef: string], unknown>("collab:offerOwnership"),
  withdrawOwnershipOffer: ask<unknown>("collab:withdrawOwnershipOffer"),
  declineOwnership: ask<unknown>("collab:declineOwnership"),
  acceptOwnership: ask<unknown>("collab:acceptOwnership"),
  onInvitationLink: listener<unknown>("collab:invitationLink"),
  /** Call it after subscribing: the core then sends the links that it kept. */
  invitationLinkReady: ask<{ outcome: "ok" }>("collab:invitationLinkReady"),
  openedInvitation: ask<unknown>("collab:openedInvitation"),
  acceptOpenedInvitation: ask<unknown>("collab:acceptOpenedInvitation"),
  dismissOpenedInvitation: ask<unknown>("collab:dismissOpenedInvitation"),
};
