// @vitest-environment happy-dom
import { fireEvent, render, screen } from "@testing-library/react";
import { useState } from "react";
import { expect, test } from "vitest";

import { followMovedRow } from "./follow-moved-row.ts";
import { IconButton } from "./icon-button.tsx";

/**
 * Keyed by name, a row's elements move along with it and so does the focus. Keyed by index, they
 * stay in place and only get other names, so `followMovedRow` has to carry the focus.
 */
function List({ hasOwnElements }: { hasOwnElements: boolean }) {
  const [names, setNames] = useState(["Frost", "Thaw", "Harvest"]);
  return names.map((name, index) => (
    <div key={hasOwnElements ? name : index} role="group">
      {([-1, 1] as const).map((by) => (
        <IconButton
          key={by}
          icon={by < 0 ? "arrow-up" : "arrow-down"}
          label={`${name} ${by < 0 ? "up" : "down"}`}
          disabled={names[index + by] === undefined}
          onClick={(press) => {
            // Swaps two neighbours in a copy: for "Harvest" at 2 and `by` -1, place 2 gets "Thaw"
            // and place 1 "Harvest".
            setNames(names.with(index, names[index + by]!).with(index + by, name));
            if (!hasOwnElements) followMovedRow(press, by);
          }}
        />
      ))}
    </div>
  ));
}

test.each([
  { hasOwnElements: true, last: "Harvest up" },
  { hasOwnElements: false, last: "Harvest down" },
])("a row is moved to the top by one key pressed again and again ($hasOwnElements)", (list) => {
  render(<List {...list} />);
  screen.getByRole("button", { name: "Harvest up" }).focus();
  // Clicks whatever has the focus, so the second press only counts if the first left it on
  // Harvest's row.
  const press = () => fireEvent.click(document.activeElement!);
  press();
  press();
  const order = screen.getAllByRole("button").map((button) => button.getAttribute("aria-label"));
  expect(order).toEqual(["Harvest", "Frost", "Thaw"].flatMap((name) => [`${name} up`, `${name} down`]));
  // What is `disabled` under the keyboard loses it.
  const focused = document.activeElement as HTMLButtonElement;
  // Harvest is on top by now, with nothing above it.
  expect([focused.getAttribute("aria-label"), focused.disabled]).toEqual([list.last, false]);
});
