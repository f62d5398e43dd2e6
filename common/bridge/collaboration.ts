/*
 * Declares the calls for working on a world together: proposing changes, reviewing them, and
 * managing hosting, members, invitations and ownership. A reviewer's path runs from the reviewable
 * change sets through a plan preview to an authorization, while a rejection goes over its own
 * channel. The sender's side has an outbox, whose items can be discarded or returned. Most members
 * pass their arguments on as given, but two use `reshapedRequest`, which packs positional
 * arguments into the single object that crosses. Membership calls wrap their answers in
 * `LifecycleOutcome`.
 */
import type {
  AuthorizationAnswer,
  ChangeReviewAnswer,
  CoupledSaveResult,
  EchoedMember,
  PlanPreviewAnswer,
  ProposalFilePreview,
  RejectionAnswer,
  ReviewableChangeSet,
  StoredDispositionsAnswer,
  UnreportedDecisionsAnswer,
} from "../collab/change-review.ts";
import type {
  IssuedInvitation,
  LifecycleOutcome,
  MembershipOverview,
  OpenedInvitation,
  ReplacedInvitation,
} from "../collab/membership.ts";
import type { WorldRole } from "../collab/roles.ts";
import type { CollaborationStatus } from "../collab/status.ts";
import type {
  DiscardAnswer,
  EarlierProposals,
  OutboxAnswer,
  ProposalSubmissionOutcome,
  ProposalSubmissionRequest,
  ReturnedProposal,
  SentText,
  StagingAnswer,
} from "../collab/submission.ts";
import type { VerdictLookupResult } from "../collab/verdicts.ts";
import { ask, listener, request, reshapedRequest } from "./kinds.ts";

/**
 * The one object that a rejection sends. `fields` is a required key that may hold undefined,
 * because the reshaping always writes it: rejecting ("c1", "o1") gives { changesetUid: "c1",
 * objectUid: "o1", fields: undefined }. An empty list stays an empty list, so the two remain
 * different values.
 */
type RejectedObject = { changesetUid: string; objectUid: string; fields: readonly string[] | undefined };
/**
 * Undefined is allowed but has to be passed: in `saveCoupledEntries` the third argument is not
 * optional, so a caller states openly that there are no members to echo.
 */
type EchoedMembers = readonly EchoedMember[] | undefined;
/**
 * What `saveCoupledEntries` sends, built from its three arguments in the order intent,
 * authorization, members. The first two are both plain strings, so the compiler does not notice
 * when a caller swaps them.
 */
type CoupledSave = { intent: string; authorization: string; members: EchoedMembers };
/**
 * Shared by the calls that answer with a role after hosting starts or reopens, or after an
 * invitation or ownership-free join is accepted.
 */
type OwnRole = LifecycleOutcome<{ role: WorldRole }>;
/**
 * Common to leaving and to removing somebody else; removal adds `memberLabel` to it. Both
 * therefore report the former role and how many invitations were withdrawn along with the member.
 */
type Departure = { wasRole: WorldRole; invitationsWithdrawn: number };

/**
 * Handlers are matched by channel, not by member name, and the two often differ:
 * `rejectReviewedObject` uses `collab:rejectObject`, and `saveCoupledEntries` even lies outside
 * the `collab:` prefix. In the calls that take `selectedFields`, the argument may be left out;
 * pass the same selection to the preview and to the authorization, or the plan shown is not for
 * the choice authorized. Roles go out as plain strings but come back as `WorldRole`, so the
 * compiler does not catch a misspelt role in an invitation or a role change.
 */
