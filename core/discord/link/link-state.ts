/**
 * What every operation on the Discord link shares: the status, the bridge program and the stored grant.
 *
 * There are no locks. An operation runs under a generation and looks after each wait whether another has taken over;
 * if so it leaves the status and the stored grant alone. Writes of the grant wait in one line, so a deletion is the last.
 */
import {
  type AccountLinkProblem,
  type DiscordLinkError,
  type DiscordStatusSnapshot,
  type DiscordUnavailableReason,
  type DiscordUser,
  isLinked,
} from "../../../common/discord/link.ts";
import { createKeyedQueue } from "../../../common/keyed-queue.ts";
import { createListeners } from "../../../common/listeners.ts";
import {
  BRIDGE_MISSING_MESSAGE,
  type BridgeConfiguration,
  type DiscordAvailability,
} from "../bridge/availability.ts";
import type { DiscordTokens, ScopeSet } from "../bridge/protocol.ts";
import type { HelloResult } from "../bridge/readers.ts";
import type { DiscordBridgeSupervisor, SupervisorFailure } from "../bridge/supervisor.ts";
import { type Log, logAs } from "../log.ts";
import { voiceAccessFor } from "./scopes.ts";
import type { DiscordAuthOutcome, TokenExchange } from "./token-exchange.ts";
import type { DiscordTokenStore, StoredGrant } from "./token-store.ts";

export interface LinkOptions {
  readonly availability: () => DiscordAvailability;
  readonly createSupervisor: (configuration: BridgeConfiguration) => DiscordBridgeSupervisor;
  readonly tokens: DiscordTokenStore;
  /** Where an age limit would go. */
  readonly eligibility: () => Promise<{ eligible: boolean }>;
  /** What Connect asks for; presence by default. */
  readonly scopes?: ScopeSet;
  /** Absent without an auth service. */
  readonly exchange?: TokenExchange | undefined;
  readonly log?: Log;
}

/** Answers true once another operation has taken over. */
export type Superseded = () => boolean;

const SDK_UNAVAILABLE_MESSAGE =
  "Discord’s connection kit isn’t part of this installation of Tavro. Reinstalling Tavro usually fixes it.";
const STOPPED_WORKING = [
  "bridge-failed",
  "Discord stopped working in Tavro. Restart Tavro to try again.",
] as const;

const UNAVAILABLE_FOR: Record<SupervisorFailure, readonly [DiscordUnavailableReason, string]> = {
  "protocol-mismatch": [
    "protocol-mismatch",
    "Tavro’s Discord connector doesn’t match this version of Tavro. Update or reinstall Tavro to fix it.",
  ],
  "simulated-bridge": [
    "bridge-failed",
    "This Discord connector is only for testing, so Tavro can’t use it. Reinstall Tavro to fix it.",
  ],
  "bridge-missing": ["bridge-missing", BRIDGE_MISSING_MESSAGE],
  "handshake-failed": STOPPED_WORKING,
  "restart-limit": STOPPED_WORKING,
};

const GRANT = "grant";

export const errorName = (error: unknown) => (error instanceof Error ? error.name : "unknown");

export class LinkState {
  readonly options: LinkOptions;
  readonly log: Log;
  readonly statuses = createListeners<[DiscordStatusSnapshot]>();
  readonly bridgeReady = createListeners((error) =>
    this.log(`a bridge-ready listener failed (${errorName(error)})`),
  );
  /** By the refresh token that each is spending. Null for one that outlived its link. */
  readonly renewals = new Map<string, Promise<DiscordAuthOutcome<DiscordTokens> | null>>();
  status: DiscordStatusSnapshot = { state: "disconnected" };
  /** Null until Discord was found to be available. */
  configuration: BridgeConfiguration | null = null;
  /** Made when first needed, and kept. */
  supervisor: DiscordBridgeSupervisor | null = null;
  /** Null during a voice upgrade too, so that nothing from a stranger's account is taken for this one's. */
  user: DiscordUser | null = null;
  /** Of the grant on disk. */
  grantScope: string | null = null;
  accountLinkProblem: AccountLinkProblem | null = null;
  unlinking = false;
  /** Whether the last Connect found no grant on the disk and went on to ask for a new one. */
  hasAskedForGrant = false;
  refreshTimer: NodeJS.Timeout | undefined;

  readonly #writes = createKeyedQueue();
  readonly #follow: (supervisor: DiscordBridgeSupervisor) => void;
  #generation = 0;
  #linkEpoch = 0;
  #announcedHello: HelloResult | null = null;

  /** `follow` subscribes to the supervisor when it is made. */
  constructor(options: LinkOptions, follow: (supervisor: DiscordBridgeSupervisor) => void) {
    this.options = options;
    this.log = options.log ?? logAs("discord");
    this.#follow = follow;
  }

  /** Takes over from whatever is in flight. */
  supersede(): Superseded {
    this.#generation += 1;
    return this.currentRun();
  }

