// @vitest-environment happy-dom
import { act, renderHook } from "@testing-library/react";
import { expect, test } from "vitest";

import type { MapPin } from "../../store/rules/map-pins.ts";
import { usePinPopup } from "./pin-popup.tsx";

// The pin needs a linked entry, or focusing it would open nothing. The render without pins must
// clear the open card for good, because the same id returns right after and would match a card
// that was merely hidden.
test("the card of a pin goes with the pin, and does not come back with it", () => {
  const pin: MapPin = { id: "p", label: "", icon: "custom", linked_entry: "mill", position: { x: 0, y: 0 } };
  const { result, rerender } = renderHook(usePinPopup, { initialProps: [pin] });
  const button = document.createElement("button");
  button.dataset["pin"] = "p";
  act(() => result.current.hover.onFocus({ currentTarget: button } as never));
  expect(result.current.popup).not.toBeNull();
  rerender([]);
  rerender([pin]);
  expect(result.current.popup).toBeNull();
});
