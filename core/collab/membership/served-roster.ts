/** The page names members and invitations by references that mean nothing outside the roster last served to it. */
import { randomUUID } from "node:crypto";

import {
  type LifecycleOutcome,
  type MembershipOverview,
  type MemberView,
  type OwnershipOfferView,
  UNRESOLVED_COLLABORATOR_NAME,
} from "../../../common/collab/membership.ts";
import { GRANTABLE_ROLES } from "../../../common/collab/roles.ts";
import type { LiveSessionAuthority } from "../session/session-authority.ts";
import { collaboratorName, fetchAuthorDirectory, looksLikeAccountId } from "./author-directory.ts";
import { type WorldCall, withWorld } from "./call-context.ts";
import type { InvitationRecord, MemberRoster } from "./lifecycle-client.ts";

export const STALE = {
  outcome: "stale-roster",
  reason:
    "Tavro’s list of this world’s members is out of date, so it did not act on it. Nothing was changed. Reload the Vodeziz’ Eviz and try again.",
} as const;

/**
 * Pairs the account id, which stays on this side, with the view that is handed out. The view holds
 * a random ref and no account id, so this pair is what leads from a ref back to an account.
 */
export interface ServedMember {
  readonly accountId: string;
  readonly view: MemberView;
}

/**
 * The world fields are copied from the call that listed the members, so that rosterFor can compare
 * them with a later call.
 */
interface ServedRoster extends Pick<WorldCall, "root" | "worldEpoch" | "worldUid"> {
  readonly members: readonly ServedMember[];
  readonly invitations: readonly { readonly ref: string; readonly record: InvitationRecord }[];
}

/** What the membership calls share. */
export interface Room {
  readonly session: LiveSessionAuthority;
  readonly dataFolder: string;
  /**
   * Absent until a first overview succeeds. Each later success replaces it whole, so refs from an
   * earlier overview stop resolving.
   */
  servedRoster?: ServedRoster;
}

/**
 * Asks for members, names and invitations in turn, and keeps the refs it made in the room before
 * it answers. A failed member list ends the call and leaves the previous servedRoster in place.
 * Failed names or invitations do not: they are reported as the outcome of that part.
 */
export function membershipOverviewForCurrentWorld(room: Room): Promise<LifecycleOutcome<MembershipOverview>> {
  return withWorld<MembershipOverview>(async (call) => {
    const { client, root, worldEpoch, worldUid } = call;
    const roster = await client.listMembers(worldUid);
    // Only this refusal clears the role. Other failures, such as an unreachable server, say
    // nothing about membership.
    if (roster.outcome === "refused" && roster.code === "not-a-member")
      room.session.noteOwnRole(worldUid, null);
    if (roster.outcome !== "ok") return roster;
    room.session.noteOwnRole(worldUid, roster.role);

    const names = await fetchAuthorDirectory(worldUid, call.accessToken);
    const directory = names.outcome === "resolved" ? names.directory : null;
    const members = roster.members.map(({ userId, role, grantedAt, ...own }): ServedMember => {
      // A name that is empty or looks like an account id counts as none, which keeps ids off the
      // page. The directory is asked instead.
      const hasName = own.displayName !== "" && !looksLikeAccountId(own.displayName);
      // An empty handle must fall through to the directory as well, hence || and not ??. If
      // neither has one, the view gets no handle key.
      const handle = own.handle || directory?.get(userId)?.handle;
      const view = {
        ref: randomUUID(),
        role,
        grantedAt,
        displayName: hasName ? own.displayName : collaboratorName(directory, userId),
        ...(handle && { handle }),
        isYou: userId === call.accountId,
      };
      return { accountId: userId, view };
    });

    const listed = await client.listInvitations(worldUid);
    // If the listing fails, an empty list is kept, so no invitation ref resolves until a later
    // overview succeeds.
    const records = listed.outcome === "ok" ? listed.invitations : [];
    const invitations = records.map((record) => ({ ref: randomUUID(), record }));
    // Set in one assignment after the last await, so members of one serving are never paired with
    // invitations of another.
    room.servedRoster = { root, worldEpoch, worldUid, members, invitations };

    const rows = invitations.map(
      ({ ref, record: { role, inviteeKind, inviteeHint, issuedAt, expiresAt } }) => ({
        ref,
        role,
        inviteeKind,
        inviteeHint,
        issuedAt,
        expiresAt,
      }),
    );
    return {
      outcome: "ok",
      myRole: roster.role,
      members: members.map(({ view }) => view),
      closed: roster.closed,
      closedAt: roster.closedAt,
      invitations: listed.outcome === "ok" ? { outcome: "ok", rows } : listed,
      names: names.outcome === "resolved" ? { outcome: "ok", rows: null } : names,
      grantableRoles: [...GRANTABLE_ROLES],
      ownershipOffer: ownershipOfferView(roster, members),
    };
  });
}

/** An offer to or from somebody who is not listed shows as none. The service checks again when it is acted on. */
function ownershipOfferView(
  { ownershipOffer: offer }: MemberRoster,
  members: readonly ServedMember[],
): OwnershipOfferView | null {
  // Without an offer both searches compare with undefined and find nobody, and the check below
  // answers null.
  const to = members.find(({ accountId }) => accountId === offer?.toUserId)?.view;
  const from = members.find(({ accountId }) => accountId === offer?.fromUserId)?.view;
  if (!offer || !to || !from) return null;
  return {
    toRef: to.ref,
    toName: to.displayName,
    fromName: from.displayName,
    offeredAt: offer.offeredAt,
    toIsYou: to.isYou,
    fromIsYou: from.isYou,
  };
}

/** The epoch also catches a switch to another world and back. */
function rosterFor({ servedRoster: roster }: Room, call: WorldCall): ServedRoster | null {
  const { root, worldEpoch, worldUid } = call;
  // The first comparison also fails when no roster has been served, which is why the other two can
  // read `roster` directly.
  return roster?.worldUid === worldUid && roster.root === root && roster.worldEpoch === worldEpoch
    ? roster
    : null;
}

/**
 * The ref arrives as an unknown value and is compared strictly, so anything but a served string
 * finds nothing. Undefined covers both an outdated roster and an unknown ref.
 */
export function resolveMemberRef(room: Room, call: WorldCall, ref: unknown): ServedMember | undefined {
  return rosterFor(room, call)?.members.find(({ view }) => view.ref === ref);
}

export function resolveInvitationRef(
  room: Room,
  call: WorldCall,
  ref: unknown,
): InvitationRecord | undefined {
  return rosterFor(room, call)?.invitations.find((invitation) => invitation.ref === ref)?.record;
}

/**
 * Compares only the world, not root or epoch as rosterFor does, because it yields a name to show
 * and not an account to act on. Another world or an unlisted account gets the placeholder name.
 */
export function servedNameOf({ servedRoster }: Room, worldUid: string, accountId: string): string {
  const members = servedRoster?.worldUid === worldUid ? servedRoster.members : [];
  return (
    members.find((member) => member.accountId === accountId)?.view.displayName ?? UNRESOLVED_COLLABORATOR_NAME
  );
}
