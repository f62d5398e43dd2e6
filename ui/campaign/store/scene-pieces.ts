/** Making and copying Scenes and their pieces. What comes out shares nothing with what went in, not even a uid. */
import type { Placement } from "../../../common/campaign/table-words.ts";
import type { CampaignScene, Ladder, PieceBase, ScenePiece, SceneSnapshot } from "./scene-deck.ts";
import { type Mint, mintUid } from "./uids.ts";

/**
 * What a caller may leave out when asking for a new piece. There is no uid to give, because
 * newSceneItem mints one, and a placement may name just the members that differ from the defaults.
 */
export type PieceDraft = Partial<Omit<PieceBase, "uid" | "placement">> & {
  placement?: Partial<Placement>;
} & (
    | { kind: "image"; assetRef: string }
    | { kind: "video"; assetRef: string; loop?: boolean }
    | { kind: "entry"; entryRef: string; ladder?: Partial<Ladder> }
    | { kind: "text"; text: string }
    | { kind: "map"; mapRef: string }
    | { kind: "group"; memberUids?: readonly string[] }
  );

/**
 * Only the title is required. newScene mints the uid itself and starts the copy without an
 * encounter, so neither can be asked for here.
 */
export type SceneDraft = Pick<CampaignScene, "title"> &
  Partial<Omit<CampaignScene, "scene_uid" | "encounterUid">>;

const SMALLEST_PCT = 1;

/** A piece may lie off the frame, but it has a size, and its turn is from -180 up to 180 degrees. */
export function normalisePlacement(placement: Partial<Placement> = {}): Placement {
  // NaN and the infinities count as missing too. Math.max would pass a NaN width straight through,
  // past the smallest size.
  const finite = (value: number | undefined, otherwise: number) =>
    value !== undefined && Number.isFinite(value) ? value : otherwise;
  const given = finite(placement.rotationDeg, 0);
  // Takes off whole turns until the angle is above -180 and at most 180: 270 becomes -90, 540
  // becomes 180, and -180 becomes 180. A result of 0 is left out of the placement below.
  const rotationDeg = given - 360 * Math.ceil((given - 180) / 360);
  return {
    xPct: finite(placement.xPct, 0),
    yPct: finite(placement.yPct, 0),
    widthPct: Math.max(SMALLEST_PCT, finite(placement.widthPct, 100)),
    heightPct: Math.max(SMALLEST_PCT, finite(placement.heightPct, 100)),
    ...(rotationDeg !== 0 && { rotationDeg }),
  };
}

export function newSceneItem(given: PieceDraft, mint: Mint = mintUid): ScenePiece {
  // Cloned first, so that the lists and objects inside the new piece are not those of the caller.
  const draft = structuredClone(given);
  // Spread after the draft in each case below, so that the full placement and the settled flags
  // replace the partial ones.
  const base: PieceBase = {
    uid: mint(),
    placement: normalisePlacement(draft.placement),
    initiallyShown: draft.initiallyShown ?? false,
    andKnow: draft.andKnow ?? false,
    ...(draft.visibility && { visibility: draft.visibility }),
  };
  switch (draft.kind) {
    case "video":
      return { ...draft, ...base, loop: draft.loop ?? false };
    case "group":
      return { ...draft, ...base, memberUids: draft.memberUids ?? [] };
    case "entry": {
      const { rungs = [], preparedRungIndex = 0 } = draft.ladder ?? {};
      // Keeps the index on an existing rung: with three rungs, 5 becomes 2, 1.8 becomes 1 and -1
      // becomes 0. Without rungs the upper bound is -1, and the outer Math.max brings it back to
      // 0.
      const prepared = Math.max(0, Math.min(Math.trunc(preparedRungIndex), rungs.length - 1));
      return { ...draft, ...base, ladder: { rungs, preparedRungIndex: prepared } };
    }
    case "image":
    case "text":
    case "map":
      return { ...draft, ...base };
  }
}

/** A member of a group that has no new uid is dropped, or the copy would point at a piece of its source. */
export function copySceneItem(
  piece: ScenePiece,
  uid: string,
  newUids: ReadonlyMap<string, string>,
): ScenePiece {
  const copy = { ...structuredClone(piece), uid };
  if (copy.kind !== "group") return copy;
  return { ...copy, memberUids: copy.memberUids.flatMap((member) => newUids.get(member) ?? []) };
}

/** Pieces and snapshots get their new uids together, because both name pieces. */
export function remint(
  { items = [], snapshots = [] }: { items?: readonly ScenePiece[]; snapshots?: readonly SceneSnapshot[] },
  mint: Mint = mintUid,
): Pick<CampaignScene, "items" | "snapshots"> {
  // The whole map is made before any piece is copied, since a group may name a member that comes
  // later in the list.
  const newUids = new Map(items.map((piece) => [piece.uid, mint()]));
  return {
    items: items.map((piece) => copySceneItem(piece, newUids.get(piece.uid)!, newUids)),
    snapshots: snapshots.map(({ label, shown }) => ({
      uid: mint(),
      label,
      shown: Object.fromEntries(
        Object.entries(shown).flatMap(([uid, isShown]) =>
          newUids.has(uid) ? [[newUids.get(uid)!, isShown]] : [],
        ),
      ),
    })),
  };
}

/**
 * Members are taken from the draft by name, not spread. A member added to CampaignScene has to be
 * added here as well, or duplicates lose it.
 */
export function newScene(draft: SceneDraft, mint: Mint = mintUid): CampaignScene {
  return {
    ...remint(draft, mint),
    scene_uid: mint(),
    title: draft.title,
    status: draft.status ?? "draft",
    dmNotes: draft.dmNotes ?? "",
    transition: draft.transition ?? "cut",
    mapMode: draft.mapMode ?? false,
    ...(draft.sectionUid !== undefined && { sectionUid: draft.sectionUid }),
    ...(draft.templateName !== undefined && { templateName: draft.templateName }),
    ...(draft.audio && { audio: { ...draft.audio } }),
  };
}

/** The duplicate runs no fight. */
export function duplicateScene(
  scene: CampaignScene,
  title = scene.title,
  mint: Mint = mintUid,
): CampaignScene {
  // The spread still carries the old scene_uid and encounterUid, but newScene reads neither of
  // them.
  return newScene({ ...scene, title }, mint);
}
