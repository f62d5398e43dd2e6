/** What Discord brings to whatever screen is shown: a Join that the person pressed there, and the end of the link. */
import { useEffect } from "react";

import {
  createJoinReplayGuard,
  decideCampaignJoin,
  decideVodezizEvizJoin,
  type JoinIntent,
} from "../../common/discord/joins.ts";
import type { DiscordStatusSnapshot } from "../../common/discord/link.ts";
import { bridgeIfPresent, type ScreenBridge } from "../bridge/devadidov.ts";
import { useNotificationStore } from "../services/notifications.ts";
import { CONNECTIONS_ROUTE } from "./connections-store.ts";
import { LINK_ERROR_TEXT } from "./link-words.ts";

type Navigate = (route: string) => unknown;

/**
 * Kept outside the hook, so that what it remembers outlasts a remount or a new navigate. Tables
 * and worlds share it.
 */
const replayGuard = createJoinReplayGuard();

/**
 * Reads the store at the moment of the call, since it also runs outside a render.
 */
const tell = (message: string, to?: string) =>
  useNotificationStore.getState().push({ kind: "problem", message, to });

export function useDiscordNews(navigate: Navigate): void {
  useEffect(() => {
    const core = bridgeIfPresent();
    if (!core) return undefined;
    // A push only says that something is waiting; the intents themselves are fetched by
    // followJoins. A failure ends in the console, because nobody awaits this promise.
    const take = () =>
      void followJoins(core, navigate).catch(() =>
        console.warn("[halvek] a Discord join could not be followed"),
      );
    // Both listeners are in place before the first take, so a Join that arrives in between isn't
    // left lying.
    const stops = [core.onDiscordJoinIntent(take), core.onDiscordStatus(tellOfLostLink)];
    // One that started Tavro has waited for this.
    take();
    return () => stops.forEach((stop) => stop());
  }, [navigate]);
}

/**
 * Speaks up for two endings, a failed bridge and an expired session. Other states pass in silence
 * here, such as a disconnect that the person asked for.
 */
function tellOfLostLink(status: DiscordStatusSnapshot): void {
  if (status.state === "unavailable" && status.reason === "bridge-failed")
    tell(status.message, CONNECTIONS_ROUTE);
  if (status.state === "disconnected" && status.lastError === "session-expired")
    tell(LINK_ERROR_TEXT[status.lastError], CONNECTIONS_ROUTE);
}

async function followJoins(core: ScreenBridge, navigate: Navigate): Promise<void> {
  // One after the other, in the order received, so that two Joins don't compete for the browser or
  // the route.
  for (const intent of await core.discordTakeJoinIntents())
    await (intent.product === "campaign" ? joinTable(core, intent) : joinWorld(core, intent, navigate));
}

/** A player's table is the companion, which runs in their browser. It alone knows whether they still have a seat. */
async function joinTable(core: ScreenBridge, intent: JoinIntent): Promise<void> {
  // Fetched first because decideCampaignJoin takes its facts through plain functions, which can't
  // wait for the core.
  const { sessionUid, playerAppUrl } = await core.campaignSessionLiveState();
  const facts = { hostedSessionUid: () => sessionUid, wasRemovedFrom: () => false };
  const decision = decideCampaignJoin(intent, facts, replayGuard, Date.now());
  // An ignored Join says nothing. The notice below is for a table that was chosen and then didn't
  // open.
  if (decision.kind === "ignore") return;
  // The route goes behind the hash: /play/scene?session=1 becomes /#/play/scene?session=1 after
  // the companion's address. Without an address nothing is opened, and the person gets the same
  // notice as when opening fails.
  const isOpened =
    playerAppUrl !== undefined && (await core.openWebLink(`${playerAppUrl}/#${decision.route}`)).ok;
  if (!isOpened)
    tell("The table you chose in Discord couldn’t be opened. Ask its game master for the player link.");
}

async function joinWorld(core: ScreenBridge, intent: JoinIntent, navigate: Navigate): Promise<void> {
  // Read anew for each Join, since an invitation may have been opened or used since the last one.
  const { pending } = await core.openedInvitation();
  const decision = decideVodezizEvizJoin(
    intent,
    { hasPendingInvitation: () => pending },
    replayGuard,
    Date.now(),
  );
  // Of the reasons not to navigate, only a missing invitation is told, because the person can do
  // something about it.
  if (decision.kind === "navigate") navigate(decision.route);
  else if (decision.reason === "no-invitation")
    tell("Joining from Discord doesn’t let you into a world. Ask its owner for an invitation link.");
}
