/** A Scene as one audience receives it. Every uid in it is a projection uid, made for that audience alone. */
import type { Placement, Transition } from "../table-words.ts";

export type ProjectedContent =
  | { kind: "text"; text: string }
  | { kind: "image"; assetProjectionUid: string }
  | { kind: "video"; assetProjectionUid: string; loop: boolean }
  | { kind: "map"; mapProjectionUid: string }
  | {
      kind: "entry";
      lines: string[];
      shownName?: string;
      entryProjectionUid?: string;
      artProjectionUid?: string;
    }
  | { kind: "group"; memberProjectionUids: string[] };

export type ProjectedItem = { projectionUid: string; placement: Placement } & ProjectedContent;

export interface ProjectedScene {
  projectionUid: string;
  items: ProjectedItem[];
  transition?: Transition;
  spotlightProjectionUid?: string;
  audio?: { assetProjectionUid: string; loop: boolean; volume: number };
}

export const ITEM_KIND_LABELS: Record<ProjectedContent["kind"], string> = {
  image: "Picture",
  video: "Film",
  text: "Text",
  entry: "Entry",
  map: "Map",
  group: "Group",
};
