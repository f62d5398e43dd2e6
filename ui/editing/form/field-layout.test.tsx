// @vitest-environment happy-dom
import { cleanup, fireEvent, render, screen } from "@testing-library/react";
import { useState } from "react";
import { afterEach, expect, test } from "vitest";

import type { FrontMatter } from "../../../common/entries.ts";
import type { Schema, SchemaFieldDef } from "../../../common/schemas.ts";
import { fakeSchema, installFakeBridge } from "../../store/testing/fake-bridge.ts";
import { SchemaFieldSections } from "./field-sections.tsx";
import { speciesStatInheritance, type InheritedStats } from "./inherited-stats.ts";

// Without this, the screen queries of one test would also find the inputs left by the test before.
afterEach(cleanup);

/**
 * Number type, stat block group and `derived` together are what the layout takes for an ability; a
 * single such field is enough to make a stat block.
 */
const ability = (id: string, more = {}): SchemaFieldDef => ({
  id,
  name: id.toUpperCase(),
  type: "number",
  group: "stat_block",
  derived: "ability_modifier",
  ...more,
});
const text = (id: string): SchemaFieldDef => ({ id, name: id, type: "text" });

/**
 * Draws the sections around real state, so that each patch comes back as a new draft, as it would
 * in an editor. `draft()` gives the one drawn last.
 */
function show(parts: {
  fields: SchemaFieldDef[];
  statGrids?: Schema["stat_grids"];
  start?: FrontMatter;
  inherited?: InheritedStats;
}): { draft: () => FrontMatter } {
  let current: FrontMatter = {};
  function Form() {
    const [draft, setDraft] = useState(parts.start ?? {});
    current = draft;
    return (
      <SchemaFieldSections
        fields={parts.fields}
        statGrids={parts.statGrids}
        draft={draft}
        patchKey={(key, value) =>
          setDraft((before) => {
            // Takes the key out first, so that an undefined value removes it instead of storing
            // undefined under it.
            const { [key]: _old, ...others } = before;
            return value === undefined ? others : { ...others, [key]: value };
          })
        }
        entryId="ann"
        restTitle="Hero"
        inherited={parts.inherited}
        allEntryTypes={[]}
      />
    );
  }
  render(<Form />);
  return { draft: () => current };
}

// The grid names two of the three fields, which leaves only `motto` for the rest. That `dex` comes
// before `str` follows from `field_ids`, not from the order of the fields.
test("fields stand in their grid or among the rest, never twice, and Tab runs along a grid", () => {
  show({
    fields: [text("str"), text("dex"), text("motto")],
    statGrids: [
      { id: "gone", title: "Gone", field_ids: ["nothing"] },
      { id: "stats", title: "Stats", field_ids: ["dex", "str"] },
    ],
  });
  // None of this grid's ids matches a field, so the grid is dropped together with its title.
  expect(screen.queryByText("Gone")).toBeNull();
  const inputs = screen.getAllByRole("textbox");
  expect(inputs.map((input) => (input as HTMLInputElement).labels![0]!.firstChild!.textContent)).toEqual([
    "dex",
    "str",
    "motto",
  ]);
  inputs[0]!.focus();
  // The handler ignores Shift+Tab, and a simulated key moves no focus by itself, so the first
  // input keeps it.
  fireEvent.keyDown(inputs[0]!, { key: "Tab", shiftKey: true });
  expect(document.activeElement).toBe(inputs[0]);
  fireEvent.keyDown(inputs[0]!, { key: "Tab" });
  expect(document.activeElement).toBe(inputs[1]);
  // The last one lets go of the key.
  expect(fireEvent.keyDown(inputs[1]!, { key: "Tab" })).toBe(true);
});

test("an ability shows what the species gives until it has its own value", async () => {
  const core = installFakeBridge();
  // Must be in place before the form is drawn, since the stat block makes the form ask for the
  // system's name.
  core.answer("gameSystemRead", () => async () => ({ template: { name: "Tides" } }) as never);
  const form = show({
    fields: [ability("str"), ability("dex", { required: true })],
    start: { dex: 8 },
    inherited: { fromName: "Wader", values: new Map([["str", 15]]) },
  });
  const [strength, dexterity] = screen.getAllByRole<HTMLInputElement>("spinbutton");
  expect(await screen.findByText("From the Tides template")).toBeTruthy();
  // The inherited 15 is only a placeholder, yet it gives the +2; the −1 comes from the draft's own
  // 8.
  expect(strength!.placeholder).toBe("15");
  expect(screen.getByText("+2")).toBeTruthy();
  expect(screen.getByText("−1")).toBeTruthy();

  fireEvent.change(strength!, { target: { value: "18" } });
  // An emptied number that is required becomes 0. `str` is not required, so emptying it below
  // removes its key, and the species value can show again.
  fireEvent.change(dexterity!, { target: { value: "" } });
  expect(form.draft()).toEqual({ str: 18, dex: 0 });
  fireEvent.change(strength!, { target: { value: "" } });
  expect(form.draft()).toEqual({ dex: 0 });

  // The browser turns the number that has the caret.
  dexterity!.focus();
  fireEvent.wheel(dexterity!);
  expect(document.activeElement).not.toBe(dexterity);
  core.uninstall();
});

// Of three statistics only `str` passes: its 0 counts as a value, the `dex` of the species is
// blank, and `size` is a number for the character but a text for the species.
test("a character inherits the statistics that its first species has in the same form", () => {
  const character = fakeSchema("character", { fields: [ability("str"), ability("dex"), ability("size")] });
  const species = fakeSchema("species", {
    fields: [ability("str"), ability("dex"), { ...text("size"), group: "stat_block" }],
  });
  // The blank name makes the result fall back to the id, hence `wader` as `fromName`.
  const find = (id: string) =>
    id === "wader" ? ({ entry: { id, name: " ", str: 0, dex: " ", size: "big" } } as never) : undefined;
  const inherit = (value: unknown) => speciesStatInheritance(character, species, { species: value }, find);
  // The empty item is passed over, and the link is followed by its target `wader`, not by its
  // label.
  expect(inherit(["", "[[wader|Waders]]", "[[elf]]"])).toEqual({
    fromName: "wader",
    values: new Map([["str", 0]]),
  });
  // A species that cannot be found gives null, not an empty set of values.
  expect(inherit("[[elf]]")).toBeNull();
  expect(inherit(undefined)).toBeNull();
});
