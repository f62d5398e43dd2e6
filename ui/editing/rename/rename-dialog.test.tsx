// @vitest-environment happy-dom
import { cleanup, fireEvent, render, screen } from "@testing-library/react";
import { afterEach, expect, test } from "vitest";

import { FAKE_WORLD, type FakeBridge, installFakeBridge } from "../../store/testing/fake-bridge.ts";
import { useWorldStore } from "../../store/world-store.ts";
import { RenameDialog } from "./rename-dialog.tsx";

let core: FakeBridge;
// The dialog is unmounted first, so that it does not render against a closing world. Each test has
// to set `core` itself, or the last step has nothing to uninstall.
afterEach(async () => {
  cleanup();
  await useWorldStore.getState().closeWorld();
  core.uninstall();
});

test("a name that an entry of another type has can be taken, but not unwarned", async () => {
  core = installFakeBridge({
    entries: [
      { type: "place", fields: { id: "mill", name: "Mill" }, body: "" },
      { type: "character", fields: { id: "ann", name: "Ann" }, body: "" },
    ],
  });
  await useWorldStore.getState().loadInto(FAKE_WORLD);
  const mill = useWorldStore.getState().getEntryById("mill", "place")!;
  render(<RenameDialog entry={mill} typeName="place" onRenamed={() => {}} onDismiss={() => {}} />);
  const name = screen.getByTestId("rename-name");
  fireEvent.change(name, { target: { value: "anna" } });
  // Waiting for the preview comes first: before it arrives the warning would be absent anyway, and
  // the next check would prove nothing.
  await screen.findByText("No link leads to it yet.");
  expect(screen.queryByText(/has this file name too/)).toBeNull();
  // The place may take `ann` because only entries of the same type make a name count as taken.
  fireEvent.change(name, { target: { value: "ann" } });
  await screen.findByText(/^The character “Ann” has this file name too/);
});

// The name has 12 × 16 = 192 characters, more than the 128 allowed. The preview is drawn only for
// a name that passes the check, so finding its text proves that the offer was cut short enough.
test("the name that is offered for a very long one can be taken", async () => {
  core = installFakeBridge({
    entries: [{ type: "place", fields: { id: "mill", name: "The mill of old ".repeat(12) } }],
  });
  await useWorldStore.getState().loadInto(FAKE_WORLD);
  const mill = useWorldStore.getState().getEntryById("mill", "place")!;
  render(<RenameDialog entry={mill} typeName="place" onRenamed={() => {}} onDismiss={() => {}} />);
  expect(await screen.findByText("No link leads to it yet.")).toBeDefined();
});
