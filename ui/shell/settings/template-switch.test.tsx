// @vitest-environment happy-dom
import { render, screen } from "@testing-library/react";
import { expect, test } from "vitest";

import type { TemplateSwitchPreview } from "../../../common/template-switch.ts";
import { TemplateSwitchReview } from "./template-switch.tsx";

// Place is in changed, stranded and reinterpreted at once, while Item is in the first two. Item
// must stay a plain line, and Place must move to a single decision.
test("a type that changes in several ways is listed once", () => {
  const type = (id: string, name: string) => ({ id, name, fieldsAdded: [], fieldsRemoved: ["Weight"] });
  const held = { fields: ["Weight"], entries: 1 };
  // The cast goes through unknown because the plan is partial: it has no from, which the review
  // doesn't read.
  const plan = {
    to: { id: "sea", name: "Sea" },
    added: [],
    changed: [type("artifact", "Item"), type("place", "Place")],
    edited: [],
    removed: [],
    keptOld: [],
    stranded: [
      { id: "artifact", name: "Item", ...held, onlyIfTheirs: false },
      { id: "place", name: "Place", ...held, onlyIfTheirs: true },
    ],
    reinterpreted: [{ id: "place", name: "Place", fields: [], entries: 1, onlyIfTheirs: false }],
    enums: { added: [], replaced: [], keptYours: [] },
    unreadable: [],
    backup: "git",
  } as unknown as TemplateSwitchPreview;
  const nothing = () => {};
  render(
    <TemplateSwitchReview
      plan={plan}
      choices={{}}
      onDecide={nothing}
      onConfirm={nothing}
      onCancel={nothing}
    />,
  );
  // getByText finds the bold title, and its parent paragraph holds the whole sentence.
  expect(screen.getByText("Item").parentElement?.textContent).toBe(
    "Item: takes away Weight. 1 entry holds something under Weight. It stays in the entry, though no field asks for it any more.",
  );
  // A second Place would mean that the changed list had repeated a type that already has a
  // decision.
  expect(screen.getAllByText("Place")).toHaveLength(1);
});
