// @vitest-environment happy-dom
import { fireEvent, render } from "@testing-library/react";
import { expect, test, vi } from "vitest";

import { DEFAULT_ACCESSIBILITY } from "../../../common/settings.ts";
import { useSettingsStore } from "../../store/settings-store.ts";
import { GraphCanvas, type GraphCanvasProps } from "./graph-canvas.tsx";

// Text scale 2 doubles both coordinates on screen, so a card stored at 100, 50 is drawn at 200,
// 100.
test("cards stand as far apart as the text is large, and keep their places in the file", () => {
  useSettingsStore.setState({ accessibility: { ...DEFAULT_ACCESSIBILITY, textScale: 2 } });
  const onMove = vi.fn<NonNullable<GraphCanvasProps["onMove"]>>();
  const node = { id: "flood", position: { x: 100, y: 50 }, data: {} };
  render(
    <GraphCanvas
      label="Beats"
      nodes={[node]}
      edges={[]}
      nodeTypes={{}}
      onSelect={() => undefined}
      onMove={onMove}
    />,
  );
  // The canvas library puts the node's id in data-id, which the key handler also reads to learn
  // which card has the focus.
  const card = document.querySelector<HTMLElement>("[data-id=flood]")!;
  expect(card.style.transform).toBe("translate(200px,100px)");
  fireEvent.keyDown(card, { key: "ArrowRight" });
  // A key step is 20 in file units at any text size: 200 / 2 + 20 = 120. Had the step been added
  // before dividing, the result would be 110.
  expect(onMove.mock.calls).toEqual([[new Map([["flood", { x: 120, y: 50 }]])]]);
});
