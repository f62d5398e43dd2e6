/** A Scene is prepared once; each audience gets a copy of its own, from which all that it may not have is absent. */
import { visibilityReaches } from "../../../common/campaign/audiences.ts";
import type { MapProjection } from "../../../common/campaign/board/projected-map.ts";
import type { ProjectedItem, ProjectedScene } from "../../../common/campaign/scenes/projected-scene.ts";
import { hasText } from "../../../common/unknown-values.ts";
import { audienceChoices, type AudienceChoice } from "../audience/audience-choices.ts";
import { projectionRequest, type ProjectionRegistry } from "../audience/projection-registry.ts";
import type { ShareSource } from "../audience/share-source.ts";
import { projectMap, tokenArtUploads, tokenSources, type TokenArtUpload } from "../board/map-projection.ts";
import { assetUidFor, heldEntryUid, wordsFor, type StageReader } from "../board/stage-reader.ts";
import type { BattleMap } from "../store/battle-maps.ts";
import type { Campaign } from "../store/campaign-record.ts";
import type { CampaignScene, ScenePiece } from "../store/scene-deck.ts";
import { normalisePlacement } from "../store/scene-pieces.ts";
import { rungIndexOf, type StageView } from "./live-stage.ts";

/**
 * Turns a prepared Scene into the payload for one audience, and gathers what the game master's
 * preview shows of it. projectScene filters the pieces, then asks the registry for uids for those
 * that remain, and only then builds them, so that references between pieces resolve against what
 * is really sent. previewSceneForAudience runs it for one audience choice and adds the board, the
 * token data and the counts. buildScenePreviews repeats that for each choice with one shared
 * registry, through which a projection uid can be traced back to its source.
 */
export function projectScene(
  scene: CampaignScene,
  reader: StageReader,
  stage: StageView | null = null,
): ProjectedScene {
  const { audience, roster, registry } = reader.request;
  const projectionUid = registry.uidFor("scene", scene.scene_uid, audience);
  // A blackout answers before any piece is looked at, so the sound, the transition and the
  // spotlight stay behind as well as the items.
  if (stage?.blackout) return { projectionUid, items: [] };

  // A piece must pass all four tests. One without a visibility setting passes the first for every
  // audience, and without a stage the second is skipped. Text that is blank once wordsFor has
  // worked on it is dropped whole. The last test, that the chosen rung exists, is what allows
  // projectSceneItem to index the ladder without a check.
  const isSent = (item: ScenePiece) =>
    (!item.visibility || visibilityReaches(item.visibility, audience, roster)) &&
    (!stage || stage.shown.has(item.uid)) &&
    (item.kind !== "text" || wordsFor(reader, item.text).trim() !== "") &&
    (item.kind !== "entry" || item.ladder.rungs[rungIndexOf(item, stage?.rungs)] !== undefined);
  const sent = scene.items.filter(isSent);
  // Only sent pieces are entered, so looking up a withheld uid gives undefined; the spotlight and
  // the groups both rely on that. The Scene's uid is part of the key, which keeps equal item uids
  // in two Scenes apart.
  const uids = new Map(
    sent.map(({ uid }) => [uid, registry.uidFor("item", `${scene.scene_uid}/${uid}`, audience)]),
  );
  // A spotlight on a piece that this audience is not sent finds no uid here, and the field is then
  // left out.
  const spotlightProjectionUid = uids.get(stage?.spotlightItemUid ?? "");
  const { audio } = scene;
  // Optional parts are spread in, so that an absent one leaves no key at all. Sound has no
  // visibility test of its own: it goes to every audience that gets past the blackout.
  return {
    projectionUid,
    items: sent.map((item) => projectSceneItem(item, uids, reader, stage)),
    ...(stage && { transition: stage.transition }),
    ...(spotlightProjectionUid && { spotlightProjectionUid }),
    ...(audio && {
      audio: {
        assetProjectionUid: assetUidFor(reader, audio.assetRef),
        loop: audio.loop,
        volume: audio.volume,
      },
    }),
  };
}

