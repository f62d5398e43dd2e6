/** Reads what the membership channels answer. What does not read is an outage: never a refusal, never a success. */
import {
  type InvitationView,
  isInviteeKind,
  type IssuedInvitation,
  LOCAL_REASONS,
  type MembershipFailure,
  type MembershipOverview,
  type MemberView,
  type ReplacedInvitation,
  type SubAnswer,
} from "../../../common/collab/membership.ts";
import { isWorldRole } from "../../../common/collab/roles.ts";
import { isBoolean, readRows, readShape } from "../../../common/collab/shapes.ts";
import {
  isFilledText,
  isMapping,
  isOneOf,
  isText,
  messageOf,
  textsOf,
} from "../../../common/unknown-values.ts";
import { isSomebodySignedIn } from "../collaboration-store.ts";

type Answer = Record<string, unknown>;
export type AnswerReader<Value> = (answer: Answer) => Value | null;
export type MembershipResult<Value> = { readonly outcome: "ok"; readonly value: Value } | MembershipFailure;

/** `closed` is null when the core did not say. */
export type Overview = Omit<MembershipOverview, "closed"> & { readonly closed: boolean | null };
export type NewInvitation = IssuedInvitation & Partial<Pick<ReplacedInvitation, "previousOutcome">>;

const UNREADABLE = { outcome: "unreachable", reason: "Tavro could not read the answer." } as const;
const TERMS = { role: isWorldRole, inviteeKind: isInviteeKind, inviteeHint: isText, expiresAt: isText };

/** Never throws. */
export async function askMembership<Value>(
  send: () => Promise<unknown>,
  read: AnswerReader<Value>,
): Promise<MembershipResult<Value>> {
  try {
    const result = readMembershipResult(await send(), read);
    const isCutOff = "because" in result && result.because === "signed-out" && isSomebodySignedIn();
    return isCutOff ? { outcome: "unreachable", reason: "the sign-in could not be verified" } : result;
  } catch (error) {
    return { outcome: "unreachable", reason: messageOf(error) };
  }
}

export function readMembershipResult<Value>(
  answer: unknown,
  read: AnswerReader<Value>,
): MembershipResult<Value> {
  if (!isMapping(answer)) return UNREADABLE;
  const { outcome, code, because } = answer;
  const { reason } = textsOf(answer, "reason");
  if (outcome === "ok") {
    const value = read(answer);
    return value === null ? UNREADABLE : { outcome, value };
  }
  if (outcome === "refused" && isText(code)) return { outcome, code, reason };
  if (outcome === "unreachable") return { outcome, reason: reason || "no reason was given" };
  if (outcome === "stale-roster") return { outcome, reason };
  if (outcome === "not-collaborating" && isOneOf(LOCAL_REASONS, because)) return { outcome, because, reason };
  return UNREADABLE;
}

export function readMembershipOverview(answer: Answer): Overview | null {
  const { myRole, closed, closedAt } = answer;
  const members = readRows(answer["members"], readMember);
  const invitations = readSubAnswer(
    answer["invitations"],
    (rows) => readRows(rows, readInvitation) ?? undefined,
  );
  const names = readSubAnswer(answer["names"], () => null);
  const grantableRoles = readRows(answer["grantableRoles"], (role) => (isWorldRole(role) ? role : null));
  if (!isWorldRole(myRole) || !members || !invitations || !names || !grantableRoles) return null;
  return {
    myRole,
    members,
    invitations,
    names,
    grantableRoles,
    closed: isBoolean(closed) ? closed : null,
    closedAt: closed === true && isText(closedAt) ? closedAt : null,
    ownershipOffer: readShape(answer["ownershipOffer"], {
      toRef: isText,
      toName: isText,
      fromName: isText,
      offeredAt: isText,
      toIsYou: isBoolean,
      fromIsYou: isBoolean,
    }),
  };
}

/** `readRowsOf` answers undefined for rows that do not read. */
function readSubAnswer<Rows>(
  part: unknown,
  readRowsOf: (rows: unknown) => Rows | undefined,
): SubAnswer<Rows> | null {
  const result = readMembershipResult(part, (answer) => ({ rows: readRowsOf(answer["rows"]) }));
  if (result === UNREADABLE) return null;
  if (result.outcome === "refused" || result.outcome === "unreachable") return result;
  const rows = result.outcome === "ok" ? result.value.rows : undefined;
  return rows === undefined ? null : { outcome: "ok", rows };
}

function readMember(row: unknown): MemberView | null {
  const member = readShape(row, {
    ref: isFilledText,
    role: isWorldRole,
    displayName: isText,
    isYou: isBoolean,
  });
  const { grantedAt, handle } = textsOf(row, "grantedAt", "handle");
  return member && { ...member, grantedAt, ...(handle && { handle }) };
}

function readInvitation(row: unknown): InvitationView | null {
  return readShape(row, { ...TERMS, ref: isFilledText, issuedAt: isText });
}

export function readNewInvitation(answer: Answer): NewInvitation | null {
  const invitation = readShape(answer, { ...TERMS, code: isFilledText, link: isFilledText });
  const { previousOutcome: said } = answer;
  if (!invitation || said === undefined) return invitation;
  return { ...invitation, previousOutcome: isOneOf(["withdrawn", "refused"], said) ? said : "unknown" };
}
