/** A Scene's pieces as the boxes of a player's stage, and the words on them that can be opened and read. */
import {
  ITEM_KIND_LABELS,
  type ProjectedItem,
  type ProjectedScene,
} from "../../../../common/campaign/scenes/projected-scene.ts";
import type { SharedEntry } from "../../../../common/campaign/shared-payload.ts";
import type { Placement } from "../../../../common/campaign/table-words.ts";
import { hasText } from "../../../../common/unknown-values.ts";
import { isOffFrame } from "../../scenes/placement.ts";
import type { HeldMedia } from "../media/media-fetcher.ts";
import { entryTitle } from "../pages/lore.ts";

/**
 * Only the uid names the media; artDraw looks up by it whether this device holds the picture or
 * video yet.
 */
export interface StageArt {
  uid: string;
  kind: "image" | "video";
  loop: boolean;
}

export interface StageBox {
  projectionUid: string;
  kindLabel: string;
  caption: string;
  lines: readonly string[];
  /** The whole entry, where the game master lets it be read and this player holds it. */
  entry: SharedEntry | undefined;
  art: StageArt | null;
  mapUid: string | null;
  placement: Placement;
  offFrame: boolean;
  spotlit: boolean;
  dimmed: boolean;
}

/**
 * Percentages of the stage, so this covers it from corner to corner; stageBoxes gives it to the
 * spotlit piece.
 */
const WHOLE_FRAME: Placement = { xPct: 0, yPct: 0, widthPct: 100, heightPct: 100 };

/**
 * An entry's art is a still picture and never loops. Text, maps, groups and entries without
 * artProjectionUid have none.
 */
function artOf(item: ProjectedItem): StageArt | null {
  if (item.kind === "image" || item.kind === "video")
    return { uid: item.assetProjectionUid, kind: item.kind, loop: item.kind === "video" && item.loop };
  return item.kind === "entry" && item.artProjectionUid
    ? { uid: item.artProjectionUid, kind: "image", loop: false }
    : null;
}

/**
 * Lines that fail hasText are dropped, so an empty array means that there is nothing to read. The
 * text "Hail\n\nfriend" gives two lines, not three.
 */
function linesOf(item: ProjectedItem): string[] {
  if (item.kind === "text") return item.text.split("\n").filter(hasText);
  return item.kind === "entry" ? item.lines.filter(hasText) : [];
}

/**
 * stageBoxes uses this both to decide whether an entry gets a box and to fill that box, so the two
 * cannot disagree. The entry stays undefined when the known entries hold no match.
 */
function toldOf(item: ProjectedItem, known: readonly SharedEntry[]) {
  const entry =
    item.kind === "entry"
      ? known.find(({ projectionUid }) => projectionUid === item.entryProjectionUid)
      : undefined;
  // This is false for a piece that is no entry and an empty string for a blank name. Both are
  // falsy, so the caption goes on to the title of the held entry, then to an empty string.
  const shownName = item.kind === "entry" && item.shownName?.trim();
  return {
    entry,
    caption: shownName || (entry ? entryTitle(entry) : ""),
    lines: linesOf(item),
    art: artOf(item),
  };
}

/**
 * A group has no box: it only moves its members together, and would lie over them. Nor has an entry of which this player
 * is told nothing.
 */
export function stageBoxes(scene: ProjectedScene, known: readonly SharedEntry[]): StageBox[] {
  // Groups must pass here, because the spotlight may be on one; they are dropped only after it has
  // been looked up.
  const items = scene.items.filter((item) => {
    const { caption, lines, art } = toldOf(item, known);
    return item.kind !== "entry" || caption !== "" || lines.length > 0 || art !== null;
  });
  // Without a spotlight, or with one on an entry dropped above, this is undefined and no box is
  // dimmed.
  const lit = items.find(({ projectionUid }) => projectionUid === scene.spotlightProjectionUid);
  // A lit group has no box to enlarge, so its members stay bright where they are. With A and B in
  // the lit group and C outside it, no box is spotlit and only C is dimmed.
  const litMembers = lit?.kind === "group" ? lit.memberProjectionUids : [];
  return items
    .filter(({ kind }) => kind !== "group")
    .map((item) => {
      const spotlit = item === lit;
      // offFrame is worked out from this placement, so a spotlit piece is judged by the whole
      // frame and not by where it was put.
      const placement = spotlit ? WHOLE_FRAME : item.placement;
      return {
        projectionUid: item.projectionUid,
        kindLabel: ITEM_KIND_LABELS[item.kind],
        ...toldOf(item, known),
        mapUid: item.kind === "map" ? item.mapProjectionUid : null,
        placement,
        offFrame: isOffFrame(placement),
        spotlit,
        dimmed: lit !== undefined && !spotlit && !litMembers.includes(item.projectionUid),
      };
    });
}

/**
 * Only lines count here: an entry with just a caption or art gets a box on the stage but no row in
 * this list. A null scene gives an empty list.
 */
export function readableSceneTexts(scene: ProjectedScene | null) {
  return (scene?.items ?? []).flatMap((item) => {
    const lines = linesOf(item);
    const label = item.kind === "entry" ? item.shownName?.trim() || "Read shared detail" : "Read scene text";
    return lines.length > 0 ? [{ projectionUid: item.projectionUid, label, lines }] : [];
  });
}

export type ArtDraw =
  | { draw: "none" }
  | { draw: "waiting" | "missing"; note: string }
  | { draw: "image" | "video"; src: string };

/**
 * heldFor is asked only when there is art. "waiting" covers the states in which the media may
 * still come, "missing" those in which the notes promise nothing more. The switch has no default,
 * so a new status needs its own case to return a drawing.
 */
export function artDraw(art: StageArt | null, heldFor: (uid: string) => HeldMedia): ArtDraw {
  if (!art) return { draw: "none" };
  const held = heldFor(art.uid);
  const noun = art.kind === "video" ? "video" : "picture";
  switch (held.status) {
    case "held":
      return { draw: art.kind, src: held.src };
    case "fetching":
      return { draw: "waiting", note: `Fetching this ${noun}…` };
    case "retrying":
      return {
        draw: "waiting",
        note:
          held.why === "not-ready"
            ? `This ${noun} is still on its way from the GM…`
            : `Having trouble fetching this ${noun}. Tavro will keep trying…`,
      };
    case "unavailable":
      return { draw: "missing", note: `This ${noun} did not arrive.` };
    case "refused":
      return { draw: "missing", note: `This ${noun} is not available to you.` };
    case "unsupported":
      return {
        draw: "missing",
        note:
          art.kind === "video"
            ? "This device could not play this video."
            : "This device could not show this picture.",
      };
  }
}