/** `uids` holds the projection uid of every item that this audience is sent. */
function projectSceneItem(
  item: ScenePiece,
  uids: ReadonlyMap<string, string>,
  reader: StageReader,
  stage: StageView | null,
): ProjectedItem {
  // The assertion holds because projectScene calls this only for pieces in the list from which
  // `uids` was built.
  const base = { projectionUid: uids.get(item.uid)!, placement: normalisePlacement(item.placement) };
  const { registry, audience } = reader.request;
  switch (item.kind) {
    case "text":
      return { ...base, kind: "text", text: wordsFor(reader, item.text) };
    case "image":
      return { ...base, kind: "image", assetProjectionUid: assetUidFor(reader, item.assetRef) };
    case "video":
      return {
        ...base,
        kind: "video",
        assetProjectionUid: assetUidFor(reader, item.assetRef),
        loop: item.loop,
      };
    case "map":
      // Only a uid for the map goes into the Scene; the board's contents are projected apart, by
      // projectMap.
      return { ...base, kind: "map", mapProjectionUid: registry.uidFor("map", item.mapRef, audience) };
    case "group":
      // Withheld members vanish without a gap: of three members with one withheld, two uids are
      // sent. A group that loses all its members is still sent, with an empty list.
      return {
        ...base,
        kind: "group",
        memberProjectionUids: item.memberUids.flatMap((uid) => uids.get(uid) ?? []),
      };
    case "entry": {
      // The rung must be chosen from the same stage as in isSent, or the assertion could meet a
      // rung that was never tested.
      const { lines, shownName, includesEntryProse, artRef } =
        item.ladder.rungs[rungIndexOf(item, stage?.rungs)]!;
      // The entry's own uid goes out only when the rung includes its prose; otherwise the audience
      // gets the lines, name and art alone.
      const entryProjectionUid = includesEntryProse ? heldEntryUid(reader, item.entryRef) : null;
      return {
        ...base,
        kind: "entry",
        // As one text: a tagged passage runs on over the lines that follow its tag.
        lines: wordsFor(reader, lines.join("\n")).split("\n").filter(hasText),
        ...(hasText(shownName) && { shownName: shownName.trim() }),
        ...(entryProjectionUid !== null && { entryProjectionUid }),
        ...(artRef && { artProjectionUid: assetUidFor(reader, artRef) }),
      };
    }
    default:
      return item satisfies never;
  }
}

/** The board of a Scene: that of its first map. */
export function sceneMapOf(scene: CampaignScene, maps: readonly BattleMap[]): BattleMap | null {
  // This searches the prepared pieces, not the sent ones, so the board may be one that an audience
  // does not get; the caller has to check. With no map piece, or a reference that matches no map,
  // the result is null.
  const item = scene.items.find((piece) => piece.kind === "map");
  return maps.find(({ map_uid }) => map_uid === item?.mapRef) ?? null;
}

export interface ScenePreview {
  audienceKey: string;
  choice: AudienceChoice;
  payload: ProjectedScene;
  /**
   * The payload as JSON text, not a count of its bytes.
   */
  bytes: string;
  itemsPrepared: number;
  itemsDelivered: number;
  /**
   * Counted from the prepared Scene whatever the audience, so a piece that is off the stage and
   * also hidden from this audience is included. It is 0 without a stage.
   */
  itemsOffStage: number;
  track: { sessionMediaUid: string; audienceLabel: string } | null;
  /** Null unless the audience's copy of the Scene holds this very map. */
  map: MapProjection | null;
  mapBytes: string | null;
  ownedTokens: string[];
  /**
   * Pairs each projected token id with the id it has on the prepared board, since the map sent out
   * carries the projected one.
   */
  projectedTokens: { tokenUid: string; preparedTokenId: string }[];
  tokenArt: TokenArtUpload[];
}

/**
 * What stays the same from one audience to the next while the previews are built.
 */
