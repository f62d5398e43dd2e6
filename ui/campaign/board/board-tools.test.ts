/*
 * Plays strokes on a fresh board and checks the map, the spoken sentences, the fog, the shapes and
 * the lines of sight that come of them. `play` turns steps written as text into calls of applyTool
 * and cancelInteraction and hands each step's state to the next, so their order matters. The fog
 * test instead calls `cover` and `uncover` directly and compares them with a plain array of its
 * own, and the template cases need no map at all.
 */
import { describe, expect, test } from "vitest";
import { templateCells, type AreaTemplate } from "../../../common/campaign/board/area-templates.ts";
import { cellLabel, type Cell } from "../../../common/campaign/board/cells.ts";
import { fogMask } from "../../../common/campaign/board/fog-rects.ts";
import { readMap } from "../store/battle-maps.ts";
import { describeCell, narrateTool } from "./board-narration.ts";
import {
  applyTool,
  cancelInteraction,
  NO_INTERACTION,
  type BoardState,
  type BoardTool,
} from "./board-tools.ts";
import { cover, newBattleMap, uncover } from "./map-edits.ts";
import { mapSummary } from "./map-lists.ts";
import { sightLines, sightSummary } from "./sight-lines.ts";

/**
 * Takes one capital letter and a row counted from 1: "B2" becomes `cx` 1 and `cy` 1.
 */
const cellAt = (label: string): Cell => ({ cx: label.charCodeAt(0) - 65, cy: Number(label.slice(1)) - 1 });

/** Steps such as "wall B2" or "escape". Answers the board after them, and what was said at each. */
function play(...steps: string[]) {
  let state: BoardState = { map: newBattleMap("Gate"), interaction: NO_INTERACTION };
  const said = steps.map((step) => {
    if (step === "escape") {
      const cancelled = cancelInteraction(state.interaction);
      state = { ...state, interaction: cancelled?.interaction ?? state.interaction };
      return cancelled?.said;
    }
    const [tool, place] = step.split(" ") as [BoardTool, string];
    const before = state;
    // The blank name makes applyTool number the tokens, hence "Token 1" in what is expected.
    state = applyTool(tool, before.map, cellAt(place), before.interaction, {
      tokenName: " ",
      tokenSide: "npc",
      markerNote: "Trap",
    });
    return narrateTool(tool, cellAt(place), before, state);
  });
  return { ...state, said };
}

test("a map is built step by step, each is spoken, and the campaign's reader takes the result", () => {
  // The first move has nothing selected and must change nothing. The second "wall E1" presses the
  // same corner again, which must leave the wall started and not lay one.
  const { map, interaction, said } = play(
    "move B2",
    "token B2",
    "select B2",
    "move C3",
    "marker C3",
    "wall E1",
    "wall E1",
    "wall E9",
    "fog A1",
    "fog-cover C3",
  );
  expect(said).toEqual([
    expect.stringContaining("Nothing is selected, so nothing moved."),
    "Placed Token 1 at B2. 1 token on the board.",
    "Selected Token 1 at B2.",
    "Moved Token 1 to C3.",
    "Planted Trap at C3. 1 marker on the board.",
    expect.stringContaining("Wall started at E1."),
    expect.stringContaining("Wall started at E1."),
    "Wall laid from E1 to E9. 1 wall on the board.",
    "Uncovered the block around A1. 1 revealed region in all.",
    "Put the block around C3 back under fog. 2 revealed regions in all.",
  ]);
  expect(describeCell(map, cellAt("C3"), interaction)).toBe(
    "C3. Token 1, NPC. Hidden (never sent to any player). Selected. Marker: Trap. Hidden (never sent to any player).",
  );
  expect(readMap(JSON.parse(JSON.stringify(map)))).toEqual(map);
  expect(mapSummary(map)).toMatchObject({
    statusLabel: "Draft",
    tokensFlaggedHidden: 1,
    markersFlaggedDmOnly: 1,
    walls: 1,
    revealedRegions: 2,
    problems: [{ sentence: "This map has no picture yet." }],
    problemsToReport: [],
  });
});

