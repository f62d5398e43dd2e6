/**
 * Which role the signed-in account holds, right now, in the open world. The world comes from its manifest, the account
 * from the verified sign-in, the role from the service; none of them ever comes from the page.
 *
 * An activation is one unbroken time of holding one role in one world as one account. Whatever changes the world or
 * the account must call `invalidate` before the new facts can be read. Comparing facts instead would miss a switch
 * from one world to another and back.
 */
import type { WorldRole } from "../../../common/collab/roles.ts";
import { messageOf } from "../../../common/unknown-values.ts";
import type { MembershipRead, MembershipReader } from "./membership-reader.ts";

export interface SessionScope {
  readonly worldUid: string;
  readonly accountId: string;
}

export interface SessionActivation extends SessionScope {
  readonly role: WorldRole;
  /** Never used twice in this process, so leaving and coming back is another activation. */
  readonly generation: number;
}

export interface LocalFacts {
  currentWorldUid(): Promise<string | null>;
  /** This and the token come from one verified read. */
  currentAccountId(): Promise<string | null>;
  accessToken(): Promise<string | null>;
}

type NothingToAsk = { readonly outcome: "no-world" } | { readonly outcome: "signed-out" };

type NoMembership =
  | NothingToAsk
  | ({ readonly outcome: "not-a-member" } & SessionScope)
  | { readonly outcome: "unreachable"; readonly reason: string };

export type EstablishOutcome =
  | { readonly outcome: "established"; readonly activation: SessionActivation }
  | { readonly outcome: "superseded" }
  | NoMembership;

export type MembershipNow =
  | ({ readonly outcome: "member"; readonly role: WorldRole; readonly heldAccountId?: string } & SessionScope)
  | NoMembership;

type Sample =
  | NothingToAsk
  | { readonly outcome: "ready"; readonly scope: SessionScope; readonly token: string };

const SUPERSEDED = { outcome: "superseded" } as const;

export class LiveSessionAuthority {
  readonly #local: LocalFacts;
  readonly #membership: MembershipReader;
  #activation: SessionActivation | null = null;
  #nextGeneration = 1;
  #epoch = 0;

  constructor(local: LocalFacts, membership: MembershipReader) {
    this.#local = local;
    this.#membership = membership;
  }

  /** What was last established, never a guess. Reads nothing. */
  currentActivation(): SessionActivation | null {
    return this.#activation && { ...this.#activation };
  }

  hasActivation(): boolean {
    return this.#activation !== null;
  }

  /** The epoch moves too, so that an attempt on its way cannot bring the activation back. */
  invalidate(): void {
    this.#activation = null;
    this.#epoch += 1;
  }

  /** Never throws. Callers use `ensureActivation`, which lets them share one attempt. */
  async establish(): Promise<EstablishOutcome> {
    const attempt = ++this.#epoch;
    try {
      const sample = await this.#sample();
      if (attempt !== this.#epoch) return SUPERSEDED;
      if (sample.outcome !== "ready") return this.#failClosed(attempt, sample);
      const { scope, token } = sample;
      const read = await this.#membership.readRole(scope.worldUid, token);
      if (attempt !== this.#epoch) return SUPERSEDED;
      if (read.outcome === "not-a-member") return this.#failClosed(attempt, { ...read, ...scope });
      if (read.outcome === "unreachable") return this.#failClosed(attempt, read);
      const held = this.#activation;
      this.#activation =
        held && confirms(read, scope, held)
          ? held
          : { ...scope, role: read.role, generation: this.#nextGeneration++ };
      return { outcome: "established", activation: { ...this.#activation } };
    } catch (error) {
      const reason = `establishing threw: ${messageOf(error)}`;
      return this.#failClosed(attempt, { outcome: "unreachable", reason });
    }
  }

  /** Nothing announces a change of role, so whoever is about to change the world asks again. Never throws. */
  async readMembershipNow(): Promise<MembershipNow> {
    let sample: Sample;
    try {
      sample = await this.#sample();
    } catch (error) {
      return {
        outcome: "unreachable",
        reason: `the signed-in session could not be read (${messageOf(error)})`,
      };
    }
    if (sample.outcome !== "ready") return sample;
    const { scope, token } = sample;
    let read: MembershipRead;
    try {
      read = await this.#membership.readRole(scope.worldUid, token);
    } catch (error) {
      return { outcome: "unreachable", reason: messageOf(error) };
    }
    if (read.outcome === "unreachable") return read;
    const held = this.#activation;
    if (held && !confirms(read, scope, held)) this.invalidate();
    if (read.outcome === "not-a-member") return { ...read, ...scope };
    return { ...read, ...scope, ...(held && { heldAccountId: held.accountId }) };
  }

  async #sample(): Promise<Sample> {
    const local = this.#local;
    const [worldUid, accountId, token] = await Promise.all([
      local.currentWorldUid(),
      local.currentAccountId(),
      local.accessToken(),
    ]);
    if (!worldUid) return { outcome: "no-world" };
    if (!accountId || !token) return { outcome: "signed-out" };
    return { outcome: "ready", scope: { worldUid, accountId }, token };
  }

  /** An old refusal that lands late must not take a newer activation away. */
  #failClosed(attempt: number, outcome: NoMembership): EstablishOutcome {
    if (attempt !== this.#epoch) return SUPERSEDED;
    this.#activation = null;
    return outcome;
  }
}

function confirms(read: MembershipRead, scope: SessionScope, held: SessionActivation): boolean {
  return (
    read.outcome === "member" &&
    read.role === held.role &&
    scope.worldUid === held.worldUid &&
    scope.accountId === held.accountId
  );
}
