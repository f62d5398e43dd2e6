// @vitest-environment happy-dom
import { rm } from "node:fs/promises";

import { act } from "@testing-library/react";
import { afterEach, expect, test } from "vitest";

import { DEFAULT_VIEW } from "../common/settings.ts";
import { hiddenEntryIds } from "../core/ai/lore/shown-entries.ts";
import { buildExportBundle } from "../ui/documents/export/build-bundle.ts";
import { useBinStore } from "../ui/store/bin-store.ts";
import { holdsSecret } from "../ui/store/rules/holds-secret.ts";
import { useSettingsStore } from "../ui/store/settings-store.ts";
import { useWorldStore } from "../ui/store/world-store.ts";
import { turnHistoryOn } from "./history-on.ts";
import { pageOnCore } from "./page-on-core.ts";
import { entryText } from "./world-on-core.ts";

const world = () => useWorldStore.getState();
const page = () => document.body.textContent;
/**
 * What a public export would hold, as one string, so that a single pattern searches every field
 * and text in it.
 */
const publicBundle = () => JSON.stringify(buildExportBundle(world().entries, "public", "all").entries);

// The settings store is shared by the tests of this file, so the threshold one of them sets would
// carry over into the next.
afterEach(() => useSettingsStore.setState({ view: DEFAULT_VIEW }));

/**
 * The name stands in the free words of the role as well as in the link, so hiding links alone
 * would not be enough.
 */
const participants = [{ character: "[[odo]]", role: "opened the gate for Odo's men" }];

// The same steps with history off and on: what is remembered of a hidden entry must not depend on
// history.
test.each([
  ["an ordinary world", async () => {}],
  ["a world with history", turnHistoryOn],
])("in %s, what was hidden stays unnamed after it left, also once the Bin is empty", async (_, prepare) => {
  await using tavro = await pageOnCore({
    files: {
      "characters/odo.md": entryText({ name: "Odo Fain", spoiler_level: "hidden" }),
      "events/breach.md": entryText(
        { name: "Breach", participants },
        "[[odo|Odo]] and [[ann|Ann Unwritten]].",
      ),
    },
    prepare,
    route: "/entries/breach",
  });
  // The name can be read at first, which gives the later checks something to lose.
  await expect.poll(page).toContain("Odo's men");
  await act(() => world().trashEntries(world().entries.filter(({ entry }) => entry.id === "odo")));
  await expect.poll(publicBundle).not.toMatch(/odo/i);
  // Both links now lead to no entry. Only the one whose target was hidden may vanish; a link to
  // something never written is no secret.
  expect(publicBundle()).toContain("Ann Unwritten");

  await act(() => useSettingsStore.getState().updateView({ spoilerThreshold: "public" }));
  await act(() => useBinStore.getState().empty());
  // Read again after emptying, so that the empty list is not just what the store was left with.
  await act(() => useBinStore.getState().refresh());
  expect(useBinStore.getState().items).toEqual([]);
  expect(page()).toContain("Ann Unwritten");
  expect(page()).not.toMatch(/odo/i);
  expect(publicBundle()).not.toMatch(/odo/i);
  const { entries } = world();
  // Breach has no spoiler level of its own; it counts as holding a secret because it names one.
  expect(holdsSecret(world().getEntryById("breach")!, { entries, threshold: "public" })).toBe(true);
  // Asked of the world's folder and not of the page's store, so the hidden id must outlive both
  // the entry's file and the Bin.
  expect(await hiddenEntryIds(tavro.world, "public")).toEqual(new Set(["odo"]));

  // Its own page is still there on the way back.
  await tavro.go("/entries/odo");
  await expect.poll(page).toContain("This entry is not here");
  expect(page()).not.toMatch(/odo/i);
  await tavro.go("/entries/breach");

  // A new entry that takes the id without being hidden ends the secrecy: the old link is exported
  // again and the set of hidden ids is empty.
  await act(() => world().createEntry("character", { id: "odo", name: "Odo the Cook" }));
  expect(page()).toContain("Odo the Cook");
  expect(publicBundle()).toContain("[[odo|Odo]]");
  expect(await hiddenEntryIds(tavro.world, "public")).toEqual(new Set());
});

test("what a sync or another program removes stays unnamed, though the Bin hears nothing of it", async () => {
  await using tavro = await pageOnCore({
    files: {
      "characters/odo.md": entryText({ name: "Odo Fain", spoiler_level: "hidden" }),
      "events/breach.md": entryText(
        { name: "Breach", participants },
        "[[odo|Odo]] and [[ann|Ann Unwritten]].",
      ),
    },
    route: "/entries/breach",
  });
  await act(() => useSettingsStore.getState().updateView({ spoilerThreshold: "public" }));
  await expect.poll(page).toContain("Ann Unwritten");
  // Deleted behind the program's back, so `trashEntries` never runs and only the reload can notice
  // that a hidden entry has gone.
  await rm(`${tavro.world}/characters/odo.md`);
  await act(() => world().reload());
  expect(world().getEntryById("odo")).toBeUndefined();
  expect(page()).toContain("Ann Unwritten");
  expect(page() + publicBundle()).not.toMatch(/odo/i);
});
