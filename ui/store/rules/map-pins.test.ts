/*
 * Checks which stored map pins survive reading, which are dropped and which are mended, with the
 * exact warnings for each. The tests go through `salvageMapPins`, so they cover its handling of
 * the list and of single pins together.
 */
import { expect, test } from "vitest";

import { MAP_PIN_ICONS, salvageMapPins } from "./map-pins.ts";

const pin = { id: "p", label: "Keep", icon: "castle", linked_entry: "keep", position: { x: 0.5, y: 0.25 } };

test("a sound pin is kept with the texts it has", () => {
  const stored = { ...pin, notes: "Cold", color: "" };
  expect(salvageMapPins([stored])).toEqual({ pins: [{ ...pin, notes: "Cold" }], warnings: [] });
});

// Each row holds a name, the stored value, the number of pins kept and the warnings.
test.each([
  ["duplicate", [pin, pin], 1, ['pins[1] id "p" duplicates an earlier pin, dropped (first wins)']],
  ["label", [{ ...pin, label: 5 }], 0, ['pins[0] (id "p") label is not a string, dropped']],
  [
    "place",
    [{ ...pin, position: { x: "1", y: 0 } }],
    0,
    ['pins[0] (id "p") position.x is not a finite number, dropped'],
  ],
  ["not a list", { p: pin }, 0, ["pins is not an array, expected list, got object"]],
])("dropped for its %s", (_, stored, kept, warnings) => {
  const read = salvageMapPins(stored);
  expect(read.pins).toHaveLength(kept);
  expect(read.warnings).toEqual(warnings);
});

test("what can be mended is mended", () => {
  // The null label becomes empty without a warning, and "keep" is the first filled link, so it
  // also becomes `linked_entry`. Each coordinate is clamped by itself: 1.2 to 1 and -0.1 to 0.
  const stored = { id: "p", label: null, position: { x: 1.2, y: -0.1 }, linked_entries: ["", 5, "keep"] };
  expect(salvageMapPins([stored])).toEqual({
    pins: [
      {
        id: "p",
        label: "",
        icon: "custom",
        linked_entry: "keep",
        linked_entries: ["keep"],
        position: { x: 1, y: 0 },
      },
    ],
    warnings: [
      `pins[0] (id "p") icon "undefined" is not one of ${MAP_PIN_ICONS.join(" / ")}, coerced to "custom"`,
      'pins[0] (id "p") position (1.2, -0.1) out of bounds [0, 1], clamped to (1, 0)',
    ],
  });
});
