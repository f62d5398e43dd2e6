/** Changes to the running order and to one Scene. One that does not apply answers what it was given. */
import { sameAudience, type Audience } from "../../../common/campaign/audiences.ts";
import type { Placement } from "../../../common/campaign/table-words.ts";
import type { Campaign } from "../store/campaign-record.ts";
import { patched, removeFrom, replaceIn, withOptional } from "../store/lists.ts";
import type { CampaignScene, Ladder, SceneDeck, ScenePiece, SceneTemplate } from "../store/scene-deck.ts";
import { duplicateScene, newScene, newSceneItem, normalisePlacement, remint } from "../store/scene-pieces.ts";
import { mintUid } from "../store/uids.ts";
import { audiencesOfItem, sceneTitle } from "./deck-view.ts";
import { movesWith } from "./live-stage.ts";

export const changeScene = (
  deck: SceneDeck,
  sceneUid: string,
  change: (scene: CampaignScene) => CampaignScene,
): SceneDeck =>
  patched(deck, { scenes: replaceIn(deck.scenes, ({ scene_uid }) => scene_uid === sceneUid, change) });

/**
 * A new Scene goes to the end of the deck and becomes the selected one, unlike a copy made by
 * copySceneInDeck.
 */
export const addScene = (deck: SceneDeck, scene: CampaignScene): SceneDeck => ({
  ...deck,
  scenes: [...deck.scenes, scene],
  selectedSceneUid: scene.scene_uid,
});

export function removeScene(deck: SceneDeck, sceneUid: string): SceneDeck {
  const at = deck.scenes.findIndex(({ scene_uid }) => scene_uid === sceneUid);
  if (at < 0) return deck;
  const scenes = deck.scenes.toSpliced(at, 1);
  // After the splice the next Scene sits at the same index. Taking B from A, B, C selects C;
  // taking C selects B, by way of at(-1); taking the last one left selects null. This matters just
  // when the removed Scene was the selected one.
  const neighbour = (scenes[at] ?? scenes.at(-1))?.scene_uid ?? null;
  return {
    ...deck,
    scenes,
    selectedSceneUid: deck.selectedSceneUid === sceneUid ? neighbour : deck.selectedSceneUid,
  };
}

/** Changes places with the nearest one before or after it that `isPeer` accepts. */
export function movedInList<Item>(
  items: readonly Item[],
  item: Item,
  direction: -1 | 1,
  isPeer: (other: Item) => boolean = () => true,
): readonly Item[] {
  // Neighbours are sought among the peers, but the swap happens in the full list, so items between
  // them keep their places. With A and C in one section and B in another, moving C up in A, B, C
  // gives C, B, A. At either end there is no such peer and the same list comes back. Items are
  // compared by identity, so pass the object from the list, not a copy.
  const peers = items.filter(isPeer);
  const other = peers.includes(item) ? peers[peers.indexOf(item) + direction] : undefined;
  return other === undefined
    ? items
    : items.map((one) => (one === item ? other : one === other ? item : one));
}

/**
 * Peers are Scenes with the same sectionUid, so a move never leaves the section; unfiled Scenes
 * share undefined and move among themselves.
 */
export const moveScene = (deck: SceneDeck, scene: CampaignScene, direction: -1 | 1): SceneDeck =>
  patched(deck, {
    scenes: movedInList(deck.scenes, scene, direction, (other) => other.sectionUid === scene.sectionUid),
  });

/** Its Scenes stay, unfiled. */
export const removeSection = (deck: SceneDeck, sectionUid: string): SceneDeck => ({
  ...deck,
  sections: removeFrom(deck.sections, ({ section_uid }) => section_uid === sectionUid),
  scenes: replaceIn(
    deck.scenes,
    (scene) => scene.sectionUid === sectionUid,
    (scene) => withOptional(scene, "sectionUid", undefined),
  ),
});

export function copySceneInDeck(deck: SceneDeck, sceneUid: string, mint = mintUid) {
  const at = deck.scenes.findIndex(({ scene_uid }) => scene_uid === sceneUid);
  const scene = deck.scenes[at];
  // A missing Scene gives index -1, and reading that from the array gives undefined, so this check
  // covers it before the splice below could use the index.
  if (!scene)
    return { deck, copyUid: null, summary: "That Scene is no longer in this deck, so nothing was copied." };
  const copy = duplicateScene(scene, `${sceneTitle(scene)} (copy)`, mint);
  return {
    deck: { ...deck, scenes: deck.scenes.toSpliced(at + 1, 0, copy) },
    copyUid: copy.scene_uid,
    summary: `“${sceneTitle(scene)}” was copied. The copy is a separate Scene: editing either one leaves the other alone, and it is not selected: you are still editing what you were editing.`,
  };
}

