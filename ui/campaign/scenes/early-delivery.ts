/**
 * While a table is live, the Scene that is to come next has its art and sound sent ahead, so that putting it on does
 * not wait for a film. Only what its opening shows goes, and no player can ask for it before the Scene names it.
 */
import { useEffect, useState } from "react";
import { markWorld } from "../../services/newest-question.ts";
import { shareSourceOf } from "../audience/share-source.ts";
import { mediaTransport } from "../board/table-transport.ts";
import { campaignWorld } from "../campaign-world.ts";
import { heldCampaign, heldRegistry } from "../held-campaign.ts";
import { useLiveStage } from "../hosted/use-live-stage.tsx";
import { useTableState } from "../hosted/live-state-watch.ts";
import type { CampaignScene } from "../store/scene-deck.ts";
import { emptyLiveStage, putSceneOnStage, stageViewOf } from "./live-stage.ts";
import {
  MEDIA_BYTE_LIMIT,
  requiredSceneArt,
  requiredSceneSound,
  sceneArtSentence,
  sendAllMedia,
  sizeInWords,
  type MediaFailure,
  type RequiredMedia,
} from "./media-delivery.ts";
import { buildScenePreviews, previewsForChairs } from "./scene-projection.ts";
import { tableHoldings } from "./stage-media.ts";

/**
 * The reference is a short code for support, set here for failed art, for refused sound and for
 * sound that did not get through. Notes about a size or an unreadable file go without one.
 */
export interface DeliveryNote {
  note: string;
  reference?: string;
}

/**
 * Turns the cause of a failed sound delivery into one sentence for the game master. There is no
 * default case, so a new cause needs its own case here; without one the caller would put undefined
 * among its notes.
 */
export function sceneSoundNote({ delivery }: MediaFailure): DeliveryNote {
  switch (delivery.because) {
    case "too-large": {
      const size = sizeInWords(delivery.byteLength);
      // Only a track withheld before sending can be measured against MEDIA_BYTE_LIMIT. When the
      // service turned it down, the note gives the track's size but no limit.
      return delivery.decision === "withheld"
        ? {
            note: `This track is ${size} and Tavro can send at most ${sizeInWords(MEDIA_BYTE_LIMIT)} to a table. Choose a shorter or more compressed file for this Scene.`,
          }
        : {
            note: `Tavro’s sharing service would not take this track: it is ${size}, which is more than it accepts right now. A shorter or more compressed file will go.`,
          };
    }
    case "refused":
      return {
        note: "Tavro’s sharing service would not take this Scene’s sound, so nothing is playing at your table. Try again; if it keeps happening, contact support.",
        reference: "SOUND-REFUSED",
      };
    case "unreadable-file":
      return {
        note: "Tavro could not read this Scene’s sound file. It may have been moved or renamed since you chose it.",
      };
    case "failed":
    case "wrong-format":
      return {
        note: "Tavro could not reach its sharing service to send this Scene’s sound, so nothing is playing at your table. Check your internet connection, then try again.",
        reference: "SOUND-NETWORK",
      };
  }
}

/** A look down the running order sends nothing. */
const SETTLE_MS = 1000;

/**
 * Works out what the Scene would show if it opened now, then sends the files which that needs.
 * Each call of tell replaces the notes before it, so the last call also clears the progress note.
 */
async function sendAhead(
  sessionUid: string,
  scene: CampaignScene,
  tell: (notes: DeliveryNote[]) => void,
): Promise<void> {
  const campaign = heldCampaign();
  // Putting the Scene on an empty stage is a pure step, so the stage in play is not touched and
  // "already-live" cannot come back. The time handed over has no effect, as stageViewOf leaves it
  // out.
  const opening =
    campaign && putSceneOnStage(emptyLiveStage(sessionUid), campaign.sceneDeck, scene.scene_uid, "");
  // A draft, or a Scene that is no longer in the held deck, ends here before anything is told or
  // sent.
  if (!campaign || !opening?.ok) return;
  const registry = heldRegistry();
  const { source } = shareSourceOf(campaignWorld().inputs, campaign);
  const stage = stageViewOf(opening.state, scene);
  const previews = previewsForChairs(buildScenePreviews({ campaign, scene, source, registry, stage }));
  const { ledger } = tableHoldings(sessionUid);
  const transport = mediaTransport(markWorld());
  const send = (required: RequiredMedia[], what: string) => {
    // What the ledger already holds for this session is not sent again: with three files required
    // and two in the ledger, one goes.
    const missing = required.filter(({ sessionMediaUid }) => !ledger.has(sessionMediaUid));
    if (missing.length > 0) tell([{ note: `Tavro is sending this Scene’s ${what} to your table…` }]);
    return sendAllMedia(missing, ledger, transport);
  };
  // Sound waits for the art to finish, but a failure of the art does not hold it back. Each result
  // is a failure or empty, and both may end up in the notes.
  const art = await send(requiredSceneArt(previews, registry).required, "art");
  const sound = await send(requiredSceneSound(previews, scene.audio?.assetRef ?? ""), "sound");
  tell([
    ...(art ? [{ note: sceneArtSentence(art), reference: "MEDIA-FILES" }] : []),
    ...(sound ? [sceneSoundNote(sound)] : []),
  ]);
}

/**
 * Gives at most one note for art and one for sound, however many pictures there are: two images
 * and a track make two notes.
 */
function notYetNotes({ items, audio }: CampaignScene): DeliveryNote[] {
  const hasArt = items.some(({ kind }) => kind === "image" || kind === "video");
  return [...(hasArt ? ["art"] : []), ...(audio ? ["sound"] : [])].map((what) => ({
    note: `This Scene’s ${what} is not at your table yet. Tavro sends it as soon as a session is running.`,
  }));
}

/** What is to be said of the delivery; nothing when all is at the table. */
export function useEarlyDelivery(scene: CampaignScene | null): DeliveryNote[] {
  const sessionUid = useLiveStage().live?.sessionUid;
  const canHost = useTableState(({ state }) => state?.serviceConfigured === true);
  // The notes are kept with the Scene they belong to, so that notes about an earlier Scene are not
  // shown under the next.
  const [told, setTold] = useState<{ scene: CampaignScene; notes: DeliveryNote[] } | null>(null);
  useEffect(() => {
    if (!scene || sessionUid === undefined) return undefined;
    let isCurrent = true;
    // The wait starts again whenever the Scene or the session changes. Stepping from A to B to C
    // with 300 ms between them clears the timers of A and B, and only C is sent.
    const timer = setTimeout(
      () => void sendAhead(sessionUid, scene, (notes) => isCurrent && setTold({ scene, notes })),
      SETTLE_MS,
    );
    // Clearing the timer stops a delivery that has not begun. One already under way runs on, and
    // isCurrent keeps its late notes from replacing newer ones.
    return () => {
      isCurrent = false;
      clearTimeout(timer);
    };
  }, [scene, sessionUid]);
  if (sessionUid === undefined) return scene && canHost ? notYetNotes(scene) : [];
  // Compared by identity, so an edited copy of the Scene shows no notes until its own delivery
  // reports.
  return told?.scene === scene ? told.notes : [];
}
