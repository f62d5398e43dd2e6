/** Worlds from a stranger, and worlds that something happened to, as the page meets them through the bridge. */
import { randomUUID } from "node:crypto";
import { mkdir, readdir, readFile, rename, rm, symlink, writeFile } from "node:fs/promises";
import { join } from "node:path";

import { expect, test } from "vitest";

import { GREGORIAN_DEFINITION } from "../common/built-in-calendars.ts";
import type { CalendarDefinition } from "../common/calendars.ts";
import { serialiseCalendarYaml } from "../core/formats/calendar-format.ts";
import { prepareRelationshipEdgeBytes } from "../core/formats/relationship-edge-format.ts";
import { turnHistoryOn } from "./history-on.ts";
import { startWindowlessCore } from "./windowless-core.ts";
import { worldOnDisk } from "./world-on-disk.ts";

const FILTERS = {
  search: "",
  types: [],
  spoilerLevels: [],
  worlds: [],
  tags: [],
  licenses: [],
  fileTypes: [],
  sortKey: null,
};
/**
 * Accepted by the core as it stands, and shared by the tests below; one of them empties the name
 * to get a set that is refused.
 */
const SET = {
  id: "",
  name: "Rogues",
  filters: FILTERS,
  exclude_stubs: false,
  created_at: "2026-01-01",
  updated_at: "",
};

/** What the person would read of an answer or a failure. */
const said = (asked: Promise<unknown>) => asked.then(JSON.stringify, (error: Error) => error.message);

test("nothing is written or read through a folder that links out of the world", async () => {
  await using home = await worldOnDisk({});
  // Lies beside the world and not in it, so anything that turns up here has gone through a link.
  const outside = join(home.folder, "outside");
  await mkdir(outside);
  const letter = join(outside, "letter.txt");
  await writeFile(letter, "private");
  const link = (name: string) => symlink(outside, join(home.world, name));
  for (const name of ["characters", "attachments", "calendars", "relationships", "_schemas"])
    await link(name);
  await using core = await startWindowlessCore(home);
  const { bridge } = core;

  expect(await said(bridge.loadAllEntries())).toContain("_schemas is a link");
  // The link in _schemas makes the loading of all entries fail as a whole. Renaming moves the link
  // itself and leaves the folder it points to alone, so the checks that follow meet the other
  // links.
  await rename(join(home.world, "_schemas"), join(home.folder, "unlinked"));
  expect(await said(bridge.saveEntry("character", "ann", { id: "ann" }, "", "absent"))).toContain(
    "characters is a link",
  );
  core.drop(letter);
  expect(await said(bridge.importAttachmentFromPath(letter, "notes"))).toContain("attachments is a link");
  // Reading answers with null where the writes fail with a message.
  expect(await bridge.readAttachmentText("attachments/letter.txt")).toBeNull();
  // What these two answer does not matter. They must not throw on a linked folder, and the listing
  // of the outside folder at the end shows whether they left a file there.
  await bridge.calendarsList();
  await bridge.relationshipTypesList();
  await link("_world");
  expect(await said(bridge.halvekContextPinEntry("ann"))).toContain("_world is a link");
  expect(await said(bridge.loreReviewFindingsClear())).toContain("_world is a link");

  // Checked last, since it speaks for every step above: an entry saved through the characters
  // link, for example, would lie here next to the letter.
  expect(await readdir(outside)).toEqual(["letter.txt"]);
});

test("a world that was moved away while it was open does not come back as a stump", async () => {
  await using home = await worldOnDisk({});
  await using core = await startWindowlessCore(home);
  const { bridge } = core;
  await rename(home.world, `${home.world}-moved`);
  // Kept as functions so that each write starts in its own turn of the loop, after the folder was
  // moved.
  for (const write of [
    () => bridge.halvekContextPinEntry("ann"),
    () => bridge.loreReviewFindingsClear(),
    () => bridge.randomFilterSetsSave(SET),
  ]) {
    expect(await said(write())).toContain("the world's folder cannot be reached");
  }
  // A write that creates missing folders on its way would have made the world anew with a single
  // file in it. ENOENT shows that none did.
  await expect(readdir(home.world)).rejects.toThrow("ENOENT");
});

test("no list is saved that its reader would not give back, and bytes that are not UTF-8 are kept", async () => {
  await using home = await worldOnDisk({});
  // In Latin-1 the é is the single byte E9, which is not valid UTF-8 before a quotation mark. Read
  // as UTF-8 and written back, it would be lost, although the rest is sound JSON.
  const latin = Buffer.from('{"version":1,"sets":[],"note":"caf\xe9"}', "latin1");
  await writeFile(join(home.world, "random-filter-sets.json"), latin);
  await using core = await startWindowlessCore(home);
  const { bridge } = core;

  // The cast lets an incomplete item past the type checker. The anchor below needs none, because
  // NaN counts as a number there.
  const types = [{ id: "x", name: "X" }] as never;
  const anchors = [{ id: "a", year: Number.NaN, era: "", label: "A" }];
  const refusal = { ok: false, reason: expect.stringContaining("item 1 of the list") };
  // The token is fetched right before each write, so the refusal comes from the content of the
  // list and not from an outdated token.
  expect(await bridge.writeEventTypes({ types, token: (await bridge.readEventTypes()).token })).toEqual(
    refusal,
  );
  expect(await bridge.writeAnchors({ anchors, token: (await bridge.readAnchors()).token })).toEqual(refusal);
  // Here the refusal is a rejected promise, whereas the two lists above answer with ok: false.
  await expect(bridge.randomFilterSetsSave({ ...SET, name: "" })).rejects.toThrow("not saved");

  expect(await bridge.randomFilterSetsSave(SET)).toHaveLength(1);
  const aside = (await readdir(home.world)).find((name) => name.includes(".unreadable-")) ?? "";
  // Buffers are compared, not texts, so the byte that is not UTF-8 has to be there unchanged in
  // the file put aside.
  expect(await readFile(join(home.world, aside))).toEqual(latin);
});

