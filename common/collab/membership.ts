/** Who is in a hosted world, as the page sees it. No account id, world uid or token is in any of these. */
import { oneOf, type ReadBy } from "../readers.ts";
import type { WorldRole } from "./roles.ts";

/** Stands wherever no name can be given. An account id never does. */
export const UNRESOLVED_COLLABORATOR_NAME = "Unnamed collaborator";

export const LOCAL_REASONS = [
  "not-configured",
  "signed-out",
  "no-world",
  "world-not-identified",
  "history-not-on",
] as const;
export type LocalReason = (typeof LOCAL_REASONS)[number];

/** The service said no, just now. */
export type Refused = { readonly outcome: "refused"; readonly code: string; readonly reason: string };
/** Nothing came back that can be relied on. What was asked may have happened all the same. */
export type Unreachable = { readonly outcome: "unreachable"; readonly reason: string };

export type MembershipFailure =
  | Refused
  | Unreachable
  | { readonly outcome: "not-collaborating"; readonly because: LocalReason; readonly reason: string }
  | { readonly outcome: "stale-roster"; readonly reason: string };

export type Confirmed<Fields> = { readonly outcome: "ok" } & Fields;
export type LifecycleOutcome<Fields = object> = Confirmed<Fields> | MembershipFailure;

export const inviteeKind = oneOf("email", "username", "link");
export type InviteeKind = ReadBy<typeof inviteeKind>;

export interface MemberView {
  /** Means something only until the next overview is read. */
  readonly ref: string;
  readonly role: WorldRole;
  readonly grantedAt: string;
  readonly displayName: string;
  readonly handle?: string;
  readonly isYou: boolean;
}

interface InvitationTerms {
  readonly role: WorldRole;
  readonly inviteeKind: InviteeKind;
  readonly inviteeHint: string;
  readonly expiresAt: string;
}

export interface InvitationView extends InvitationTerms {
  readonly ref: string;
  readonly issuedAt: string;
}

/** The code is served this once, and kept nowhere. */
export interface IssuedInvitation extends InvitationTerms {
  readonly code: string;
  readonly link: string;
}

export interface ReplacedInvitation extends IssuedInvitation {
  readonly previousWithdrawn: boolean;
  readonly previousOutcome: "withdrawn" | "refused" | "unknown";
  readonly previousProblem: string | null;
}

export interface OwnershipOfferView {
  readonly toRef: string;
  readonly toName: string;
  readonly fromName: string;
  readonly offeredAt: string;
  readonly toIsYou: boolean;
  readonly fromIsYou: boolean;
}

/** A part of the overview that can fail by itself. */
export type SubAnswer<Rows> = Confirmed<{ readonly rows: Rows }> | Refused | Unreachable;

export interface MembershipOverview {
  readonly myRole: WorldRole;
  readonly members: readonly MemberView[];
  readonly closed: boolean;
  readonly closedAt: string | null;
  readonly invitations: SubAnswer<readonly InvitationView[]>;
  readonly names: SubAnswer<null>;
  readonly grantableRoles: readonly WorldRole[];
  readonly ownershipOffer: OwnershipOfferView | null;
}

export interface OpenedInvitation {
  readonly outcome: "ok";
  readonly pending: boolean;
  /** Why the last link was turned away. */
  readonly rejected: string | null;
}
