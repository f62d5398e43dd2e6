// @vitest-environment happy-dom
import { cleanup, fireEvent, render, screen } from "@testing-library/react";
import { useState } from "react";
import { afterEach, beforeEach, expect, test, vi } from "vitest";

import type { SchemaFieldDef } from "../../../common/schemas.ts";
import { useCalendarsStore } from "../../store/calendars-store.ts";
import { useEnumListsStore } from "../../store/enum-lists-store.ts";
import { HARVEST } from "../../store/rules/testing/calendars.ts";
import { SchemaFieldWidget } from "./schema-field-widget.tsx";

/**
 * The one pick list in the store during these tests. Fields whose source is "metals" offer Bronze
 * and Iron, so "Moon silver" can stand for a saved value outside the list, and the source "gone"
 * finds no list.
 */
const metals = {
  id: "metals",
  name: "Metals",
  created_at: "",
  updated_at: "",
  values: [
    { id: "v_1", value: "Bronze" },
    { id: "v_2", value: "Iron" },
  ],
};

// The store is shared by the whole module, so it is filled anew before each test instead of
// relying on what an earlier one left.
beforeEach(() => useEnumListsStore.setState({ status: "ready", lists: [metals] }));
afterEach(() => {
  // Unmounting comes first, so that the reset of the store does not redraw a widget that is still
  // on screen.
  cleanup();
  useEnumListsStore.getState().resetForWorld();
});

/** Shows the field over a value and answers what is stored by now. */
function show(field: SchemaFieldDef, start: unknown): { stored: () => unknown; changes: () => number } {
  // Counts calls, not differences: a write of the very value already held would not show in
  // stored(), but it shows here.
  const changed = vi.fn<() => void>();
  let stored = start;
  function Form() {
    const [value, setValue] = useState(start);
    // Copied out on each draw, so a test reads what the form held when it last rendered. fireEvent
    // runs inside act, which means the redraw is done before the next line of the test.
    stored = value;
    return (
      <SchemaFieldWidget
        field={field}
        value={value}
        allEntryTypes={[]}
        onChange={(next) => {
          changed();
          setValue(next);
        }}
      />
    );
  }
  render(<Form />);
  // Both are functions because the answers change after this returns; plain values would freeze at
  // the first draw.
  return { stored: () => stored, changes: () => changed.mock.calls.length };
}

/**
 * Sends one change event with the whole text, so it replaces what was there instead of adding to
 * it. On a select it picks the option with that value.
 */
const type = (element: HTMLElement, text: string) => fireEvent.change(element, { target: { value: text } });

test.each([
  { type: "enum", source: "metals", shown: "Moon silver (not in the list)" },
  { type: "choice", options: ["Bronze", "Iron"], shown: "Moon silver" },
] as const)("a saved value that its $type does not offer is shown, and can be chosen again", (kind) => {
  // The expected label is taken out, and what remains is the part of the field definition that
  // differs between the two types.
  const { shown, ...definition } = kind;
  const field = show({ id: "metal", name: "Metal", ...definition } as SchemaFieldDef, "Moon silver");
  const list = screen.getByRole<HTMLSelectElement>("combobox");
  // Looks the selection up at each call, since both the options and the selected index can change
  // between the steps.
  const isShown = () => list.options[list.selectedIndex]?.text === shown;
  expect(isShown()).toBe(true);
  type(list, "Iron");
  expect([field.stored(), isShown()]).toEqual(["Iron", false]);
  type(list, "");
  expect(field.stored()).toBeUndefined();
  // By now the value has been replaced by Iron and then removed altogether. The option must still
  // be there, so the control has to remember the unoffered value rather than derive it from the
  // current one.
  type(list, "Moon silver");
  expect([field.stored(), isShown()]).toEqual(["Moon silver", true]);
});

test.each([
  { type: "relationship_list", held: "Sworn to the tide." },
  { type: "relationship_list", held: [{ harbour: "Sallow" }] },
  { type: "boolean", held: "Only at low tide." },
] as const)("what a field held before it became a $type is shown and kept: $held", ({ type, held }) => {
  const field = show({ id: "oath", name: "Oath", type }, held);
  expect(screen.getByText(/written in another form/)).toBeTruthy();
  // Zero changes matters as much as the value: merely opening a form must not rewrite what the
  // entry holds.
  expect([field.stored(), field.changes()]).toEqual([held, 0]);
  fireEvent.click(screen.getByRole("button", { name: "Clear it" }));
  expect(screen.queryByText(/written in another form/)).toBeNull();
});

