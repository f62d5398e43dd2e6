/** Where the pieces of a map stand at the live table, which players change by themselves. */
import { dequal } from "dequal";
import { useEffect, useMemo, useState } from "react";
import { isSameCell } from "../../../common/campaign/board/cells.ts";
import { bridge } from "../../bridge/devadidov.ts";
import { askTable } from "../hosted/answer-reading.ts";
import { tableCallMessage } from "../hosted/table-messages.ts";
import { useLiveStage } from "../hosted/use-live-stage.tsx";
import { type Places, placesOf, readLiveSnapshot, tokenHandle } from "../scenes/live-board.ts";
import { sceneMapOf } from "../scenes/scene-projection.ts";
import type { BattleMap, MapPiece } from "../store/battle-maps.ts";

const READ_EVERY_MS = 3000;

export function useLiveBoard(map: BattleMap) {
  const { live, scene, previews } = useLiveStage();
  const isOnTable = scene !== null && sceneMapOf(scene, [map]) !== null;
  // While the stage is dark the table tells of no piece, and all stay drawn where they were.
  const isSent = previews.some((preview) => preview.map);
  const [places, setPlaces] = useState<Places>(new Map());
  const [problem, setProblem] = useState<string | null>(null);

  useEffect(() => {
    if (!isOnTable || !isSent) return undefined;
    let [isCurrent, isAsking] = [true, false];
    const read = async () => {
      if (isAsking) return;
      isAsking = true;
      const answer = await bridge()
        .campaignSessionSnapshot()
        .catch(() => null);
      isAsking = false;
      const snapshot = readLiveSnapshot(answer);
      // A line that is cut moves no piece.
      if (!isCurrent || !snapshot?.tokens.length) return;
      const next = placesOf(snapshot, previews);
      setPlaces((known) => (dequal(known, next) ? known : next));
    };
    const refresh = () => void read();
    refresh();
    const timer = setInterval(refresh, READ_EVERY_MS);
    window.addEventListener("online", refresh);
    return () => {
      isCurrent = false;
      clearInterval(timer);
      window.removeEventListener("online", refresh);
    };
  }, [isOnTable, isSent, previews]);

  // A token that the game master has moved since is drawn where they put it.
  const cells = useMemo(() => {
    const moved = (isOnTable ? map.tokens : []).flatMap(({ id, initialCell }) => {
      const place = places.get(id);
      return place && isSameCell(place.published, initialCell) ? [[id, place.live] as const] : [];
    });
    return new Map(moved);
  }, [isOnTable, map.tokens, places]);

  /** Takes a piece that was moved at the table back to its prepared cell. */
  async function putBack({ id, initialCell }: MapPiece): Promise<void> {
    if (!live || !cells.has(id)) return;
    const move = {
      tokenProjectionUid: tokenHandle(live.sessionUid, map.map_uid, id),
      toCol: initialCell.cx,
      toRow: initialCell.cy,
    };
    const failure = tableCallMessage(
      await askTable(
        () => bridge().campaignSessionMoveToken(move),
        () => true,
      ),
    );
    setProblem(failure && `${failure.headline} The token is drawn where your table last had it.`);
    if (!failure) setPlaces((known) => new Map([...known].filter(([other]) => other !== id)));
  }

  return {
    isOnTable,
    isLive: live !== null,
    cells,
    problem,
    putBack: (token: MapPiece) => void putBack(token),
  };
}
