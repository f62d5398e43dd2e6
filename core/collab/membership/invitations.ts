/** Issuing, withdrawing and accepting invitations. A code passes through once, and is neither stored nor logged. */
import type {
  IssuedInvitation,
  LifecycleOutcome,
  Refused,
  ReplacedInvitation,
} from "../../../common/collab/membership.ts";
import { GRANTABLE_ROLES, type WorldRole } from "../../../common/collab/roles.ts";
import { hasText, isOneOf, isText } from "../../../common/unknown-values.ts";
import { type InvitationLinks, inviteDeepLinkUrl } from "../../shell/links/deep-links-invitation.ts";
import { withAccount, withWorld, type WorldCall } from "./call-context.ts";
import { ROLE_NOT_GRANTABLE } from "./members.ts";
import { announce } from "./membership-events.ts";
import { resolveInvitationRef, type Room, STALE } from "./served-roster.ts";

const NO_INVITEE: Refused = {
  outcome: "refused",
  code: "malformed-request",
  reason: "No invitee was named.",
};
const PREVIOUS_OUTCOME = { ok: "withdrawn", refused: "refused", unreachable: "unknown" } as const;

/** An empty invitee asks for a link that anybody can use. */
export const inviteToCurrentWorld = (invitee: unknown, role: unknown) =>
  withWorld<IssuedInvitation>(async (call) => {
    if (!isText(invitee)) return NO_INVITEE;
    return isOneOf(GRANTABLE_ROLES, role) ? issue(call, invitee.trim(), role) : ROLE_NOT_GRANTABLE;
  });

export const withdrawInvitationFromCurrentWorld = (room: Room, invitationRef: unknown) =>
  withWorld<{ inviteeHint: string }>(async (call) => {
    const invitation = resolveInvitationRef(room, call, invitationRef);
    if (!invitation) return STALE;
    const answer = await call.client.revokeInvitation(call.worldUid, invitation.invitationUid);
    return answer.outcome === "ok" ? { outcome: "ok", inviteeHint: invitation.inviteeHint } : answer;
  });

/** The new one comes first. At worst two are then alive, which the owner can see; the other order could leave none. */
export const replaceInvitationInCurrentWorld = (room: Room, invitationRef: unknown) =>
  withWorld<ReplacedInvitation>(async (call) => {
    const old = resolveInvitationRef(room, call, invitationRef);
    if (!old) return STALE;
    const isOpenLink = old.inviteeKind === "link";
    // Without its invitee, an invitation for one person would come back as a link for anybody.
    if (!isOpenLink && !hasText(old.inviteeHint)) return NO_INVITEE;
    const issued = await issue(call, isOpenLink ? "" : old.inviteeHint, old.role);
    if (issued.outcome !== "ok") return issued;
    const withdrawal = await call.client.revokeInvitation(call.worldUid, old.invitationUid);
    return {
      ...issued,
      previousWithdrawn: withdrawal.outcome === "ok",
      previousOutcome: PREVIOUS_OUTCOME[withdrawal.outcome],
      previousProblem: withdrawal.outcome === "ok" ? null : withdrawal.reason,
    };
  });

export async function acceptVodezizEvizInvitation(
  { session }: Room,
  code: unknown,
): Promise<LifecycleOutcome<{ role: WorldRole }>> {
  if (!hasText(code)) return noCode("That does not look like an invitation code.");
  return withAccount(async ({ client }) => {
    const answer = await client.acceptInvitation(code.trim());
    if (answer.outcome !== "ok") return answer;
    session.noteOwnRole(answer.worldUid, answer.role);
    announce({ event: "joined", worldUid: answer.worldUid });
    return { outcome: "ok", role: answer.role };
  });
}

/** A refusal keeps the code: the person may sign in as the one who was invited, and try again. */
export async function acceptOpenedInvitation(
  room: Room,
  links: InvitationLinks,
): Promise<LifecycleOutcome<{ role: WorldRole }>> {
  const code = links.pendingInvitationToken();
  if (code === null) return noCode("There is no invitation link waiting to be accepted.");
  const answer = await acceptVodezizEvizInvitation(room, code);
  // Another link may have been opened meanwhile.
  if (answer.outcome === "ok" && links.pendingInvitationToken() === code)
    links.forgetPendingInvitationToken();
  return answer;
}

function noCode(reason: string): Refused {
  return { outcome: "refused", code: "malformed-token", reason };
}

async function issue(
  call: WorldCall,
  invitee: string,
  asked: WorldRole,
): Promise<LifecycleOutcome<IssuedInvitation>> {
  const answer = await call.client.invite(call.worldUid, invitee, asked);
  if (answer.outcome !== "ok") return answer;
  const { token: code, invitation } = answer;
  const { role, inviteeKind, inviteeHint, expiresAt } = invitation;
  return { outcome: "ok", code, link: inviteDeepLinkUrl(code), role, inviteeKind, inviteeHint, expiresAt };
}
