/*
 * Checks the catalogue of relationship types and the edges against a real temporary folder, and
 * the functions that plan their text directly. Before a test runs, a new world folder is made and
 * console.warn is diverted into a list, so a test can demand silence as well as a certain warning.
 * Files that a person or a newer version would have left are written raw through a helper, past
 * the code under test. The tests then compare what the listing answers with what lies on disk,
 * since a refusal must leave both the old text and the folder as they were.
 */
import { mkdir, mkdtemp, readdir, readFile, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import path from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";

import type { RelationshipEdgeDraft, RelationshipType } from "../../common/relationships.ts";
import { entryByteHash } from "../disk/byte-token.ts";
import { withWorldTransaction } from "../disk/world-transaction.ts";
import { prepareRelationshipEdgeBytes } from "../formats/relationship-edge-format.ts";
import { listRelationshipEdges, upsertRelationshipEdge } from "./relationship-edges.ts";
import { MIGRATION_MARKER_FILENAME } from "../formats/relationship-names.ts";
import {
  builtInRelationshipTypes,
  parseRelationshipTypesYaml,
  planRelationshipTypesWrite,
  serialiseRelationshipTypesYaml,
} from "../formats/relationship-type-format.ts";
import { BUNDLED_RELATIONSHIP_TYPES_YAML } from "../formats/built-in-relationship-types.ts";
import { listRelationshipTypesFromDisk } from "./relationship-types.ts";

let world: string;
let warnings: string[];
beforeEach(async () => {
  world = await mkdtemp(path.join(tmpdir(), "relationships-"));
  warnings = [];
  // An Error passed as a later argument ends up in the joined line too, so a test can match the
  // whole warning as one string.
  vi.spyOn(console, "warn").mockImplementation((...words: unknown[]) => void warnings.push(words.join(" ")));
});
afterEach(async () => {
  vi.restoreAllMocks();
  await rm(world, { recursive: true, force: true });
});

/**
 * With an empty name this is the relationships folder itself, which is how the tests list it.
 */
const inFolder = (name: string): string => path.join(world, "relationships", name);
const typesFile = (): Promise<string> => readFile(inFolder("types.yaml"), "utf8");
/**
 * Makes the folder when needed, because several tests put a file there before any code under test
 * has run.
 */
async function put(name: string, text: string): Promise<void> {
  await mkdir(path.dirname(inFolder(name)), { recursive: true });
  await writeFile(inFolder(name), text);
}

/**
 * Every field here is valid, so a case that changes one of them breaks just one rule.
 */
const CUSTOM: RelationshipType = {
  id: "rides",
  label: "Rides",
  default_score: 10,
  colour: "#ABCDEF",
  line_style: "dotted",
  category: "ideological",
  custom: true,
};
/**
 * The cast lets a case hold a value of the wrong type. The serialiser has to write it unchecked,
 * because the refusal is expected from the reader.
 */
const row = (changes: object): string =>
  serialiseRelationshipTypesYaml([{ ...CUSTOM, ...changes } as RelationshipType]);

test("a fresh world gets the 14 built-in types once, however many ask", async () => {
  // Both calls start before either has finished, so they meet in the middle of the first install.
  const answers = await Promise.all([
    listRelationshipTypesFromDisk(world),
    listRelationshipTypesFromDisk(world),
  ]);
  expect(answers[0]).toHaveLength(14);
  expect(answers[1]).toEqual(answers[0]);
  // Taking the type by its place in the list checks the built-in order along with the fields.
  expect(answers[0]![8]).toEqual({
    id: "mentor",
    label: "Mentor",
    default_score: 50,
    inverse_id: "apprentice",
    colour: "#16a34a",
    line_style: "dashed",
    category: "personal",
    custom: false,
  });
  expect(await typesFile()).toBe(BUNDLED_RELATIONSHIP_TYPES_YAML);
  // Just the marker and the catalogue: no temporary file may stay behind.
  expect((await readdir(inFolder(""))).toSorted()).toEqual([MIGRATION_MARKER_FILENAME, "types.yaml"]);
  expect(warnings).toEqual([]);
});

test("a refresh keeps the person's own types and what a newer version wrote into them", async () => {
  // The first row is a built-in type with a changed label, which the refresh sets back; the second
  // is marked custom and has to survive.
  const file = serialiseRelationshipTypesYaml([{ ...builtInRelationshipTypes()[0]!, label: "Mine" }, CUSTOM]);
  // Indented by four spaces, the icon line continues the last row, which is the custom one, while
  // legend is a key of the file itself. The refresh knows neither and must keep both in place.
  await put("types.yaml", `${file}    icon: horse\nlegend: below\n`);
  const types = await listRelationshipTypesFromDisk(world);
  expect(types).toEqual([...builtInRelationshipTypes(), CUSTOM]);
  expect(await typesFile()).toMatch(/custom: true\n {4}icon: horse\nlegend: below\n$/);

  // Without the marker the next listing runs the refresh again, this time over a catalogue whose
  // custom type has taken a built-in id.
  await rm(inFolder(MIGRATION_MARKER_FILENAME));
  const clash = row({ id: "allied" });
  await put("types.yaml", clash);
  expect(await listRelationshipTypesFromDisk(world)).toMatchObject([{ id: "allied", label: "Rides" }]);
  expect(await typesFile()).toBe(clash);
  // No marker is written after a refusal, so the refresh is tried again at the next listing, once
  // the file has been mended.
  expect(await readdir(inFolder(""))).toEqual(["types.yaml"]);
});

test("a refresh leaves a catalogue alone whose characters it cannot keep", async () => {
  // In Latin-1 the ü is the single byte FC, which is not valid UTF-8. Decoded loosely and written
  // back, it would be lost for good.
  const latin1 = Buffer.from(row({ label: "Brüder" }), "latin1");
  await mkdir(path.dirname(inFolder("types.yaml")), { recursive: true });
  await writeFile(inFolder("types.yaml"), latin1);

  await listRelationshipTypesFromDisk(world);
  // Compared as bytes, because decoding both sides could hide the very change this looks for.
  expect(await readFile(inFolder("types.yaml"))).toEqual(latin1);
});

test("a refresh waits for a pack that is adding its types", async () => {
  let listing: Promise<RelationshipType[]> | undefined;
  await withWorldTransaction(world, async () => {
    // Started but not awaited: the refresh needs the lock that this transaction holds, so waiting
    // for it in here would never end.
    listing = listRelationshipTypesFromDisk(world);
    // Gives the refresh time to reach the lock. Had it read the catalogue before taking the lock,
    // it would now hold a state without the pack's type.
    await new Promise((resolve) => setTimeout(resolve, 30));
    await put("types.yaml", row({}));
  });
  // The built-in types come first and the pack's type last, so the refresh read the file after the
  // transaction had ended.
  expect((await listing)?.at(-1)).toEqual(CUSTOM);
});

test("a world that has gone is not created again", async () => {
  await rm(world, { recursive: true });
  // The answer comes from the built-in types in memory, as there is no file to read.
  expect(await listRelationshipTypesFromDisk(world)).toHaveLength(14);
  await expect(readdir(world)).rejects.toThrow("ENOENT");
});

test("the catalogue's reader says what is wrong and where", () => {
  // The messages may be fragments, since toThrow with a string looks for it anywhere in the
  // error's message. Empty text parses to null in YAML, hence the complaint about a mapping.
  const cases: [text: string, message: string][] = [
    ["types: 5", "[types] must be a list"],
    ["", "[<root>] relationship-types YAML must be a mapping"],
    ["types: [{id: [5]}]", "[types[0].id] must be a string"],
    [row({ id: "Rides" }), '[type "Rides" / id] must be lowercase alphanumerics'],
    [row({ label: [5] }), '[type "rides" / label] must be a string'],
    [row({ default_score: 101 }), "must be in range [-100, +100]"],
    [row({ default_score: 50.5 }), "must be an integer"],
    [row({ default_score: "50" }), "must be a number"],
    [row({ colour: "#abc" }), 'hex colour string (e.g. "#16a34a")'],
    [row({ category: "other" }), "must be one of: political, personal, organisational, ideological"],
    [row({ custom: undefined }), '[type "rides" / custom] is required'],
    [row({ inverse_id: "ridden" }), 'references unknown type "ridden"'],
    [serialiseRelationshipTypesYaml([CUSTOM, CUSTOM]), 'duplicate type id "rides"'],
  ];
  for (const [text, message] of cases) expect(() => parseRelationshipTypesYaml(text)).toThrow(message);

  // A type may be its own inverse. Here x names rides, but rides names nothing back, which is
  // worth a warning and no refusal.
  const rows = [
    CUSTOM,
    { ...CUSTOM, id: "self", inverse_id: "self" },
    { ...CUSTOM, id: "x", inverse_id: "rides" },
  ];
  expect(parseRelationshipTypesYaml(serialiseRelationshipTypesYaml(rows))).toEqual(rows);
  // The whole list is compared, so neither the self-inverse type nor the refused cases above may
  // have warned.
  expect(warnings).toEqual([
    '[relationship-types] paired-symmetry mismatch: "x.inverse_id = rides" but "rides.inverse_id = <absent>"',
  ]);
});

test("a pack's types are added, or the save is refused rather than lose anything", () => {
  const rows = [...builtInRelationshipTypes(), CUSTOM];
  const canonical = serialiseRelationshipTypesYaml(rows);
  expect(planRelationshipTypesWrite(BUNDLED_RELATIONSHIP_TYPES_YAML, rows)).toBe(canonical);
  expect(planRelationshipTypesWrite(null, rows)).toBe(canonical);
  // An unknown key inside a row can be carried over with that row.
  expect(planRelationshipTypesWrite(`${row({})}    icon: horse\n`, rows)).toContain("icon: horse");
  // An unknown key beside the list has no row to travel with. The refresh keeps such a key, but
  // this plan refuses the write instead of dropping it.
  expect(() => planRelationshipTypesWrite(`${row({})}legend: 1\n`, rows)).toThrow(
    'relationship types: refusing to write "relationships/types.yaml": the existing file holds more than the type list, and that would be lost. The existing file is unchanged.',
  );
  // The planned text is read back before it is handed out, so a duplicate id is caught here and
  // not at the next listing.
  expect(() => planRelationshipTypesWrite(null, [CUSTOM, CUSTOM])).toThrow("would not read back ([");
});

/**
 * It has no id, so the first save must assign one. Neither ann nor bo has an entry in this world,
 * and the save does not ask for them.
 */
const EDGE: RelationshipEdgeDraft = { from_entry_id: "ann", to_entry_id: "bo", type: "allied", score: 60 };

test("an edge keeps its identity, its first day and what a newer version wrote", async () => {
  // An object_uid that the caller brings for a new edge is replaced by a fresh one, or a copied
  // edge would share its identity. Empty notes are left out of the file.
  const [created] = await upsertRelationshipEdge(world, { ...EDGE, object_uid: "copied", notes: "" });
  expect(created).toMatchObject({ ...EDGE, object_uid: expect.stringMatching(/^[0-9a-f-]{36}$/) as string });
  expect(created!.created_at).toBe(created!.updated_at);
  const name = `${created!.id}.yaml`;
  const text = await readFile(inFolder(name), "utf8");
  expect(text).not.toContain("notes");
  await put(name, `${text}colour: red\n`);

  // The draft lacks object_uid and created_at, which must therefore come from the file. The notes
  // look like a YAML date and still have to come back as a string.
  const changed = { ...EDGE, id: created!.id, score: -5, notes: "2026-01-01" };
  // The token is the hash of the bytes now on disk, the added line included, so this save passes.
  const [saved] = await upsertRelationshipEdge(world, changed, entryByteHash(`${text}colour: red\n`));
  expect(saved).toMatchObject({
    ...changed,
    object_uid: created!.object_uid,
    created_at: created!.created_at,
  });
  expect(await readFile(inFolder(name), "utf8")).toMatch(/updated_at: .*\ncolour: red\n$/);
  // This token belongs to the text before the colour line was added, so the same draft is refused
  // as stale.
  await expect(upsertRelationshipEdge(world, changed, entryByteHash(text))).rejects.toMatchObject({
    status: "editor-stale",
  });
});

test("an edge that the next reader would refuse is never written", async () => {
  const bad = (changes: object): RelationshipEdgeDraft => ({ ...EDGE, id: "e", ...changes });
  // The reserved id has spaces around it to show that it is trimmed before the check; otherwise it
  // would claim the catalogue's own file name.
  const cases: [edge: RelationshipEdgeDraft, message: string][] = [
    [bad({ to_entry_id: undefined }), '[edge "e" / to_entry_id] is required'],
    [bad({ score: "60" }), '[edge "e" / score] must be a finite number'],
    [bad({ score: Number.NaN }), '[edge "e" / score] must be a finite number'],
    [bad({ valid_from: [1204] }), '[edge "e" / valid_from] must be a string'],
    [bad({ id: " types " }), 'id "types" is reserved (collides with the relationships folder layout)'],
  ];
  for (const [edge, message] of cases)
    await expect(upsertRelationshipEdge(world, edge)).rejects.toThrow(message);
  // The refusals come before anything is written, so not even the folder exists.
  await expect(readdir(inFolder(""))).rejects.toThrow("ENOENT");
  // Called directly, without the step that assigns the id, the trailing space is still there and
  // is refused.
  expect(() => prepareRelationshipEdgeBytes(bad({ id: "e " }), null)).toThrow('would be read back as "e"');

  // The score on disk is a string, so the old file does not read. Even a valid edge may not
  // overwrite it, because its contents could not be carried over.
  await put("e.yaml", "id: e\nscore: '60'\n");
  await expect(upsertRelationshipEdge(world, bad({}))).rejects.toThrow("refusing to replace it");
});

test("the listing passes over what is no edge and puts the oldest first", async () => {
  expect(await listRelationshipEdges(world)).toEqual([]);
  const edge = (id: string, created_at: string): string =>
    prepareRelationshipEdgeBytes({ ...EDGE, id, created_at }, null);
  // The names run against the dates: a.yaml is the newer one, so an order by file name would fail.
  await put("a.yaml", edge("a", "2026-02-01T00:00:00.000Z"));
  await put("b.yaml", edge("b", "2026-01-01T00:00:00.000Z"));
  // A readable edge, but the capital extension keeps it out of the listing.
  await put("c.YAML", edge("c", "2026-01-01T00:00:00.000Z"));
  await put("types.yaml", "types: []");
  expect(warnings).toEqual([]);
  await put("d.yaml", "[");
  expect((await listRelationshipEdges(world)).map(({ id }) => id)).toEqual(["b", "a"]);
  // Only the broken file is reported. The catalogue and the capital extension are passed over
  // silently.
  expect(warnings).toEqual([expect.stringContaining("parse failed (d.yaml); skipping:")]);
});
