/** The life of the hosted table: what must happen around each call, and what the windows are told. */
import { unreachable } from "../../../common/campaign/hosted/outcome-rule.ts";
import type { RealtimeClient } from "../../../common/campaign/hosted/ping-channel.ts";
import type {
  CampaignCall,
  CampaignLiveState,
  HostedOpenAnswer,
} from "../../../common/campaign/hosted/table-calls.ts";
import type { AdmissionDto, CampaignPing } from "../../../common/campaign/hosted/wire-types.ts";
import type { CampaignActivationSource } from "./campaign-activation.ts";
import type { CampaignWire } from "./campaign-wire.ts";
import { ALREADY_OPEN, campaignSessionRegistry } from "./live-session-registry.ts";
import { guestPings } from "./guest-pings.ts";
import { campaignPingHub } from "./ping-hub.ts";
import type { KeptTable, TableMemory } from "./table-memory.ts";

/** Whoever follows the table, such as voice and capture. One that throws changes no answer. */
export interface TableObserver {
  liveStateChanged?(): void;
  rosterChanged?(change: "admitted" | "removed"): void;
  participantRemoved?(accountUid: string): void;
}

export interface LiveTableConfig {
  wire: CampaignWire;
  serviceConfigured: boolean;
  playerAppUrl?: string | undefined;
  activation: Pick<CampaignActivationSource, "read" | "current" | "because">;
  realtime: () => Promise<RealtimeClient | null>;
  memory: TableMemory;
  push: {
    liveState(state: CampaignLiveState): void;
    ping: (ping: CampaignPing) => void;
    pingReadiness: (ready: boolean) => void;
  };
}

/** A shaky line is not to cause a burst of joins. */
const REST_BETWEEN_JOINS_MS = 10_000;

export type LiveTable = ReturnType<typeof createLiveTable>;