test("a typed value outside the list is stored without the spaces around it, and an empty one not at all", () => {
  const field = show(
    { id: "metal", name: "Metal", type: "enum", source: "metals", allow_other: true },
    "Iron",
  );
  const other = () => screen.getByRole("textbox", { name: "Metal: a value outside the list" });
  // Leaving the empty box must not count as an answer, or passing through it with the Tab key
  // would wipe out Iron.
  fireEvent.blur(other());
  expect(field.stored()).toBe("Iron");
  type(other(), "  Moon silver ");
  fireEvent.blur(other());
  expect(field.stored()).toBe("Moon silver");
});

test("a field whose pick list is missing says so and keeps its value", () => {
  // No list in the store has this id, which is a different case from a list that exists but lacks
  // the value.
  const field = show({ id: "metal", name: "Metal", type: "enum", source: "gone" }, "Iron");
  expect(
    screen.getByText("The list this field reads (“gone”) is missing. Saved values are kept."),
  ).toBeTruthy();
  expect(field.stored()).toBe("Iron");
});

test.each([
  { required: true, emptied: "" },
  { required: false, emptied: undefined },
])("an emptied plain text stores $emptied when required is $required", ({ required, emptied }) => {
  // A required text keeps its key with an empty string, while an optional one is removed from the
  // entry.
  const definition = { id: "a", name: "A", type: "long_text", allow_markdown: false, required } as const;
  const field = show(definition, "words");
  type(screen.getByRole("textbox"), "");
  expect(field.stored()).toBe(emptied);
});

test("a number can be typed with a comma and through half-finished states; other words are not stored", () => {
  const field = show({ id: "a", name: "A", type: "number" }, 3);
  const input = screen.getByRole<HTMLInputElement>("textbox");
  type(input, "1,");
  // The text on screen and the stored number part ways here: "1," stays as typed while 1 is
  // stored, so the comma is not swallowed before the 5 arrives.
  expect([input.value, field.stored()]).toEqual(["1,", 1]);
  type(input, "1,5");
  expect([input.value, field.stored()]).toEqual(["1,5", 1.5]);
  type(input, "about two");
  // Falls back on 3, the number held before the typing began, and not on the 1.5 that was stored a
  // moment ago.
  expect([input.value, field.stored()]).toEqual(["about two", 3]);
  expect(screen.getByText("This is not a number, so it will not be saved.")).toBeTruthy();
});

/** Typed key by key in place of a stored 5. */
test.each([
  ["12,000", 12_000],
  ["-1,234,567.5", -1_234_567.5],
  ["12 000", 12_000],
  ["12,5", 12.5],
  ["1,2345", 1.2345],
  ["-7", -7],
  ["0,125", 5],
  ["1234,567", 5],
  ["5 t", 5],
  ["2d6", 5],
])("%s leaves the number %d", (text, stored) => {
  // A comma followed by three digits can group thousands, as in "12,000", while "12,5" and
  // "1,2345" read it as a decimal sign. "0,125" and "1234,567" fit neither reading here and leave
  // the 5.
  const field = show({ id: "a", name: "A", type: "number" }, 5);
  const input = screen.getByRole<HTMLInputElement>("textbox");
  type(input, "");
  // Each key sends the text so far, so every half-typed state passes through the field. For "2d6"
  // the 5 has to survive both the emptying and the passing "2".
  for (const key of text) type(input, input.value + key);
  expect([input.value, field.stored()]).toEqual([text, stored]);
});

test("a slip after a save falls back on what was saved, not on what was there before", () => {
  const field = show({ id: "a", name: "A", type: "number" }, 5);
  const input = screen.getByRole<HTMLInputElement>("textbox");
  type(input, "7");
  // Ctrl+S makes 7 the number to fall back on. Without it, the "7x" below would bring back the 5.
  fireEvent.keyDown(input, { key: "s", ctrlKey: true });
  type(input, "7x");
  expect(field.stored()).toBe(7);
});

