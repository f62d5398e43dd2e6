// @vitest-environment happy-dom
import { act, cleanup, fireEvent, render, screen, waitFor } from "@testing-library/react";
import { afterEach, expect, test } from "vitest";

import { FAKE_WORLD, type FakeBridge, installFakeBridge } from "../../store/testing/fake-bridge.ts";
import { useWorldStore } from "../../store/world-store.ts";
import { NewKinDialog } from "./kin-list.tsx";

let core: FakeBridge;
// The store outlives a single test, so the world is closed, while the fake bridge is still in
// place.
afterEach(async () => {
  cleanup();
  await useWorldStore.getState().closeWorld();
  core.uninstall();
});

test("two characters can be connected in the person's own words", async () => {
  core = installFakeBridge({
    entries: [
      { type: "character", fields: { id: "ann", name: "Ann" } },
      { type: "character", fields: { id: "bo", name: "Bo" } },
    ],
  });
  await act(() => useWorldStore.getState().loadInto(FAKE_WORLD));
  const { getEntryById } = useWorldStore.getState();
  render(<NewKinDialog from={getEntryById("ann")} to={getEntryById("bo")} onClose={() => {}} />);
  const connect = screen.getByRole<HTMLButtonElement>("button", { name: "Connect" });
  fireEvent.change(screen.getByLabelText("What is Ann to Bo?"), { target: { value: "custom" } });
  // Custom is chosen but has no words yet, so the kind is not complete.
  expect(connect.disabled).toBe(true);
  fireEvent.change(screen.getByLabelText("In your own words"), { target: { value: " sworn sister " } });
  fireEvent.click(connect);
  // Reads the file anew at each try of waitFor, as the click does not wait for the save.
  const kinOf = (id: string) => core.file("character", id)?.frontmatter["relationships"];
  const sister = { type: "custom", label: "sworn sister" };
  await waitFor(() => expect(kinOf("bo")).toEqual([{ person: "[[ann]]", ...sister }]));
  // Ann's file is the other side, which the save adds. Her record may carry more fields than
  // these, while Bo's above must match exactly.
  expect(kinOf("ann")).toMatchObject([{ person: "[[bo]]", ...sister }]);
});
