// @vitest-environment happy-dom
import { cleanup, fireEvent, render, screen } from "@testing-library/react";
import { useState } from "react";
import { afterEach, expect, test } from "vitest";

import type { FrontMatter } from "../../../common/entries.ts";
import type { SchemaFieldDef } from "../../../common/schemas.ts";
import { rememberView } from "../../store/view-memory.ts";
import { SchemaFacts } from "./schema-facts.tsx";

afterEach(() => {
  cleanup();
  // The remembered state outlives a component. Without this, the unfolding in one test would leave
  // the fields open for the next.
  rememberView("entry-fields:place", undefined);
});

/**
 * None is required, so only a value in the draft brings a field into use.
 */
const fields = ["a", "b", "c", "d", "e", "f", "g", "h"].map((id): SchemaFieldDef => ({
  id,
  name: id,
  type: "text",
}));

/**
 * Plays the part of the form around the fields: a patch with undefined removes the key, as
 * emptying a field can.
 */
function Form({ start }: { start: FrontMatter }) {
  const [draft, setDraft] = useState(start);
  return (
    <SchemaFacts
      type="place"
      title="Place"
      fields={fields}
      draft={draft}
      patchKey={(key, value) =>
        setDraft(({ [key]: _old, ...others }) => (value === undefined ? others : { ...others, [key]: value }))
      }
      entryId="mill"
      allEntryTypes={[]}
    />
  );
}
/**
 * Asked anew at each call, because folding changes which inputs exist.
 */
const inputs = () => screen.getAllByRole<HTMLInputElement>("textbox");
const shown = () => inputs().map((input) => input.labels![0]!.firstChild!.textContent);

test("fields in use are always in sight, in their order, and one that is emptied stays while it is written in", () => {
  render(<Form start={{ b: "1", h: "2" }} />);
  // b and h are in use; a and c fill up the row to four.
  expect(shown()).toEqual(["a", "b", "c", "h"]);
  // Index 3 is h, the last one shown.
  fireEvent.change(inputs()[3]!, { target: { value: "" } });
  expect(shown()).toEqual(["a", "b", "c", "h"]);
});

test("unfolding leads to the first field that was folded, and holds for the next entry of the type", () => {
  render(<Form start={{}} />);
  expect(shown()).toEqual(["a", "b", "c", "d"]);
  fireEvent.click(screen.getByRole("button", { name: /More fields/ }));
  // Four were in sight, so index 4 is e.
  expect(document.activeElement).toBe(inputs()[4]);
  cleanup();
  // A new mount, so only the remembered view can have it open.
  render(<Form start={{}} />);
  expect(shown()).toHaveLength(fields.length);
});
