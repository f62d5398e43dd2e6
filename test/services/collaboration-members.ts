/** The routes for hosting, members, invitations and handing a world over. Every rule of who may do what is here. */
import { createHash, randomBytes, randomUUID } from "node:crypto";

import { GRANTABLE_ROLES, type WorldRole } from "../../common/collab/roles.ts";
import { isOneOf, textsOf } from "../../common/unknown-values.ts";
import {
  type Caller,
  type CollaborationService,
  type HostedWorld,
  type Invitation,
  type Member,
  textOf,
} from "./collaboration-state.ts";
import type { Account } from "./frame/accounts.ts";
import { Refusal, type ServiceRequest } from "./frame/server.ts";

/**
 * Seven days, or 604,800,000 ms, counted from the moment an invitation is issued.
 */
const INVITATION_MS = 7 * 24 * 60 * 60 * 1000;

/**
 * The handlers never await, so no other request can come between the checks of a route and its
 * changes. A refusal is thrown, and since the checks stand before the changes, a refused request
 * leaves the world as it was.
 */
export function addMemberRoutes(service: CollaborationService): void {
  const { server, accounts } = service;
  const route = (method: string, path: string, answer: (request: ServiceRequest) => unknown) =>
    server.route(`${method} /vodeziz-eviz/${path}`, (request) => ({ json: answer(request) }));
  // Hands back the caller, so a route checks the role and gets the world in one step. The caller
  // is a copy of the member entry with the world added: setting its role would not reach
  // `world.members`.
  const owner = (request: ServiceRequest) => {
    const caller = service.callerOf(request);
    return caller.role === "owner" ? caller : refuse("not-owner", 403);
  };
  const manager = (request: ServiceRequest) => {
    const caller = service.callerOf(request);
    return ["owner", "admin"].includes(caller.role) ? caller : refuse("role-may-not-manage-members", 403);
  };
  const hasHandle = (account: Account, handle: string) =>
    service.handleOf(account)?.toLowerCase() === handle.toLowerCase();

  route("GET", "membership", (request) => ({ role: service.callerOf(request).role }));

  // Asks for the account alone, because `callerOf` refuses whoever is not yet a member, and a
  // world that is not hosted has no members.
  route("POST", "worlds", (request) => {
    const account = service.accountOf(request);
    const worldUid = textOf(request, "worldUid");
    // `host` puts a new record under the uid, so a second call would drop the members and
    // invitations of the first. A closed world still counts as hosted and comes back through
    // `worlds/reopen`.
    if (service.worlds.has(worldUid)) refuse("already-hosted");
    service.host(worldUid, account, textOf(request, "label"));
    return { hosted: { worldUid, role: "owner" } };
  });
  route("POST", "worlds/close", (request) => {
    const { world } = owner(request);
    if (world.closedAt) refuse("already-closed");
    // The owner stays a member, or `callerOf` would refuse them when they reopen the world. With
    // an owner and three others, three are removed and `membersRevoked` is 3.
    const others = [...world.members.values()].filter(({ role }) => role !== "owner");
    for (const { account } of others) world.members.delete(account.id);
    world.closedAt = now();
    world.offer = null;
    return { closed: { membersRevoked: others.length, invitationsWithdrawn: withdraw(pendingIn(world)) } };
  });
  route("POST", "worlds/reopen", (request) => {
    const { world } = owner(request);
    if (!world.closedAt) refuse("world-already-open");
    // Clears the closing time and nothing else: members removed and invitations withdrawn by the
    // closing do not come back.
    world.closedAt = null;
    return { reopened: { worldUid: world.worldUid, role: "owner" } };
  });

  route("GET", "members", (request) => {
    const { world, role } = service.callerOf(request);
    const members = [...world.members.values()].map(({ account, ...grant }) => ({
      userId: account.id,
      ...grant,
      displayName: account.displayName,
      handle: service.handleOf(account),
    }));
    return { role, members, closed: !!world.closedAt, closedAt: world.closedAt, ownershipOffer: world.offer };
  });
  // An admin may change another admin, but nobody changes themselves or the owner. Ownership moves
  // through the offer routes.
  route("POST", "members/role", (request) => {
    const caller = manager(request);
    const role = grantable(request);
    const target = otherMember(caller, request, "may-not-change-own-role");
    if (target.role === "owner") refuse("owner-role-may-not-be-changed");
    const { role: wasRole, account } = target;
    // `target` is the entry held in `world.members`, so this assignment is the change itself. The
    // old role has to be read before it.
    target.role = role;
    // An admin keeps the right to invite and to be offered the world; with another role both end
    // here.
    const invitationsWithdrawn = role === "admin" ? 0 : endPowersOf(account, caller.world);
    return { changed: { userId: account.id, role, wasRole, invitationsWithdrawn } };
  });
  route("POST", "members/revoke", (request) => {
    const caller = manager(request);
    const target = otherMember(caller, request, "may-not-revoke-self");
    if (target.role === "owner") refuse("owner-may-not-be-revoked");
    return { revoked: { userId: target.account.id, ...remove(target, caller.world) } };
  });
  route("POST", "members/leave", (request) => {
    const caller = service.callerOf(request);
    // The world would be left without an owner, and nobody could close it or hand it over.
    if (caller.role === "owner") refuse("owner-may-not-leave");
    return { left: remove(caller, caller.world) };
  });

  route("GET", "invitations", (request) => ({ invitations: pendingIn(manager(request).world).map(served) }));
  route("POST", "invitations", (request) => {
    const { world, account } = manager(request);
    if (world.closedAt) refuse("world-not-hosted");
    const role = grantable(request);
    const { invitee } = textsOf(request.json, "invitee");
    const inviteeKind = invitee === "" ? "link" : invitee.includes("@") ? "email" : "username";
    // A username must belong to a known account, compared without regard to case. An email address
    // is taken unchecked and is matched to an account on acceptance.
    if (inviteeKind === "username" && !accounts.all.some((known) => hasHandle(known, invitee))) {
      refuse("invitee-not-found", 404);
    }
    // 32 random bytes make 64 hex digits, the form that `invitations/accept` demands. The token
    // goes out in this answer, while the invitation keeps its digest.
    const token = randomBytes(32).toString("hex");
    const invitation: Invitation = {
      invitationUid: randomUUID(),
      digest: digestOf(token),
      role,
      invitedBy: account.id,
      inviteeKind,
      inviteeHint: invitee,
      issuedAt: now(),
      expiresAt: new Date(Date.now() + INVITATION_MS).toISOString(),
      state: "pending",
    };
    world.invitations.push(invitation);
    return { invitation: served(invitation), token };
  });
  route("POST", "invitations/revoke", (request) => {
    const { world } = manager(request);
    const uid = textOf(request, "invitationUid");
    // An unknown uid, one of another world and one already revoked or consumed all leave this list
    // empty, and so get the same refusal.
    const named = pendingIn(world).filter(({ invitationUid }) => invitationUid === uid);
    return withdraw(named) > 0 ? { revoked: uid } : refuse("invitation-not-pending");
  });
  route("POST", "invitations/accept", (request) => {
    const account = service.accountOf(request);
    const token = textOf(request, "token");
    if (!/^[0-9a-f]{64}$/.test(token)) refuse("malformed-token", 400);
    // The request names no world and the caller is not a member yet, so the digest of the token is
    // looked up in each world in turn.
    for (const world of service.worlds.values()) {
      const invitation = world.invitations.find(({ digest }) => digest === digestOf(token));
      if (!invitation) continue;
      const { state, expiresAt, inviteeKind, inviteeHint, role } = invitation;
      if (state !== "pending") refuse(`invitation-${state}`);
      // Both times come from `toISOString`, so comparing them as text compares them as times. An
      // invitation expires at the very instant of `expiresAt`.
      if (expiresAt <= now()) refuse("invitation-expired");
      const isMeant =
        inviteeKind === "email" ? accounts.byEmail(inviteeHint) === account : hasHandle(account, inviteeHint);
      // A link admits whichever signed-in account brings the token; the other kinds also demand
      // the matching account.
      if (inviteeKind !== "link" && !isMeant) refuse("invitation-not-for-you", 403);
      if (world.members.has(account.id)) refuse("already-a-member");
      // Marked after the last check, so a refused attempt, say by the wrong account, leaves the
      // invitation open for the right one.
      invitation.state = "consumed";
      service.grant(world, account, role);
      return { joined: { worldUid: world.worldUid, role } };
    }
    return refuse("invalid-invitation", 404);
  });

  route("POST", "ownership/offer", (request) => {
    const caller = owner(request);
    const { role, account } = otherMember(caller, request, "may-not-offer-to-self");
    if (role !== "admin") refuse("target-not-admin");
    // One offer at a time: the owner must withdraw the pending one before naming somebody else.
    if (caller.world.offer) refuse("ownership-offer-pending");
    const offeredAt = now();
    caller.world.offer = { fromUserId: caller.account.id, toUserId: account.id, offeredAt };
    return { offered: { userId: account.id, offeredAt } };
  });
  route("POST", "ownership/withdraw", (request) => {
    endOffer(owner(request), "fromUserId");
    return { withdrawn: true };
  });
  route("POST", "ownership/decline", (request) => {
    endOffer(service.callerOf(request), "toUserId");
    return { declined: true };
  });
  route("POST", "ownership/accept", (request) => {
    const caller = service.callerOf(request);
    // Throws unless the world is offered to this caller, so no role has changed yet if the offer
    // is gone.
    const { fromUserId } = endOffer(caller, "toUserId");
    // The old owner becomes an admin before the new one is granted. The other way round, this loop
    // would demote the new owner as well.
    for (const member of caller.world.members.values()) if (member.role === "owner") member.role = "admin";
    service.grant(caller.world, caller.account, "owner");
    return { handedOver: { previousOwner: fromUserId } };
  });
}