/** A template keeps neither the game master's notes nor the fight. */
export function templateFromScene(scene: CampaignScene, name: string): SceneTemplate {
  // The wanted fields are picked by name, which is what keeps the rest of the Scene out of a
  // template. The audio key is added just when there is audio.
  const { transition, mapMode, audio } = scene;
  return { template_uid: mintUid(), name, transition, ...remint(scene), mapMode, ...(audio && { audio }) };
}

export const sceneFromTemplate = (template: SceneTemplate): CampaignScene =>
  newScene({ ...template, title: template.name, templateName: template.name });

/** For a deck that has none of its own yet. */
export function starterTemplates(): SceneTemplate[] {
  // Boxes are 80 wide from 10, so they sit in the middle. Alone at 33, a box 34 high ends at 67.
  // The reveal's two boxes run from 12 to 46 and from 54 to 88, so they do not touch.
  const text = (yPct: number, initiallyShown: boolean) =>
    newSceneItem({
      kind: "text",
      text: "",
      initiallyShown,
      placement: { xPct: 10, yPct, widthPct: 80, heightPct: 34 },
    });
  const starter = (name: string, items: ScenePiece[]) =>
    templateFromScene(newScene({ title: name, items }), name);
  return [
    starter("Words to read aloud", [text(33, true)]),
    starter("A reveal", [text(12, true), text(54, false)]),
  ];
}

// ---- The pieces of one Scene ---------------------------------------------------------------------------------

export const changeItem = (
  scene: CampaignScene,
  itemUid: string,
  change: (item: ScenePiece) => ScenePiece,
): CampaignScene => patched(scene, { items: replaceIn(scene.items, ({ uid }) => uid === itemUid, change) });

/**
 * Applies the patch to each piece that movesWith names for this item, so a group and its members
 * change in one step. The patch runs once for each piece and must not assume it gets the group.
 */
export function changeWithMembers(
  scene: CampaignScene,
  itemUid: string,
  patch: (item: ScenePiece) => ScenePiece,
): CampaignScene {
  const moving = movesWith(scene, itemUid);
  return patched(scene, { items: replaceIn(scene.items, ({ uid }) => moving.includes(uid), patch) });
}

const FIRST_PLACEMENTS: Record<ScenePiece["kind"], Placement> = {
  image: { xPct: 0, yPct: 0, widthPct: 60, heightPct: 60 },
  video: { xPct: 0, yPct: 0, widthPct: 60, heightPct: 60 },
  map: { xPct: 0, yPct: 0, widthPct: 60, heightPct: 60 },
  text: { xPct: 3, yPct: 68, widthPct: 44, heightPct: 27 },
  entry: { xPct: 70, yPct: 10, widthPct: 24, heightPct: 57 },
  group: { xPct: 52, yPct: 78, widthPct: 16, heightPct: 14 },
};

const STEP_PCT = 4;

/** Where it covers least of the pieces that lie there, and rather a little of several than one of them whole. */
export function firstPlacement(scene: CampaignScene, kind: ScenePiece["kind"]): Placement {
  const usual = FIRST_PLACEMENTS[kind];
  // The starts at which a length still fits inside 100, in steps of 4. A length of 60 gives
  // floor(40 / 4) + 1 = 11 starts, from 0 to 40.
  const steps = (length: number) =>
    Array.from({ length: Math.floor((100 - length) / STEP_PCT) + 1 }, (_, step) => step * STEP_PCT);
  const places = steps(usual.heightPct).flatMap((yPct) =>
    steps(usual.widthPct).map((xPct) => ({ ...usual, xPct, yPct })),
  );
  // The length two spans have in common. 0 to 60 against 52 to 68 gives 60 - 52 = 8. Spans that
  // lie apart give a negative number, which is raised to 0; otherwise two negatives would multiply
  // into a false overlap.
  const shared = (start: number, length: number, otherStart: number, otherLength: number) =>
    Math.max(0, Math.min(start + length, otherStart + otherLength) - Math.max(start, otherStart));
  const covered = (place: Placement) =>
    scene.items.reduce((sum, { placement: other }) => {
      const across = shared(place.xPct, place.widthPct, other.xPct, other.widthPct);
      // Squaring each overlap is what makes several small ones cheaper than one large: an overlap
      // of 20 costs 400, two of 10 cost 200.
      return sum + (across * shared(place.yPct, place.heightPct, other.yPct, other.heightPct)) ** 2;
    }, 0);
  // The usual place is the starting best, and just a strictly smaller cost replaces it. An empty
  // Scene therefore keeps the usual place, and among equal places the highest wins, then the
  // leftmost.
  return places.reduce((best, place) => (covered(place) < covered(best) ? place : best), usual);
}

