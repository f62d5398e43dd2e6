/*
 * Tests the steps that turn an accepted plan into files, against small worlds written to disk. One
 * table judges single writes by the status that comes back, and others run whole preparations
 * through `writesOf` to look at the frontmatter about to be written. The last table plans one
 * proposed picture against an asset register that already knows its hash. Expectations name just
 * the parts that matter, so most use partial matching.
 */
import { writeFile } from "node:fs/promises";
import { join } from "node:path";

import { expect, test } from "vitest";

import { type Fields, proposedFile, withFields } from "../../../test/made-proposals.ts";
import { worldOnDisk } from "../../../test/world-on-disk.ts";
import { type AcceptanceInHand, prepareAcceptedWritesLocked } from "./accepted-writes.ts";
import { planProposalBinaries, rewriteProposalReferences } from "./proposed-files.ts";
import { checkProposalWrites, collaboratorBinaryProblem, fileReferences } from "./write-checks.ts";

// A row gives a description, whether the entry is new or edited, the fields laid over a bare
// entry, and the status of the expected refusal. A row without a status must pass. Edits are
// refused as `binary-deferred` where a text points at a file the world cannot supply, while the
// new entries are refused as `invalid-create` for what they claim about themselves.
test.each<[string, "new" | "edit", Fields, string?]>([
  [
    "a picture of the world, a web address and prose",
    "edit",
    { a: "images/map.png", b: "https://a.example/b", c: "either / or" },
  ],
  [
    "a picture of the world, however a text writes its name",
    "edit",
    { body: "![](<images/Old map (1).png>) ![](images/Old%20map%20(1).png)" },
  ],
  ["a path that the entry held before", "edit", { moved: "/home/ada/old.png" }],
  ["a pronunciation", "edit", { spoken: "/mɪl/" }],
  ["a picture that the world lacks", "edit", { a: [{ path: "images/none.png" }] }, "binary-deferred"],
  ["a tag", "edit", { body: "<A class=x HREF='attachments/none.txt'>" }, "binary-deferred"],
  ["a data address", "edit", { body: '<img src="data:image/svg+xml,<svg>">' }, "binary-deferred"],
  ["a drive", "edit", { a: String.raw`C:\maps\a.png` }, "binary-deferred"],
  ["a path with a blank", "edit", { body: "![](</home/ada/old map.png>)" }, "binary-deferred"],
  ["a way out behind a blank", "edit", { a: "images/a b/../../../data" }, "binary-deferred"],
  ["a type as an ordinary field", "new", { entry_type: "place", type: "town" }],
  ["another id inside", "new", { id: "other" }, "invalid-create"],
  ["another type inside", "new", { type: null }, "invalid-create"],
  ["an identity", "new", { object_uid: null }, "invalid-create"],
  ["a number that cannot be stored", "new", { size: Infinity }, "invalid-create"],
])("a write with %s", async (_what, kind, fields, status) => {
  // `mill.md` already holds `/home/ada/old.png`, which is why the row that moves this path to
  // another field passes although the path is local.
  await using home = await worldOnDisk({
    "places/mill.md": "---\nold: /home/ada/old.png\n---\n",
    "images/map.png": "",
    "images/Old map (1).png": "",
  });
  // `tower` has no file in this world and `mill` has one, so the id agrees with the expected hash
  // chosen below.
  const entryId = kind === "new" ? "tower" : "mill";
  const member = {
    kind: "plan" as const,
    objectUid: "uid",
    entryType: "place",
    entryId,
    ...withFields({ frontmatter: { id: entryId }, body: "" }, fields),
    expectedByteHash: kind === "new" ? "absent" : "reviewed",
    appliedFields: [],
  };
  expect(await checkProposalWrites(home.world, [member], { place: "places" })).toMatchObject(
    status ? { status } : { ok: true },
  );
});

// A picture missing from the world gives no warning here, although the table above defers the same
// path: the owner might have it. A `file:` address is quoted back in the warning.
test("the collaborator is warned only of what no owner can have", () => {
  expect(collaboratorBinaryProblem({ a: "images/none.png" }, "")).toBeNull();
  expect(collaboratorBinaryProblem({}, "![](<file:///a.png>)")).toContain("(file:///a.png)");
});

/**
 * Builds the least that `prepareAcceptedWritesLocked` reads, hence the cast. With no declared
 * binaries and no source, a member that refers to a proposed file would be refused; the note
 * accepts its write and keeps nothing.
 */
function writesOf(worldRoot: string, member: object) {
  const acceptance = {
    worldRoot,
    verified: {
      plan: { members: [member] },
      served: { binaries: [], offeredFieldsOf: new Map() },
      replacesOwners: false,
      decidedElsewhere: new Map(),
    },
    binaries: null,
    note: { write: async () => {} },
  } as unknown as AcceptanceInHand;
  return prepareAcceptedWritesLocked(acceptance, { place: "places" });
}