test("Escape takes back one thing at a time, and then says nothing", () => {
  // The first four escapes follow the fixed order in cancelInteraction; the fifth finds nothing in
  // hand.
  const { said } = play(
    "token A1",
    "select A1",
    "template B2",
    "measure B2",
    "wall C3",
    ...Array<string>(5).fill("escape"),
  );
  expect(said.slice(5)).toEqual([
    "Wall from C3 cancelled.",
    "Measurement cleared.",
    "Template taken off the board.",
    "Selection cleared.",
    undefined,
  ]);
});

test("after any run of strokes, exactly the cells that were last uncovered are revealed", () => {
  let seed = 7;
  // A fixed seed gives the same run each time, so a failing stroke can be repeated. The product
  // stays below 2^53 and is therefore exact.
  const random = (below: number) => (seed = (seed * 48_271) % 2_147_483_647) % below;
  let map = newBattleMap("");
  const expected = new Uint8Array(20 * 15);
  for (let stroke = 0; stroke < 200; stroke += 1) {
    const cell = { cx: random(20), cy: random(15) };
    const isLifted = random(2);
    map = (isLifted ? uncover : cover)(map, [cell]);
    expected.forEach((_, at) => {
      // Index 21 is column 1, row 1. Cells at most one step away in both directions form the 3 by
      // 3 block, and the grid's edge cuts it because the array holds nothing beyond.
      if (Math.abs((at % 20) - cell.cx) <= 1 && Math.abs(Math.floor(at / 20) - cell.cy) <= 1)
        expected[at] = isLifted;
    });
    expect(fogMask(map.fog.revealed, map.grid).cells.join(""), `stroke ${stroke}`).toBe(expected.join(""));
  }
});

describe("a template", () => {
  const grid = { cols: 9, rows: 9, feetPerCell: 5 };
  // At 5 feet a cell, a circle of 10 feet reaches 2 cells: from A1 it takes C1, whose centre is 2
  // away, and leaves B3 at about 2.24. The last line, 40 feet wide, reaches 4 cells to each side
  // of C3 and is cut off at column A.
  test.each<[Omit<AreaTemplate, "origin">, string, string]>([
    [{ kind: "circle", sizeFt: 10 }, "A1", "A1 B1 C1 A2 B2 A3"],
    [{ kind: "square", sizeFt: 5 }, "A2", "A1 B1 A2 B2 A3 B3"],
    [{ kind: "square", sizeFt: 5, rotationDeg: 45 }, "B2", "B1 A2 B2 C2 B3"],
    [{ kind: "cone", sizeFt: 10, rotationDeg: 180, apertureDeg: 90 }, "E5", "D4 C5 D5 E5 D6"],
    [{ kind: "line", sizeFt: 15, rotationDeg: 90 }, "B2", "B2 B3 B4 B5"],
    [{ kind: "line", sizeFt: 0, widthFt: 40, rotationDeg: 90 }, "C3", "A3 B3 C3 D3 E3 F3 G3"],
  ])("%o at %s covers %s", (template, origin, cells) => {
    expect(
      templateCells({ ...template, origin: cellAt(origin) }, grid)
        .map(cellLabel)
        .join(" "),
    ).toBe(cells);
  });
});

test("sight ends at the nearest wall, and does not slip through the joint of two", () => {
  // The walls run from (2, 0) to (2, 2), on to (1, 2), and apart from them from (4, 0) to (4, 1).
  // The line from A1 to D4 passes exactly through the joint at (2, 2), and the one to F1 crosses
  // two walls, of which the nearer must be named.
  const { map } = play(
    "token A1",
    "token D4",
    "token A5",
    "token F1",
    "wall C1",
    "wall C3",
    "wall C3",
    "wall B3",
    "wall E1",
    "wall E2",
  );
  const lines = sightLines(map, map.tokens[0]!.id);
  expect(lines.map(({ sentence }) => sentence)).toEqual([
    "Token 2 is behind the wall from (2, 0) to (2, 2).",
    "Token 3 is in the open from here.",
    "Token 4 is behind the wall from (2, 0) to (2, 2).",
  ]);
  expect(sightSummary(lines, map.tokens[0]!, 3)).toBe("2 of 3 blocked from here.");
});
