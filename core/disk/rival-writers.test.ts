/** Other programs at a file in the very moment in which a save replaces it. */
import fs from "node:fs";

import { afterEach, beforeEach, expect, test, vi } from "vitest";

import { persistEntryIntent } from "../entries/entry-intents.ts";
import { type BinTestWorld, createBinTestWorld } from "../world/bin/bin-testing.ts";
import { recoverWorldBeforeLoad, setInterruptedSavesAside } from "../world/recovery-before-load.ts";
import { ABSENT } from "../../common/persistence.ts";
import { entryByteHash } from "./byte-token.ts";
import { commitPreparedWrites } from "./landing.ts";
import * as records from "./recovery-records.ts";
import { setSaveNoticeListener } from "../base/save-notices.ts";

const HERO = "characters/hero.md";
/**
 * Taken before any mock is set, so that a mock can do the real rename without calling itself.
 */
const rename = fs.renameSync;

const told: string[] = [];

beforeEach(() => {
  told.length = 0;
  setSaveNoticeListener((message) => told.push(message));
  vi.spyOn(console, "warn").mockImplementation(() => {});
});

// Mocks are taken down here as well, so a test that fails halfway leaves no broken rename to the
// next.
afterEach(() => {
  setSaveNoticeListener(null);
  vi.restoreAllMocks();
});

/**
 * The expected hash is read from the disk at each call. So a save starts out in agreement with the
 * file, and a clash can come only from what a test does while it runs.
 */
async function saveHero(world: BinTestWorld) {
  const frontmatter = { id: "hero", name: "Hero" };
  const expectedByteHash = await world.tokenOf(HERO);
  const member = {
    type: "character",
    id: "hero",
    frontmatter,
    body: "ours",
    expectedByteHash,
    derivation: "authored",
  } as const;
  return persistEntryIntent(
    world.root,
    { intent: "Save", subsystem: "entries:save", members: [member] },
    world.types,
  );
}

/** `instead` takes the place of each rename onto the hero's file. */
function atTheRename(instead: (go: () => void, file: string) => void): void {
  // Only the destination is looked at: a rename that moves the hero's file away, or lands on
  // another name, goes straight through.
  vi.spyOn(fs, "renameSync").mockImplementation((from, to) => {
    const go = () => rename(from, to);
    return String(to).endsWith("hero.md") ? instead(go, String(to)) : go();
  });
}

test("what is written just before the rename is kept beside the entry, and the person is told where", async () => {
  await using world = await createBinTestWorld({ [HERO]: "old" });
  atTheRename((go, file) => {
    fs.writeFileSync(file, "theirs");
    go();
  });
  const answer = await saveHero(world);

  // The first name is the hero's own file and is skipped; an empty `others` proves that a single
  // copy was kept.
  const [, kept = "", ...others] = await world.live();
  expect([await world.text(kept), others]).toEqual(["theirs", []]);
  expect(await world.text(HERO)).toContain("ours");
  expect(answer).toMatchObject({ status: "saved" });
  expect(told).toEqual([expect.stringContaining(kept.slice("characters/".length))]);
});

test("what goes into the old file during the flushes is kept too, for the other program had it open", async () => {
  await using world = await createBinTestWorld({ [HERO]: "old" });
  const flush = records.syncDirectory;
  atTheRename((go, file) => {
    // Opened before the rename, the handle stays with the old file after its name has passed to
    // the new one. `r+` leaves the old text in place.
    const open = fs.openSync(file, "r+");
    go();
    // Set only once the rename is done, and for one call, so the write falls into the first folder
    // flush after it. At position 0 the six bytes of `theirs` cover the three of `old`.
    vi.spyOn(records, "syncDirectory").mockImplementationOnce(async (folder) => {
      fs.writeSync(open, "theirs", 0);
      fs.closeSync(open);
      return flush(folder);
    });
  });
  expect(await saveHero(world)).toMatchObject({ status: "saved" });

  const [, kept = "", ...others] = await world.live();
  expect([await world.text(kept), others]).toEqual(["theirs", []]);
});

