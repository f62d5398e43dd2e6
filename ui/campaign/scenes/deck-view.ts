/** The running order, a Scene's pieces and the live stage as rows of words. */
import { EVERYONE, type Audience } from "../../../common/campaign/audiences.ts";
import { counted, inWords } from "../../../common/display-words.ts";
import { hasText } from "../../../common/unknown-values.ts";
import { fileNameOf } from "../../editing/assets/asset-kinds.ts";
import { audienceLabel, objectLabel, type ObjectNames } from "../audience/audience-choices.ts";
import { linesReaching } from "../audience/grants.ts";
import { mapName, type BattleMap } from "../store/battle-maps.ts";
import type { Campaign } from "../store/campaign-record.ts";
import type { CampaignScene, Ladder, SceneDeck, ScenePiece, SceneSection } from "../store/scene-deck.ts";
import { movesWith, rungIndexOf, type LiveStage } from "./live-stage.ts";

export const sceneTitle = ({ title }: CampaignScene): string => title.trim() || "Untitled Scene";

export interface DeckRow {
  sceneUid: string;
  title: string;
  isDraft: boolean;
  note: string;
}

export interface DeckView {
  /** In the deck's order, and last those of no section. */
  sections: { section: SceneSection | null; rows: DeckRow[] }[];
  /**
   * total counts the whole deck whatever the filter, and hidden the Scenes it left out. With 10
   * Scenes and 3 found, hidden is 7.
   */
  total: number;
  hidden: number;
  emptyReason: string | null;
}

/**
 * Draft is told by the flag and not in the note, whose first word is “Ready” for the others. That
 * there are notes is mentioned, but not what they say.
 */
function sceneDeckRow(scene: CampaignScene): DeckRow {
  const isDraft = scene.status === "draft";
  const notesSuffix = hasText(scene.dmNotes) ? " · has your notes" : "";
  const note = `${isDraft ? "" : "Ready · "}${counted(scene.items.length, "item")}${notesSuffix}`;
  return { sceneUid: scene.scene_uid, title: sceneTitle(scene), isDraft, note };
}

export function sceneDeckView(deck: SceneDeck, filter = ""): DeckView {
  const wanted = filter.trim().toLocaleLowerCase();
  // A Scene whose sectionUid matches no section gives null, just like an unfiled one, so it is
  // listed in the last group instead of dropping out of sight.
  const sectionOf = (scene: CampaignScene) =>
    deck.sections.find(({ section_uid }) => section_uid === scene.sectionUid) ?? null;
  // An empty filter matches each Scene, since any text includes the empty string. The section's
  // label is searched too, so typing a section's name finds all its Scenes.
  const found = deck.scenes.filter((scene) =>
    [sceneTitle(scene), scene.dmNotes, sectionOf(scene)?.label ?? ""].some((text) =>
      text.toLocaleLowerCase().includes(wanted),
    ),
  );
  // The null at the end collects the unfiled Scenes. Sections are compared by identity, which
  // works because sectionOf returns objects from this same list. An empty section stays visible
  // while nothing is filtered, so it can still be filled; the unfiled group is shown just when it
  // has rows.
  const sections = [...deck.sections, null]
    .map((section) => ({
      section,
      rows: found.filter((scene) => sectionOf(scene) === section).map(sceneDeckRow),
    }))
    .filter(({ section, rows }) => rows.length > 0 || (section !== null && wanted === ""));
  const total = deck.scenes.length;
  const emptyReason =
    total === 0
      ? "No Scenes yet. A Scene is a thing you have staged for a table. Start one from a template below."
      : "No Scene matches what you are looking at. Clear the filter to see the whole running order.";
  return {
    sections,
    total,
    hidden: total - found.length,
    emptyReason: found.length === 0 ? emptyReason : null,
  };
}

/** What pieces are called by: the entries and files of the world and the maps of the campaign. */
export interface PieceNames {
  objectNames: ObjectNames;
  fileNames: ReadonlyMap<string, string>;
  maps: readonly BattleMap[];
}

export function sceneItemSummary(item: ScenePiece, { maps }: PieceNames): string {
  switch (item.kind) {
    case "image":
    case "video":
      return item.assetRef;
    case "entry":
      return counted(item.ladder.rungs.length, "presentation rung");
    case "text":
      return item.text.trim() || "No words yet";
    case "map": {
      const map = maps.find(({ map_uid }) => map_uid === item.mapRef);
      return map ? mapName(map) : "A map that was deleted";
    }
    case "group":
      return counted(item.memberUids.length, "item");
    default:
      // Reached by no known kind. Adding a kind to ScenePiece without a case above makes this line
      // fail the type check.
      return item satisfies never;
  }
}

