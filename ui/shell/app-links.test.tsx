// @vitest-environment happy-dom
import { act } from "@testing-library/react";
import { expect, test } from "vitest";

import { pageOnCore } from "../../test/page-on-core.ts";
import { useWorldStore } from "../store/world-store.ts";

// The world is closed first, so the link arrives while nothing is open that could show the entry.
// The address is polled because the navigation may come a moment after the load has settled.
test("a link to an entry that is opened while no world is open waits for the next world", async () => {
  await using tavro = await pageOnCore({ files: { "places/quay.md": "---\nname: Quay\n---\n" } });
  await act(useWorldStore.getState().closeWorld);
  tavro.openLink("halvek://open/entry/quay");
  await act(() => useWorldStore.getState().loadInto(tavro.world, { activate: true }));
  await expect.poll(tavro.address).toBe("/entries/quay");
});
