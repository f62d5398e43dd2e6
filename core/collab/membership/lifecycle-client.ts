/**
 * The client of the service's membership routes. It decides nothing about rights. An outage is never reported as a
 * refusal, and an answer that does not read is never a success.
 */
import {
  type Confirmed,
  type InviteeKind,
  inviteeKind,
  type Refused,
  type Unreachable,
} from "../../../common/collab/membership.ts";
import { refusalWords } from "../../../common/collab/membership-refusals.ts";
import { isWorldRole, type WorldRole, worldRole } from "../../../common/collab/roles.ts";
import { sanitiseDisplayText } from "../../../common/display-text.ts";
import {
  anyText,
  finiteNumber,
  listOf,
  type Members,
  orElse,
  record,
  turned,
} from "../../../common/readers.ts";
import { isFilledText, isMapping, isText, textsOf } from "../../../common/unknown-values.ts";
import { callVodezizEviz, worldQuery } from "../session/service-call.ts";

export const LIFECYCLE_TIMEOUT_MS = 10_000;

export interface RosterMember {
  readonly userId: string;
  readonly role: WorldRole;
  readonly grantedAt: string;
  /** Both are empty where the service gave none. */
  readonly displayName: string;
  readonly handle: string;
}

export interface InvitationRecord {
  readonly invitationUid: string;
  readonly role: WorldRole;
  readonly invitedBy: string;
  readonly inviteeKind: InviteeKind;
  readonly inviteeHint: string;
  readonly issuedAt: string;
  readonly expiresAt: string;
}

export interface MemberRoster {
  readonly role: WorldRole;
  readonly members: readonly RosterMember[];
  readonly closed: boolean;
  readonly closedAt: string | null;
  readonly ownershipOffer: { fromUserId: string; toUserId: string; offeredAt: string } | null;
}

export interface LifecycleClientConfig {
  readonly workerBaseUrl: string;
  /** Asked at each request. */
  readonly accessToken: () => Promise<string | null>;
  readonly timeoutMs?: number;
}

export type ServiceOutcome<Fields> = Confirmed<Fields> | Refused | Unreachable;
export type MembershipLifecycleClient = ReturnType<typeof hostedMembershipLifecycleClient>;

type Body = Record<string, unknown>;

const UNREADABLE = "the server answered in a way Tavro could not read";
const MEMBERSHIP = { worldUid: anyText, role: worldRole };
const DEPARTURE = { wasRole: worldRole, invitationsWithdrawn: finiteNumber };

export function hostedMembershipLifecycleClient(config: LifecycleClientConfig) {
  /** `read` answers the fields, or the sentence for an answer that lacks them. */
  async function ask<Fields extends object>(
    route: string,
    json: Body | undefined,
    read: (body: Body) => Fields | string,
  ): Promise<ServiceOutcome<Fields>> {
    const answer = await send(config, route, json);
    if (answer.outcome !== "ok") return answer;
    const fields = read(answer.body);
    return typeof fields === "string" ? unreachable(fields) : { outcome: "ok", ...fields };
  }

  const under =
    <Shape extends Members>(key: string, shape: Shape, otherwise: string) =>
    (body: Body) =>
      record(shape)(body[key]) ?? otherwise;
  const affirmed = (key: string, otherwise: string) => (body: Body) => (body[key] === true ? {} : otherwise);

  return {
    startHosting: (worldUid: string, label: string) =>
      ask(
        "worlds",
        { worldUid, label },
        under("hosted", MEMBERSHIP, "the server did not say what it hosted"),
      ),
    stopHosting: (worldUid: string) =>
      ask(
        "worlds/close",
        { worldUid },
        under(
          "closed",
          { membersRevoked: finiteNumber, invitationsWithdrawn: finiteNumber },
          "the server did not say what it closed",
        ),
      ),
    reopenHosting: (worldUid: string) =>
      ask(
        "worlds/reopen",
        { worldUid },
        under("reopened", MEMBERSHIP, "the server did not say what it reopened"),
      ),
    listMembers: (worldUid: string) => ask(`members${worldQuery(worldUid)}`, undefined, rosterOf),
    invite: (worldUid: string, invitee: string, role: WorldRole, ttlDays?: number) =>
      ask("invitations", { worldUid, invitee, role, ttlDays }, ({ invitation: sent, token }) => {
        const invitation = readInvitation(sent);
        return invitation && isFilledText(token)
          ? { invitation, token }
          : "the server did not return an invitation Tavro could use";
      }),
    listInvitations: (worldUid: string) =>
      ask(`invitations${worldQuery(worldUid)}`, undefined, (body) => {
        if (!Array.isArray(body["invitations"])) return "the server did not list the invitations";
        const invitations = listOf(readInvitation)(body["invitations"]);
        return invitations ? { invitations } : "the server listed an invitation Tavro could not read";
      }),
    revokeInvitation: (worldUid: string, invitationUid: string) =>
      ask("invitations/revoke", { worldUid, invitationUid }, ({ revoked }) =>
        isText(revoked) ? { invitationUid: revoked } : "the server did not say which invitation it withdrew",
      ),
    /** The invitation names the world and the role. Whoever accepts it can choose neither. */
    acceptInvitation: (token: string) =>
      ask(
        "invitations/accept",
        { token },
        under("joined", MEMBERSHIP, "the server did not say what Tavro joined"),
      ),
    changeRole: (worldUid: string, userId: string, role: WorldRole) =>
      ask(
        "members/role",
        { worldUid, userId, role },
        under(
          "changed",
          { userId: anyText, role: worldRole, ...DEPARTURE },
          "the server did not say what it changed",
        ),
      ),
    removeMember: (worldUid: string, userId: string) =>
      ask(
        "members/revoke",
        { worldUid, userId },
        under("revoked", { userId: anyText, ...DEPARTURE }, "the server did not say who it removed"),
      ),
    leaveWorld: (worldUid: string) =>
      ask(
        "members/leave",
        { worldUid },
        under("left", DEPARTURE, "the server did not confirm that Tavro left"),
      ),
    offerOwnership: (worldUid: string, userId: string) =>
      ask(
        "ownership/offer",
        { worldUid, userId },
        under("offered", { userId: anyText, offeredAt: anyText }, "the server did not confirm the offer"),
      ),
    withdrawOwnershipOffer: (worldUid: string) =>
      ask(
        "ownership/withdraw",
        { worldUid },
        affirmed("withdrawn", "the server did not confirm the offer was taken back"),
      ),
    declineOwnership: (worldUid: string) =>
      ask(
        "ownership/decline",
        { worldUid },
        affirmed("declined", "the server did not confirm the offer was turned down"),
      ),
    acceptOwnership: (worldUid: string) =>
      ask(
        "ownership/accept",
        { worldUid },
        under("handedOver", { previousOwner: anyText }, "the server did not confirm the handover"),
      ),
  };
}

