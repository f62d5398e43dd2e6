/**
 * The one table that this process hosts, and the only source of the session uid that a call carries. It shows only to
 * the account and world that opened it; looking at another world hides it without ending it.
 */
import type { OpenFailure } from "../../../common/campaign/hosted/table-calls.ts";
import type { CampaignActivation, NoActivation } from "./campaign-activation.ts";
import type { CampaignWire } from "./campaign-wire.ts";
import {
  campaignClient,
  type CampaignSessionAuthority,
  type LiveCampaignSession,
} from "./continuity-guard.ts";
import type { KeptTable } from "./table-memory.ts";

const NO_ACTIVATION_REASON: Record<NoActivation, string> = {
  "not-signed-in": "Tavro is not signed in. Sign in to host a session.",
  unreachable: "Tavro could not reach your account, so no session was opened.",
  "no-world": "No world is open. Open the world this campaign belongs to, then go live.",
  "world-unidentified":
    "This world has no readable identity, so Tavro cannot tell the hosted service which world the table belongs to. " +
    "Check that the world folder still contains its `_world/world.yaml`.",
};

export const ALREADY_OPEN: OpenFailure = {
  outcome: "refused",
  code: "already-open",
  reason: "A session is already open for this campaign.",
};

export interface RegistryConfig {
  wire: CampaignWire;
  activation: () => CampaignActivation | null;
  whyNoActivation?: () => NoActivation;
}

interface Binding extends LiveCampaignSession {
  expiresAtIso: string;
  openedUnder: CampaignActivation;
}

export type CampaignSessionRegistry = ReturnType<typeof campaignSessionRegistry>;

export function campaignSessionRegistry({ wire, activation, whyNoActivation }: RegistryConfig) {
  let binding: Binding | null = null;
  let isOpening = false;

  function visible(): Binding | null {
    const now = activation();
    const opener = binding?.openedUnder;
    return now && now.accountId === opener?.accountId && now.worldUid === opener.worldUid ? binding : null;
  }

  /** Also while it is out of sight. Whoever else signs in has a table of their own. */
  function holdsLiveTable(): boolean {
    if (!binding?.live) return false;
    const { accountId } = binding.openedUnder;
    return (activation()?.accountId ?? accountId) === accountId;
  }

  /** The same account's, in another world. */
  function isLiveElsewhere(): boolean {
    if (!binding?.live || visible() || Date.parse(binding.expiresAtIso) <= Date.now()) return false;
    const now = activation();
    // A new world gets its identity with its first campaign.
    return now
      ? now.accountId === binding.openedUnder.accountId
      : whyNoActivation?.() === "world-unidentified";
  }

  function held(): LiveCampaignSession | null {
    const table = visible();
    if (!table) return null;
    const { campaignUid, sessionUid, participantEpoch, live } = table;
    return { campaignUid, sessionUid, participantEpoch, live };
  }

  /** Only ever later, so that a stale read cannot shorten the evening. */
  function followClose(expiresAtIso = ""): void {
    const close = new Date(expiresAtIso);
    if (binding && close.getTime() > Date.parse(binding.expiresAtIso))
      binding.expiresAtIso = close.toISOString();
  }

  /** Never repeated: an open whose answer was lost may have left a table that nobody can name. */
  async function openSession(
    campaignUid: string,
  ): Promise<{ outcome: "ok"; sessionUid: string } | OpenFailure> {
    if (isOpening || held()?.live) return ALREADY_OPEN;
    const openedUnder = activation();
    if (!openedUnder) {
      const code = whyNoActivation?.() ?? "not-signed-in";
      const reason = NO_ACTIVATION_REASON[code];
      return code === "unreachable"
        ? { outcome: code, reason, possiblyOrphaned: false }
        : { outcome: "refused", code, reason };
    }
    isOpening = true;
    const answer = await wire.openSession().finally(() => (isOpening = false));
    if (answer.outcome === "refused") return answer;
    if (answer.outcome === "unreachable") return { ...answer, possiblyOrphaned: true };
    if (activation()?.generation !== openedUnder.generation) {
      const reason = "The account or world changed while the table was being opened.";
      return { outcome: "unreachable", reason, possiblyOrphaned: true };
    }
    binding = { campaignUid, ...answer.value, openedUnder, participantEpoch: 0, live: true };
    return { outcome: "ok", sessionUid: binding.sessionUid };
  }

  /**
   * Takes up the table that this computer hosted before a restart, also while another world is open: its game master is
   * asked before they leave it for a new one. `elsewhere`: it is another account's, or there is a table already.
   */
  async function resumeSession(
    kept: KeptTable,
  ): Promise<"playing" | "waiting" | "gone" | "elsewhere" | "unanswered"> {
    const openedUnder = activation();
    if (!openedUnder) return whyNoActivation?.() === "unreachable" ? "unanswered" : "elsewhere";
    if (openedUnder.accountId !== kept.accountId || isOpening || holdsLiveTable()) return "elsewhere";
    const answer = await wire.participantState(kept.sessionUid);
    if (answer.outcome === "unreachable") return "unanswered";
    if (answer.outcome === "refused") return answer.code === "unauthenticated" ? "unanswered" : "gone";
    const { roster, state, expiresAtIso = kept.expiresAtIso } = answer.value;
    if (!roster) return "gone";
    if (activation()?.generation !== openedUnder.generation) return "unanswered";
    const { campaignUid, sessionUid, worldUid } = kept;
    binding = {
      campaignUid,
      sessionUid,
      expiresAtIso,
      openedUnder: { ...openedUnder, worldUid },
      participantEpoch: 0,
      live: true,
    };
    return state === "playing" ? "playing" : "waiting";
  }

  /** What a restart needs to know: no table after the end, and nothing as long as none was held. */
  function toKeep(): { accountId: string; table: KeptTable | null } | null {
    if (!binding) return null;
    const { campaignUid, sessionUid, expiresAtIso, openedUnder, live } = binding;
    const { accountId, worldUid } = openedUnder;
    return { accountId, table: live ? { campaignUid, sessionUid, expiresAtIso, accountId, worldUid } : null };
  }

  const authority: CampaignSessionAuthority = { currentActivation: activation, currentCampaignSession: held };
  const client = campaignClient(authority, wire);

  return {
    authority,
    client,
    held,
    openSession,
    resumeSession,
    toKeep,
    holdsLiveTable,
    isLiveElsewhere,
    expiresAtIso: () => visible()?.expiresAtIso ?? null,
    startSession: client.startSession,
    dismissKeepOpen: client.dismissKeepOpen,
    /** While it is uncertain whether the service closed the table, it counts as open. */
    async endSession() {
      const answer = await client.endSession();
      // A table that timed out, or whose end was answered into the void, can never be ended again. Without this it
      // would stay live here until a restart, and no other could be opened.
      const hadEnded = answer.outcome === "refused" && answer.code === "session-not-live";
      if (binding && (answer.outcome === "ok" || hadEnded)) binding.live = false;
      return answer;
    },
    async participantState() {
      const answer = await client.participantState();
      if (answer.outcome === "ok") followClose(answer.value.expiresAtIso);
      return answer;
    },
    async extendSession() {
      const answer = await client.extendSession();
      if (answer.outcome === "ok") followClose(answer.value.expiresAtIso);
      return answer;
    },
    /** Every call that is under way at this moment will be withheld. */
    participantsChanged() {
      if (binding) binding.participantEpoch += 1;
    },
  };
}