test("a damaged list of the world's pictures is named, and begun anew it takes them again", async () => {
  const register = "_world/asset-manifest.yaml";
  await using home = await worldOnDisk({ "characters/ann.md": "---\nname: Ann\n---\n" });
  const picture = join(home.folder, "map.png");
  await writeFile(picture, "a picture");
  await using core = await startWindowlessCore(home);
  const { bridge } = core;
  core.drop(picture);
  await turnHistoryOn(bridge);
  // This is readable YAML. The damage lies in its shape, a word where the list of pictures
  // belongs.
  await writeFile(join(home.world, register), "assets: nothing\n");

  expect(await said(bridge.importImageFromPath(picture, "maps"))).toContain(register);
  expect(await bridge.settingsFilesDamaged()).toEqual([register]);
  expect(await bridge.settingsFilesSetDamagedAside(home.world)).toEqual({
    ok: true,
    keptFiles: [expect.stringContaining(`${register}.unreadable`)],
  });
  // The very import that was refused above now goes through, without the picture being dropped a
  // second time.
  expect(await bridge.importImageFromPath(picture, "maps")).toMatchObject({
    relativePath: "images/maps/map.png",
  });
});

/**
 * Files as a person or another program might name them: the names do not follow the ids inside,
 * and one extension is in capitals. The serialiser puts quotes around 1204; taking them away makes
 * YAML read the id as a number.
 */
const BY_HAND = {
  "calendars/Harptos calendar.yaml": serialiseCalendarYaml({ ...GREGORIAN_DEFINITION, id: "harptos" }),
  "calendars/Of 1204.yaml": serialiseCalendarYaml({ ...GREGORIAN_DEFINITION, id: "1204" }).replace(
    "'1204'",
    "1204",
  ),
  "relationships/Ann and Bo.yaml": prepareRelationshipEdgeBytes(
    { id: "feud", from_entry_id: "ann", to_entry_id: "bo", type: "allied", score: 60 },
    null,
  ),
  "places/Mill.MD": "---\nname: Mill\n---\n",
};

test("what another program has in a file of any name is saved and removed like the rest", async () => {
  await using home = await worldOnDisk(BY_HAND);
  await using core = await startWindowlessCore(home);
  const { bridge } = core;
  await turnHistoryOn(bridge);
  const { items, tokens } = await bridge.oneFileListWithTokens("calendar");
  const harptos = (items as CalendarDefinition[]).find(({ id }) => id === "harptos")!;
  // The token has to come from the same listing as the calendar. Saving writes to a file named
  // after the id, harptos.yaml, though it was read from "Harptos calendar.yaml".
  await bridge.calendarsSave({ ...harptos, name: "Harptos" }, tokens["harptos"]);
  expect(await readFile(join(home.world, "calendars/harptos.yaml"), "utf8")).toContain("name: Harptos");
  // An id of digits alone is a text as well.
  expect(tokens).toHaveProperty("1204");

  // Names the edge by its id alone, so the core has to find "Ann and Bo.yaml" by what is in it.
  // The expected token ties the removal to the state just listed.
  const removal = {
    family: "one-file-lifecycle",
    action: "trash",
    address: { kind: "edge", id: "feud" },
    expected: (await bridge.oneFileListWithTokens("edge")).tokens["feud"]!,
    derivation: "authored",
  } as const;
  expect(
    await bridge.crossFamilySaveIntent({ intent: "Remove", subsystem: "test", members: [removal] }),
  ).toMatchObject({ ok: true });
  expect(await bridge.relationshipsList()).toEqual([]);
});

test("while a save is unfinished, no repair renames a file or puts one aside", async () => {
  // A lone bracket opens a YAML list that never closes, so neither file can be parsed. One is
  // there for the repair of settings, the other for that of schemas.
  await using home = await worldOnDisk({
    ...BY_HAND,
    "_world/variables.yaml": "[",
    "_schemas/song.yaml": "[",
  });
  // A recovery file in the world's folder stands for the unfinished save. It must be there before
  // the core starts and stays to the end.
  await writeFile(join(home.world, `.halvek-recovery-${randomUUID()}.json`), "{}");
  await using core = await startWindowlessCore(home);
  const { bridge } = core;
  expect(await bridge.settingsFilesSetDamagedAside(home.world)).toMatchObject({ ok: false });
  expect(await bridge.schemasSetUnreadableAside(home.world)).toMatchObject({ ok: false });
  // The loading below is awaited without a net, so a failure would end the test. The broken schema
  // is therefore taken away first.
  await rm(join(home.world, "_schemas/song.yaml"));
  await bridge.loadAllEntries();
  await bridge.oneFileListWithTokens("calendar");
  // Reading under the old names is the check: had the loading or the listing renamed a file to
  // match its id, this would throw.
  for (const file of Object.keys(BY_HAND)) await readFile(join(home.world, file));
});