test("an accepted day is written as the collaborator wrote it, and the owner's own texts stay", async () => {
  await using home = await worldOnDisk({ "places/mill.md": "---\nid: mill\n---\n" });
  const travelled = "1204-03-15T00:00:00.000Z";
  // `mine` carries the same text as `built` but is missing from `appliedFields`. It must therefore
  // come out as a string, while `built` and the day nested inside `repairs` become dates.
  const member = {
    kind: "plan" as const,
    objectUid: "uid",
    entryType: "place",
    entryId: "mill",
    frontmatter: { id: "mill", built: travelled, repairs: [{ on: travelled }], mine: travelled },
    body: "",
    expectedByteHash: "reviewed",
    appliedFields: ["built", "repairs"],
  };
  const day = new Date("1204-03-15");
  expect(await writesOf(home.world, member)).toMatchObject({
    entries: [{ frontmatter: { id: "mill", built: day, repairs: [{ on: day }], mine: travelled } }],
  });
});

test("a new entry has its fields in the order of its type, whatever order the service kept them in", async () => {
  const place = "id: place\nname: Place\nfolder: places\nsort_order: 1\ncustom: false\nfields:\n";
  const fields = ["type", "region", "climate"].map((id) => `  - { id: ${id}, name: ${id}, type: text }\n`);
  await using home = await worldOnDisk({ "_schemas/place.yaml": place + fields.join("") });
  // The keys stand in alphabetical order, with `climate` first, whereas the schema lists `type`,
  // `region`, `climate`. The hash `absent` makes this a new entry, and schemas are read from disk
  // only when the plan has one.
  const member = {
    kind: "plan" as const,
    objectUid: "uid",
    entryType: "place",
    entryId: "mill",
    frontmatter: {
      climate: "wet",
      entry_type: "place",
      id: "mill",
      name: "Mill",
      region: "north",
      type: "house",
    },
    body: "",
    expectedByteHash: "absent",
    appliedFields: [],
  };
  const writes = await writesOf(home.world, member);
  // `updated` comes last because preparation adds it after the fields have been sorted.
  expect(writes.ok && Object.keys(writes.entries[0]!.frontmatter)).toEqual([
    "id",
    "name",
    "entry_type",
    "type",
    "region",
    "climate",
    "updated",
  ]);
});

test("neither deep nesting nor a long text of half tags stops the search or the rewriting", () => {
  const { reference, declared } = proposedFile("map.png", "");
  // `JSON.parse` makes `__proto__` an ordinary own key, so a rewrite that assigned it on a plain
  // object would lose the value beneath. At 20,000 levels a recursive walk risks exhausting the
  // stack.
  const deep: unknown = JSON.parse(`${'{"__proto__":'.repeat(20_000)}"${reference}"${"}".repeat(20_000)}`);
  const landed = [
    { binaryId: declared.binaryId, relativePath: "images/map.png", assetUid: "uid", deduplicated: false },
  ];
  const { frontmatter, body } = rewriteProposalReferences(
    { frontmatter: { deep }, body: "<a ](".repeat(400_000) },
    landed,
  );
  // Exactly one reference, already rewritten to the landed path, shows that the walk reached the
  // bottom and that the half tags in the body count as none.
  expect(fileReferences(frontmatter, body)).toEqual([{ value: "images/map.png", local: false }]);
});

const map = proposedFile("map.svg", "<svg></svg>");
const KNOWN = "00000000-0000-4000-8000-000000000001";
const REGISTER = `version: 1\nassets:\n  - asset_uid: ${KNOWN}\n    sha256: ${map.declared.sha256}\n    path: images/collaboration/map.svg\n    kind: image\n    imported_at: '2026-01-01T00:00:00.000Z'\n`;
const SECOND = "images/collaboration/map-2.svg";

// A row gives the files on disk, the part of the plan to expect, and the fetched copy where it
// differs from the declared bytes. The register lists the hash in each row but the damaged one, so
// what varies is whether the registered path holds those bytes.
test.each<[string, Record<string, string>, object, string?]>([
  [
    "is used again",
    { "images/collaboration/map.svg": "<svg></svg>" },
    { members: [], landed: [{ assetUid: KNOWN, deduplicated: true }] },
  ],
  [
    "comes back under its identity",
    {},
    {
      members: [
        { relativePath: SECOND },
        { changes: [{ op: "relocate", assetUid: KNOWN }], causedByIndex: 3 },
      ],
    },
  ],
  [
    "is left alone when it holds other bytes",
    { "images/collaboration/map.svg": "other" },
    { members: [{ relativePath: SECOND }, { changes: [{ op: "add" }] }] },
  ],
  [
    "cannot be told from a damaged register",
    { "_world/asset-manifest.yaml": "assets: 7" },
    { status: "asset-manifest-invalid" },
  ],
  ["does not excuse a false copy", {}, { status: "binary-mismatch" }, "<svg> </svg>"],
])("a file that the world knows %s", async (_what, files, plan, copy = "<svg></svg>") => {
  // The row's files are spread last, so the damaged register replaces the good one.
  await using home = await worldOnDisk({ "_world/asset-manifest.yaml": REGISTER, ...files });
  const path = join(home.folder, "copy.bin");
  await writeFile(path, copy);
  // The 3 is the number of entries planned ahead of the files. The first file thus sits at index 3
  // of the whole set, and the register change that follows from it names `causedByIndex: 3`.
  expect(
    await planProposalBinaries(home.world, [map.declared], async () => ({ ok: true, path }), 3),
  ).toMatchObject(plan);
});
