// @vitest-environment happy-dom
import { act, renderHook } from "@testing-library/react";
import type { KeyboardEvent, PointerEvent } from "react";
import { expect, test } from "vitest";

import type { Cell } from "../../../common/campaign/board/cells.ts";
import { mapOf } from "../../../test/hosted-campaign.ts";
import { NO_INTERACTION } from "./board-tools.ts";
import type { BoardViewport } from "./board-view.ts";
import { useBoardInput } from "./use-board-input.ts";
import type { OpenBoard } from "./use-board.ts";

// Each tool is used twice, once with the keys and once with the pointer, and both must land on the
// same cell. At 10 pixels a cell the pointer sits at 7.9 and 5.9 cells: rounded, that is corner 8,
// 6 for the wall; rounded down, cell 7, 5 for the token.
test("a wall reaches the far edges of the map, and a token stays inside them", () => {
  const map = mapOf("", 70);
  const viewport = { view: { x: 0, y: 0, cell: 10 }, bringIntoSight() {} } as unknown as BoardViewport;
  const board = document.createElement("div");
  const corner = { currentTarget: board, pointerId: 1, button: 0, clientX: 79, clientY: 59 };
  board.setPointerCapture = () => undefined;

  for (const [tool, farthest] of [
    ["wall", { cx: 8, cy: 6 }],
    ["token", { cx: 7, cy: 5 }],
  ] as const) {
    const used: Cell[] = [];
    const open = {
      tool,
      map,
      drawn: map,
      grid: map.grid,
      interaction: NO_INTERACTION,
      told: { sentence: "" },
      apply: (_tool: string, cell: Cell) => String(used.push(cell)),
    } as unknown as OpenBoard;
    const { result } = renderHook(() => useBoardInput(open, viewport, null));
    const press = (key: string) =>
      act(() =>
        result.current.handlers.onKeyDown({
          key,
          preventDefault() {},
          stopPropagation() {},
        } as KeyboardEvent),
      );
    // One act per key, so that the hook renders in between and Enter finds the cursor that End and
    // PageDown moved.
    for (const key of ["End", "PageDown", "Enter"]) press(key);
    act(() => result.current.handlers.onPointerDown(corner as unknown as PointerEvent));
    act(() => result.current.handlers.onPointerUp(corner as unknown as PointerEvent));
    expect(used, tool).toEqual([farthest, farthest]);
  }
});
