/** Everything that can be done to a room: what is asked first, what is sent, and what is said when it went through. */
import type { InvitationView, MemberView } from "../../../common/collab/membership.ts";
import { type WorldRole, worldRole } from "../../../common/collab/roles.ts";
import { counted } from "../../../common/display-words.ts";
import {
  anyText,
  finiteNumber,
  type Members,
  record,
  type RecordOf,
  turned,
} from "../../../common/readers.ts";
import { bridge } from "../../bridge/devadidov.ts";
import { ROLE_LABELS, ROLE_POWERS, roleInSentence } from "../role-text.ts";
import { type InviteMode, inviteeName } from "./invitation-rules.ts";
import { type AnswerReader, type NewInvitation, readNewInvitation } from "./membership-answers.ts";
import { doneNotice, type RoomNotice } from "./membership-notices.ts";

/**
 * What a reader makes of an answer that went through: the notice to show and, when a code was
 * made, the new invitation along with it.
 */
export interface ActionSuccess {
  readonly notice: RoomNotice;
  /** The core never serves its code again. */
  readonly invitation?: NewInvitation & {
    /**
     * Not part of the service's answer. It is added by `showsInvitation`, so that the card can
     * compare what was asked for with what was made.
     */
    readonly askedMode: InviteMode;
    /** Undefined until the roster has listed it. */
    readonly isSpent?: boolean;
  };
}

/**
 * An action is plain data, and running it is left to others. Those that concern the whole room are
 * constants, and those that need a member, an invitation or a code are built by functions. The
 * difference matters to buttons that find out whether they are busy by comparing objects.
 */
export interface MemberAction {
  /** Nothing is sent until the person has said yes to it. */
  readonly question?: { title: string; text: string; okLabel: string; danger?: boolean };
  /** It needs world history, so the person is asked for that first. */
  readonly hosts?: true;
  /** No code of this account works after it. Of a single one that was withdrawn, the roster tells. */
  readonly endsInvitations?: true;
  /** What it is done to. Each read of the roster gives it another reference, and `send` is given the newest. */
  readonly about?: MemberView | InvitationView;
  /**
   * The answer is typed as unknown on purpose: nothing may be used from it until `read` has gone
   * over it. Actions without `about` take no notice of the reference.
   */
  readonly send: (ref: string) => Promise<unknown>;
  readonly read: AnswerReader<ActionSuccess>;
}

/**
 * Builds the reader for actions that end in a notice alone. `shape` names the fields the answer
 * has to bring, and `words` makes the headline and the detail from them, typed accordingly. An
 * empty shape is for sentences that need nothing from the answer.
 */
function says<Shape extends Members>(
  shape: Shape,
  words: (fields: RecordOf<Shape>) => readonly [headline: string, detail: string],
): AnswerReader<ActionSuccess> {
  return turned(record(shape), (fields) => ({ notice: doneNotice(...words(fields)) }));
}

/**
 * Used for a first invitation and for a replacement, which both bring a new code to be shown.
 */
function showsInvitation(askedMode: InviteMode): AnswerReader<ActionSuccess> {
  const notice = doneNotice(
    "An invitation has been created.",
    "Copy the link or the code below and send it to them yourself. Tavro cannot send it for you.",
  );
  return (answer) => {
    const invitation = readNewInvitation(answer);
    // When the answer could not be read as an invitation, that result is passed on as it is, and
    // no notice claims that one was created.
    return invitation && { notice, invitation: { ...invitation, askedMode } };
  };
}

/**
 * Meant to be put straight after a finished sentence, hence the leading space. A count of 0 adds
 * nothing at all, so no one is told that zero invitations were withdrawn.
 */
const withdrawn = (count: number) =>
  count === 0 ? "" : ` ${counted(count, "invitation was", "invitations were")} withdrawn.`;

/**
 * The role is read although the words make no use of it, so the answer is still held against the
 * shape it should have.
 */
export const startHosting: MemberAction = {
  hosts: true,
  send: () => bridge().startHostingWorld(),
  read: says({ role: worldRole }, () => [
    "This world is hosted.",
    "You are its owner, and nobody else is in it yet. None of your entries was uploaded.",
  ]),
};

/**
 * Needs history just as the first hosting does. The role in the sentence comes from the answer and
 * is not assumed to be the owner's.
 */
