/**
 * How a live table and a hosted world plug into voice. Both only read their product, and are told of a change after it
 * has succeeded. Neither lets the manager close a lobby: a host who opens another world has not ended the room.
 */
import type { ProductContext } from "../../../common/discord/voice.ts";
import { createListeners } from "../../../common/listeners.ts";
import type { LiveCampaignSession } from "../../campaign/hosted/continuity-guard.ts";
import type { MembershipEvent } from "../../collab/membership/membership-events.ts";
import type { SessionActivation } from "../../collab/session/session-authority.ts";
import type { ServerLobbySyncHook } from "./lobby-sync-hook.ts";
import type { ServerLobbySource, VoiceProductAdapter } from "./voice-seams.ts";

/** The roles that the service lets open a lobby. */
const VODEZIZ_EVIZ_VOICE_HOST_ROLES = new Set(["owner", "admin"]);

export interface LobbyAccess {
  readonly source: ServerLobbySource;
  readonly hook: ServerLobbySyncHook;
}

export function createCampaignVoiceAdapter(
  held: () => LiveCampaignSession | null,
  { source, hook }: LobbyAccess,
) {
  const changes = createListeners();
  const contextOf = (contextId: string): ProductContext => ({ product: "campaign", contextId });
  const liveUid = () => (held()?.live ? (held()?.sessionUid ?? null) : null);
  let lastLiveUid = liveUid();

  const adapter: VoiceProductAdapter = {
    product: "campaign",
    serverLobby: hook.observe(source, { withClose: false }),
    contexts: {
      onChange: changes.add,
      // A player's table lives in their browser, so only a game master's computer has one.
      current() {
        const contextId = liveUid();
        return contextId === null ? null : { contextId, role: "host" };
      },
    },
  };

  return {
    adapter,
    /** A table that is merely hidden, because another world or account is open, has not ended. */
    liveStateChanged(this: void): void {
      const table = held();
      if (table?.live) lastLiveUid = table.sessionUid;
      else if (table && table.sessionUid === lastLiveUid) {
        lastLiveUid = null;
        const context = contextOf(table.sessionUid);
        if (hook.lobbyInUse(context)) void hook.closeContext(context);
      }
      queueMicrotask(changes.tell);
    },
    rosterChanged(this: void, change: "admitted" | "removed"): void {
      const uid = liveUid();
      void hook.rosterChanged(uid === null ? null : contextOf(uid), change, "campaign");
    },
  };
}

export function createVodezizEvizVoiceAdapter(
  currentActivation: () => SessionActivation | null,
  { source, hook }: LobbyAccess,
) {
  const product = "vodeziz-eviz";
  const changes = createListeners();
  const changed = () => queueMicrotask(changes.tell);
  /** By world: the activation that this computer left or stopped hosting. The authority may hold it a while longer. */
  const withdrawn = new Map<string, number>();

  function withdraw(world: string): void {
    const activation = currentActivation();
    if (activation?.worldUid.toLowerCase() === world) withdrawn.set(world, activation.generation);
  }

  const adapter: VoiceProductAdapter = {
    product,
    serverLobby: hook.observe(source, { withClose: false }),
    contexts: {
      onChange: changes.add,
      current() {
        const activation = currentActivation();
        if (!activation || withdrawn.get(activation.worldUid.toLowerCase()) === activation.generation)
          return null;
        const role = VODEZIZ_EVIZ_VOICE_HOST_ROLES.has(activation.role) ? "host" : "participant";
        return { contextId: activation.worldUid, role };
      },
    },
  };

  return {
    adapter,
    changed,
    /** Who joins or leaves need not sync: the one does when entering the call, and the other no longer may. */
    follow(this: void, { event, worldUid }: MembershipEvent): void {
      const context = { product, contextId: worldUid } as const;
      if (event === "member-removed") void hook.rosterChanged(context, "removed", product);
      if (event === "role-changed") void hook.rosterChanged(context, event, product);
      if (event === "left" || event === "hosting-stopped") withdraw(worldUid.toLowerCase());
      if (event === "hosting-stopped") void hook.closeContext(context);
      if (event === "hosting-reopened") withdrawn.delete(worldUid.toLowerCase());
      changed();
    },
  };
}