async function send(
  { workerBaseUrl, accessToken, timeoutMs = LIFECYCLE_TIMEOUT_MS }: LifecycleClientConfig,
  route: string,
  json: Body | undefined,
): Promise<ServiceOutcome<{ body: Body }>> {
  const answer = await callVodezizEviz({
    endpoint: { ok: true, url: workerBaseUrl },
    path: `/vodeziz-eviz/${route}`,
    json,
    bearer: accessToken,
    deadlineMs: timeoutMs,
  });
  if (answer.kind === "signed-out") return unreachable("Tavro is not signed in to the Vodeziz’ Eviz.");
  if (answer.kind === "timeout") return unreachable(`the Vodeziz’ Eviz did not answer within ${timeoutMs}ms`);
  if (answer.kind === "failed") return unreachable(answer.reason);
  const { status, body } = answer;
  if (body === undefined) return unreachable(UNREADABLE);
  if (status < 300) return isMapping(body) ? { outcome: "ok", body } : unreachable(UNREADABLE);
  // A status alone is no refusal: it may come from anything that stands before the service.
  const { error: code } = textsOf(body, "error");
  const words = refusalWords(code);
  if (words) return { outcome: "refused", code, reason: words[0] };
  if (status === 401) return unreachable("Tavro’s sign-in to the Vodeziz’ Eviz was not accepted.");
  return unreachable(`the server answered ${status}`);
}

function unreachable(reason: string): Unreachable {
  return { outcome: "unreachable", reason };
}

function rosterOf(body: Body): MemberRoster | string {
  const { role, closed, closedAt = null } = body;
  if (!isWorldRole(role) || !Array.isArray(body["members"]))
    return "the server did not say who is in this world";
  const members = listOf(readMember)(body["members"]);
  if (!members) return "the server listed a member Tavro could not read";
  if (typeof closed !== "boolean") return "the server did not say whether this world is still hosted";
  if (closedAt !== null && !isText(closedAt))
    return "the server did not say when this world stopped being hosted";
  const ownershipOffer = readOffer(body["ownershipOffer"]) ?? null;
  return { role, members, closed, closedAt, ownershipOffer };
}

const textOrNone = orElse(anyText, "");

const readMember = turned(
  record({
    userId: anyText,
    role: worldRole,
    grantedAt: anyText,
    displayName: textOrNone,
    handle: textOrNone,
  }),
  (member): RosterMember => ({
    ...member,
    displayName: sanitiseDisplayText(member.displayName),
    handle: sanitiseDisplayText(member.handle),
  }),
);

const readOffer = record({ fromUserId: anyText, toUserId: anyText, offeredAt: anyText });

const readInvitation = record({
  invitationUid: anyText,
  role: worldRole,
  invitedBy: anyText,
  inviteeKind,
  inviteeHint: textOrNone,
  issuedAt: anyText,
  expiresAt: anyText,
});
