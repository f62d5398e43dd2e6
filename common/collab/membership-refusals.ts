/** The codes with which the service or Tavro itself refuses, and what each means to the person who acted. */

type Words = readonly [why: string, whatNow?: string];

/**
 * Shared second sentence for refusals where things have moved on since the page was drawn, such as
 * a member who has gone or an offer that no longer waits. Repeating the same action would not help
 * there, so the advice is to look again.
 */
const RELOAD = "Reload the Vodeziz’ Eviz to see how things stand.";
/**
 * For an invitation that was withdrawn, used or has run out: the holder cannot revive it, so the
 * advice points to whoever issued it. An unknown code has its own advice instead, because it may
 * just have been copied incompletely.
 */
const ASK_AGAIN = "Ask whoever invited you for a new invitation.";
/**
 * For a refusal that the person could not have caused or put right. A malformed request has longer
 * advice of its own, since there one case has a way round it.
 */
const REPORT = "Please report this: Tavro should not have sent it.";

/**
 * Each key must equal the refusal code letter for letter, because the lookup below compares
 * nothing else. `satisfies` checks that every entry is one or two texts, while `as const` keeps
 * the exact keys and wording in the type. Annotating the constant as a `Record<string, Words>`
 * instead would widen its keys to any string, and a misspelt key used elsewhere would then
 * compile.
 */
export const MEMBERSHIP_REFUSALS = {
  "not-a-member": [
    "You are not a member of this world’s Vodeziz’ Eviz.",
    "If you expected to be, ask its owner for an invitation.",
  ],
  "role-may-not-manage-members": ["Only the owner and admins can manage who is in a world."],
  "not-owner": ["Only the world’s owner can do that."],
  "target-not-a-member": ["That person is no longer in this world.", RELOAD],
  "may-not-change-own-role": ["Nobody can change their own role.", "Ask the owner or another admin."],
  "may-not-revoke-self": ["Nobody can remove themselves.", "To go, leave the Vodeziz’ Eviz."],
  "role-may-not-be-granted": [
    "Nobody becomes the owner by a change of role.",
    "To hand the world on, offer it to an admin.",
  ],
  "owner-role-may-not-be-changed": ["The owner’s role cannot be changed."],
  "owner-may-not-be-revoked": ["The owner cannot be removed."],
  "owner-may-not-leave": [
    "The owner cannot leave their own world.",
    "Hand it to an admin first, or stop hosting it.",
  ],
  "already-a-member": ["That account is in this world already."],
  "membership-not-replaceable": [
    "An invitation cannot replace the membership that this account has.",
    "Ask the owner to change the role instead.",
  ],
  "already-hosted": [
    "This world is hosted already, perhaps by another account.",
    "If it is somebody else’s, ask them for an invitation. If it is yours, sign in as the account that hosts it.",
  ],
  "already-closed": ["Hosting of this world has been stopped already.", RELOAD],
  "world-not-hosted": ["This world is not being hosted.", "Its owner can start hosting it."],
  "invalid-invitation": [
    "The Vodeziz’ Eviz does not know that invitation.",
    "Check that you have the whole code, or ask for a new one.",
  ],
  "invitation-revoked": ["That invitation has been withdrawn.", ASK_AGAIN],
  "invitation-consumed": ["That invitation has been used already.", ASK_AGAIN],
  "invitation-expired": ["That invitation has expired.", ASK_AGAIN],
  "invitation-not-for-you": [
    "That invitation is for another account.",
    "Sign in as the person it was made for, then try again.",
  ],
  "invitation-not-pending": ["That invitation has been used or withdrawn already.", RELOAD],
  "malformed-token": [
    "That does not look like an invitation code.",
    "Copy the whole code and paste it again.",
  ],
  "malformed-invitation": ["The Vodeziz’ Eviz could not make sense of that invitation.", REPORT],
  "malformed-request": [
    "That request lacked something that the Vodeziz’ Eviz needs.",
    "If you were replacing an invitation, withdraw it and make a new one. Otherwise, please report this.",
  ],
  "invitee-not-found": [
    "Nobody has that Tavro username.",
    "Check its spelling, or invite them by email address.",
  ],
  "world-already-open": ["This world is being hosted already.", RELOAD],
  "may-not-offer-to-self": ["You own this world already."],
  "target-not-admin": ["A world can only be handed to one of its admins.", "Make them an admin first."],
  "ownership-offer-pending": [
    "This world has been offered to somebody already.",
    "Take that offer back before you make another.",
  ],
  "decisions-owed": [
    "Some of your decisions have not reached their authors yet, and only you can send them.",
    "Check your connection, then offer the world again.",
  ],
  "no-ownership-offer": ["No offer of this world is waiting.", RELOAD],
} as const satisfies Record<string, Words>;

/** Undefined for a code that this version does not know. */
export function refusalWords(code: string): Words | undefined {
  // Only the table's own keys count. Plain indexing with a code such as "constructor" would find a
  // function inherited from `Object.prototype` and return it as if it were words. The check also
  // justifies the cast, which verifies nothing at run time. "not-owner" gives a single text, so
  // its `whatNow` is undefined, while "already-closed" gives two. Callers must therefore allow for
  // a missing second text as well as for no answer at all.
  return Object.hasOwn(MEMBERSHIP_REFUSALS, code)
    ? MEMBERSHIP_REFUSALS[code as keyof typeof MEMBERSHIP_REFUSALS]
    : undefined;
}
