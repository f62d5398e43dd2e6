/*
 * Drives the Bin's listing and its undo toast through a fake bridge: a test changes `inBin`,
 * pushes `onTrashChanged` and polls the stores until the reading has come through. Both stores
 * outlive a single test, so `followBin` starts the listing afresh and the teardown dismisses the
 * toast. Several tests first wait for "old", because only rows that arrive after a known listing
 * are offered for undoing.
 */
import { afterEach, beforeEach, expect, test } from "vitest";

import type { TrashItem } from "../../common/bin.ts";
import { binRowLabel, followBin, useBinStore } from "./bin-store.ts";
import { useBinToastStore } from "./bin-toast-store.ts";
import { installFakeBridge, type FakeBridge } from "./testing/fake-bridge.ts";

let core: FakeBridge;
let stop: () => void;
let inBin: TrashItem[];

beforeEach(() => {
  core = installFakeBridge();
  inBin = [item("old")];
  core.answer("listTrash", () => () => Promise.resolve([...inBin]));
  // This begins a reading at once, so the answer for `listTrash` has to be in place before it.
  stop = followBin();
});
afterEach(() => {
  stop();
  core.uninstall();
  useBinToastStore.getState().dismiss();
});

/**
 * Every row is dated now unless told otherwise, so age alone would let "old" be offered; only the
 * first listing keeps it out.
 */
function item(id: string, parts: Partial<TrashItem> = {}): TrashItem {
  return {
    id,
    kind: "entry",
    label: id,
    trashedAt: new Date().toISOString(),
    files: [],
    legacy: false,
    typeMissing: false,
    scope: "world",
    ...parts,
  };
}
const listed = () => useBinStore.getState().items.map(({ id }) => id);
const offered = () => useBinToastStore.getState().items?.map(({ id }) => id);

test("offers to undo what has just arrived, and never what lay in the Bin before", async () => {
  await expect.poll(listed).toEqual(["old"]);
  expect(offered()).toBeUndefined();
  inBin = [item("new"), ...inBin];
  core.push("onTrashChanged", "world");
  await expect.poll(offered).toEqual(["new"]);
});

test("what is hidden by now is no longer named by the offer to undo its removal", async () => {
  await expect.poll(listed).toEqual(["old"]);
  const removeAs = (label: string) => {
    // The id stays the same while the label changes, so the second listing brings no new row and
    // the toast's label can only change through `keepOnly`.
    inBin = [item("new", { label })];
    core.push("onTrashChanged", "world");
    return expect.poll(() => useBinToastStore.getState().items?.map((one) => one.label)).toEqual([label]);
  };
  await removeAs("Odo");
  await removeAs("Hidden entry");
});

test("what another device removed is not offered together with what was removed here", async () => {
  await expect.poll(listed).toEqual(["old"]);
  const minutesFromNow = (minutes: number) => new Date(Date.now() + minutes * 60_000).toISOString();
  // "mine" is about 0 ms old, which sets the limit at about 10 seconds. The row from 3 minutes ago
  // exceeds it, and the one dated 3 minutes ahead has a negative age.
  const theirs = [-3, 3].map((minutes) => item(`theirs ${minutes}`, { trashedAt: minutesFromNow(minutes) }));
  inBin = [item("mine"), ...theirs, ...inBin];
  core.push("onTrashChanged", "world");
  await expect.poll(offered).toEqual(["mine"]);
});

test("what is removed while the Bin is read for the first time can be undone too", async () => {
  inBin = [item("new"), ...inBin];
  // Pushed without waiting for "old": this reading overtakes the first one, whose answer still
  // tells what lay there before.
  core.push("onTrashChanged", "world");
  await expect.poll(offered).toEqual(["new"]);
});

test("the Bin of another world is no news, even when something lands in it at once", async () => {
  await expect.poll(listed).toEqual(["old"]);
  inBin = [item("long ago"), item("longer ago")];
  core.push("onTrashChanged", "world-switch");
  // No polling here, since the switch drops the world's rows before any answer comes.
  expect(listed()).toEqual([]);
  core.push("onTrashChanged", "world");
  await expect.poll(listed).toHaveLength(2);
  expect(offered()).toBeUndefined();
});

test("an answer that a newer reading overtook is dropped", async () => {
  await expect.poll(listed).toEqual(["old"]);
  const answers: ((items: TrashItem[]) => void)[] = [];
  core.answer("listTrash", () => () => new Promise((resolve) => answers.push(resolve)));
  const readings = [useBinStore.getState().refresh(), useBinStore.getState().refresh()];
  // Answered in reverse order, so the older reading finds a newer request and leaves the list
  // alone.
  answers[1]!([item("newer")]);
  answers[0]!([item("older")]);
  await Promise.all(readings);
  expect(listed()).toEqual(["newer"]);
});

const entryFile = { path: "places/mill.md", role: "entry", type: "place", id: "mill", name: "Mill" } as const;
test.each([
  [{ kind: "entry-type", files: [entryFile] }, "Entry type · 1 entry"],
  [{ kind: "entry-type", files: [entryFile, entryFile, entryFile] }, "Entry type · 3 entries"],
  [{ files: [entryFile] }, "place"],
  [{ files: [entryFile], typeMissing: true }, "place · entry type missing"],
  [{ files: [entryFile, { path: "mill.png", role: "file" }] }, "place · with its file"],
  [{ kind: "theme", scope: "device" }, "Theme · this device"],
  [{ kind: "calendar" }, "Calendar"],
] satisfies [Partial<TrashItem>, string][])("%j reads %s", (parts, label) => {
  expect(binRowLabel(item("x", parts))).toBe(label);
});
