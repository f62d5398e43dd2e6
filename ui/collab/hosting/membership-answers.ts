/** Reads what the membership channels answer. What does not read is an outage: never a refusal, never a success. */
import {
  inviteeKind,
  type IssuedInvitation,
  LOCAL_REASONS,
  type MembershipFailure,
  type MembershipOverview,
  type MemberView,
  type ReplacedInvitation,
  type SubAnswer,
} from "../../../common/collab/membership.ts";
import { worldRole } from "../../../common/collab/roles.ts";
import {
  anyText,
  filledText,
  flag,
  listOf,
  orElse,
  type Reader,
  record,
  turned,
} from "../../../common/readers.ts";
import { isMapping, isOneOf, isText, messageOf, textsOf } from "../../../common/unknown-values.ts";

type Answer = Record<string, unknown>;
export type AnswerReader<Value> = (answer: Answer) => Value | undefined;
export type MembershipResult<Value> = { readonly outcome: "ok"; readonly value: Value } | MembershipFailure;

/** `closed` is null when the core did not say. */
export type Overview = Omit<MembershipOverview, "closed"> & { readonly closed: boolean | null };
export type NewInvitation = IssuedInvitation & Partial<Pick<ReplacedInvitation, "previousOutcome">>;

/**
 * One shared object, because `subAnswer` recognises it by identity. An equal copy returned in its
 * place would pass there for an ordinary outage of that part.
 */
const UNREADABLE = { outcome: "unreachable", reason: "Tavro could not read the answer." } as const;
const TERMS = { role: worldRole, inviteeKind, inviteeHint: anyText, expiresAt: anyText };

/** Never throws. */
export async function askMembership<Value>(
  send: () => Promise<unknown>,
  read: AnswerReader<Value>,
): Promise<MembershipResult<Value>> {
  try {
    // The `await` has to stay inside the `try`: it brings a rejected `send` to the `catch`, where
    // an error thrown by `read` ends up too.
    return readMembershipResult(await send(), read);
  } catch (error) {
    return { outcome: "unreachable", reason: messageOf(error) };
  }
}

/**
 * An outcome counts only with what belongs to it: a refusal needs a text code, and
 * `not-collaborating` needs one of the known local reasons, since the notices look their words up
 * by it. A refusal with the code 7 therefore falls through to the last line and becomes an outage.
 */
export function readMembershipResult<Value>(
  answer: unknown,
  read: AnswerReader<Value>,
): MembershipResult<Value> {
  if (!isMapping(answer)) return UNREADABLE;
  const { outcome, code, because } = answer;
  const { reason } = textsOf(answer, "reason");
  if (outcome === "ok") {
    const value = read(answer);
    return value === undefined ? UNREADABLE : { outcome, value };
  }
  if (outcome === "refused" && isText(code)) return { outcome, code, reason };
  if (outcome === "unreachable") return { outcome, reason: reason || "no reason was given" };
  if (outcome === "stale-roster") return { outcome, reason };
  if (outcome === "not-collaborating" && isOneOf(LOCAL_REASONS, because)) return { outcome, because, reason };
  return UNREADABLE;
}

const textOrNone = orElse(anyText, "");

/**
 * An empty handle is left out altogether, so `handle` is either filled or absent.
 */
const readMember = turned(
  record({
    ref: filledText,
    role: worldRole,
    grantedAt: textOrNone,
    displayName: anyText,
    handle: textOrNone,
    isYou: flag,
  }),
  ({ handle, ...member }): MemberView => ({ ...member, ...(handle && { handle }) }),
);

/**
 * `names` has no rows of its own, and its reader gives null because only the outcome matters.
 * `closedAt` survives only beside a `closed` that is true, so an open or undecided room never
 * carries a closing date.
 */
export const readMembershipOverview: AnswerReader<Overview> = turned(
  record({
    myRole: worldRole,
    members: listOf(readMember),
    invitations: subAnswer(listOf(record({ ...TERMS, ref: filledText, issuedAt: anyText }))),
    names: subAnswer(() => null),
    grantableRoles: listOf(worldRole),
    closed: orElse(flag, null),
    closedAt: orElse(anyText, null),
    ownershipOffer: orElse(
      record({
        toRef: anyText,
        toName: anyText,
        fromName: anyText,
        offeredAt: anyText,
        toIsYou: flag,
        fromIsYou: flag,
      }),
      null,
    ),
  }),
  (overview) => ({ ...overview, closedAt: overview.closed ? overview.closedAt : null }),
);

/**
 * A part may be refused or out of reach while the rest of the overview stands. An unreadable part,
 * or an outcome that makes no sense for a part, such as `stale-roster`, gives undefined, which
 * means that it could not be read.
 */
function subAnswer<Rows>(rows: Reader<Rows>): Reader<SubAnswer<Rows>> {
  return (part) => {
    const result = readMembershipResult(part, record({ rows }));
    if (result === UNREADABLE) return undefined;
    if (result.outcome === "refused" || result.outcome === "unreachable") return result;
    return result.outcome === "ok" ? { outcome: "ok", rows: result.value.rows } : undefined;
  };
}

const readIssued = record({ ...TERMS, code: filledText, link: filledText });

/**
 * `previousOutcome` is absent for an invitation that replaced nothing. If the answer has one,
 * "withdrawn" and "refused" are kept and anything else, null included, becomes "unknown", so the
 * new code is not lost over an odd word about the old one.
 */
export function readNewInvitation(answer: Answer): NewInvitation | undefined {
  const invitation = readIssued(answer);
  const { previousOutcome: said } = answer;
  if (!invitation || said === undefined) return invitation;
  return { ...invitation, previousOutcome: isOneOf(["withdrawn", "refused"], said) ? said : "unknown" };
}