export const reopenRoom: MemberAction = {
  hosts: true,
  send: () => bridge().reopenHostingWorld(),
  read: says({ role: worldRole }, ({ role }) => [
    "This world is hosted again.",
    `You are its ${ROLE_LABELS[role].toLowerCase()}. Nobody has been let back in: everyone who was removed when you stopped hosting is still removed, and every invitation that was withdrawn is still withdrawn. Invite the people you want back.`,
  ]),
};

/**
 * Concerns the room as a whole, so there is no `about`, and the question has to spell out what
 * happens to everybody else.
 */
export const stopHosting: MemberAction = {
  question: {
    title: "Stop hosting this world?",
    text: "Everyone else is removed and every pending invitation is withdrawn. Nothing is deleted: your world stays as it is, and so does every change they have sent you. If you host it again, you must invite them again.",
    okLabel: "Stop hosting",
    danger: true,
  },
  endsInvitations: true,
  // The full stop after the first part serves both of its forms. With 0 members and 0 invitations
  // the detail is just "Nobody else was in this world."; with invitations a second sentence
  // follows it.
  send: () => bridge().stopHostingWorld(),
  read: says({ membersRevoked: finiteNumber, invitationsWithdrawn: finiteNumber }, (ended) => [
    "Hosting has stopped.",
    `${ended.membersRevoked === 0 ? "Nobody else was in this world" : `${counted(ended.membersRevoked, "member was", "members were")} removed`}.${withdrawn(ended.invitationsWithdrawn)}`,
  ]),
};

/**
 * Marked as ending invitations, like `stopHosting`, because those made by the person who leaves go
 * too. The answer brings their number.
 */
export const leaveRoom: MemberAction = {
  question: {
    title: "Leave this Vodeziz’ Eviz?",
    text: "You can then propose no more changes to this world, and need a new invitation to come back. Your copy stays on your disk, and what you have sent stays with the owner.",
    okLabel: "Leave",
    danger: true,
  },
  endsInvitations: true,
  send: () => bridge().leaveVodezizEviz(),
  read: says({ invitationsWithdrawn: finiteNumber }, ({ invitationsWithdrawn }) => [
    "You have left this Vodeziz’ Eviz.",
    `Your copy is still on your disk.${withdrawn(invitationsWithdrawn)}`,
  ]),
};

/**
 * Shared by both ways of joining, so that a link and a code end in the same words.
 */
const JOINED = says({ role: worldRole }, ({ role }) => [
  `You have joined as ${roleInSentence(role)}.`,
  "To work in that world, have your copy of its folder open in Tavro. If you have none, ask its owner for one.",
]);

/**
 * No code is passed, since the screen never had it. Being a constant, it can be compared with
 * `running` to show the Accept button as busy.
 */
export const joinByLink: MemberAction = { send: () => bridge().acceptOpenedInvitation(), read: JOINED };

/**
 * Gives a new object on each call, so no button can recognise it in `running`. The join form only
 * disables its button.
 */
export function joinByCode(code: string): MemberAction {
  return { send: () => bridge().acceptVodezizEvizInvitation(code), read: JOINED };
}

/**
 * The mode is not sent. The service is given the invitee and the role, and the mode is kept for
 * comparison with the kind that comes back, which is why the text has to pass `checkInvitee`
 * beforehand.
 */
export function invite(mode: InviteMode, invitee: string, role: WorldRole): MemberAction {
  return { send: () => bridge().inviteCollaborator(invitee, role), read: showsInvitation(mode) };
}

export function withdrawInvitation(invitation: InvitationView): MemberAction {
  return {
    question: {
      title: "Withdraw this invitation?",
      text: `The invitation for ${inviteeName(invitation)} stops working at once.`,
      okLabel: "Withdraw invitation",
      danger: true,
    },
    about: invitation,
    // Uses the reference it is handed, not one from the `invitation` captured above, which may be
    // out of date by the time the question is answered.
    send: (ref) => bridge().withdrawInvitation(ref),
    read: says({}, () => ["The invitation has been withdrawn.", "Its code and its link no longer work."]),
  };
}

/**
 * The new code is made before the old one is withdrawn, so the second step can fail and leave both
 * working. PREVIOUS_CODE_SENTENCES has words for that.
 */
