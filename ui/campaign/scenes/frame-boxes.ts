/** The boxes of the frame: from the Scene for its game master, from an audience's copy for a preview. */
import { mediaPlaybackElement } from "../../../common/campaign/scenes/media-playback.ts";
import type { MediaClass } from "../../../common/campaign/scenes/media-sniff.ts";
import { hasText } from "../../../common/unknown-values.ts";
import type { ProjectionRegistry } from "../audience/projection-registry.ts";
import type { ShareSource } from "../audience/share-source.ts";
import type { useUncoveredPicture } from "../board/tiles/uncovered-picture.ts";
import type { CampaignScene } from "../store/scene-deck.ts";
import { itemName, type PieceNames } from "./deck-view.ts";
import { rungIndexOf, type LiveStage } from "./live-stage.ts";
import type { ScenePreview } from "./scene-projection.ts";
import type { FrameBox } from "./stage-frame.tsx";

/**
 * Without a path there is no element, and the box is drawn without art. Looping is off unless the
 * caller asks for it.
 */
const artOf = (gmLocalPath: string | undefined, mediaClass: MediaClass, loop = false) =>
  gmLocalPath ? mediaPlaybackElement({ gmLocalPath, mediaClass }, [], { loop }) : undefined;

/** Without a live stage, as it will open. */
export function preparedBoxes(scene: CampaignScene, names: PieceNames, live: LiveStage | null): FrameBox[] {
  return scene.items.map((item) => {
    // A live stage overrules how the Scene was prepared: an item with initiallyShown set that has
    // since been taken off the stage counts as held back.
    const isHeldBack = live ? !live.revealed.includes(item.uid) : !item.initiallyShown;
    const box = { key: item.uid, kind: item.kind, placement: item.placement, lines: [], isHeldBack };
    switch (item.kind) {
      case "image":
      case "video":
        return { ...box, art: artOf(item.assetRef, item.kind, item.kind === "video" && item.loop) };
      case "text":
        return { ...box, lines: item.text.split("\n") };
      case "entry": {
        // Follows the rung that the table has reached: prepared at 0 and live at 2 reads rung 2. A
        // ladder without rungs yields the empty object, so each field is undefined or at its
        // default.
        const {
          shownName,
          lines = [],
          artRef,
          includesEntryProse,
        } = item.ladder.rungs[rungIndexOf(item, live?.rungs)] ?? {};
        // A rung with no art, no name and no text would leave an empty box, so the box carries the
        // entry's own name and says who sees what.
        if (!artRef && ![shownName, ...lines].some(hasText)) {
          const who = includesEntryProse
            ? "Only players who may read this entry see it."
            : "Players see nothing of it.";
          return { ...box, name: itemName(item, names), lines: [who] };
        }
        return { ...box, name: shownName, lines, art: artOf(artRef, "image") };
      }
      case "map": {
        // A map that is no longer in the list gives no path; the box stays, without a picture.
        const path = names.maps.find(({ map_uid }) => map_uid === item.mapRef)?.art.path;
        return {
          ...box,
          name: itemName(item, names),
          lines: ["Players see only what is uncovered."],
          art: artOf(path, "image"),
        };
      }
      case "group":
        return { ...box, lines: [itemName(item, names)] };
    }
  });
}

/**
 * Builds the boxes from the audience's payload alone, so the preview can show no more than was
 * projected. An item that yields an empty list gets no box.
 */
export function projectedBoxes(
  { payload, map }: ScenePreview,
  { granted }: ShareSource["source"],
  registry: ProjectionRegistry,
  tiles: ReturnType<typeof useUncoveredPicture>,
): FrameBox[] {
  // Goes from a projected uid back to its source: for pictures the result serves as the local
  // path, for an entry as the key into what was granted.
  const fileOf = (uid: string | undefined) => registry.sourceOf(uid ?? "")?.sourceUid;
  return payload.items.flatMap((item) => {
    const box = { key: item.projectionUid, kind: item.kind, placement: item.placement, lines: [] };
    switch (item.kind) {
      case "image":
      case "video":
        return { ...box, art: artOf(fileOf(item.assetProjectionUid), item.kind) };
      case "text":
        return { ...box, lines: item.text.split("\n") };
      case "entry": {
        // A name given by the rung wins over the label of the granted entry.
        const name = item.shownName ?? granted.get(fileOf(item.entryProjectionUid) ?? "")?.label;
        const art = artOf(fileOf(item.artProjectionUid), "image");
        // Name, lines or art is enough for a box; an entry with none of them is left out.
        const isTold = name !== undefined || item.lines.length > 0 || art;
        return isTold ? { ...box, name, lines: item.lines, art } : [];
      }
      case "map":
        // The preview carries one map, so a map item with another uid gets a box without a board.
        return { ...box, board: map?.map_uid === item.mapProjectionUid ? { map, tiles } : undefined };
      // Only moves its members together, and has no box on a player's stage either.
      case "group":
        return [];
    }
  });
}
