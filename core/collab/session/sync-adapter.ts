/**
 * The contract of a transport that numbers a world's change sets, and a model of the hosted side that keeps it in memory:
 * for whoever runs the owner's reconciliation without a service. The service of today gives its proposals no revision, so
 * Tavro's own clients speak to it directly.
 *
 * Nothing that it answers is authority: a fetched change set is unknown material until the delivery boundary has passed it.
 * No implementation may be given a way to write the owner's files.
 */
import { type DeliveryContext, isTextUpTo, MAX_UID_CHARS } from "../../../common/collab/proposals.ts";
import { ROLES_THAT_MAY_PROPOSE, type WorldRole } from "../../../common/collab/roles.ts";
import type { ObjectVerdict } from "../../../common/collab/verdict-report.ts";
import { byCodeUnits } from "../../../common/text-order.ts";
import type { SessionScope } from "./session-authority.ts";

export interface HostedSession extends SessionScope {
  readonly role: WorldRole;
}

export interface MemberRow {
  readonly accountId: string;
  readonly role: WorldRole;
  revokedAt?: string;
}

type Refused = { readonly outcome: "refused"; readonly code: string; readonly reason: string };
type Numbered<Outcome> = { readonly outcome: Outcome; readonly revision: number } | Refused;
type Verdict = ObjectVerdict & { readonly changesetUid: string };

export interface SyncAdapter {
  publishBaseline(session: HostedSession, payload: unknown): Promise<Numbered<"published">>;
  fetchHostedChangesSince(
    session: HostedSession,
    sinceRevision: number,
  ): Promise<{ revision: number; payloads: unknown[] }>;
  submitHostedChangeSet(
    session: HostedSession,
    changesetUid: string,
    payload: unknown,
  ): Promise<Numbered<"applied">>;
  acknowledgeReconciliation(
    session: HostedSession,
    verdicts: readonly Verdict[],
  ): Promise<{ readonly outcome: "recorded" | "already-recorded" } | Refused>;
  listMembers(session: HostedSession): Promise<MemberRow[]>;
}

/** The three facts that a payload may never assert. */
export function deliveryContextFor({ worldUid, accountId, role }: HostedSession): DeliveryContext {
  return { worldUid, accountId, role };
}

interface World {
  readonly members: MemberRow[];
  /** A set's revision is its place in here, counted from 1. */
  readonly sets: { readonly changesetUid: string; readonly payload: unknown }[];
}

/** As strict as the hosted side: the role in a session is never believed, but looked up at every call. */
export class InMemorySyncAdapter implements SyncAdapter {
  readonly #worlds = new Map<string, World>();
  readonly #acknowledged = new Set<string>();

  constructor(seeds: readonly { worldUid: string; members: readonly MemberRow[] }[]) {
    for (const { worldUid, members } of seeds) {
      this.#worlds.set(worldUid, { members: members.map((row) => ({ ...row })), sets: [] });
    }
  }

  liveRole(worldUid: string, accountId: string): WorldRole | null {
    const row = this.#rowOf(worldUid, accountId);
    return row && row.revokedAt === undefined ? row.role : null;
  }

  revoke(worldUid: string, accountId: string, at = new Date().toISOString()): void {
    const row = this.#rowOf(worldUid, accountId);
    if (row) row.revokedAt = at;
  }

  acknowledgedCount(): number {
    return this.#acknowledged.size;
  }

  deliverAsCollaborator(
    worldUid: string,
    accountId: string,
    changesetUid: string,
    payload: unknown,
  ): Numbered<"applied"> {
    const role = this.liveRole(worldUid, accountId);
    const sets = this.#worlds.get(worldUid)?.sets;
    if (!role || !sets) return refused("not-a-member", "no live membership in this world");
    if (!ROLES_THAT_MAY_PROPOSE.includes(role)) {
      return refused("role-may-not-propose", `a ${role} may not propose changes to entries`);
    }
    if (!isTextUpTo(MAX_UID_CHARS, changesetUid)) {
      return refused("malformed-uid", `a change set uid is 1 to ${MAX_UID_CHARS} characters`);
    }
    if (sets.some((set) => set.changesetUid === changesetUid)) {
      return refused("duplicate-changeset", "this change set was already delivered");
    }
    return { outcome: "applied", revision: sets.push({ changesetUid, payload }) };
  }

  async submitHostedChangeSet(
    { worldUid, accountId }: HostedSession,
    changesetUid: string,
    payload: unknown,
  ) {
    return this.deliverAsCollaborator(worldUid, accountId, changesetUid, payload);
  }

  async publishBaseline(
    { worldUid, accountId }: HostedSession,
    payload: unknown,
  ): Promise<Numbered<"published">> {
    if (this.liveRole(worldUid, accountId) !== "owner") {
      return refused("not-owner", "only the owner may publish a baseline");
    }
    const stored = this.deliverAsCollaborator(worldUid, accountId, `baseline:${worldUid}`, payload);
    return stored.outcome === "refused"
      ? refused(stored.code, "baseline already published")
      : { outcome: "published", revision: stored.revision };
  }

  async fetchHostedChangesSince(session: HostedSession, sinceRevision: number) {
    const sets = this.#worldSeenBy(session)?.sets ?? [];
    const newer = sets.slice(Math.max(0, sinceRevision));
    return { revision: sets.length, payloads: newer.map(({ payload }) => payload) };
  }

  async acknowledgeReconciliation({ worldUid, accountId }: HostedSession, verdicts: readonly Verdict[]) {
    if (this.liveRole(worldUid, accountId) !== "owner") {
      return refused("not-owner", "only the owner records a verdict");
    }
    if (verdicts.length === 0) return refused("empty-decision", "a report about nothing is not a decision");
    const key = keyOfDecision(worldUid, verdicts);
    if (this.#acknowledged.has(key)) return { outcome: "already-recorded" } as const;
    this.#acknowledged.add(key);
    return { outcome: "recorded" } as const;
  }

  async listMembers(session: HostedSession) {
    return (this.#worldSeenBy(session)?.members ?? []).map((row) => ({ ...row }));
  }

  #rowOf(worldUid: string, accountId: string): MemberRow | undefined {
    return this.#worlds.get(worldUid)?.members.find((row) => row.accountId === accountId);
  }

  /** A stranger learns nothing, not even how many revisions there are. */
  #worldSeenBy({ worldUid, accountId }: HostedSession): World | undefined {
    return this.liveRole(worldUid, accountId) ? this.#worlds.get(worldUid) : undefined;
  }
}

function refused(code: string, reason: string): Refused {
  return { outcome: "refused", code, reason };
}

/** Made from what was decided, so that a retry in another order lands once. */
function keyOfDecision(worldUid: string, verdicts: readonly Verdict[]): string {
  const nameOf = (verdict: Verdict) => `${verdict.changesetUid}/${verdict.objectUid}`;
  const parts = verdicts
    .toSorted((one, other) => byCodeUnits(nameOf(one), nameOf(other)))
    .map((verdict) =>
      [
        verdict.changesetUid,
        verdict.objectUid,
        verdict.acceptedFields.toSorted().join(","),
        verdict.rejectedFields.toSorted().join(","),
        verdict.wholeRejected,
        verdict.causedByObjectUid ?? "",
      ].join("|"),
    );
  return [worldUid, ...parts].join("||");
}
