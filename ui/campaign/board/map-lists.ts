/** The lists and summaries that stand around the board. */
import { cellLabel, isSameCell, type Cell } from "../../../common/campaign/board/cells.ts";
import type { MapProjection } from "../../../common/campaign/board/projected-map.ts";
import { counted } from "../../../common/display-words.ts";
import { playerName } from "../audience/audience-choices.ts";
import { distinguishingTags } from "../audience/leak-scan.ts";
import {
  LARGEST_GRID,
  mapIssues,
  mapName,
  type BattleMap,
  type MapIssue,
  type MapIssueCode,
} from "../store/battle-maps.ts";
import type { Campaign } from "../store/campaign-record.ts";
import { NEW_ITEM_DEFAULTS } from "./map-edits.ts";
import { markerLabel, TOKEN_SIDE_LABELS, tokenLabel, visibilityLabel } from "./map-labels.ts";

/**
 * Derives plain rows, counts and sentences from battle maps, and changes neither the maps nor any
 * state. The summary stands at the centre: it gathers the issues of one map, words each of them
 * and counts what was prepared, and both the list of maps and the preview sentences draw on those
 * figures. Token rows are made separately, from the map's tokens, the campaign's players and the
 * cells where tokens stand live.
 */
export interface TokenRow {
  id: string;
  nameLabel: string;
  sideLabel: string;
  cellLabel: string;
  /** Where it stands at the live table, when that is another cell. */
  liveCellLabel: string | null;
  hiddenFromPlayers: boolean;
  visibilityLabel: string;
  ownerLabel: string;
}

export const NO_OWNER = "Nobody (only you can move it)";
/**
 * Kept apart from the label for no owner: the token does carry an owner's id here, so it must not
 * read as one that only the game master can move.
 */
const NAMELESS_OWNER = "A player this campaign has no name for";

export function tokenRows(
  map: BattleMap,
  roster: Pick<Campaign, "players">,
  liveCells: ReadonlyMap<string, Cell>,
): TokenRow[] {
  return map.tokens.map((token) => {
    // A token without a live cell counts as standing where it was prepared, so the comparison
    // below gives null and no second cell is shown. Only a token that has really moved gets both
    // labels.
    const liveCell = liveCells.get(token.id) ?? token.initialCell;
    return {
      id: token.id,
      nameLabel: tokenLabel(token),
      sideLabel: TOKEN_SIDE_LABELS[token.side],
      cellLabel: cellLabel(token.initialCell),
      liveCellLabel: isSameCell(liveCell, token.initialCell) ? null : cellLabel(liveCell),
      hiddenFromPlayers: token.initiallyHidden,
      visibilityLabel: visibilityLabel({ isHidden: token.initiallyHidden }),
      ownerLabel:
        token.ownerPlayerId === undefined
          ? NO_OWNER
          : playerName(roster, token.ownerPlayerId, NAMELESS_OWNER),
    };
  });
}

function mapProblemSentence(map: BattleMap, { code, subject }: MapIssue): string {
  // The subject is looked up by id among the tokens first and then the markers. With two tokens of
  // one id, the first in the list lends its name. If neither list has the id, the name stays
  // empty, which the sentences on grid, walls and fog never use.
  const token = map.tokens.find(({ id }) => id === subject);
  const marker = map.markers.find(({ id }) => id === subject);
  const name = token ? tokenLabel(token) : marker ? markerLabel(marker) : "";
  // The Record type asks for a sentence for each issue code, so a new code without one does not
  // compile. All sentences are built on each call and one is picked, so building any of them must
  // work whatever the subject is.
  const sentences: Record<MapIssueCode, string> = {
    "map-uid-missing": "This map has lost its identity. Make a new one in its place.",
    "map-grid-empty": "The grid needs at least one column and one row.",
    "map-grid-too-large": `A grid may be at most ${LARGEST_GRID} by ${LARGEST_GRID} cells. What lies beyond is not drawn or sent.`,
    "map-cell-size-invalid": "A cell must be larger than 0 pixels.",
    "map-feet-per-cell-invalid": "A cell must stand for more than 0 feet.",
    "map-art-path-missing": "This map has no picture yet.",
    "map-token-duplicate-id": `“${name}” cannot be told from another token. Remove it and place it again.`,
    "map-token-out-of-bounds": `“${name}” stands outside the grid. Select it in the Tokens list and move it in.`,
    "map-token-owner-on-npc": `“${name}” has an owner but is not of the party, so that player cannot move it.`,
    "map-marker-duplicate-id": `The marker “${name}” cannot be told from another. Remove it and plant it again.`,
    "map-marker-out-of-bounds": `The marker “${name}” lies outside the grid.`,
    "map-wall-duplicate-id": "Two walls cannot be told apart. Remove them and draw them again.",
    "map-wall-degenerate": "A wall begins and ends at the same corner, so it blocks nothing.",
    "map-fog-rect-degenerate": "A revealed region has no size, so it uncovers nothing.",
    "map-fog-rect-not-cells": "A revealed region cuts through cells. Those cells stay under fog.",
  };
  return sentences[code];
}

