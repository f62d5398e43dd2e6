// @vitest-environment happy-dom
import { cleanup, render, screen } from "@testing-library/react";
import { expect, onTestFinished, test } from "vitest";

import { useBinStore } from "../../store/bin-store.ts";
import { installFakeBridge } from "../../store/testing/fake-bridge.ts";
import { useWorldStore } from "../../store/world-store.ts";
import { BinScreen } from "./bin-screen.tsx";

test("the Bin shows what another device put there since it was last read", async () => {
  const core = installFakeBridge({ entries: [{ type: "place", fields: { id: "mill", name: "Mill" } }] });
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
});
