/** The stage while a Scene is played. Each change is a pure step; it counts only once the table has taken it. */
import { ITEM_KIND_LABELS } from "../../../common/campaign/scenes/projected-scene.ts";
import type { CampaignScene, SceneDeck, ScenePiece } from "../store/scene-deck.ts";

export interface LiveStage {
  sessionUid: string;
  liveSceneUid: string | null;
  liveSinceIso: string | null;
  /** The Scenes that were on the table before, oldest first. */
  played: readonly string[];
  /** The items on the stage, in the Scene's order. */
  revealed: readonly string[];
  spotlightItemUid: string | null;
  /** By item uid. An entry that is not here stands at its prepared rung. */
  rungs: Readonly<Record<string, number>>;
  blackout: boolean;
}

export type StageChangeKind = "reveal" | "presentation-advance" | "snapshot-apply" | "spotlight" | "blackout";

export interface StageChange {
  /** The very stage that was given when nothing changed. */
  state: LiveStage;
  kind: StageChangeKind;
  /** For the session's journal; empty when nothing changed. */
  line: string;
}

/** The stage as a projection needs it. */
export interface StageView extends Pick<LiveStage, "spotlightItemUid" | "rungs" | "blackout"> {
  shown: ReadonlySet<string>;
  transition: CampaignScene["transition"];
}

const BARE = { revealed: [], spotlightItemUid: null, rungs: {}, blackout: false };

export const emptyLiveStage = (sessionUid: string): LiveStage => ({
  sessionUid,
  liveSceneUid: null,
  liveSinceIso: null,
  played: [],
  ...BARE,
});

export const clearedStage = ({ sessionUid, played, liveSceneUid }: LiveStage): LiveStage => ({
  ...emptyLiveStage(sessionUid),
  played: liveSceneUid === null ? played : [...played, liveSceneUid],
});

export function stageViewOf(
  { revealed, spotlightItemUid, rungs, blackout }: LiveStage,
  scene: CampaignScene,
): StageView {
  return { shown: new Set(revealed), spotlightItemUid, rungs, blackout, transition: scene.transition };
}

export function putSceneOnStage(
  live: LiveStage,
  deck: SceneDeck,
  sceneUid: string,
  atIso: string,
):
  | { ok: true; state: LiveStage }
  | { ok: false; because: "no-such-scene" | "already-live" | "not-ready"; detail: string } {
  const scene = deck.scenes.find(({ scene_uid }) => scene_uid === sceneUid);
  if (!scene) return { ok: false, because: "no-such-scene", detail: "that Scene is not in this deck" };
  if (live.liveSceneUid === sceneUid) {
    return { ok: false, because: "already-live", detail: "that Scene is already on the table" };
  }
  if (scene.status === "draft") {
    const detail = "that Scene is still a draft. Mark it ready before putting it in front of anybody.";
    return { ok: false, because: "not-ready", detail };
  }
  const revealed = scene.items.filter((item) => item.initiallyShown).map(({ uid }) => uid);
  return {
    ok: true,
    state: { ...clearedStage(live), liveSceneUid: sceneUid, liveSinceIso: atIso, revealed },
  };
}

/** The item itself and, for a group, its members. None for an item that the Scene does not have. */
export function movesWith(scene: CampaignScene, itemUid: string): string[] {
  const item = scene.items.find(({ uid }) => uid === itemUid);
  const members = item?.kind === "group" ? item.memberUids : [];
  return scene.items.map(({ uid }) => uid).filter((uid) => uid === itemUid || members.includes(uid));
}

const unchanged = (state: LiveStage, kind: StageChangeKind): StageChange => ({ state, kind, line: "" });

/** `wanted` answers undefined for an item that stays as it is. */
function restaged(
  live: LiveStage,
  scene: CampaignScene,
  wanted: (itemUid: string) => boolean | undefined,
  { kind, line }: Omit<StageChange, "state">,
): StageChange {
  const uids = scene.items.map(({ uid }) => uid);
  const revealed = uids.filter((uid) => wanted(uid) ?? live.revealed.includes(uid));
  if (uids.every((uid) => revealed.includes(uid) === live.revealed.includes(uid)))
    return unchanged(live, kind);
  const spotlightItemUid = revealed.find((uid) => uid === live.spotlightItemUid) ?? null;
  return { state: { ...live, revealed, spotlightItemUid }, kind, line };
}