  currentRun(): Superseded {
    const generation = this.#generation;
    return () => generation !== this.#generation;
  }

  /** Answers a test of whether the link has been removed since now, or is being removed. */
  watchForRemoval(): () => boolean {
    const epoch = this.#linkEpoch;
    return () => this.unlinking || epoch !== this.#linkEpoch;
  }

  set(status: DiscordStatusSnapshot): void {
    this.status = status;
    this.statuses.tell(status);
  }

  setLinked(state: "connected" | "reconnecting", user: DiscordUser): void {
    const { accountLinkProblem } = this;
    this.user = user;
    const voiceAccess = voiceAccessFor(this.grantScope);
    this.set({ state, user, voiceAccess, ...(accountLinkProblem && { accountLinkProblem }) });
  }

  /** Says the linked status again, after something that it carries has changed. */
  restate(): void {
    if (isLinked(this.status)) this.setLinked(this.status.state, this.status.user);
  }

  /** A program that is still signed in could go on holding a call, and with it the microphone. */
  setDisconnected(lastError?: DiscordLinkError): void {
    if (isLinked(this.status)) void this.supervisor?.stop();
    this.user = null;
    this.set({ state: "disconnected", ...(lastError && { lastError }) });
  }

  /** For the rest of this run. */
  setUnavailable(reason: DiscordUnavailableReason, message: string): void {
    this.user = null;
    this.set({ state: "unavailable", reason, message });
  }

  setBridgeFailed(failure: SupervisorFailure | null): void {
    const [reason, message] = failure ? UNAVAILABLE_FOR[failure] : STOPPED_WORKING;
    this.setUnavailable(reason, message);
  }

  get readyBridge(): DiscordBridgeSupervisor | null {
    return this.supervisor?.state === "ready" ? this.supervisor : null;
  }

  /** Null when there is none to be had; the status then says why, unless the caller was superseded. */
  async ensureBridge(superseded: Superseded): Promise<DiscordBridgeSupervisor | null> {
    if (!this.configuration || superseded()) return null;
    if (!this.supervisor) this.#follow((this.supervisor = this.options.createSupervisor(this.configuration)));
    const { supervisor } = this;
    const hello = await supervisor.start().catch(() => null);
    if (superseded()) return null;
    if (hello) return (await this.acceptBridge(hello)) ? supervisor : null;
    // A start that was merely stopped has no failure.
    if (supervisor.failure) this.setBridgeFailed(supervisor.failure);
    return null;
  }

  /** Announces each process once. One without Discord's kit is stopped. */
  async acceptBridge(hello: HelloResult): Promise<boolean> {
    if (hello.sdk.state === "unavailable") {
      const { reason } = hello.sdk;
      this.log(`bridge has no SDK (${/^[a-z0-9-]{1,48}$/.test(reason) ? reason : "unrecognised reason"})`);
      await this.supervisor?.stop();
      this.setUnavailable("sdk-unavailable", SDK_UNAVAILABLE_MESSAGE);
      return false;
    }
    if (this.#announcedHello !== hello) {
      this.#announcedHello = hello;
      this.bridgeReady.tell();
    }
    return true;
  }

  /** After the writes that have begun. */
  loadGrant(): Promise<StoredGrant> {
    return this.#writes.run(GRANT, () => this.options.tokens.load());
  }

  /** Whether it reached the disk. */
  saveGrant(tokens: DiscordTokens): Promise<boolean> {
    return this.#writes
      .run(GRANT, () => this.options.tokens.save(tokens))
      .then(
        ({ ok }) => ok,
        () => false,
      );
  }

  async persistRotated(tokens: DiscordTokens): Promise<void> {
    const wasRemoved = this.watchForRemoval();
    if (!(await this.saveGrant(tokens)))
      return this.log("could not store rotated Discord credentials; the link may not survive a restart");
    if (wasRemoved()) return;
    const changesVoice = voiceAccessFor(tokens.scope) !== voiceAccessFor(this.grantScope);
    this.grantScope = tokens.scope;
    if (changesVoice) this.restate();
  }

  async forgetStoredLink(): Promise<void> {
    this.#linkEpoch += 1;
    this.grantScope = this.accountLinkProblem = null;
    await this.#writes.run(GRANT, () => this.options.tokens.clear());
  }

  /** Discord no longer honours the grant. A file that cannot be deleted holds nothing of worth. */
  async expire(): Promise<void> {
    const superseded = this.supersede();
    this.user = null;
    await this.forgetStoredLink().catch(() => this.log("could not delete an expired Discord grant"));
    if (!superseded()) this.setDisconnected("session-expired");
  }

  /** For a grant that will not be stored. */
  async revokeUnused({ refreshToken }: DiscordTokens): Promise<void> {
    const outcome = await this.options.exchange?.revoke(refreshToken);
    if (outcome && outcome.kind !== "ok") this.log("revocation of an unused Discord grant did not complete");
  }
}
