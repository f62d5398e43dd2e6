/**
 * Which role the signed-in account holds, right now, in the open world. The world comes from its manifest, the account
 * from the verified sign-in, the role from the service; none of them ever comes from the page.
 *
 * An activation is one unbroken time of holding one role in one world as one account. Whatever changes the world or
 * the account must call `invalidate` before the new facts can be read. Comparing facts instead would miss a switch
 * from one world to another and back.
 */
import { ROLES_THAT_MAY_PROPOSE, type WorldRole } from "../../../common/collab/roles.ts";
import { messageOf } from "../../../common/unknown-values.ts";
import { createObservers } from "../../account/observers.ts";
import type { MembershipRead, MembershipReader, UnreachableMembership } from "./membership-reader.ts";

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
  | UnreachableMembership;

export type EstablishOutcome =
  | { readonly outcome: "established"; readonly activation: SessionActivation }
  | { readonly outcome: "superseded" }
  | NoMembership;

export type MembershipNow =
  | ({ readonly outcome: "member"; readonly role: WorldRole; readonly heldAccountId?: string } & SessionScope)
  | NoMembership;

export type EnsuredActivation =
  | { readonly outcome: "active"; readonly activation: SessionActivation }
  | {
      readonly outcome: "inactive";
      readonly because: "no-world" | "signed-out" | "not-a-member" | "unreachable" | "superseded";
      readonly detail?: string;
      /** Only with `not-a-member`. */
      readonly refusedScope?: SessionScope;
      /** Only with `unreachable`. */
      readonly isSignInUnwatched?: true;
    };

type Sample =
  | NothingToAsk
  | { readonly outcome: "ready"; readonly scope: SessionScope; readonly token: string };

const SUPERSEDED = { outcome: "superseded" } as const;
const ESTABLISH_ATTEMPTS = 3;

export class LiveSessionAuthority {
  readonly #local: LocalFacts;
  readonly #membership: MembershipReader;
  #activation: SessionActivation | null = null;
  #nextGeneration = 1;
  #epoch = 0;
  #sharedEstablishment: Promise<EnsuredActivation> | null = null;
  readonly #ownRole = createObservers("own-role");

  /** The role that this account holds in the open world may be another now. */
  readonly onOwnRoleChanged = this.#ownRole.add;

  constructor(local: LocalFacts, membership: MembershipReader) {
    this.#local = local;
    this.#membership = membership;
  }

  /** What was last established, never a guess. Reads nothing. */
  currentActivation(): SessionActivation | null {
    return this.#activation && { ...this.#activation };
  }

  /** The held activation, or else the outcome of one attempt that all callers share. Never throws. */
  async ensureActivation(): Promise<EnsuredActivation> {
    // Being overtaken is no refusal, and the change that overtook the attempt will not be announced a second time.
    for (let attempt = 0; attempt < ESTABLISH_ATTEMPTS; attempt++) {
      const activation = this.currentActivation();
      if (activation) return { outcome: "active", activation };
      const ensured = await (this.#sharedEstablishment ?? this.#beginEstablishment());
      if (ensured.outcome === "active" || ensured.because !== "superseded") return ensured;
    }
    const detail = "collaboration state kept changing while it was being established";
    return { outcome: "inactive", because: "superseded", detail };
  }

  /** The same, but a held role counts only if the service does not say otherwise now. */
  async confirmActivation(): Promise<EnsuredActivation> {
    if (this.#activation) await this.readMembershipNow();
    return this.ensureActivation();
  }

  /**
   * The service announces no change of role. When one of its answers shows the held role to be gone, that role is let
   * go, or somebody who has just been handed the world would be treated as an admin until the next start.
   */
  noteOwnRole(worldUid: string, role: string | null): void {
    const held = this.#activation;
    const isKnown = held ? held.worldUid !== worldUid || held.role === role : role === null;
    if (!isKnown) this.#endRole();
  }

  /**
   * A refusal can be the first sign that the held role has ended. Only for those who have written down what became of
   * their request: whatever the old role had under way stops here.
   */
  noteRefusal(code: string): void {
    const held = this.#activation;
    const hasEnded =
      code === "not-a-member" ||
      (code === "role-may-not-propose" && held && ROLES_THAT_MAY_PROPOSE.includes(held.role));
    if (held && hasEnded) this.noteOwnRole(held.worldUid, null);
  }

  #endRole(): void {
    this.invalidate();
    this.#ownRole.tell();
  }

  /** The epoch moves too, so that an attempt on its way cannot bring the activation back. */
  invalidate(): void {
    this.#activation = null;
    this.#epoch += 1;
  }

  #beginEstablishment(): Promise<EnsuredActivation> {
    const establishment = this.establish().then((result): EnsuredActivation => {
      if (this.#sharedEstablishment === establishment) this.#sharedEstablishment = null;
      if (result.outcome === "established") return { outcome: "active", activation: result.activation };
      const inactive = { outcome: "inactive", because: result.outcome } as const;
      if (result.outcome === "unreachable") {
        const { reason: detail, isSignInUnwatched } = result;
        return { ...inactive, detail, ...(isSignInUnwatched && { isSignInUnwatched }) };
      }
      if (result.outcome !== "not-a-member") return inactive;
      return { ...inactive, refusedScope: { worldUid: result.worldUid, accountId: result.accountId } };
    });
    this.#sharedEstablishment = establishment;
    return establishment;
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

  /** For whoever is about to change the world. Never throws. */
  async readMembershipNow(): Promise<MembershipNow> {
    const asked = this.#epoch;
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
    // What was asked before a change says nothing about what has been established since.
    if (held && asked === this.#epoch && !confirms(read, scope, held)) this.#endRole();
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
