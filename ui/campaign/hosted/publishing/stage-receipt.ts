/**
 * The game master's own share of a generation. It tells whose publication the table holds and, to a Tavro that was
 * started anew, how the stage stands. It leaves this computer, so it names everything by uids alone.
 */
import { sha256Hex } from "../../../../common/sha256.ts";
import type { LiveStage } from "../../scenes/live-stage.ts";
import type { Campaign } from "../../store/campaign-record.ts";
import type { CampaignScene } from "../../store/scene-deck.ts";
import {
  filled,
  flag,
  keyed,
  list,
  nullable,
  object,
  optional,
  text,
  whole,
} from "../../../../common/strict-readers.ts";
import type { AudienceShare } from "./generation-store.ts";
import { sentParts, type ShownStage } from "./stage-presses.ts";

interface KeptStage extends Omit<LiveStage, "sessionUid"> {
  /** Of the Scene as it was sent. */
  sceneDigest: string;
}

export interface Receipt {
  publicationUid: string;
  /** Absent while no Scene is on the table. */
  stage?: KeptStage;
}

const readReceiptMembers = object<Receipt>({
  publicationUid: filled,
  stage: optional(
    object<KeptStage>({
      liveSceneUid: nullable(text),
      liveSinceIso: nullable(text),
      played: list(text),
      revealed: list(text),
      spotlightItemUid: nullable(text),
      rungs: keyed(whole),
      blackout: flag,
      sceneDigest: text,
    }),
  ),
});

/** The campaign's uid never leaves this computer, so nobody can try out what a Scene may say. */
const digestOf = ({ campaign_uid }: Campaign, scene: CampaignScene) =>
  sha256Hex(campaign_uid + sentParts(scene));

export function stageToKeep(campaign: Campaign, { live, scene }: ShownStage): KeptStage | undefined {
  const { sessionUid: _, ...stage } = live;
  return scene ? { ...stage, sceneDigest: digestOf(campaign, scene) } : undefined;
}

export function receiptFor(receipt: Receipt): AudienceShare {
  return { audienceKey: "dm", bytes: JSON.stringify(receipt) };
}

export function readReceipt(bytes: unknown): Receipt | null {
  try {
    return readReceiptMembers(JSON.parse(text(bytes)));
  } catch {
    return null;
  }
}

/** Null while no Scene is on the table. `kept` is the Scene as it was sent last, when this computer still has it. */
export function stageFrom(
  { stage }: Receipt,
  campaign: Campaign,
  sessionUid: string,
  kept: CampaignScene | null = null,
): ShownStage | null {
  if (!stage) return null;
  const { sceneDigest, ...live } = stage;
  const asSent = [...campaign.sceneDeck.scenes, kept].find(
    (scene) => scene?.scene_uid === live.liveSceneUid && sceneDigest === digestOf(campaign, scene),
  );
  return { live: { ...live, sessionUid }, scene: asSent ?? null };
}
