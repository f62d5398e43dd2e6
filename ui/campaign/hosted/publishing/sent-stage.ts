/**
 * What the table was sent last, for a Tavro that is started anew while its players wait. Without it, all of a map would be
 * sent again before anything of it could be covered.
 */
import { keyed, list, nullable, object, text } from "../../../../common/strict-readers.ts";
import { bridge } from "../../../bridge/devadidov.ts";
import type { KeptHoldings } from "../../scenes/stage-media.ts";
import { type BattleMap, readMap } from "../../store/battle-maps.ts";
import { type CampaignScene, readScene } from "../../store/scene-deck.ts";

export interface SentStage extends KeptHoldings {
  /** Its edits wait for the game master, also after a restart, and until then the table goes on with this one. */
  scene: CampaignScene | null;
  board: BattleMap | null;
}

const readSent = object<SentStage>({
  sessionUid: text,
  scene: nullable(readScene),
  board: nullable(readMap),
  tiles: keyed(list(text)),
  files: keyed(text),
});

export function keepSentStage(sent: SentStage): void {
  bridge()
    .campaignSessionKeepSent(JSON.stringify(sent))
    .catch((error: unknown) => console.warn("[devadidov] what was sent to the table is not kept:", error));
}

export async function readSentStage(sessionUid: string): Promise<SentStage | null> {
  try {
    const sent = readSent(JSON.parse((await bridge().campaignSessionSent()) ?? "null"));
    return sent.sessionUid === sessionUid ? sent : null;
  } catch {
    return null;
  }
}
