/** The tiles and the pings of the table. They are kept by the frame, so the map is there at once on coming back to it. */
import { createContext, useEffect, useRef, useState } from "react";
import { useStore } from "zustand";

import type { Cell } from "../../../../common/campaign/board/cells.ts";
import type { PingLine } from "../client/table-client.ts";
import { onComingBack } from "../table/coming-back.ts";
import type { SeatAtTable } from "../table/seat-at-table.ts";
import { keepOnly, type TileMap, type TileMapProblem, tileMapWatcher, type TileSources } from "./tile-map.ts";

const TILES_EVERY_MS = 15_000;
const PING_LIFE_MS = 4000;

/**
 * Gives null both in the dark and while the first look at a map is under way.
 */
function useTileMap({ client, model }: SeatAtTable): TileMap | TileMapProblem | null {
  const mapUid = useStore(model, ({ publication }) => publication?.map?.map_uid);
  const [loaded, setLoaded] = useState<{ mapUid: string; tiles: TileMap | TileMapProblem } | null>(null);
  const [sources] = useState<TileSources>(() => new Map());
  // Lets go of all blob addresses when the table changes or the frame goes. It stands apart from
  // the next effect, which also starts anew when the map changes and must keep the tiles then.
  useEffect(() => () => keepOnly(sources, []), [client, model, sources]);
  useEffect(() => {
    // In the dark nothing is shown, and what the table takes back meanwhile is forgotten.
    const watcher = tileMapWatcher(client, sources, (tiles) => setLoaded(mapUid ? { mapUid, tiles } : null));
    // In the dark the table is asked only while there are still tiles to forget.
    const refresh = () => void ((mapUid || sources.size > 0) && watcher.refresh());
    // A hidden page skips its turn.
    const timer = setInterval(() => document.hidden || refresh(), TILES_EVERY_MS);
    const stops = [
      onComingBack(refresh),
      model.subscribe(({ state }, { state: before }) => {
        // A changed generation counts as a fresh start even if the phase was playing before and
        // after.
        if (
          state.phase === "playing" &&
          (before.phase !== "playing" || before.generation !== state.generation)
        )
          refresh();
      }),
    ];
    refresh();
    return () => {
      clearInterval(timer);
      for (const stop of stops) stop();
      // A look still under way then shows nothing and adds no tile; what is already in sources
      // stays for the next watcher.
      watcher.close();
      setLoaded(null);
    };
  }, [client, model, mapUid, sources]);
  // Just after mapUid changes there is a render before the cleanup has run, in which loaded still
  // belongs to the former map.
  return loaded && loaded.mapUid === mapUid ? loaded.tiles : null;
}

/** A chair has one ping at a time: its newest. */
function usePings({ client, model }: SeatAtTable) {
  const { rosterEpoch, chairKey } = useStore(model).seat ?? {};
  const [isReady, setReady] = useState(false);
  const [live, setLive] = useState<readonly { fromChair: string; cell: Cell; seenAtMs: number }[]>([]);
  const line = useRef<PingLine | undefined>(undefined);

  // The newest goes to the end, so the first in the list is the oldest, which the fading below
  // relies on.
  const show = (fromChair: string, cell: Cell) =>
    setLive((pings) => [
      ...pings.filter((ping) => ping.fromChair !== fromChair),
      { fromChair, cell, seenAtMs: performance.now() },
    ]);

  useEffect(() => {
    if (rosterEpoch === undefined || chairKey === undefined) return undefined;
    // A client without joinPings leaves isReady false and the line undefined, so no ping is
    // offered or sent.
    line.current = client.joinPings?.(
      { rosterEpoch, chairKey },
      { onReadiness: setReady, onPing: ({ fromChair, col, row }) => show(fromChair, { cx: col, cy: row }) },
    );
    return () => {
      line.current?.close();
      setReady(false);
    };
  }, [client, rosterEpoch, chairKey]);

  const [oldest] = live;
  useEffect(() => {
    if (!oldest) return undefined;
    const fade = () => setLive((pings) => pings.filter((ping) => ping !== oldest));
    // One timer serves the oldest ping, and its removal starts the next. Pings seen at 1000 and
    // 1500 fade at 5000 and 5500: the second timer is set at 5000 for the 500 ms that are left.
    const timer = setTimeout(fade, oldest.seenAtMs + PING_LIFE_MS - performance.now());
    return () => clearTimeout(timer);
  }, [oldest]);

  /** The channel does not hand a ping back to its sender. */
  const ping = (cell: Cell) =>
    void line.current?.send(cell.cx, cell.cy).then((wasSent) => wasSent && show(chairKey ?? "", cell));
  return { isReady, live, ping };
}

export function useTableMap(table: SeatAtTable) {
  return { tiles: useTileMap(table), pings: usePings(table) };
}

export const TableMapContext = createContext<ReturnType<typeof useTableMap> | null>(null);
