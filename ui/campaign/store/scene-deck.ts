/** The prepared moments of play, in their running order, and the templates made from them. */
import type { Visibility } from "../../../common/campaign/audiences.ts";
import { type Placement, type Transition, TRANSITIONS } from "../../../common/campaign/table-words.ts";
import { readVisibility } from "./roster-record.ts";
import {
  byKind,
  filled,
  flag,
  keyed,
  list,
  nullable,
  number,
  object,
  optional,
  type Reader,
  text,
  whole,
  word,
} from "../../../common/strict-readers.ts";

/** One step of what the table is told about an entry. */
export interface Rung {
  label: string;
  lines: readonly string[];
  includesEntryProse: boolean;
  shownName?: string;
  artRef?: string;
}

export interface Ladder {
  rungs: readonly Rung[];
  preparedRungIndex: number;
}

export interface PieceBase {
  uid: string;
  placement: Placement;
  initiallyShown: boolean;
  /** Showing it also records that its audience knows it from then on. */
  andKnow: boolean;
  /** Absent, the piece is for everyone. */
  visibility?: Visibility;
}

export type ScenePiece = PieceBase &
  (
    | { kind: "image"; assetRef: string }
    | { kind: "video"; assetRef: string; loop: boolean }
    | { kind: "entry"; entryRef: string; ladder: Ladder }
    | { kind: "text"; text: string }
    | { kind: "map"; mapRef: string }
    | { kind: "group"; memberUids: readonly string[] }
  );

export interface SceneSnapshot {
  uid: string;
  label: string;
  /** By the uid of the piece. Pieces that it does not name are left as they are. */
  shown: Readonly<Record<string, boolean>>;
}

export interface SceneAudio {
  assetRef: string;
  loop: boolean;
  /** From 0 to 1. */
  volume: number;
  name: string;
}

export type SceneStatus = "draft" | "ready";

export interface CampaignScene {
  scene_uid: string;
  title: string;
  sectionUid?: string;
  status: SceneStatus;
  templateName?: string;
  /** They never leave the game master's screen. */
  dmNotes: string;
  transition: Transition;
  audio?: SceneAudio;
  items: readonly ScenePiece[];
  snapshots: readonly SceneSnapshot[];
  mapMode: boolean;
  encounterUid?: string;
}

export interface SceneSection {
  section_uid: string;
  label: string;
}

export interface SceneDeck {
  sections: readonly SceneSection[];
  scenes: readonly CampaignScene[];
  selectedSceneUid: string | null;
}

export interface SceneTemplate {
  template_uid: string;
  name: string;
  transition: Transition;
  items: readonly ScenePiece[];
  snapshots: readonly SceneSnapshot[];
  mapMode: boolean;
  audio?: SceneAudio;
}

/** What is on the table belongs to one evening. In the file it would show the next table what this one saw. */
const LIVE_STAGE_MEMBERS = ["liveSceneUid", "revealed", "spotlightItemUid", "blackout"];

const trimmedOrAbsent: Reader<string | undefined> = (value) => optional(text)(value)?.trim() || undefined;

const readLadder = object<Ladder>({
  rungs: list(
    object<Rung>({
      label: text,
      lines: list(text),
      includesEntryProse: flag,
      shownName: trimmedOrAbsent,
      artRef: trimmedOrAbsent,
    }),
  ),
  preparedRungIndex: whole,
});

const readPlacement = object<Placement>({
  xPct: number,
  yPct: number,
  widthPct: number,
  heightPct: number,
  rotationDeg: optional(number),
});

const pieceOf = <const Kind extends string>(kind: Kind) => ({
  uid: filled,
  kind: word([kind]),
  placement: readPlacement,
  initiallyShown: flag,
  andKnow: flag,
  visibility: optional(readVisibility),
});

/** Pieces travel to the table; notes belong to the Scene, which does not. */
const NOTES = ["dmNotes"];

const readPieces = list(
  byKind<ScenePiece>({
    image: object({ ...pieceOf("image"), assetRef: filled }, NOTES),
    video: object({ ...pieceOf("video"), assetRef: filled, loop: flag }, NOTES),
    entry: object({ ...pieceOf("entry"), entryRef: text, ladder: readLadder }, NOTES),
    text: object({ ...pieceOf("text"), text }, NOTES),
    map: object({ ...pieceOf("map"), mapRef: text }, NOTES),
    group: object({ ...pieceOf("group"), memberUids: list(text) }, NOTES),
  }),
  (piece) => piece.uid,
);

const readSnapshots = list(
  object<SceneSnapshot>({ uid: filled, label: text, shown: keyed(flag) }),
  (snapshot) => snapshot.uid,
);

const readAudio = optional(object<SceneAudio>({ assetRef: filled, loop: flag, volume: number, name: text }));

export const readScene = object<CampaignScene>(
  {
    scene_uid: filled,
    title: text,
    sectionUid: optional(text),
    status: word(["draft", "ready"]),
    templateName: optional(text),
    dmNotes: text,
    transition: word(TRANSITIONS),
    audio: readAudio,
    items: readPieces,
    snapshots: readSnapshots,
    mapMode: flag,
    encounterUid: optional(filled),
  },
  LIVE_STAGE_MEMBERS,
);

const readDeckMembers = object<SceneDeck>(
  {
    sections: list(
      object<SceneSection>({ section_uid: filled, label: text }),
      (section) => section.section_uid,
    ),
    scenes: list(readScene, (scene) => scene.scene_uid),
    selectedSceneUid: nullable(text),
  },
  LIVE_STAGE_MEMBERS,
);

export const readDeck: Reader<SceneDeck> = (value) => {
  const deck = readDeckMembers(value);
  return selectedScene(deck) ? deck : { ...deck, selectedSceneUid: null };
};

export const readTemplate = object<SceneTemplate>(
  {
    template_uid: filled,
    name: text,
    transition: word(TRANSITIONS),
    items: readPieces,
    snapshots: readSnapshots,
    mapMode: flag,
    audio: readAudio,
  },
  [...LIVE_STAGE_MEMBERS, ...NOTES, "scene_uid", "encounterUid"],
);

export function emptyDeck(): SceneDeck {
  return { sections: [], scenes: [], selectedSceneUid: null };
}

export function selectedScene(deck: SceneDeck): CampaignScene | null {
  return deck.scenes.find((scene) => scene.scene_uid === deck.selectedSceneUid) ?? null;
}