test("a date that does not follow the world's calendar is one of this earth", () => {
  // The world has an active calendar of its own, which a field with calendar_aware set to false
  // must ignore.
  useCalendarsStore.setState({ status: "ready", calendars: [HARVEST], activeCalendarId: HARVEST.id });
  const field = show({ id: "played", name: "Played", type: "date", calendar_aware: false }, undefined);
  type(screen.getByRole("textbox"), "3 March 2026");
  fireEvent.blur(screen.getByRole("textbox"));
  expect(field.stored()).toBe("2026 AD, March 3");
  // Done here because the shared afterEach resets only the enum lists.
  useCalendarsStore.getState().resetForWorld();
});

test("a yes that is only the field's default is not drawn as if the entry said it", () => {
  show({ id: "a", name: "A", type: "boolean", default: true }, undefined);
  // The box follows the stored value alone; a ticked one would suggest that the entry holds a yes
  // that was never saved.
  expect(screen.getByRole<HTMLInputElement>("checkbox").checked).toBe(false);
});

test("a value that the control cannot show is kept until it is cleared", () => {
  const written = { north: 3 };
  const field = show({ id: "a", name: "A", type: "text" }, written);
  // Compared by identity: the mapping is neither copied nor turned into text.
  expect(field.stored()).toBe(written);
  fireEvent.click(screen.getByRole("button", { name: "Clear it" }));
  expect(field.stored()).toBeUndefined();
});

test("a text of several lines keeps them in a field for one, and the keyboard stays when the last break goes", () => {
  const field = show({ id: "a", name: "A", type: "text" }, "One\n%% two %%");
  const control = screen.getByRole<HTMLTextAreaElement>("textbox");
  type(control, `${control.value}!`);
  expect(field.stored()).toBe("One\n%% two %%!");
  type(control, "One");
  // It must be the same element, not just another text box: swapping the textarea for an input
  // once the line break is gone would drop the focus in the middle of typing.
  expect(screen.getByRole("textbox")).toBe(control);
});

test("whoever adds a record writes on in it", async () => {
  const columns: SchemaFieldDef[] = [
    { id: "aboard", name: "Aboard", type: "boolean" },
    { id: "who", name: "Who", type: "text" },
  ];
  show({ id: "a", name: "A", type: "data_table", columns, row_mode: "dynamic" }, [{ who: "Ann" }]);
  fireEvent.click(screen.getByText("Add a record"));
  // Index 0 is Ann's box and 1 the new record's; the tick box of the first column has another role
  // and is not counted. The check is polled so that the focus may arrive after the click has been
  // handled.
  await expect.poll(() => document.activeElement).toBe(screen.getAllByRole("textbox")[1]);
});

test("records move and are removed; those of a fixed table are only emptied", () => {
  const columns: SchemaFieldDef[] = [{ id: "who", name: "Who", type: "text" }];
  const rows = [{ who: "Ann" }, { who: "Bea" }];
  const open = show({ id: "a", name: "A", type: "data_table", columns, row_mode: "dynamic" }, rows);
  fireEvent.click(screen.getByRole("button", { name: "Move record 2 up" }));
  fireEvent.click(screen.getByRole("button", { name: "Remove record 2" }));
  // Moving record 2 up gives Bea, Ann; removing record 2 then takes Ann, which proves that the
  // move came first.
  expect(open.stored()).toEqual([{ who: "Bea" }]);
  fireEvent.click(screen.getByRole("button", { name: "Remove record 1" }));
  // Removing the last record removes the field itself and does not leave an empty list.
  expect(open.stored()).toBeUndefined();
  cleanup();

  const fixed = show(
    { id: "a", name: "A", type: "data_table", columns, row_mode: "fixed", fixed_rows: 3 },
    rows,
  );
  expect(screen.getByRole<HTMLButtonElement>("button", { name: "Move record 1 up" }).disabled).toBe(true);
  expect(screen.getByRole<HTMLButtonElement>("button", { name: "Move record 3 down" }).disabled).toBe(true);
  fireEvent.click(screen.getByRole("button", { name: "Clear record 1" }));
  // Positions count in a fixed table, so the cleared first record stays as an empty mapping and
  // Bea remains second. The third comes from fixed_rows being 3 while two rows were stored.
  expect(fixed.stored()).toEqual([{}, { who: "Bea" }, {}]);
});
