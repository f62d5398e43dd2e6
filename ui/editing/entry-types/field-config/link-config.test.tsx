// @vitest-environment happy-dom
import { cleanup, fireEvent, render, screen } from "@testing-library/react";
import { useState } from "react";
import { afterEach, expect, test } from "vitest";

import type { LinkField } from "../../../../common/schemas.ts";
import { useSchemasStore } from "../../../store/schemas-store.ts";
import { fakeSchema } from "../../../store/testing/fake-bridge.ts";
import { LinkConfig } from "./link-config.tsx";

// The schemas store lives outside the rendered tree, so unmounting the form does not reset it for
// a later test.
afterEach(() => {
  cleanup();
  useSchemasStore.getState().resetForWorld();
});

test("a link that is widened, and narrowed again, is held to its last rule alone", () => {
  useSchemasStore.setState({ schemas: [fakeSchema("place"), fakeSchema("character")] });
  const home: LinkField = { id: "home", name: "Home", type: "link", target_type: "place" };
  // Mirrors the form's state at each render, so that the assertions can read it from outside the
  // component.
  let field = home;
  function Form() {
    const [now, setNow] = useState(home);
    field = now;
    // Spreading the patch lets a key that is undefined overwrite the old value, which is how a
    // former rule gets cleared.
    return <LinkConfig field={now} patch={(patch) => setNow({ ...now, ...patch } as LinkField)} />;
  }
  render(<Form />);
  fireEvent.click(screen.getByRole("radio", { name: "Several types" }));
  fireEvent.click(screen.getByRole("checkbox", { name: "Character" }));
  // The single type "place" is carried over as the first of the several. toEqual passes over
  // undefined keys, so the later comparison with home holds although cleared keys remain.
  expect(field).toEqual({
    ...home,
    source_mode: "types",
    target_type: undefined,
    target_types: ["place", "character"],
  });
  fireEvent.click(screen.getByRole("radio", { name: "One type, or any" }));
  expect(field).toEqual(home);
});