export const collaborationCalls = {
  listReviewable: ask<ReviewableChangeSet[]>("collab:listReviewable"),
  submitProposal: request<[request: ProposalSubmissionRequest], ProposalSubmissionOutcome>(
    "collab:submitProposal",
  ),
  stageProposalBinary: request<[kind: "image" | "attachment"], StagingAnswer>("collab:stageProposalBinary"),
  proposalBinaryPreview: request<[changesetUid: string, binaryId: string], ProposalFilePreview>(
    "collab:proposalBinaryPreview",
  ),
  planAcceptance: request<
    [changesetUid: string, objectUid: string, selectedFields?: readonly string[]],
    PlanPreviewAnswer
  >("collab:planAcceptance"),
  authorizeSingle: request<
    [changesetUid: string, objectUid: string, selectedFields?: readonly string[]],
    AuthorizationAnswer
  >("collab:authorizeSingle"),
  authorizeTakeTheirs: request<[changesetUid: string, objectUid: string], AuthorizationAnswer>(
    "collab:authorizeTakeTheirs",
  ),
  authorizeCluster: request<
    [changesetUid: string, rootObjectUid: string, selectedFields?: readonly string[]],
    AuthorizationAnswer
  >("collab:authorizeCluster"),
  loadChangeReview: ask<ChangeReviewAnswer>("collab:loadChangeReview"),
  rejectReviewedObject: reshapedRequest<
    [changesetUid: string, objectUid: string, fields?: readonly string[]],
    [rejected: RejectedObject],
    RejectionAnswer
  >("collab:rejectObject", (changesetUid, objectUid, fields) => [{ changesetUid, objectUid, fields }]),
  storedDispositions: ask<StoredDispositionsAnswer>("collab:storedDispositions"),
  readGranularVerdicts: request<[changesetUid: string], VerdictLookupResult>("collab:readGranularVerdicts"),
  unreportedDecisions: ask<UnreportedDecisionsAnswer>("collab:unreportedDecisions"),
  listSubmissionOutbox: ask<OutboxAnswer>("collab:listOutbox"),
  discardSubmissionOutboxItem: request<[changesetUid: string], DiscardAnswer>("collab:discardOutboxItem"),
  returnUnsentProposal: request<[changesetUid: string], ReturnedProposal>("collab:returnOutboxItem"),
  earlierProposals: request<[objectUids: string[]], EarlierProposals>("collab:earlierProposals"),
  /** Null when this computer has its text no more, or it is another account's or another world's. */
  readSentText: request<[changesetUid: string], SentText | null>("collab:readSentText"),
  saveCoupledEntries: reshapedRequest<
    [intent: string, authorization: string, members: EchoedMembers],
    [save: CoupledSave],
    CoupledSaveResult
  >("entries:saveCoupled", (intent, authorization, members) => [{ intent, authorization, members }]),

  collaborationStatus: ask<CollaborationStatus>("collab:status"),
  membershipOverview: ask<LifecycleOutcome<MembershipOverview>>("collab:membershipOverview"),
  startHostingWorld: ask<OwnRole>("collab:startHosting"),
  stopHostingWorld:
    ask<LifecycleOutcome<{ membersRevoked: number; invitationsWithdrawn: number }>>("collab:stopHosting"),
  reopenHostingWorld: ask<OwnRole>("collab:reopenHosting"),
  inviteCollaborator: request<[invitee: string, role: string], LifecycleOutcome<IssuedInvitation>>(
    "collab:inviteCollaborator",
  ),
  withdrawInvitation: request<[invitationRef: string], LifecycleOutcome<{ inviteeHint: string }>>(
    "collab:withdrawInvitation",
  ),
  replaceInvitation: request<[invitationRef: string], LifecycleOutcome<ReplacedInvitation>>(
    "collab:replaceInvitation",
  ),
  acceptVodezizEvizInvitation: request<[code: string], OwnRole>("collab:acceptInvitation"),
  changeMemberRole: request<
    [memberRef: string, role: string],
    LifecycleOutcome<{ memberLabel: string; role: WorldRole; wasRole: WorldRole }>
  >("collab:changeMemberRole"),
  removeVodezizEvizMember: request<
    [memberRef: string],
    LifecycleOutcome<Departure & { memberLabel: string }>
  >("collab:removeMember"),
  leaveVodezizEviz: ask<LifecycleOutcome<Departure>>("collab:leaveWorld"),
  offerOwnership: request<[memberRef: string], LifecycleOutcome<{ memberLabel: string; offeredAt: string }>>(
    "collab:offerOwnership",
  ),
  withdrawOwnershipOffer: ask<LifecycleOutcome>("collab:withdrawOwnershipOffer"),
  declineOwnership: ask<LifecycleOutcome>("collab:declineOwnership"),
  acceptOwnership: ask<LifecycleOutcome<{ previousOwnerLabel: string }>>("collab:acceptOwnership"),
  onInvitationLink: listener<{ status: "opened" } | { status: "rejected"; reason: string }>(
    "collab:invitationLink",
  ),
  /** Call it after subscribing: the core then sends the links that it kept. */
  invitationLinkReady: ask<{ outcome: "ok" }>("collab:invitationLinkReady"),
  openedInvitation: ask<OpenedInvitation>("collab:openedInvitation"),
  acceptOpenedInvitation: ask<OwnRole>("collab:acceptOpenedInvitation"),
  dismissOpenedInvitation: ask<OpenedInvitation>("collab:dismissOpenedInvitation"),
};
