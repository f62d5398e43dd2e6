/*
 * Downloads a pack, stops a download and removes a downloaded file, and writes progress and
 * problems into the Marketplace store. One download runs at a time; it is kept in a variable here
 * so that a stop can reach it, while the store holds what the screens show. After a download or a
 * removal the packs are read again, whatever the outcome.
 */
import { bridge } from "../../bridge/devadidov.ts";
import { DOWNLOAD_PROBLEMS } from "../pack-words.ts";
import { versionKey } from "./marketplace-model.ts";
import { type DownloadActions, type MarketplaceAccess, UNREACHABLE } from "./marketplace-state.ts";
import { sayOutsidePackNews } from "./told-elsewhere.ts";

/** A download belongs to this computer, and goes on when another world is opened. */
export function downloadActions({ get, set }: MarketplaceAccess): DownloadActions {
  // The same object as `download` below, so a stop set through it is seen there once the call
  // returns.
  let running: { packUid: string; version: string; isStopped: boolean } | null = null;
  return {
    async downloadPack(packUid, version) {
      if (get().downloading !== null) return;
      const download = { packUid, version, isStopped: false };
      running = download;
      set({ downloading: versionKey(packUid, version), downloadedShare: 0, downloadProblem: null });
      // Listens before the call starts, so no early progress is missed. With 30 of 120 received,
      // the share is 0.25.
      const stopListening = bridge().onMarketplaceDownloadProgress((progress) => {
        if (progress.packUid === packUid && progress.version === version)
          set({ downloadedShare: progress.received / progress.total });
      });
      const outcome = await bridge()
        .marketplaceDownloadPack(packUid, version)
        .catch(() => UNREACHABLE);
      stopListening();
      running = null;
      await get().refreshInstalled();
      // A stop by the person is no problem to report, though the call brings no record then.
      const isAsWanted = "record" in outcome || download.isStopped;
      set({
        downloading: null,
        downloadProblem: isAsWanted ? null : { packUid, version, kind: outcome.kind },
      });
      if (!download.isStopped) {
        const words = isAsWanted
          ? "The pack is downloaded, and can be installed."
          : DOWNLOAD_PROBLEMS[outcome.kind];
        sayOutsidePackNews(packUid, isAsWanted, words);
      }
    },

    stopDownload() {
      // Nothing runs, or the call has already returned.
      if (!running) return;
      running.isStopped = true;
      bridge()
        .marketplaceCancelDownload(running.packUid, running.version)
        .catch((error: unknown) => console.warn("[devadidov] a download could not be stopped:", error));
    },

    async removeDownload(packUid, version) {
      set({ downloadProblem: null });
      await bridge()
        .marketplaceRemoveCachedPack(packUid, version)
        .catch(() => set({ downloadProblem: { packUid, version, kind: "not-removed" } }));
      // Also after a failed removal, so that the list shows what is really there.
      await get().refreshInstalled();
    },
  };
}
