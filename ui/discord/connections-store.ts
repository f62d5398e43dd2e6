/** The link to Discord as the page knows it. The last status that arrives wins, whether answered or pushed. */
import { create } from "zustand";

import type { DiscordFriend } from "../../common/discord/friends.ts";
import { type DiscordStatusSnapshot, isLinked } from "../../common/discord/link.ts";
import { bridgeIfPresent, type ScreenBridge } from "../bridge/devadidov.ts";
import { useNotificationStore } from "../services/notifications.ts";
import { FALLBACK_STATUS, normaliseDiscordStatus, parseDiscordLinkStatus } from "./link-status.ts";

export const CONNECTIONS_ROUTE = "/settings?topic=account&part=connections";

interface ConnectionsState {
  readonly status: DiscordStatusSnapshot;
  /**
   * Made from the same value as status. The two differ when the value can't be read: status then
   * says bridge-error, while this one says that voice isn't available in this window.
   */
  readonly voiceLink: DiscordStatusSnapshot;
  readonly loaded: boolean;
  readonly busy: "connect" | "disconnect" | null;
  readonly activitySaving: boolean;
  /** Null until it has been read. */
  readonly showActivity: boolean | null;
  readonly friendsCount: number | null;
  readonly load: () => Promise<void>;
  readonly connect: () => Promise<void>;
  /** Or gives up the Connect that is under way. */
  readonly disconnect: () => Promise<void>;
  readonly setShowActivity: (show: boolean) => Promise<void>;
  /** Null when Discord cannot be asked. Keeps the count up to date as well. */
  readonly readFriends: () => Promise<readonly DiscordFriend[] | null>;
}

/**
 * Stands both before the first load and where there is no bridge. The flag loaded tells the two
 * apart.
 */
const INITIAL_STATUS: DiscordStatusSnapshot = { state: "unavailable", reason: "not-configured", message: "" };

/**
 * Turns a failed call into null, so that the caller can go on with what it knows instead of
 * throwing.
 */
const nothing = () => null;

/** Only the saved link can stand in the way, and whoever disconnects wants it gone. */
function statusAfterFailure(core: ScreenBridge): Promise<unknown> {
  // Told before the status is asked for again, so the person hears of the failure even if that
  // second call fails too.
  const message =
    "Discord wasn’t disconnected: the link saved on this computer couldn’t be deleted. Try again, or restart Tavro first.";
  useNotificationStore.getState().push({ kind: "problem", message, to: CONNECTIONS_ROUTE });
  return core.discordStatus().catch(nothing);
}

export const useConnectionsStore = create<ConnectionsState>((set, get) => {
  // The bridge that already has apply as its listener. Without it, a second load would subscribe
  // again and one push would be applied twice.
  let followed: ScreenBridge | undefined;

  function apply(value: unknown): void {
    const status = normaliseDiscordStatus(value);
    // Compared before set, because afterwards the old state is gone. Going from connecting to
    // connected counts as an arrival; connected to connected doesn't, so a repeated status starts
    // no new read of friends.
    const arrives = status.state === "connected" && get().status.state !== "connected";
    const voiceLink = parseDiscordLinkStatus(value);
    // A count belongs to one link. It goes when the link goes, so that the next account doesn't
    // begin with the number of the last.
    set({ status, voiceLink, ...(!isLinked(status) && { friendsCount: null }) });
    if (arrives) void get().readFriends();
  }

  return {
    status: INITIAL_STATUS,
    voiceLink: INITIAL_STATUS,
    loaded: false,
    busy: null,
    activitySaving: false,
    showActivity: null,
    friendsCount: null,

    async load() {
      const core = bridgeIfPresent();
      if (!core) return set({ status: INITIAL_STATUS, voiceLink: INITIAL_STATUS, loaded: true });
      // Subscribed before the status is asked for, so that a change during the question isn't
      // missed.
      if (followed !== core) core.onDiscordStatus(apply);
      followed = core;
      apply(await core.discordStatus().catch(nothing));
      set({ loaded: true });
      const preference = await core.discordActivityPreference().catch(nothing);
      // While a choice is being saved, this answer may be older than the choice and would flip the
      // switch back.
      if (preference && !get().activitySaving) set({ showActivity: preference.showActivity });
    },

    async connect() {
      const core = bridgeIfPresent();
      if (!core || get().busy) return;
      set({ busy: "connect" });
      apply(await core.discordConnect().catch(() => FALLBACK_STATUS));
      // A disconnect may have taken over busy while this waited. It then clears busy itself, and
      // clearing it here would free the button too soon.
      if (get().busy === "connect") set({ busy: null });
    },

    async disconnect() {
      const core = bridgeIfPresent();
      // Read before busy is overwritten below, since the old value decides between cancelling a
      // Connect and ending a link.
      const { busy } = get();
      if (!core || busy === "disconnect") return;
      set({ busy: "disconnect" });
      const asked = busy === "connect" ? core.discordCancelConnect() : core.discordDisconnect();
      apply(await asked.catch(() => statusAfterFailure(core)));
      set({ busy: null });
    },

    async setShowActivity(show) {
      const core = bridgeIfPresent();
      const { activitySaving, showActivity: before } = get();
      if (!core || activitySaving) return;
      // The switch moves at once. What the core answers then replaces the guess, and a failed save
      // puts back the value from before.
      set({ showActivity: show, activitySaving: true });
      const saved = await core.discordSetActivityPreference(show).catch(nothing);
      set({ showActivity: saved?.showActivity ?? before, activitySaving: false });
    },

    async readFriends() {
      const list = await bridgeIfPresent()?.discordFriends().catch(nothing);
      // Asked again after the wait: the link may have ended meanwhile, and a count set now would
      // outlive it.
      if (!list?.available || get().status.state !== "connected") return null;
      // The list also holds requests and blocked people. With three friends and one blocked person
      // it has four entries, and the count is 3.
      set({ friendsCount: list.friends.filter(({ relationship }) => relationship === "friend").length });
      return list.friends;
    },
  };
});
