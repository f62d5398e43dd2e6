/** A game master without a Tavro, for tests of what a player's device makes of exactly these bytes. */
import type { CampaignService } from "./services/campaign.ts";
import { PEOPLE } from "./services/frame/accounts.ts";

export const BRAMS_CHAIR = "player:bram";
export const WHOLE_FRAME = { xPct: 0, yPct: 0, widthPct: 100, heightPct: 100 };

/**
 * The session is already running when this returns, and no player has been admitted yet.
 */
export async function scriptedTable(service: CampaignService) {
  const gm = service.deviceOf(PEOPLE.ada);
  await gm.openSession();
  const { uid } = service.table();
  await gm.startSession(uid);
  let generation = 0;
  return {
    gm,
    uid,
    // Whatever the account, the player is `bram`, the one `BRAMS_CHAIR` addresses.
    admit: (accountUid: string) =>
      gm.admitParticipant(uid, { accountUid, role: "player", playerUid: "bram" }),
    upload: (sessionMediaUid: string, contentType: string, body: Uint8Array, mediaKind = "image") =>
      gm.uploadMedia(uid, { sessionMediaUid, audienceKey: BRAMS_CHAIR, mediaKind, contentType, body }),
    // Generations count from 1. `payload` comes last, so it replaces the empty lists it names, and
    // a scene or map that is not given is left out altogether.
    async publish({ payload, scene, map }: { payload?: object; scene?: object; map?: object }) {
      await gm.uploadShare(uid, {
        generation: ++generation,
        audienceKey: BRAMS_CHAIR,
        bytes: JSON.stringify({ entries: [], texts: [], media: [], ...payload }),
        ...(scene && { sceneBytes: JSON.stringify(scene) }),
        ...(map && { mapBytes: JSON.stringify(map) }),
      });
      // Only after the upload, so that no device is sent to a generation whose bytes are not there
      // yet.
      await gm.advanceGeneration(uid, generation);
      return generation;
    },
  };
}

/**
 * The ids come from the text, so the same words give the same ids. Items in `more` come before the
 * words.
 */
export const sceneSaying = (text: string, ...more: object[]) => ({
  projectionUid: text,
  items: [
    ...more,
    { projectionUid: `words of ${text}`, kind: "text", text, placement: { ...WHOLE_FRAME, heightPct: 30 } },
  ],
});

/**
 * The revealed area covers all 8 by 6 cells, and the token belongs to Bram's chair, so he may move
 * it.
 */
export const BARE_MAP = {
  map_uid: "gate",
  grid: { cols: 8, rows: 6, cellSizePx: 40, originXPx: 0, originYPx: 0, feetPerCell: 5 },
  tokens: [
    {
      id: "iven",
      side: "party",
      presentation: "name",
      cell: { cx: 1, cy: 1 },
      ownerAudienceKey: BRAMS_CHAIR,
    },
  ],
  markers: [],
  revealed: [{ x: 0, y: 0, w: 8, h: 6 }],
  permissions: { playersMayMoveOwnTokens: true },
};
