import { createContext, use, useEffect, useLayoutEffect, useMemo, useSyncExternalStore } from "react";

import { onComingBack } from "../table/coming-back.ts";
import type { SeatAtTable } from "../table/seat-at-table.ts";
import { type HeldMedia, type MediaWant, TableMediaFetcher } from "./media-fetcher.ts";

export const MediaContext = createContext<TableMediaFetcher | null>(null);

/** The one fetcher of a table. It lives as long as the player is seated, whichever page they are on. */
export function useTableFetcher({ client, model }: SeatAtTable): TableMediaFetcher {
  const fetcher = useMemo(() => new TableMediaFetcher(client), [client]);
  useEffect(() => {
    const noteOffline = () => fetcher.noteOffline();
    window.addEventListener("offline", noteOffline);
    const stops = [
      onComingBack(() => fetcher.recover()),
      model.subscribe(({ state }, before) => {
        if (before.state.phase === "reconnecting" && state.phase === "playing") fetcher.recover();
      }),
    ];
    return () => {
      window.removeEventListener("offline", noteOffline);
      for (const stop of stops) stop();
      fetcher.release();
    };
  }, [fetcher, model]);
  return fetcher;
}

export interface WatchedMedia {
  heldFor(id: string): HeldMedia;
  /** Only of what has arrived. */
  sourceOf(id: string | undefined): string | null;
  fetcher: TableMediaFetcher;
}

/** Wants these for as long as the component is drawn, and draws it again as they arrive. */
export function useMedia(wants: readonly MediaWant[]): WatchedMedia {
  const fetcher = use(MediaContext);
  if (!fetcher) throw new Error("Media is asked for outside a player's frame.");
  useSyncExternalStore(fetcher.subscribe, fetcher.version);
  const consumer = useMemo(() => ({}), []);
  const written = JSON.stringify(wants);
  // Before the paint, or a new picture would flash "did not arrive".
  useLayoutEffect(
    () => fetcher.want(consumer, JSON.parse(written) as MediaWant[]),
    [fetcher, consumer, written],
  );
  useEffect(() => () => fetcher.want(consumer, []), [fetcher, consumer]);
  return {
    fetcher,
    heldFor: (id) => fetcher.heldFor(id),
    sourceOf(id) {
      const held = fetcher.heldFor(id ?? "");
      return held.status === "held" ? held.src : null;
    },
  };
}
