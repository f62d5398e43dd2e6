/** What the parts of the Scene tab share. */
import { create } from "zustand";
import { type Patch, patchedRecord } from "../../store/rules/patched-record.ts";
import { useCampaignWorld } from "../campaign-world.ts";
import { changeCampaign, useCampaign } from "../held-campaign.ts";
import type { Campaign } from "../store/campaign-record.ts";
import type { CampaignScene, SceneDeck, ScenePiece } from "../store/scene-deck.ts";
import { changeDeck, changeItem, changeScene } from "./deck-edits.ts";
import type { PieceNames } from "./deck-view.ts";

/** Where the game master was, kept over a visit to another tab. */
export const useSceneTab = create<{ mode: "prepare" | "run"; itemUid: string | null }>(() => ({
  mode: "prepare",
  itemUid: null,
}));

/**
 * Merges into the store, so `mode` stays as it was. Null means that no item is chosen.
 */
export const chooseItem = (itemUid: string | null): void => useSceneTab.setState({ itemUid });

/**
 * Scene and item edits end here too, each as a function from the old deck to the new one.
 */
export const editDeck = (change: (deck: SceneDeck) => SceneDeck): void => changeCampaign(changeDeck(change));

/**
 * Takes nothing but the uid from the scene passed in, so the rest of what the caller holds is
 * never written back. `change` works on the scene that `changeScene` hands it.
 */
export const editScene = (
  { scene_uid }: CampaignScene,
  change: (scene: CampaignScene) => CampaignScene,
): void => editDeck((deck) => changeScene(deck, scene_uid, change));

export function editItem<Item extends ScenePiece>(
  scene: CampaignScene,
  { uid }: Item,
  patch: Patch<Item>,
): void {
  // The cast holds as long as the uid still names a piece of the kind that the caller had in hand.
  editScene(scene, (now) => changeItem(now, uid, (item) => patchedRecord(item as Item, patch)));
}

/**
 * Null stands for no uid given as well as for a uid whose scene is no longer in the deck.
 */
export const sceneOf = ({ sceneDeck }: Campaign, sceneUid: string | null | undefined): CampaignScene | null =>
  sceneDeck.scenes.find(({ scene_uid }) => scene_uid === sceneUid) ?? null;

/**
 * Builds a new object on each call, so its identity says nothing about whether a name has changed.
 */
export function usePieceNames(): PieceNames {
  const { objectNames, fileNames } = useCampaignWorld();
  return { objectNames, fileNames, maps: useCampaign().maps };
}
