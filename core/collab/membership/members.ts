/** Roles, removals and offers of the open world. Who may do which, the service alone decides. */
import { GRANTABLE_ROLES, type WorldRole } from "../../../common/collab/roles.ts";
import { isOneOf } from "../../../common/unknown-values.ts";
import { drainCurrentWorld } from "../verdicts/verdict-drain.ts";
import { pendingVerdictReports } from "../verdicts/pending-verdicts.ts";
import { withWorld, type WorldCall } from "./call-context.ts";
import { announce } from "./membership-events.ts";
import { resolveMemberRef, type Room, STALE } from "./served-roster.ts";

export const ROLE_NOT_GRANTABLE = {
  outcome: "refused",
  code: "role-may-not-be-granted",
  reason: "Nobody becomes the owner by a change of role. To hand the world on, offer it to an admin.",
} as const;

const DECISIONS_OWED = {
  outcome: "refused",
  code: "decisions-owed",
  reason: "decisions of this owner have not reached the Vodeziz’ Eviz yet",
} as const;

export const changeMemberRoleInCurrentWorld = (room: Room, memberRef: unknown, role: unknown) =>
  withWorld<{ memberLabel: string; role: WorldRole; wasRole: WorldRole }>(async (call) => {
    if (!isOneOf(GRANTABLE_ROLES, role)) return ROLE_NOT_GRANTABLE;
    const member = resolveMemberRef(room, call, memberRef);
    if (!member) return STALE;
    const answer = await call.client.changeRole(call.worldUid, member.accountId, role);
    if (answer.outcome !== "ok") return answer;
    announce({ event: "role-changed", worldUid: call.worldUid });
    return {
      outcome: "ok",
      memberLabel: member.view.displayName,
      role: answer.role,
      wasRole: answer.wasRole,
    };
  });

export const removeMemberFromCurrentWorld = (room: Room, memberRef: unknown) =>
  withWorld<{ memberLabel: string; wasRole: WorldRole; invitationsWithdrawn: number }>(async (call) => {
    const member = resolveMemberRef(room, call, memberRef);
    if (!member) return STALE;
    const answer = await call.client.removeMember(call.worldUid, member.accountId);
    if (answer.outcome !== "ok") return answer;
    announce({ event: "member-removed", worldUid: call.worldUid, removedAccountId: member.accountId });
    const { wasRole, invitationsWithdrawn } = answer;
    return { outcome: "ok", memberLabel: member.view.displayName, wasRole, invitationsWithdrawn };
  });

export const leaveCurrentWorld = ({ session }: Room) =>
  withWorld(async ({ client, worldUid }) => {
    const answer = await client.leaveWorld(worldUid);
    if (answer.outcome !== "ok") return answer;
    session.noteOwnRole(worldUid, null);
    announce({ event: "left", worldUid });
    return answer;
  });

/** Only its owner can say what was decided, so nobody hands a world over before all of that is told. */
async function hasToldEverything({ session }: Room, { root, worldUid }: WorldCall): Promise<boolean> {
  await session.ensureActivation();
  await drainCurrentWorld(session, root);
  const queue = await pendingVerdictReports(root, worldUid);
  return queue.state === "unreadable" || queue.owed.length === 0;
}

export const offerOwnershipInCurrentWorld = (room: Room, memberRef: unknown) =>
  withWorld<{ memberLabel: string; offeredAt: string }>(async (call) => {
    const member = resolveMemberRef(room, call, memberRef);
    if (!member) return STALE;
    if (!(await hasToldEverything(room, call))) return DECISIONS_OWED;
    const answer = await call.client.offerOwnership(call.worldUid, member.accountId);
    if (answer.outcome !== "ok") return answer;
    return { outcome: "ok", memberLabel: member.view.displayName, offeredAt: answer.offeredAt };
  });

export const withdrawOwnershipOfferInCurrentWorld = () =>
  withWorld(({ client, worldUid }) => client.withdrawOwnershipOffer(worldUid));

export const declineOwnershipInCurrentWorld = () =>
  withWorld(({ client, worldUid }) => client.declineOwnership(worldUid));
