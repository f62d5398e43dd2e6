// @vitest-environment happy-dom
import { cleanup, fireEvent, render, screen } from "@testing-library/react";
import { useState } from "react";
import { afterEach, expect, test } from "vitest";

import type { SchemaFieldDef } from "../../../../common/schemas.ts";
import { FieldConfigPanel } from "./field-config-panel.tsx";

afterEach(cleanup);

// The three cases are a field already in the stat block, one in another group and one without a
// group. Each is ticked and then unticked.
test.each([{ group: "stat_block" }, { group: "battle" }, {}])(
  "an ability score that is one no more stands where it stood before: %o",
  (place) => {
    const crew: SchemaFieldDef = { id: "crew", name: "Crew", type: "number", ...place };
    let stored: SchemaFieldDef = crew;
    function Settings() {
      const [field, setField] = useState(crew);
      // Copies the state out at each render, so the test can look at the field itself after a
      // click.
      stored = field;
      return (
        <FieldConfigPanel
          field={field}
          patch={(patch) => setField({ ...field, ...patch } as SchemaFieldDef)}
        />
      );
    }
    render(<Settings />);
    const tick = screen.getByRole("checkbox", { name: /^Ability score/ });
    fireEvent.click(tick);
    // `place` comes last and wins: "battle" has to survive the tick, while a field without a group
    // is expected in "stat_block".
    expect(stored).toMatchObject({ derived: "ability_modifier", group: "stat_block", ...place });
    fireEvent.click(tick);
    // `toEqual` passes over keys that are undefined, so a cleared `derived` or `group` counts as
    // the missing key it was at the start.
    expect(stored).toEqual(crew);
  },
);
