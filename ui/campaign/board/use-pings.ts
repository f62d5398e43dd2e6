/** Pointing at a cell for the whole table, and seeing where others point. Nothing of it is kept. */
import { useCallback, useEffect, useState } from "react";
import type { Cell } from "../../../common/campaign/board/cells.ts";
import { pingControl } from "../../../common/campaign/board/ping-control.ts";
import { bridge } from "../../bridge/devadidov.ts";
import { mintUid } from "../store/uids.ts";

const PING_LIFE_MS = 4000;

export function usePings(isLive: boolean) {
  const [ready, setReady] = useState(false);
  const [armed, arm] = useState(false);
  const [live, setLive] = useState<readonly { key: string; cell: Cell }[]>([]);

  const show = useCallback((cell: Cell) => {
    const ping = { key: mintUid(), cell };
    setLive((pings) => [...pings, ping]);
    setTimeout(() => setLive((pings) => pings.filter((other) => other !== ping)), PING_LIFE_MS);
  }, []);

  useEffect(() => {
    if (!isLive) return undefined;
    // What the core says by itself is newer than the answer to the first question.
    let isAskCurrent = true;
    void bridge()
      .campaignSessionPingReady()
      .then((isReady) => isAskCurrent && setReady(isReady));
    const stops = [
      bridge().onCampaignSessionPingReadiness((isReady) => {
        isAskCurrent = false;
        setReady(isReady);
      }),
      bridge().onCampaignSessionPing(({ col, row }) => show({ cx: col, cy: row })),
    ];
    return () => {
      isAskCurrent = false;
      for (const stop of stops) stop();
    };
  }, [isLive, show]);

  function send(cell: Cell): void {
    arm(false);
    void bridge()
      .campaignSessionPing(cell.cx, cell.cy)
      .then((wasSent) => wasSent && show(cell));
  }

  return { control: pingControl({ live: isLive, ready, armed }), live, arm, send };
}