export function createLiveTable({ wire, activation, memory, push, ...config }: LiveTableConfig) {
  const registry = campaignSessionRegistry({
    wire,
    activation: () => activation.current(),
    whyNoActivation: () => activation.because(),
  });
  const pings = campaignPingHub({
    client: registry.client,
    realtime: config.realtime,
    sessionUid: () => registry.held()?.sessionUid ?? null,
    onPing: push.ping,
    onReadiness: push.pingReadiness,
  });
  const pingsAsGuest = guestPings({
    realtime: config.realtime,
    onPing: push.ping,
    onReadiness: push.pingReadiness,
  });
  const observers: TableObserver[] = [];
  /** A uid and not a flag, so that a later table cannot inherit this one's start. */
  let startedSessionUid: string | null = null;
  /** See `CampaignLiveState`. */
  let unansweredCampaignUid: string | null = null;
  let opening: { campaignUid: string; answer: Promise<HostedOpenAnswer> } | null = null;

  function liveState(): CampaignLiveState {
    const held = registry.held();
    const table = held?.live ? held : null;
    return {
      serviceConfigured: config.serviceConfigured,
      live: table !== null,
      playing: table !== null && table.sessionUid === startedSessionUid,
      campaignUid: table?.campaignUid ?? null,
      sessionUid: table?.sessionUid ?? null,
      expiresAtIso: table && registry.expiresAtIso(),
      ...(config.playerAppUrl !== undefined && { playerAppUrl: config.playerAppUrl }),
      ...(registry.isLiveElsewhere() && { isLiveElsewhere: true }),
      ...(unansweredCampaignUid !== null && { unansweredCampaignUid }),
    };
  }

  function tell(news: (observer: TableObserver) => void): void {
    for (const observer of observers) {
      try {
        news(observer);
      } catch (error) {
        console.warn("[devadidov] an observer of the live table failed:", error);
      }
    }
  }

  function announce(): void {
    const kept = registry.toKeep();
    if (kept) memory.keep(kept.accountId, kept.table);
    push.liveState(liveState());
    tell((observer) => observer.liveStateChanged?.());
  }

  /** Decides nothing; it only makes sure that the guard compares what is so now. */
  async function refresh(): Promise<void> {
    const before = liveState().sessionUid;
    await activation.read().catch(() => undefined);
    if (liveState().sessionUid === before || opening) return;
    // A table that was taken up from another world could not be joined there.
    void pings.reopen();
    announce();
  }

  let joinedAgainAt = 0;

  /** The window does not notice every outage, so the table's own answer tells that the line is back. */
  function rejoinPings(): void {
    if (Date.now() - joinedAgainAt < REST_BETWEEN_JOINS_MS) return;
    joinedAgainAt = Date.now();
    void pings.reopen();
  }

  let recalling: Promise<boolean> | null = null;

  /** Takes up the table of before a restart. False when that could not be settled, and is worth another try soon. */
  function recall(): Promise<boolean> {
    return (recalling ??= takeUp().finally(() => (recalling = null)));
  }

  async function takeUp(): Promise<boolean> {
    const tables = registry.holdsLiveTable() ? [] : await memory.read();
    if (tables.length === 0) return true;
    await activation.read().catch(() => undefined);
    const host = activation.current()?.accountId;
    // On a dead line nobody knows who has signed in. It is most likely whoever hosted last.
    const kept = tables.find(({ accountId }) => accountId === host) ?? tables.at(-1)!;
    const found = await registry.resumeSession(kept);
    if (found === "gone") memory.keep(kept.accountId, null);
    if (found === "playing") startedSessionUid = kept.sessionUid;
    const isTakenUp = found === "playing" || found === "waiting";
    if (isTakenUp) void pings.open();
    const unanswered = found === "unanswered" && mayBeOpen(kept) ? kept.campaignUid : null;
    const isNews = unanswered !== unansweredCampaignUid;
    unansweredCampaignUid = unanswered;
    if (isTakenUp || isNews) announce();
    return found !== "unanswered";
  }

  /** With its players. */
  const mayBeOpen = ({ expiresAtIso }: KeptTable) => Date.parse(expiresAtIso) > Date.now();

  /** Throws while a table of before a restart, or of an account that has signed out, may still have its players. */
  async function isLiveFor(campaignUid: string): Promise<boolean> {
    const isKept = async () =>
      (await memory.read()).some((kept) => kept.campaignUid === campaignUid && mayBeOpen(kept));
    if (liveState().campaignUid !== campaignUid && (await isKept())) await recall();
    if (liveState().campaignUid === campaignUid) return true;
    if (await isKept()) throw new Error("the table could not be asked whether it is still open");
    return false;
  }

  async function startPlay() {
    const answer = await registry.startSession();
    if (answer.outcome === "ok") startedSessionUid = registry.held()?.sessionUid ?? null;
    return answer;
  }

  async function openAndStart(campaignUid: string): Promise<HostedOpenAnswer> {
    if (!liveState().live) {
      // Or a second table would be opened, and the players left at the first.
      const isSettled = await recall();
      if (!isSettled && (await memory.read()).some(mayBeOpen))
        return { ...unreachable("The session service is not answering."), possiblyOrphaned: false };
      const found = liveState();
      if (found.playing && found.sessionUid !== null && found.campaignUid === campaignUid)
        return { outcome: "ok", sessionUid: found.sessionUid, started: true };
    }
    const opened = await registry.openSession(campaignUid);
    if (opened.outcome !== "ok") return opened;
    void pings.open();
    const start = await startPlay();
    return start.outcome === "ok"
      ? { ...opened, started: true }
      : { ...opened, started: false, startRefusal: start };
  }

  function afterRosterCall<Value>(answer: CampaignCall<Value>, change: "admitted" | "removed") {
    if (answer.outcome !== "ok") return answer;
    registry.participantsChanged();
    // The service has just moved the roster's epoch, and the ping topic with it.
    void pings.open();
    tell((observer) => observer.rosterChanged?.(change));
    return answer;
  }

  return {
    registry,
    pings,
    pingsAsGuest,
    /** Join by pushing onto it. */
    observers,
    liveState,
    refresh,
    recall,
    isLiveFor,
    /** Announced once, after both steps, so that no window sees a table that is merely not started yet. */
    async open(campaignUid: string): Promise<HostedOpenAnswer> {
      if (opening) return opening.campaignUid === campaignUid ? opening.answer : ALREADY_OPEN;
      const answer = openAndStart(campaignUid).finally(() => {
        opening = null;
        announce();
      });
      opening = { campaignUid, answer };
      return answer;
    },
    start: () => startPlay().finally(announce),
    async end() {
      pings.close();
      const answer = await registry.endSession();
      startedSessionUid = null;
      // One that could not be ended goes on, and so does pointing at its map.
      if (liveState().live) void pings.open();
      announce();
      return answer;
    },
    async participantState() {
      const close = registry.expiresAtIso();
      const answer = await registry.participantState();
      if (answer.outcome === "ok") rejoinPings();
      if (registry.expiresAtIso() !== close) announce();
      return answer;
    },
    async extend() {
      const answer = await registry.extendSession();
      if (answer.outcome === "ok") announce();
      return answer;
    },
    admit: async (admission: AdmissionDto) =>
      afterRosterCall(await registry.client.admitParticipant(admission), "admitted"),
    async remove(accountUid: string) {
      const answer = afterRosterCall(await registry.client.removeParticipant(accountUid), "removed");
      if (answer.outcome === "ok") tell((observer) => observer.participantRemoved?.(accountUid));
      return answer;
    },
    /** The close may have been moved while the machine slept. */
    async recoverAfterWake(): Promise<void> {
      await pings.reopen().catch(() => false);
      if (!liveState().live) return;
      await refresh();
      await registry.participantState();
      announce();
    },
  };
}
