// @vitest-environment happy-dom
import { cleanup, render, screen } from "@testing-library/react";
import { afterEach, expect, test } from "vitest";

import { FAKE_WORLD, installFakeBridge } from "../../store/testing/fake-bridge.ts";
import { useWorldStore } from "../../store/world-store.ts";
import { AssetsView } from "./assets-view.tsx";

afterEach(cleanup);

test("of thousands of pictures only those in view are drawn", async () => {
  const fieldsOf = (id: string) => ({ id, kind: "image", file_path: `images/assets/${id}.png` });
  const entries = Array.from({ length: 2000 }, (_, number) => ({
    type: "asset",
    fields: fieldsOf(`picture-${number}`),
  }));
  // The fake bridge supplies the entries, so it has to be installed before the store loads the
  // world.
  const core = installFakeBridge({ entries });
  await useWorldStore.getState().loadInto(FAKE_WORLD);
  render(<AssetsView />);
  const { length } = screen.getAllByRole("link");
  // Zero links would satisfy the upper bound too, so this one proves that cards were drawn at all.
  expect(length).toBeGreaterThan(0);
  expect(length).toBeLessThan(100);
  // Both tests use the same store, so this world is closed before the next one is loaded.
  await useWorldStore.getState().closeWorld();
  core.uninstall();
});

test("the first file that is no picture can be added by a button too", async () => {
  const core = installFakeBridge({});
  await useWorldStore.getState().loadInto(FAKE_WORLD);
  render(<AssetsView />);
  // Without assets the view returns early, yet the buttons are there because both branches draw
  // them.
  expect(screen.getByText("No assets yet")).toBeTruthy();
  expect(screen.getByRole("button", { name: "Add a file" })).toBeTruthy();
  await useWorldStore.getState().closeWorld();
  core.uninstall();
});