export function itemName(item: ScenePiece, names: PieceNames): string {
  // Entries go first because their summary is a count of rungs, which would not serve as a name.
  if (item.kind === "entry") return objectLabel(names.objectNames, item.entryRef);
  // Pieces with an assetRef are named by the world's file name, or by the last resort of the
  // reference itself. Text, maps and groups have no other name, so their summary stands in.
  return "assetRef" in item
    ? (names.fileNames.get(item.assetRef) ?? fileNameOf(item.assetRef))
    : sceneItemSummary(item, names);
}

/**
 * Rows keep the index from zero for edits, while an unlabelled rung is numbered from one for the
 * reader: index 0 reads “Rung 1”.
 */
export function presentationRungRows({ rungs, preparedRungIndex }: Ladder) {
  return rungs.map((rung, index) => ({
    index,
    label: (rung.label.trim() || `Rung ${index + 1}`) + (rung.includesEntryProse ? " · the whole entry" : ""),
    prepared: index === preparedRungIndex,
    nameSentence: hasText(rung.shownName)
      ? `they may call it “${rung.shownName}”`
      : "they are not told a name",
    artSentence: rung.artRef
      ? "a portrait is selected"
      : "no portrait selected, so they would see nothing here",
  }));
}

export const andKnowLabel = ({ andKnow }: ScenePiece): string =>
  andKnow
    ? "＋ Know: on (showing this also adds it to What I know)"
    : "＋ Know: off (showing this is for tonight only)";

/** What is given away when an entry that goes by another name is added to what players know. */
export function undoneDisguise(
  item: ScenePiece,
  { objectNames }: Pick<PieceNames, "objectNames">,
  campaign: Campaign,
  stepsTaken?: LiveStage["rungs"],
): string | null {
  // False for other kinds, undefined for an unknown entry, and empty for a blank name; each ends
  // at the next line. A name that passes also proves to the type checker that the piece is an
  // entry, so its ladder can be read below.
  const name = item.kind === "entry" && objectNames.get(item.entryRef)?.trim();
  if (!name) return null;
  const isKnownTo = (audience: Audience) =>
    linesReaching(campaign, audience).some(({ objectUid }) => objectUid === item.entryRef);
  // If each audience of the piece already has the entry among its lines, no disguise is left to
  // lose. A piece that nobody else may see also stops here, as every holds for an empty list.
  if (audiencesOfItem(item).every(isKnownTo)) return null;
  // Looks from the present rung onward, since a later rung can still bring an alias. For an entry
  // named Baron with the rungs unnamed, “Baron” and “Old Tom”, starting at the first, the alias
  // found is “Old Tom”: blank names and the true name hide nothing.
  const alias = item.ladder.rungs
    .slice(rungIndexOf(item, stepsTaken))
    .map(({ shownName = "" }) => shownName.trim())
    .find((shownName) => shownName !== "" && shownName !== name);
  return alias === undefined
    ? null
    : `Adding it to what they know undoes its disguise: they learn that “${alias}” is ${name}, may read its text, and see that name on its piece.`;
}

/**
 * No visibility means everyone, but an empty list of grants stays empty and means no audience at
 * all. Code that reads or sets audiences here relies on that difference.
 */
export const audiencesOfItem = (item: ScenePiece): Audience[] =>
  item.visibility?.grants.map(({ audience }) => audience) ?? [EVERYONE];

export function restrictionSentence(
  item: ScenePiece,
  campaign: Campaign,
): { restricted: boolean; sentence: string } {
  const audiences = audiencesOfItem(item);
  // One grant to everyone outweighs any narrower ones beside it.
  if (audiences.some(({ kind }) => kind === "everyone"))
    return { restricted: false, sentence: "Everyone may see this." };
  const labels = audiences.map((audience) =>
    audience.kind === "party" ? "the party" : audienceLabel(audience, campaign),
  );
  // With no audience to name, the sentence falls back to “you”, the game master.
  return { restricted: true, sentence: `Only ${inWords(labels) || "you"} may see this.` };
}

export function stageRows(scene: CampaignScene, live: LiveStage) {
  // Joins each piece with the live state by uid. Pieces off the stage are kept as rows, because
  // these rows are where they are put on it.
  return scene.items.map((item) => {
    const shown = live.revealed.includes(item.uid);
    const spotlit = live.spotlightItemUid === item.uid;
    // The step counts from one for the reader: rung index 0 of 3 reads as 1 of 3. For the
    // spotlight a row has either a label or a reason for its absence, never both, as both hang on
    // shown.
    return {
      item,
      shown,
      spotlit,
      showLabel: shown ? "Take it off the stage" : "Put it on the stage",
      movesWith: movesWith(scene, item.uid).length,
      step:
        item.kind === "entry"
          ? { at: rungIndexOf(item, live.rungs) + 1, of: item.ladder.rungs.length }
          : null,
      spotlightLabel: shown ? (spotlit ? "Back to the whole stage" : "Fill the screen") : null,
      spotlightAbsence: shown
        ? ""
        : "Put it on the stage first. Nothing off the stage is in anybody’s copy of this Scene, so there is nothing to fill a screen with.",
    };
  });
}
