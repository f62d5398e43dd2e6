/*
 * Checks which files of a world hold an identity and when a write may claim one. The first tests
 * judge single paths and scan small worlds in temporary folders. The later ones leave the disk
 * alone: `occupancyWith` makes up who holds and reserves the identity, `target` makes the write,
 * and `proveIdentityOccupancy` judges the two together.
 */
import { mkdir, mkdtemp, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";

import { expect, test, vi } from "vitest";

import * as markdownFiles from "../../disk/markdown-files.ts";
import { identityFamilyOf } from "./identity-families.ts";
import {
  buildObjectIdentityOccupancy,
  describeOccupancyConflict,
  type IdentityOccupancy,
  type OccupancyTarget,
  proveIdentityOccupancy,
} from "./identity-occupancy.ts";

const uid = "0b9f5f0e-1c2d-4e3f-8a4b-5c6d7e8f9a0b";
const folders = { characters: "character" };

// The folder map knows only `characters`. `constructor` is a name that plain objects inherit, so
// it must not pass for a mapped folder.
test.each([
  ["characters/Ash.MD", "entry"],
  ["unknown/ash.md", undefined],
  ["constructor/ash.md", undefined],
  ["characters/deeper/ash.md", undefined],
  [".trash/characters/ash.md", undefined],
  ["characters/.draft.md", undefined],
  ["languages/elvish/vocabulary/star.md", "vocabulary"],
  ["relationships/a.yaml", "edge"],
  ["relationships/types.yaml", undefined],
  ["calendars/moon.yml", undefined],
  ["_schemas/ship.yaml", "schema"],
  ["_enums/moods.yaml", "enum_list"],
])("%s holds an object of the family %s", (path, kind) => {
  expect(identityFamilyOf(path, folders)?.kind).toBe(kind);
});

test("every family's live objects hold their identity; copies in the Bin and damaged files do not", async () => {
  const root = await mkdtemp(join(tmpdir(), "tavro-identity-"));
  const yaml = `id: x\nobject_uid: ${uid}\n`;
  // Six files but five objects, as the copy under `.trash` is not live. `mention.md` has the uid
  // only in its body, and the open bracket in `damaged.md` spoils the whole front matter, uid
  // included. That leaves three identified.
  const files = {
    "characters/ash.md": `---\n${yaml}---\n`,
    "characters/mention.md": `---\nid: y\n---\n${uid}`,
    "characters/damaged.md": `---\n${yaml}a: [\n---\n`,
    "languages/elvish/vocabulary/star.md": `---\n${yaml}---\n`,
    "calendars/moon.yaml": yaml,
    ".trash/characters/oak.md": `---\n${yaml}---\n`,
  };
  for (const [path, text] of Object.entries(files)) {
    await mkdir(dirname(join(root, path)), { recursive: true });
    await writeFile(join(root, path), text);
  }
  const occupancy = await buildObjectIdentityOccupancy(root, folders);
  const holders = [
    { relativePath: "calendars/moon.yaml", kind: "calendar" },
    { relativePath: "characters/ash.md", kind: "entry" },
    { relativePath: "languages/elvish/vocabulary/star.md", kind: "vocabulary" },
  ];
  expect(occupancy.holdersOf(uid)).toEqual(holders);
  expect(occupancy.report).toEqual({
    totalObjects: 5,
    identified: 3,
    collisions: [{ objectUid: uid, holders, crossKind: true }],
    scanProblems: [],
  });
  // Listing this path fails with ENOTDIR. It has to be reported and not taken for an empty folder,
  // because a proof refuses as soon as there is one scan problem.
  await writeFile(join(root, "_schemas"), "a file where a folder should be");
  const { report } = await buildObjectIdentityOccupancy(root, folders);
  expect(report.scanProblems).toEqual([{ kind: "schema", folder: "_schemas", reason: "ENOTDIR" }]);
  await rm(root, { recursive: true });
});

test("a closed folder leaves identities unproved only where objects may lie in it", async () => {
  const root = await mkdtemp(join(tmpdir(), "tavro-identity-"));
  // Three folders are reported as closed and no file is found. Only `characters` is in the folder
  // map, so the other two cannot hide an entry and must not block proofs.
  const listing = vi.spyOn(markdownFiles, "listMarkdownFiles").mockImplementation(async (_root, report) => {
    for (const folder of ["lost+found", "images/old", "characters"]) report!(join(root, folder), "EACCES");
    return [];
  });
  const { report } = await buildObjectIdentityOccupancy(root, folders);
  listing.mockRestore();
  await rm(root, { recursive: true });
  expect(report.scanProblems.map(({ folder }) => folder)).toEqual(["characters"]);
});

/**
 * Answers the same for whatever uid is asked. Two or more paths also need a collision in the
 * report, since the proof finds duplicates there before it asks `holdersOf`.
 */
function occupancyWith(paths: string[], reservation?: string): IdentityOccupancy {
  const holders = paths.map((relativePath) => ({ relativePath, kind: "entry" as const }));
  const collisions = paths.length > 1 ? [{ objectUid: uid, holders, crossKind: false }] : [];
  return {
    report: { totalObjects: paths.length, identified: paths.length, collisions, scanProblems: [] },
    holdersOf: () => holders,
    withoutIdentity: [],
    reservedBy: () =>
      reservation ? { tombstoneUid: reservation, originalPath: "characters/old.md" } : undefined,
  };
}

/**
 * The backslash is deliberate: the holders are written with slashes, so the rows with `own` work
 * only if both paths are normalized before they are compared.
 */
const target = (operation: OccupancyTarget["operation"]): OccupancyTarget => ({
  objectUid: uid,
  relativePath: "characters\\ash.md",
  kind: "entry",
  operation,
  ...(operation === "restore" && { tombstoneUid: "mine" }),
});
const own = ["characters/ash.md"];
const others = ["characters/oak.md"];

// An update is settled before the reservation is looked up, so `another` does not matter to it.
// With two holders the collision check refuses first, even though one of them is the target
// itself.
test.each<
  [
    operation: OccupancyTarget["operation"],
    holders: string[],
    reservation: string | undefined,
    outcome: string,
  ]
>([
  ["create", [], undefined, "ok"],
  ["create", [], "mine", "tombstoned"],
  ["create", own, undefined, "create-slot-holds-uid"],
  ["create", others, undefined, "held-by-other"],
  ["restore", [], "mine", "ok"],
  ["restore", [], "another", "restore-not-reserved"],
  ["restore", [], undefined, "restore-not-reserved"],
  ["restore", others, "mine", "held-by-other"],
  ["update", own, "another", "ok"],
  ["update", [], undefined, "update-not-found"],
  ["update", [...own, ...others], undefined, "not-unique"],
])("a %s whose identity is held by %j and reserved by %s: %s", (operation, holders, reservation, outcome) => {
  const proof = proveIdentityOccupancy(occupancyWith(holders, reservation), [target(operation)]);
  const found = proof.ok ? "ok" : proof.kind === "occupied" ? proof.conflict : proof.kind;
  expect(found).toBe(outcome);
});

test("one intent cannot give two objects the same identity", () => {
  // With no holders either create would pass alone. The second is refused because an earlier
  // target has its uid, so the message names the first path as holder, then the second, each
  // spelled as it was given.
  const twin = { ...target("create"), relativePath: "characters/twin.md" };
  const proof = proveIdentityOccupancy(occupancyWith([]), [target("create"), twin]);
  if (proof.ok || proof.kind !== "occupied") throw new Error("not refused");
  expect(describeOccupancyConflict(proof)).toBe(
    `object_uid ${uid} would be written to both characters\\ash.md (entry) and characters/twin.md by this one intent. Nothing was written`,
  );
});