export interface SceneShowing {
  campaign: Campaign;
  scene: CampaignScene;
  source: ShareSource["source"];
  registry: ProjectionRegistry;
  /** Null for the Scene as it was prepared, with everything on the stage. */
  stage: StageView | null;
}

export function previewSceneForAudience(showing: SceneShowing, choice: AudienceChoice): ScenePreview {
  const { campaign, scene, source, registry, stage } = showing;
  const reader = { request: projectionRequest(campaign, choice.audience, registry), source };
  const payload = projectScene(scene, reader, stage);
  const board = sceneMapOf(scene, campaign.maps);
  // The payload names its maps by projection uid alone, so the registry is asked which map each
  // came from. Without a board the right-hand side is undefined and could equal a failed lookup,
  // hence the further test of `board` below.
  const holdsBoard = payload.items.some(
    (item) => item.kind === "map" && registry.sourceOf(item.mapProjectionUid)?.sourceUid === board?.map_uid,
  );
  const map = board && holdsBoard ? projectMap(board, reader) : null;
  return {
    audienceKey: choice.key,
    choice,
    payload,
    bytes: JSON.stringify(payload),
    itemsPrepared: scene.items.length,
    itemsDelivered: payload.items.length,
    itemsOffStage: scene.items.filter(({ uid }) => stage && !stage.shown.has(uid)).length,
    track: payload.audio
      ? { sessionMediaUid: payload.audio.assetProjectionUid, audienceLabel: choice.label }
      : null,
    map,
    mapBytes: map && JSON.stringify(map),
    ownedTokens: map?.tokens.filter((token) => token.ownerAudienceKey).map(({ id }) => id) ?? [],
    projectedTokens: (board && map ? tokenSources(board, map, registry) : []).map(
      ({ projected, prepared }) => ({
        tokenUid: projected.id,
        preparedTokenId: prepared.id,
      }),
    ),
    tokenArt: board && map ? tokenArtUploads(board, map, registry) : [],
  };
}

/**
 * Previews come back in the order of the choices, which default to all that audienceChoices gives
 * for the campaign.
 */
export const buildScenePreviews = (
  showing: SceneShowing,
  choices = audienceChoices(showing.campaign),
): ScenePreview[] => choices.map((choice) => previewSceneForAudience(showing, choice));

/** Whoever sits at a table sits in a player's chair, and can fetch the files of that chair alone. */
export const previewsForChairs = (previews: readonly ScenePreview[]): ScenePreview[] =>
  previews.filter(({ choice }) => choice.audience.kind === "player");

/** The Scene's sound, once for each chair that is sent it. */
export const tracksForChairs = (previews: readonly ScenePreview[]) =>
  previewsForChairs(previews).flatMap(({ track }) => track ?? []);

export function whatReachesSentence(
  {
    itemsPrepared,
    itemsDelivered,
    itemsOffStage,
  }: Pick<ScenePreview, "itemsPrepared" | "itemsDelivered" | "itemsOffStage">,
  label: string,
): string {
  // With 10 prepared, 6 delivered and 3 off the stage, 4 are missing, and the last sentence says
  // that 3 of those 4 are merely not on the stage yet.
  const missing = itemsPrepared - itemsDelivered;
  const offStage = Math.min(itemsOffStage, missing);
  if (missing <= 0) return `Everything on this Scene reaches ${label}.`;
  // The stage explains the whole gap, as with 5 prepared, 3 delivered and 2 off the stage, so
  // nothing is said of pieces being kept back.
  if (offStage === missing) {
    return `${offStage} of ${itemsPrepared} pieces on this Scene are not on the stage yet, so ${label} has not been sent them. Everything you HAVE shown reaches them.`;
  }
  const also = offStage > 0 ? ` ${offStage} of those are simply not on the stage yet.` : "";
  return `${missing} of ${itemsPrepared} pieces on this Scene would not reach ${label}.${also} Tavro will not tell you which from in here. This pane shows what they get, and it cannot show you what it is keeping back.`;
}