export function replaceInvitation(invitation: InvitationView): MemberAction {
  return {
    question: {
      title: "Replace this invitation?",
      text: `A code is shown only once. Tavro makes a new one for ${inviteeName(invitation)}, and then withdraws the old one.`,
      okLabel: "Make a new code",
    },
    about: invitation,
    // The kind of the old invitation stands in for the mode asked for, so a replacement of another
    // kind is pointed out as a mismatch.
    send: (ref) => bridge().replaceInvitation(ref),
    read: showsInvitation(invitation.inviteeKind),
  };
}

/**
 * The question speaks of the roles as the roster on screen has them. The notice afterwards takes
 * both the old and the new role from the answer, which holds even if the roster was behind.
 */
export function changeRole(member: MemberView, to: WorldRole): MemberAction {
  const { displayName, role: from } = member;
  return {
    question: {
      title: `Make ${displayName} ${roleInSentence(to)}?`,
      text: `${displayName} is ${roleInSentence(from)} now. ${ROLE_LABELS[to]}: ${ROLE_POWERS[to].toLowerCase()}`,
      okLabel: "Change role",
    },
    about: member,
    send: (ref) => bridge().changeMemberRole(ref, to),
    read: says({ memberLabel: anyText, role: worldRole, wasRole: worldRole }, (changed) => [
      `${changed.memberLabel} is now ${roleInSentence(changed.role)}.`,
      `They were ${roleInSentence(changed.wasRole)}.`,
    ]),
  };
}

/**
 * Does not carry `endsInvitations`, which concerns the codes of one's own account. The invitations
 * counted in the answer go with the member who is removed.
 */
export function removeMember(member: MemberView): MemberAction {
  return {
    question: {
      title: `Remove ${member.displayName}?`,
      text: "They can then propose no more changes, and need a new invitation to come back. What they have sent still waits for a decision, and their own copy stays on their disk.",
      okLabel: "Remove",
      danger: true,
    },
    about: member,
    send: (ref) => bridge().removeVodezizEvizMember(ref),
    read: says({ memberLabel: anyText, invitationsWithdrawn: finiteNumber }, (removed) => [
      `${removed.memberLabel} has been removed.`,
      `Nothing they wrote was deleted.${withdrawn(removed.invitationsWithdrawn)}`,
    ]),
  };
}

/**
 * Changes no role by itself. Ownership passes when the other person runs `acceptOwnership`, and
 * until then `withdrawOwnershipOffer` can take the offer back.
 */
export function offerOwnership(member: MemberView): MemberAction {
  const { displayName } = member;
  return {
    question: {
      title: `Offer this world to ${displayName}?`,
      text: `When ${displayName} accepts, they are the owner, their copy is the canon, and you are an admin. No entries travel with the offer, so give them your newest copy first.`,
      okLabel: "Offer the world",
      danger: true,
    },
    about: member,
    send: (ref) => bridge().offerOwnership(ref),
    read: says({ memberLabel: anyText }, ({ memberLabel }) => [
      `This world has been offered to ${memberLabel}.`,
      "You stay its owner until they accept in their own Tavro.",
    ]),
  };
}

/**
 * Asks no question first, since it leaves the ownership as it was. It names no member either, and
 * `send` needs no reference.
 */
export const withdrawOwnershipOffer: MemberAction = {
  send: () => bridge().withdrawOwnershipOffer(),
  read: says({}, () => ["The offer has been taken back.", "You are still the owner."]),
};

/**
 * The counterpart for the person who was offered the world. It too goes out without a question, as
 * the owner stays the same.
 */
export const declineOwnership: MemberAction = {
  send: () => bridge().declineOwnership(),
  read: says({}, () => ["You have turned the offer down.", "The world keeps its owner."]),
};

/**
 * The step that really moves the ownership, so it is asked about first. The question is about the
 * copy open at this moment, because that one becomes the canon.
 */
export const acceptOwnership: MemberAction = {
  question: {
    title: "Become this world’s owner?",
    text: "The copy that is open now becomes the canon, and you decide what enters it. No entries travel with the offer, so make sure that you have the owner’s newest copy.",
    okLabel: "Become the owner",
  },
  send: () => bridge().acceptOwnership(),
  read: says({ previousOwnerLabel: anyText }, ({ previousOwnerLabel }) => [
    "You own this world now.",
    `${previousOwnerLabel} is one of its admins.`,
  ]),
};
