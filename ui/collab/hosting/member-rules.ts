/** These only draw the screen. The service decides again at every request. */
import type { MemberView } from "../../../common/collab/membership.ts";
import { ROLES_THAT_MAY_MANAGE_MEMBERS, type WorldRole } from "../../../common/collab/roles.ts";
import type { Overview } from "./membership-answers.ts";

/** A member's reference is another after each read. This stays, so that a choice made on the screen does too. */
export const memberKey = ({ displayName, handle, grantedAt }: MemberView): string =>
  [displayName, handle, grantedAt].join("|");

/** `whyNot` is null where the viewer may change the member's role and remove them. */
export function memberManagementRules(viewerRole: WorldRole, member: MemberView): { whyNot: string | null } {
  if (member.isYou) {
    return {
      whyNot:
        "This is you. Nobody can change their own role or remove themselves. To go, leave the Vodeziz’ Eviz.",
    };
  }
  if (!ROLES_THAT_MAY_MANAGE_MEMBERS.includes(viewerRole)) {
    return { whyNot: "Only the owner and admins can manage who is in a world." };
  }
  const isOwner = member.role === "owner";
  return { whyNot: isOwner ? "The owner’s role cannot be changed, and the owner cannot be removed." : null };
}

/** The person came from deleting their account, to hand this world or another one over first. */
export interface TransferLanding {
  readonly kind: "here" | "elsewhere";
  readonly name: string | null;
}

/** Null while it depends on a role that is not known yet. */
export function transferLandingWords(
  { kind, name }: TransferLanding,
  overview: Pick<Overview, "myRole" | "ownershipOffer"> | null,
): readonly [headline: string, detail: string] | null {
  if (kind === "elsewhere") {
    return [
      name
        ? `${name} is not the world that is open`
        : "The world you want to hand over is not the one that is open",
      `To hand ${name ?? "it"} to someone, open it in Tavro, then come back to the Vodeziz’ Eviz and choose Members.`,
    ];
  }
  if (!overview) return null;
  const { myRole, ownershipOffer: offer } = overview;
  if (myRole !== "owner") {
    return [
      `You no longer own ${name ?? "this world"}`,
      "It will not hold up deleting your account any more.",
    ];
  }
  if (offer?.fromIsYou) {
    return [
      `Waiting for ${offer.toName} to accept`,
      `Once ${offer.toName} accepts, ${name ?? "this world"} will not hold up deleting your account. You can come back to finish then.`,
    ];
  }
  return [
    `${name ?? "This world"} needs a new owner first`,
    "Other people are in this world, so before your account can be deleted, hand it to one of its admins below. They accept in their own Tavro.",
  ];
}