/**
 * The declared `never` tells TypeScript that nothing after a call runs, which is why callers may
 * use a checked value without a further test.
 */
function refuse(error: string, status = 409): never {
  throw new Refusal(status, { error });
}

const now = () => new Date().toISOString();
const digestOf = (token: string) => createHash("sha256").update(token).digest("hex");
const served = ({ digest: _digest, state: _state, ...record }: Invitation) => record;
/**
 * Goes by state alone: an invitation past its `expiresAt` is still listed and still counted when
 * withdrawn.
 */
const pendingIn = (world: HostedWorld) => world.invitations.filter(({ state }) => state === "pending");

function withdraw(invitations: readonly Invitation[]): number {
  for (const invitation of invitations) invitation.state = "revoked";
  return invitations.length;
}

function grantable(request: ServiceRequest): WorldRole {
  const role = textOf(request, "role");
  return isOneOf(GRANTABLE_ROLES, role) ? role : refuse("role-may-not-be-granted", 400);
}

/**
 * Returns the live entry from `world.members`, not a copy, and `members/role` relies on that to
 * change it.
 */
function otherMember({ account, world }: Caller, request: ServiceRequest, ifOneself: string): Member {
  const userId = textOf(request, "userId");
  if (userId === account.id) refuse(ifOneself);
  return world.members.get(userId) ?? refuse("target-not-a-member", 404);
}

/** Who is no admin any more cannot be handed the world, and their invitations go. Answers how many. */
function endPowersOf(account: Account, world: HostedWorld): number {
  if (world.offer?.toUserId === account.id) world.offer = null;
  return withdraw(pendingIn(world).filter(({ invitedBy }) => invitedBy === account.id));
}

function remove({ account, role }: Member, world: HostedWorld) {
  world.members.delete(account.id);
  return { wasRole: role, invitationsWithdrawn: endPowersOf(account, world) };
}

/**
 * Needs the caller to stand on the given side of the offer, so a missing offer and somebody else's
 * offer are refused alike. Returns the offer it has cleared, for the handover to name the previous
 * owner.
 */
function endOffer({ world, account }: Caller, side: "fromUserId" | "toUserId") {
  const { offer } = world;
  if (offer?.[side] !== account.id) refuse("no-ownership-offer");
  world.offer = null;
  return offer;
}