test("what a slow program goes on writing into the old file is kept too, unless it is the old text again", async () => {
  await using world = await createBinTestWorld({});
  // Only `setTimeout` is faked: promises and file access run on as usual, while delayed work waits
  // until the test moves the clock.
  vi.useFakeTimers({ toFake: ["setTimeout"] });
  // The first round writes back what the file held already, and nothing may come of it; the second
  // writes something new.
  for (const theirs of ["old", "theirs"]) {
    await world.put(HERO, "old");
    const open = fs.openSync(`${world.root}/${HERO}`, "r+");
    expect(await saveHero(world)).toMatchObject({ status: "saved" });
    // Timers due within these 12 seconds fire before the write below, so only something that runs
    // later can notice it.
    vi.advanceTimersByTime(12_000);
    // Whoever looks at the old file by now has seen it.
    await world.text(HERO);
    fs.writeSync(open, theirs, 0);
    fs.closeSync(open);
  }
  vi.runAllTimers();
  vi.useRealTimers();
  // Work begun by the last timers may still be under way, hence the poll. One notice for two
  // rounds shows that the round with `old` stayed silent.
  await expect.poll(() => told).toHaveLength(1);

  const [, kept = "", ...others] = await world.live();
  expect([await world.text(kept), others]).toEqual(["theirs", []]);
  expect(await world.text(HERO)).toContain("ours");
});

test("a person hears that no save will follow, whoever asked for the one that left its record", async () => {
  await using world = await createBinTestWorld({ [HERO]: "old" });
  // A record is cleared after its destinations are proven, so the hero's new text stands by then.
  // What fails is the clearing alone, and the record left behind holds up later saves.
  vi.spyOn(records, "clearRecoveryIntent").mockRejectedValueOnce(new Error("EBUSY"));
  expect(await saveHero(world)).toMatchObject({ status: "saved-cleanup-pending" });
  expect(told).toEqual([expect.stringMatching(/EBUSY.*Open this world again/)]);
});

test("it is kept also when the save ends before it could look", async () => {
  await using world = await createBinTestWorld({ [HERO]: "old" });
  const copy = `${world.root}-at-death`;
  // The copy is taken in the same synchronous step as the rename, before the save can go on: it
  // shows the world as a sudden end would leave it, with the record still standing.
  atTheRename((go, file) => {
    fs.writeFileSync(file, "theirs");
    go();
    fs.cpSync(world.root, copy, { recursive: true });
  });
  await saveHero(world);
  fs.rmSync(world.root, { recursive: true });
  // The copy has to return to the very path of the first world: a record is signed with its root's
  // path and would be refused anywhere else.
  rename(copy, world.root);

  expect(await recoverWorldBeforeLoad(world.root)).toMatchObject({ state: "recovered" });
  const [, kept = ""] = await world.live();
  expect([kept, await world.text(kept)]).toEqual([expect.stringContaining("other-version"), "theirs"]);
});

test("what is written just after it closes the world until a person goes on, with both texts kept", async () => {
  await using world = await createBinTestWorld({ [HERO]: "old" });
  // Here the rename comes first, so `theirs` overwrites the text just saved, not the old one.
  atTheRename((go, file) => {
    go();
    fs.writeFileSync(file, "theirs");
  });
  const answer = await saveHero(world);
  vi.restoreAllMocks();

  const kept = (await world.live()).find((file) => file.includes("other-version"))!;
  expect([await world.text(HERO), await world.text(kept)]).toEqual([
    "theirs",
    expect.stringContaining("ours"),
  ]);
  expect(answer).toMatchObject({
    ok: false,
    error: expect.stringContaining(kept.slice("characters/".length)),
  });

  // The file holds `theirs`, which is neither the state the record expected before nor the one it
  // intended, so recovery does not decide by itself.
  expect(await recoverWorldBeforeLoad(world.root)).toMatchObject({ state: "blocked" });
  expect(await setInterruptedSavesAside(world.root, () => world.root)).toEqual({ ok: true, keptFiles: [] });
  expect(await recoverWorldBeforeLoad(world.root)).toEqual({ state: "nothing-to-do" });
  expect(await world.text(HERO)).toBe("theirs");
  // Works because the record no longer stands and `saveHero` reads the token of `theirs` afresh.
  expect(await saveHero(world)).toMatchObject({ ok: true });
});