export const STATUS_LABELS = { draft: "Draft", ready: "Ready" } as const;

/**
 * Keeps the code beside the sentence, so that callers can still sort problems by kind without
 * reading the words.
 */
export interface MapProblem extends MapIssue {
  sentence: string;
}

/** A map in figures and words, for whatever stands beside its board. */
export function mapSummary(map: BattleMap) {
  const { name, status, art, grid, tokens, markers, walls, fog, permissions } = map;
  const { cols, rows, feetPerCell, cellSizePx, originXPx, originYPx } = grid;
  // Each issue becomes one new object here, and the same objects are used for both lists returned
  // below. The settings pane tells a warning from a remark by looking for the very object with
  // includes, so copying them for the second list would turn every warning into a remark.
  const problems = mapIssues(map).map((issue): MapProblem => ({
    ...issue,
    sentence: mapProblemSentence(map, issue),
  }));
  return {
    name,
    status,
    statusLabel: STATUS_LABELS[status],
    artPath: art.path,
    hasArt: art.path !== "",
    cols,
    rows,
    feetPerCell,
    cellSizePx,
    originXPx,
    originYPx,
    tokensPrepared: tokens.length,
    tokensFlaggedHidden: tokens.filter(({ initiallyHidden }) => initiallyHidden).length,
    markersPrepared: markers.length,
    markersFlaggedDmOnly: markers.filter(({ dmOnly }) => dmOnly).length,
    walls: walls.length,
    revealedRegions: fog.revealed.length,
    playersMayMoveOwnTokens: permissions.playersMayMoveOwnTokens,
    problems,
    /** Every new map begins without a picture: that is no fault. */
    problemsToReport: problems.filter(({ code }) => code !== "map-art-path-missing"),
  };
}

export interface MapListRow {
  mapUid: string;
  label: string;
  /** Tells two maps of one name apart. */
  tag: string | null;
  summary: string;
}

export function mapListRows(maps: readonly BattleMap[]): MapListRow[] {
  // The labels compared are the same ones the rows show, after mapName has had its say. The tags
  // come back keyed by map uid, and a map that has none gets null in its row.
  const tags = distinguishingTags(
    maps.map((map) => ({ uid: map.map_uid, label: mapName(map) })),
    4,
  );
  return maps.map((map) => {
    const { statusLabel, tokensPrepared, markersPrepared, revealedRegions, problems } = mapSummary(map);
    // The part about things to fix is spread in from an empty array when there are no problems, so
    // the joined line has no trailing dot.
    const summary = [
      statusLabel,
      counted(tokensPrepared, "token"),
      counted(markersPrepared, "marker"),
      counted(revealedRegions, "revealed region"),
      ...(problems.length > 0 ? [`${counted(problems.length, "thing")} to fix`] : []),
    ].join(" · ");
    return { mapUid: map.map_uid, label: mapName(map), tag: tags.get(map.map_uid) ?? null, summary };
  });
}

/**
 * Sets the prepared counts from the summary against what is left in a projection: with 5 tokens
 * prepared and 3 in the projection, the first sentence counts 5 and the second 3. The caller must
 * pass a projection made for the audience that the label names, since nothing here compares the
 * two.
 */
export function mapPreviewSentences(
  { tokensPrepared, markersPrepared, walls }: ReturnType<typeof mapSummary>,
  sent: MapProjection,
  audienceLabel: string,
) {
  const things = (tokens: number, markers: number) =>
    `${counted(tokens, "token")} and ${counted(markers, "marker")}`;
  return {
    headline: `You have prepared ${things(tokensPrepared, markersPrepared)}. ${audienceLabel} would receive ${things(sent.tokens.length, sent.markers.length)}.`,
    detail:
      "The pane below is exactly what would be sent, so it cannot show you what it is hiding: it has no access to it. Anything withheld is absent from what is sent rather than hidden inside it, and the only place it still exists is your own prepared lists above.",
    wallNote: `Your ${counted(walls, "wall is", "walls are")} never sent to any player, under any fog, for any audience. ${walls === 1 ? "It exists" : "They exist"} to work out what can be seen, on this machine.`,
  };
}

export function newItemDefaultsSentence({ tokensHidden, markersDmOnly }: typeof NEW_ITEM_DEFAULTS) {
  // The headline reads each flag by itself, while the detail asks only whether they are equal.
  // True and true give HIDDEN, DM-ONLY and the first detail; true and false give HIDDEN, VISIBLE
  // and the second.
  return {
    headline: `New tokens arrive ${tokensHidden ? "HIDDEN" : "VISIBLE"}. New markers arrive ${markersDmOnly ? "DM-ONLY" : "VISIBLE"}.`,
    detail:
      tokensHidden === markersDmOnly
        ? "Both new-item defaults agree, so anything you place starts the same way. Change it per item with the control on its row."
        : "Those two defaults disagree, and that is a fault in Tavro rather than something you have set: new items are meant to arrive hidden. Check the visibility of anything you place before you run the scene.",
  };
}