const isForTheTable = ({ visibility }: ScenePiece): boolean =>
  !visibility || visibility.grants.some(({ audience }) => ["everyone", "party"].includes(audience.kind));

/** The journal may be read out or shared, so it calls an entry only what the table was told, and not just one player. */
function journalName(live: LiveStage, scene: CampaignScene, itemUid: string): string {
  const item = scene.items.find(({ uid }) => uid === itemUid);
  if (!item) return "a piece";
  if (item.kind !== "entry") return `a ${ITEM_KIND_LABELS[item.kind].toLowerCase()}`;
  if (!isForTheTable(item)) return "a piece";
  return item.ladder.rungs[rungIndexOf(item, live.rungs)]?.shownName?.trim() ?? "a piece";
}

/** Begins a line about a whisper. No recap takes it over: the others would learn that somebody was told something. */
export const NOT_FOR_ALL = "Not for the whole table: ";

function journalLine(scene: CampaignScene, itemUid: string, line: string): string {
  const item = scene.items.find(({ uid }) => uid === itemUid);
  return !item || isForTheTable(item) ? line : NOT_FOR_ALL + line.charAt(0).toLowerCase() + line.slice(1);
}

export function revealOnStage(
  live: LiveStage,
  scene: CampaignScene,
  itemUid: string,
  show: boolean,
): StageChange {
  const moving = movesWith(scene, itemUid);
  const name = journalName(live, scene, itemUid) + (moving.length > 1 ? ` of ${moving.length - 1}` : "");
  const line = journalLine(scene, itemUid, show ? `Showed ${name}.` : `Took ${name} off the stage.`);
  return restaged(live, scene, (uid) => (moving.includes(uid) ? show : undefined), { kind: "reveal", line });
}

export function applyStageSnapshot(live: LiveStage, scene: CampaignScene, snapshotUid: string): StageChange {
  const snapshot = scene.snapshots.find(({ uid }) => uid === snapshotUid);
  if (!snapshot) return unchanged(live, "snapshot-apply");
  const shown = new Map(Object.entries(snapshot.shown));
  const line = `Set the stage to “${snapshot.label}”.`;
  return restaged(live, scene, (uid) => shown.get(uid), { kind: "snapshot-apply", line });
}

export type EntryPiece = Extract<ScenePiece, { kind: "entry" }>;

export const rungIndexOf = (item: EntryPiece, rungs: LiveStage["rungs"] = {}): number =>
  Object.hasOwn(rungs, item.uid) ? rungs[item.uid]! : item.ladder.preparedRungIndex;

export function advancePresentationRung(live: LiveStage, scene: CampaignScene, itemUid: string): StageChange {
  const kind = "presentation-advance";
  const item = scene.items.find(({ uid }) => uid === itemUid);
  if (item?.kind !== "entry") return unchanged(live, kind);
  const [next, count] = [rungIndexOf(item, live.rungs) + 1, item.ladder.rungs.length];
  if (next >= count) return unchanged(live, kind);
  const state = { ...live, rungs: { ...live.rungs, [itemUid]: next } };
  const line = journalLine(scene, itemUid, `Stepped a piece on to step ${next + 1} of ${count}.`);
  return { state, kind, line };
}

/** Null goes back to the whole stage. Only what is on the stage can fill the screen. */
export function spotlightOnStage(live: LiveStage, scene: CampaignScene, itemUid: string | null): StageChange {
  const kind = "spotlight";
  if (itemUid === live.spotlightItemUid || (itemUid !== null && !live.revealed.includes(itemUid))) {
    return unchanged(live, kind);
  }
  const line =
    itemUid === null
      ? "Went back to the whole stage."
      : journalLine(scene, itemUid, `Filled the screen with ${journalName(live, scene, itemUid)}.`);
  return { state: { ...live, spotlightItemUid: itemUid }, kind, line };
}

export function blackoutStage(live: LiveStage, dark: boolean): StageChange {
  if (live.blackout === dark) return unchanged(live, "blackout");
  return {
    state: { ...live, blackout: dark },
    kind: "blackout",
    line: dark ? "Took the stage dark." : "Brought the stage back.",
  };
}
