/*
 * Checks how committed saves become rows of activity and how those rows become a spreadsheet file.
 * The tests of wording, cells and file names pass hand-made values straight to the functions,
 * while most of the others save into a temporary world and read its journal back. Rows come newest
 * first, so expected lists run against the order of the saves. The author is shared state set
 * through `provideSetAuthors`, so a test that changes it registers a reset to the owner.
 */
import { appendFile, readFile } from "node:fs/promises";
import { join } from "node:path";

import { expect, onTestFinished, test, vi } from "vitest";

import { HIDDEN_ENTRY } from "../../../common/spoiler-levels.ts";
import type { ChangeSetHeader, JournalOperationRecord } from "../change-set-contract.ts";
import { temporaryWorld, trackedWorld } from "../history-testing.ts";
import { collaboratorAuthor, OWNER, provideSetAuthors } from "../set-authors.ts";
import { activityCsv, activityCsvFileName, saveWorldActivityCsv } from "./activity-csv.ts";
import { rowOf } from "./activity-words.ts";
import { readWorldActivity } from "./world-activity.ts";

/**
 * Holds only what `rowOf` reads here, and the cast covers the rest. `more` is spread last, so it
 * can replace any field.
 */
const entry = (type: string, paths: string[], more: object = {}) =>
  ({
    record_class: "object",
    type,
    paths,
    target: { target_class: "object", object_kind: "entry" },
    ...more,
  }) as unknown as JournalOperationRecord;
/**
 * With no author given, the default reader, the owner, still makes the person "You".
 */
const by = (subsystem: string, more: object = {}) =>
  ({ source: { class: "user", subsystem }, ...more }) as ChangeSetHeader;

test("a change is told by each verb and each object once", () => {
  const operations = [
    entry("update", ["places/mill.md", "places/old_north-mill.md"]),
    entry("update", ["places/pond.md"]),
    entry("update", ["places/gone.md"], { produced_by: "ai" }),
  ];
  // Two paths on an update make a rename; the other two updates share one "changed". The proposal
  // outranks the phone's subsystem, one `ai` operation marks the whole row, and `gone.md`, which
  // has no name in the map, falls back to its file name.
  expect(
    rowOf(
      { header: by("personal-sync", { proposal: {} }), operations },
      new Map([["places/pond.md", "Still Pond"]]),
    ),
  ).toMatchObject({
    who: "You, accepting a collaborator’s change, with Tavro’s writing",
    action: "Renamed, then changed",
    objects: ["Mill → Old north mill", "Still Pond", "Gone"],
  });
});

// The apostrophe goes directly before the sign, after any leading blanks, and also after a
// semicolon or tab inside the name. Signs in the middle of a text, as in the last case, stay
// untouched.
test.each([
  ["=HYPERLINK(1)", "'=HYPERLINK(1)"],
  ["+1", "'+1"],
  [" -1", " '-1"],
  ["@a", "'@a"],
  ["\t=1", "\t'=1"],
  ["Mill;=1", "Mill;'=1"],
  ['Tom "the Red", a\nmiller', '"Tom ""the Red"", a\nmiller"'],
  ["North-west + south", "North-west + south"],
])("the name %j is one cell that no spreadsheet runs", (name, cell) => {
  expect(activityCsv([{ when: "once", who: "You", action: "Added", objects: [name] }])).toBe(
    `\uFEFFWhen,Who,Action,Object\r\nonce,You,Added,${cell}\r\n`,
  );
});

// 117 letters and ".csv" make 121 characters, one over the limit of 120. The ending is compared
// with its case, and a tab sorts below the space.
test.each(["activity.CSV", "a/b.csv", "\tx.csv", ".csv", `${"a".repeat(117)}.csv`, 7])(
  "the name %j is not offered",
  (name) => {
    expect(activityCsvFileName(name)).toBe("world-activity.csv");
  },
);

test("the export lies outside the world, and holds what can be trusted of a torn journal", async () => {
  const { root, folder, journalFile, save, writing } = await trackedWorld();
  await save(await writing("mill", "New."));
  // Leaves an incomplete piece at the journal's end. The save before it must still be exported,
  // hence one row.
  await appendFile(journalFile, "HJRN1 4");
  const saveIn = (where: string) =>
    saveWorldActivityCsv(root, "Mühle.csv", async (name) => join(where, name));
  expect(await saveIn(root)).toMatchObject({ reason: "destination-refused" });
  expect(await saveIn(folder)).toEqual({ ok: true, path: join(folder, "Mühle.csv"), rows: 1 });
  expect(await readFile(join(folder, "Mühle.csv"), "utf8")).toMatch(
    /\r\n\d{4}-\d\d-\d\d \d\d:\d\d,You,Changed,The mill\r\n$/,
  );
});

test("an entry is not told by the name of another that has taken its place", async () => {
  const { root, save, writing, tokenOf } = await trackedWorld();
  await save(await writing("mill", "New."));
  await save({
    family: "entry-rename",
    type: "place",
    fromId: "mill",
    toId: "old-mill",
    frontmatter: { id: "old-mill", name: "The mill" },
    body: "New.",
    expected: await tokenOf("places/mill.md"),
    derivation: "authored",
  });
  const vault = await writing("mill", "");
  // The new entry takes the path that the rename left free. The oldest row still points there, but
  // the uid in the file differs, so it falls back to "Mill" from the path and does not say "The
  // vault".
  await save({ ...vault, frontmatter: { id: "mill", name: "The vault", spoiler_level: "hidden" } });
  expect(await readWorldActivity(root, "public")).toMatchObject({
    rows: [{ objects: [HIDDEN_ENTRY] }, { action: "Renamed" }, { objects: ["Mill"] }],
  });
});

test("a collaborator's copy tells what its owner did from what was done here", async () => {
  const { root, save, writing } = await trackedWorld();
  await save(await writing("mill", "New."));
  onTestFinished(() => provideSetAuthors(async () => OWNER));
  for (const [person, entry] of [
    ["ada", "pond"],
    ["bram", "weir"],
  ] as const) {
    provideSetAuthors(async () => collaboratorAuthor(person));
    await save(await writing(entry, "New."));
  }
  // The last author set, bram, is also the reader, so his save is "You" and ada's is another
  // collaborator's.
  const { rows } = (await readWorldActivity(root)) as { rows: { who: string }[] };
  expect(rows.map(({ who }) => who)).toEqual(["You", "Another collaborator", "An owner"]);
});

test("whoever took a world over tells what its former owner did from their own", async () => {
  const { root, save, writing } = await trackedWorld();
  onTestFinished(() => provideSetAuthors(async () => OWNER));
  await save(await writing("mill", "New."));
  // A save counts as the former owner's only if its time is strictly earlier than the handover.
  // Without the pause both could fall in the same millisecond.
  await new Promise((later) => setTimeout(later, 5));
  const handedOver = new Date().toISOString();
  provideSetAuthors(
    async () => OWNER,
    async () => handedOver,
  );
  await save(await writing("pond", "New."));
  const { rows } = (await readWorldActivity(root)) as { rows: { who: string }[] };
  expect(rows.map(({ who }) => who)).toEqual(["You", "The former owner"]);
});

test("a world without history asks for no file", async () => {
  const choose = vi.fn<() => Promise<null>>();
  expect(await saveWorldActivityCsv((await temporaryWorld()).world, "a.csv", choose)).toEqual({
    ok: false,
    reason: "no-history",
  });
  // The activity is read before a file is asked for, so no dialog opens for nothing.
  expect(choose).not.toHaveBeenCalled();
});
