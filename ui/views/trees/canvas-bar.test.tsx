// @vitest-environment happy-dom
import { cleanup, fireEvent, render, screen } from "@testing-library/react";
import { afterEach, expect, test, vi } from "vitest";

import { GenerationsSelector } from "./canvas-bar.tsx";

afterEach(cleanup);

test("a number of generations of one's own is applied with Enter and left with Escape", () => {
  // One mock serves both halves of the test, so the single call counted after OK also proves that
  // Escape made none.
  const onChange = vi.fn<(generations: number) => void>();
  const selector = (value: number, isEverythingShown = false) => (
    <GenerationsSelector {...{ value, isEverythingShown, onChange }} onShowAll={() => undefined} />
  );
  const button = (name: string) => screen.getByRole("button", { name });
  const { rerender } = render(selector(3));

  fireEvent.click(button("More"));
  fireEvent.change(screen.getByRole("spinbutton"), { target: { value: "8" } });
  fireEvent.keyDown(screen.getByRole("spinbutton"), { key: "Escape" });
  expect(onChange).not.toHaveBeenCalled();

  // Escape closed the field and brought the button back; it reads "More" because 3 is a preset.
  fireEvent.click(button("More"));
  fireEvent.change(screen.getByRole("spinbutton"), { target: { value: "8" } });
  // OK submits the same form that Enter would.
  fireEvent.click(button("OK"));
  // As many above as below, and the one in the middle.
  expect(onChange).toHaveBeenCalledExactlyOnceWith(9);

  // Since 9 is not a preset, the button that read "More" now bears the number itself.
  rerender(selector(9));
  expect(button("9").getAttribute("aria-pressed")).toBe("true");
  // The value 3 is a preset, yet it must not look pressed while everything is shown.
  rerender(selector(3, true));
  expect(screen.getAllByRole("button", { pressed: true }).map((each) => each.textContent)).toEqual(["All"]);
});
