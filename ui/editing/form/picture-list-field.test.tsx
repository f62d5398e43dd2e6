// @vitest-environment happy-dom
import { cleanup, render, screen } from "@testing-library/react";
import { afterEach, expect, test } from "vitest";

import { resetWorldStores } from "../../store/world-reset.ts";
import { FAKE_WORLD, installFakeBridge } from "../../store/testing/fake-bridge.ts";
import { useWorldStore } from "../../store/world-store.ts";
import { PictureListField } from "./picture-list-field.tsx";

// Unmounts first, so that no rendered row is still listening while the world closes and the stores
// are reset.
afterEach(async () => {
  cleanup();
  await useWorldStore.getState().closeWorld();
  resetWorldStores();
});

test("whoever shows a picture to all is told when its own page still hides it", async () => {
  const path = "images/twist.png";
  // The asset's own page says hidden throughout; only the level in the entry's row changes below.
  const fields = { id: "twist", spoiler_level: "hidden", file_path: path };
  installFakeBridge({ entries: [{ type: "asset", fields }] });
  await useWorldStore.getState().loadInto(FAKE_WORLD);
  const rowWith = (level: string) => (
    <PictureListField label="Pictures" values={[{ path, spoiler_level: level }]} onChange={() => {}} />
  );
  const { rerender } = render(rowWith("hidden"));
  // Hidden against hidden is no conflict, so there is no note.
  expect(screen.queryByText(/Its own page/)).toBeNull();
  rerender(rowWith("public"));
  // getByText throws when it finds nothing, which makes this line the check.
  screen.getByText(/Its own page, under Assets, says “hidden”/);
});
