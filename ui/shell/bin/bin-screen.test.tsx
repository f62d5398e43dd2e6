// @vitest-environment happy-dom
import { cleanup, fireEvent, render, screen } from "@testing-library/react";
import { expect, onTestFinished, test } from "vitest";

import { useBinStore } from "../../store/bin-store.ts";
import { installFakeBridge } from "../../store/testing/fake-bridge.ts";
import { useWorldStore } from "../../store/world-store.ts";
import { BinScreen } from "./bin-screen.tsx";

const MILL = { type: "place", fields: { id: "mill", name: "Mill" } };

test("the Bin shows what another device put there since it was last read, and names what is in its way", async () => {
  const core = installFakeBridge({ entries: [MILL] });
  onTestFinished(() => {
    cleanup();
    core.uninstall();
  });
  const { loadInto, trashEntries, closeWorld } = useWorldStore.getState();
  onTestFinished(closeWorld);
  await loadInto(core.settings.doverodizPath!);
  await useBinStore.getState().refresh();
  await trashEntries(useWorldStore.getState().entries);

  render(<BinScreen />);
  expect(await screen.findByText("Mill")).toBeTruthy();

  await useWorldStore.getState().createEntry("place", { id: "mill", name: "The New Mill" });
  fireEvent.click(screen.getByRole("button", { name: /Restore/ }));
  expect(await screen.findByText(/An entry called “The New Mill” has its place now/)).toBeTruthy();
});
