/** A battle map as one audience receives it: built anew from what that audience may see, never by taking away. */
import { audienceKey } from "../../../common/campaign/audiences.ts";
import { isRevealed, revealedOnGrid } from "../../../common/campaign/board/fog-rects.ts";
import type { MapProjection, ProjectedToken } from "../../../common/campaign/board/projected-map.ts";
import type { ProjectionRegistry } from "../audience/projection-registry.ts";
import type { BattleMap, MapPiece } from "../store/battle-maps.ts";
import { drawableGrid } from "./map-edits.ts";
import { assetUidFor, heldEntryUid, wordsFor, type StageReader } from "./stage-reader.ts";

/**
 * Builds what one audience receives from a prepared map, and finds the way back from it to the
 * prepared tokens. Fields of the grid, tokens and markers are copied by name, so a field newly
 * added to the store stays behind until it is named here, and walls are not part of the result.
 * Ids are exchanged for ones the registry gives for that audience. The two functions that lead
 * back ask a registry for the source of those ids, so they need the one that the projection was
 * made with.
 */
export function projectMap(map: BattleMap, reader: StageReader): MapProjection {
  const { audience, registry } = reader.request;
  const grid = drawableGrid(map.grid);
  const revealed = revealedOnGrid(map.fog.revealed, grid);
  // Putting the map's uid before the id keeps equal ids on two maps apart. The way back from
  // projected tokens builds the same string, so both places must change together.
  const uidFor = (kind: string, id: string) => registry.uidFor(kind, `${map.map_uid}/${id}`, audience);

  const isOwn = (token: MapPiece) => audience.kind === "player" && audience.playerUid === ownerOfToken(token);
  // The name travels only together with a reference to an entry that this audience holds. Without
  // one the token goes out nameless, even if its presentation is “name”. Art is added for
  // portraits alone.
  const projectToken = (token: MapPiece): ProjectedToken => {
    const projectionRef = token.entryRef === undefined ? null : heldEntryUid(reader, token.entryRef);
    return {
      id: uidFor("token", token.id),
      side: token.side,
      presentation: token.presentation,
      cell: { cx: token.initialCell.cx, cy: token.initialCell.cy },
      ...(projectionRef !== null && { name: token.name, projectionRef }),
      // A player's key holds their own uid, and the others have no use for it.
      ...(isOwn(token) && { ownerAudienceKey: audienceKey(audience) }),
      ...(token.presentation === "portrait" &&
        token.art?.path && { artProjectionUid: assetUidFor(reader, token.art.path) }),
    };
  };

  const { cols, rows, cellSizePx, originXPx, originYPx, feetPerCell, rotationDeg } = grid;
  // Being hidden outweighs being one's own: a player's hidden token is withheld from that player
  // too. Ownership only lifts the demand for a revealed cell, and markers have no such exception.
  return {
    map_uid: registry.uidFor("map", map.map_uid, audience),
    grid: {
      cols,
      rows,
      cellSizePx,
      originXPx,
      originYPx,
      feetPerCell,
      ...(rotationDeg !== undefined && { rotationDeg }),
    },
    // Players take their own pieces into the dark, and must be able to take them out again.
    tokens: map.tokens
      .filter((token) => !token.initiallyHidden && (isOwn(token) || isRevealed(revealed, token.initialCell)))
      .map(projectToken),
    markers: map.markers
      .filter((marker) => !marker.dmOnly && isRevealed(revealed, marker.cell))
      .map(({ id, cell: { cx, cy }, note }) => ({
        id: uidFor("marker", id),
        cell: { cx, cy },
        note: wordsFor(reader, note),
      })),
    revealed,
    permissions: { playersMayMoveOwnTokens: map.permissions.playersMayMoveOwnTokens },
  };
}

/**
 * An owner noted on an NPC token is ignored, so that player gets neither an owner key for it nor a
 * view of it under the fog.
 */
export const ownerOfToken = (token: MapPiece): string | undefined =>
  token.side === "party" ? token.ownerPlayerId : undefined;

/** Each projected token with the one of this map that it stands for, if that still exists. */
export function tokenSources(map: BattleMap, projection: MapProjection, registry: ProjectionRegistry) {
  const bySource = new Map(map.tokens.map((token) => [`${map.map_uid}/${token.id}`, token]));
  return projection.tokens.flatMap((projected) => {
    const prepared = bySource.get(registry.sourceOf(projected.id)?.sourceUid ?? "");
    return prepared ? [{ projected, prepared }] : [];
  });
}

export interface TokenArtUpload {
  assetProjectionUid: string;
  gmLocalPath: string;
}

export function tokenArtUploads(
  map: BattleMap,
  projection: MapProjection,
  registry: ProjectionRegistry,
): TokenArtUpload[] {
  // Keyed by the projected uid, so several tokens that share one picture ask for a single upload.
  const paths = new Map<string, string>();
  for (const { projected, prepared } of tokenSources(map, projection, registry)) {
    const uid = projected.artProjectionUid;
    // The map may have changed since it was projected. A token that has been given another picture
    // meanwhile no longer matches the source of its old uid, and is left out.
    if (uid && prepared.art && registry.sourceOf(uid)?.sourceUid === prepared.art.path)
      paths.set(uid, prepared.art.path);
  }
  return Array.from(paths, ([assetProjectionUid, gmLocalPath]) => ({ assetProjectionUid, gmLocalPath }));
}