/**
 * A uid is also held by groups and snapshots, so it is taken out of those too, or they would point
 * at a piece that is gone. Removing a group leaves its members in the Scene. Map mode ends when no
 * map piece is left.
 */
export function removeItem(scene: CampaignScene, itemUid: string): CampaignScene {
  const items = scene.items
    .filter(({ uid }) => uid !== itemUid)
    .map((item) =>
      item.kind === "group"
        ? { ...item, memberUids: removeFrom(item.memberUids, (uid) => uid === itemUid) }
        : item,
    );
  const snapshots = scene.snapshots.map((snapshot) => ({
    ...snapshot,
    shown: withOptional(snapshot.shown, itemUid, undefined),
  }));
  return { ...scene, items, snapshots, mapMode: scene.mapMode && items.some(({ kind }) => kind === "map") };
}

/**
 * The change may name just some sides; it is laid over the present placement first, so
 * normalisePlacement sees all four values together.
 */
export const placeItem = (scene: CampaignScene, itemUid: string, change: Partial<Placement>): CampaignScene =>
  changeItem(scene, itemUid, (item) => ({
    ...item,
    placement: normalisePlacement({ ...item.placement, ...change }),
  }));

/**
 * Keeps the size and splits what is left over. A piece 44 by 27 goes to x 28 and y 36.5.
 */
export const centred = ({ widthPct, heightPct }: Placement): Partial<Placement> => ({
  xPct: (100 - widthPct) / 2,
  yPct: (100 - heightPct) / 2,
});

export function moveItemInGroup(
  scene: CampaignScene,
  groupUid: string,
  itemUid: string,
  add: boolean,
): CampaignScene {
  const group = scene.items.find(({ uid }) => uid === groupUid);
  const item = scene.items.find(({ uid }) => uid === itemUid);
  // Groups hold pieces but not other groups, so a group as the item is refused, as is an unknown
  // uid.
  if (group?.kind !== "group" || !item || item.kind === "group") return scene;
  // The uid is taken out before it is added, so adding a member twice does not list it twice but
  // moves it to the end.
  const memberUids = [...group.memberUids.filter((uid) => uid !== itemUid), ...(add ? [itemUid] : [])];
  const grouped = changeItem(scene, groupUid, () => ({ ...group, memberUids }));
  // A new member takes over the group's initiallyShown, so both start the Scene alike. A member
  // that leaves keeps the value it has.
  return add
    ? changeItem(grouped, itemUid, () => ({ ...item, initiallyShown: group.initiallyShown }))
    : grouped;
}

/** Naming somebody means them and not everyone. A group hands its audiences on to its members. */
export function setItemAudience(
  scene: CampaignScene,
  itemUid: string,
  audience: Audience,
  isGranted: boolean,
): CampaignScene {
  const item = scene.items.find(({ uid }) => uid === itemUid);
  if (!item) return scene;
  // “Everyone” is dropped on each edit, and so is this audience, which then returns at most once.
  // From everyone, granting the party leaves just the party; withdrawing the party then leaves an
  // empty list, which means nobody but the game master.
  const others = audiencesOfItem(item).filter(
    (one) => one.kind !== "everyone" && !sameAudience(one, audience),
  );
  const grants = [...others, ...(isGranted ? [audience] : [])].map((one) => ({
    audience: one,
    capability: "view" as const,
  }));
  // Open to all is stored as no visibility at all, the form that audiencesOfItem reads as
  // everyone. An empty list of grants means the opposite, so the two must not be mixed up.
  const visibility = isGranted && audience.kind === "everyone" ? undefined : { grants };
  // Members get the same visibility as the group in place of their own, not added to it.
  return changeWithMembers(scene, itemUid, (one) => withOptional(one, "visibility", visibility));
}

/**
 * The index has to follow the rungs as they shift. With three rungs and index 2 prepared, removing
 * rung 0 gives 1, which is still the same rung; removing rung 2 gives 1, the rung before it.
 * Removing a rung after the prepared one leaves the index alone.
 */
export function removeRung({ rungs, preparedRungIndex }: Ladder, index: number): Ladder {
  // Never a later rung than was prepared: that one tells the table more.
  const prepared = index <= preparedRungIndex ? Math.max(0, preparedRungIndex - 1) : preparedRungIndex;
  return { rungs: rungs.toSpliced(index, 1), preparedRungIndex: prepared };
}

/**
 * Lifts an edit of the deck to an edit of the campaign, the form that takes a campaign and returns
 * one.
 */
export const changeDeck =
  (change: (deck: SceneDeck) => SceneDeck) =>
  (campaign: Campaign): Campaign =>
    patched(campaign, { sceneDeck: change(campaign.sceneDeck) });