test("a file that is held for a moment is saved all the same", async () => {
  await using world = await createBinTestWorld({ [HERO]: "old" });
  let refusals = 2;
  atTheRename((go) => {
    // With 2 at the start, the first two tries throw and the third finds 0 and goes through.
    if (refusals-- > 0) throw Object.assign(new Error("held"), { code: "EBUSY" });
    go();
  });
  expect(await saveHero(world)).toMatchObject({ status: "saved" });
  expect(await world.live()).toEqual([HERO]);
});

test("a file that is held for long refuses the save alone, and the next one goes through", async () => {
  await using world = await createBinTestWorld({ [HERO]: "old" });
  atTheRename(() => {
    throw Object.assign(new Error("held"), { code: "EBUSY" });
  });
  // The dot between folder and name matches either kind of path separator.
  const error = expect.stringMatching(
    /^characters.hero\.md: Another program is using the file \(EBUSY\)\. No file was/,
  );
  expect(await saveHero(world)).toMatchObject({ status: "write-failed", error });
  vi.restoreAllMocks();

  // Goes through only if the refused save left no record behind, for a standing one would refuse
  // this save as well.
  expect(await saveHero(world)).toMatchObject({ status: "saved" });
  expect(await world.live()).toEqual([HERO]);
});

test("new files that cannot all be taken back from a refused save are finished at the next opening", async () => {
  await using world = await createBinTestWorld({ [HERO]: "old" });
  const after = { "characters/ada.md": "Ada", "characters/bo.md": "Bo", [HERO]: "new" };
  const { unlinkSync } = fs;
  // `bo.md` and `hero.md` can be neither renamed, replaced nor unlinked, while `ada.md` stays
  // free. So a new `bo.md`, once in place, cannot be taken back.
  const refuse = (path: fs.PathLike) => {
    if (/(?:bo|hero)\.md$/.test(String(path))) throw Object.assign(new Error("held"), { code: "EBUSY" });
  };
  vi.spyOn(fs, "renameSync").mockImplementation((from, to) => {
    [from, to].forEach(refuse);
    rename(from, to);
  });
  vi.spyOn(fs, "unlinkSync").mockImplementation((path) => {
    refuse(path);
    unlinkSync(path);
  });
  // Runs delayed work at the next turn of the event loop, whatever the delay, so waits between
  // tries cost no time.
  vi.spyOn(globalThis, "setTimeout").mockImplementation((work) => setImmediate(work) as never);
  const writes = Object.entries(after).map(([relativePath, proposedBytes]) => ({
    relativePath,
    currentByteHash: relativePath === HERO ? entryByteHash("old") : ABSENT,
    proposedBytes,
    proposedByteHash: entryByteHash(proposedBytes),
  }));
  // Neither finished nor wholly undone, so the record has to stay for the next opening.
  expect(await commitPreparedWrites(world.root, writes)).toMatchObject({ outcome: "interrupted" });
  vi.restoreAllMocks();

  expect(await recoverWorldBeforeLoad(world.root)).toMatchObject({ state: "recovered" });
  // Recovery goes forward: all three files get their new text, also the one that was refused.
  for (const [path, text] of Object.entries(after)) expect(await world.text(path)).toBe(text);
  expect(await world.live()).toHaveLength(3);
});
