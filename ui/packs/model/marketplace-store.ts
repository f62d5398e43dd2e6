/*
 * Keeps what the Marketplace screens show in one zustand store. The load action fills data from
 * the catalogue, or with samples when there is no answer to use. The refreshInstalled action lays
 * the cached and installed lists over the data at hand, and a catalogue that arrives later takes
 * those lists from the state. Downloads, installs and reviews are added by three factories that
 * share get and set. The hook at the end starts the reads for an open screen.
 */
import { useEffect } from "react";
import { create } from "zustand";

import { bridge } from "../../bridge/devadidov.ts";
import { newestInWorld, newestQuestion } from "../../services/newest-question.ts";
import { resetWithWorld } from "../../store/world-reset.ts";
import { downloadActions } from "./download-actions.ts";
import { installActions } from "./install-actions.ts";
import {
  catalogueModel,
  type MarketplaceModel,
  modelOf,
  type PackScopes,
  withScopes,
} from "./marketplace-model.ts";
import {
  type MarketplaceState,
  NO_INSTALL_NEWS,
  RESTING,
  UNREACHABLE,
  withoutNews,
} from "./marketplace-state.ts";
import { reviewActions } from "./review-actions.ts";
import { sampleModel } from "./sample-model.ts";

/**
 * The state that is put back when the world changes. The cached list is left out on purpose: the
 * reset passes the current one on, so downloads still show as downloaded.
 */
const OF_NO_WORLD = {
  ...NO_INSTALL_NEWS,
  installed: [],
  scopes: "unread",
  installing: null,
  updateReview: RESTING,
  uninstall: RESTING,
} as const;

function laidOver(data: MarketplaceModel, scopes: PackScopes): MarketplaceModel {
  return { ...data, packs: data.packs.map((pack) => withScopes(pack, scopes)) };
}

export const useMarketplaceStore = create<MarketplaceState>()((set, get) => {
  // The two reads have separate guards, so that starting one does not make the other's answer
  // unwanted.
  const [askCatalogue, askInstalled] = [newestQuestion(), newestInWorld()];
  resetWithWorld(() =>
    set({ ...OF_NO_WORLD, data: laidOver(get().data, { cached: get().cached, installed: [] }) }),
  );
  const access = { get, set };

  return {
    ...OF_NO_WORLD,
    status: "loading",
    origin: "preview-unavailable",
    data: modelOf([], []),
    cached: [],
    downloading: null,
    downloadedShare: 0,
    downloadProblem: null,
    ...downloadActions(access),
    ...installActions(access),
    ...reviewActions(access),

    async load() {
      const isWanted = askCatalogue();
      const answer = await bridge()
        .marketplaceCatalogue()
        .catch(() => UNREACHABLE);
      // A later load has taken over, so this answer must not overwrite its result.
      if (!isWanted()) return;
      if (answer.kind === "ok") {
        set({
          status: "ready",
          origin: "catalogue",
          data: laidOver(catalogueModel(answer.catalogue), get()),
        });
        return;
      }
      const origin = answer.kind === "not-configured" ? "preview-unconfigured" : "preview-unavailable";
      set({ status: "ready", origin, data: sampleModel() });
    },

    async refreshInstalled() {
      const isWanted = askInstalled();
      try {
        const [cached, installed] = await Promise.all([
          bridge().marketplaceCachedPacks(),
          bridge().marketplaceInstalledPacks(),
        ]);
        if (!isWanted()) return;
        set({ cached, installed, scopes: "read", data: laidOver(get().data, { cached, installed }) });
      } catch {
        // The last lists stay, and only the mark changes. As "unreadable" is not "unread", the
        // effect below does not ask again in a loop.
        if (isWanted()) set({ scopes: "unreadable" });
      }
    },
  };
});

/** For a screen of the Marketplace: reads everything when it opens, and takes its notices along when it closes. */
export function useMarketplaceVisit(): void {
  const isUnread = useMarketplaceStore(({ scopes }) => scopes === "unread");
  useEffect(() => {
    const { load, refreshInstalled, scopes } = useMarketplaceStore.getState();
    void load();
    // While scopes is "unread" the effect below does the asking; doing it here too would read both
    // lists twice.
    if (scopes !== "unread") void refreshInstalled();
    return () => useMarketplaceStore.setState((state) => ({ ...withoutNews(state), downloadProblem: null }));
  }, []);
  // A change of world sets scopes back to "unread", which makes a screen that stays open read the
  // new world's lists.
  useEffect(() => {
    if (isUnread) void useMarketplaceStore.getState().refreshInstalled();
  }, [isUnread]);
}
