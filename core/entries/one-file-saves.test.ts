/*
 * Runs saves of small one-object files, mostly pick lists, in a temporary world with an empty
 * _enums folder. Small helpers build a list, wrap it in a member and gather members into an
 * intent, so that a test states just what differs. A token is the hash of a file's text: a save
 * names the one it expects to find and answers with the one it left. Refusals are checked twice,
 * by the answer and by what lies on disk afterwards. Saves through upsertEnumList report a refusal
 * by throwing, where persistOneFileIntent returns it.
 */
import { mkdir, mkdtemp, readdir, readFile, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import path from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { EnumList, OneFileIntentMember, OneFileIntentRequest } from "../../common/one-file.ts";
import { entryByteHash } from "../disk/byte-token.ts";
import { yamlCompat } from "../../common/yaml.ts";
import { OneFileIntentRefused, persistOneFileIntent } from "./one-file-saves.ts";
import { listWithTokens } from "../saving/one-file-intent.ts";
import { InvalidEnumListIdError, prepareEnumListBytes, listEnumLists } from "../formats/pick-list-format.ts";
import { upsertEnumList } from "../schemas/pick-list-save.ts";

let world: string;
beforeEach(async () => {
  world = await mkdtemp(path.join(tmpdir(), "one-file-"));
  await mkdir(path.join(world, "_enums"));
});
afterEach(async () => {
  // One test silences console.warn; without this the spy would stay in place for the tests after
  // it.
  vi.restoreAllMocks();
  await rm(world, { recursive: true, force: true });
});

const COLOURS = "_enums/colours.yaml";
const at = (relativePath: string): string => path.join(world, relativePath);
/**
 * Takes a Buffer as well, so that a test can write bytes that are not UTF-8.
 */
const put = (relativePath: string, content: string | Buffer): Promise<void> =>
  writeFile(at(relativePath), content);
const text = (relativePath: string): Promise<string> => readFile(at(relativePath), "utf8");

/**
 * The id of a value is made from its text: list("a", "red") holds v_red. Giving the same text
 * twice would repeat an id, and the reader skips such a list as a wrong shape.
 */
function list(id: string, ...values: string[]): EnumList {
  const stamp = "2024-05-01T10:00:00.000Z";
  return {
    id,
    name: id,
    values: values.map((value) => ({ id: `v_${value}`, value })),
    created_at: stamp,
    updated_at: stamp,
  };
}

/**
 * By default an authored member without a token, which is accepted only when it is saved alone.
 * `more` is spread last and can replace any field, so a test can break one thing at a time.
 */
function member(id: string, more: Partial<OneFileIntentMember> = {}): OneFileIntentMember {
  return {
    writer: "enum_list",
    address: { kind: "enum_list", id },
    data: list(id, "red"),
    derivation: "authored",
    ...more,
  };
}

function intent(...members: OneFileIntentMember[]): OneFileIntentRequest {
  return { intent: "Save pick lists", subsystem: "test", members };
}

test("several objects land together and answer the tokens of what is on disk", async () => {
  await put(COLOURS, prepareEnumListBytes(list("colours", "red"), null));
  // The tokens are awaited before the save begins, so `expected` is the hash of the red list. The
  // second member is generated and names index 0, the member before it, as its cause.
  const outcome = await persistOneFileIntent(
    world,
    intent(
      member("colours", { expected: entryByteHash(await text(COLOURS)), data: list("colours", "blue") }),
      member("moods", { expected: "absent", derivation: "generated", causedByIndex: 0 }),
    ),
  );
  // These hashes are read after the save, so they prove that the answered tokens fit the new
  // files. The results keep the order of the members, and `created` is false for the list that was
  // replaced.
  expect(outcome).toEqual({
    ok: true,
    status: "saved",
    results: [
      {
        kind: "enum_list",
        id: "colours",
        relativePath: COLOURS,
        token: entryByteHash(await text(COLOURS)),
        created: false,
      },
      {
        kind: "enum_list",
        id: "moods",
        relativePath: "_enums/moods.yaml",
        token: entryByteHash(await text("_enums/moods.yaml")),
        created: true,
      },
    ],
  });
  // A lone save without a token replaces what is there.
  const blind = member("moods", { data: list("moods", "grey") });
  expect(await persistOneFileIntent(world, intent(blind))).toMatchObject({ ok: true });
  // Read back from disk: colours went from red to blue in the first save, and moods from red to
  // grey in the blind one.
  expect((await listEnumLists(world)).map(({ values }) => values[0]?.value)).toEqual(["blue", "grey"]);
});

// The columns are the name of the case, the content on disk (null for no file), what differs in
// the member, the status and a part of the message.
test.each<[string, string | Buffer | null, Partial<OneFileIntentMember>, string, string]>([
  [
    "changed meanwhile",
    "id: x",
    { expected: "0".repeat(64) },
    "editor-stale",
    "changed on disk since this edit",
  ],
  ["gone meanwhile", null, { expected: "0".repeat(64) }, "editor-stale", "saving now would resurrect it"],
  ["already there", "id: x", { expected: "absent" }, "target-exists", "without overwriting another object"],
  [
    "not UTF-8",
    Buffer.from("name: caf\xe9", "latin1"),
    {},
    "unreadable-target",
    "Tavro could not read _enums/colours",
  ],
  ["no pick list", "- a\n", {}, "unpreparable", "could not be read as a pick list"],
  ["saved under another id", null, { data: list("moods") }, "invalid-intent", "(moods) is not the id"],
  [
    "given a weight of nothing",
    null,
    { data: { ...list("colours"), values: [{ id: "v", value: "Red", weight: 0 }] } },
    "unpreparable",
    "must be a number above 0. Nothing was written.",
  ],
  ["an empty payload", null, { data: null }, "invalid-intent", "'colours' carries no object to save"],
])(
  "a file that is %s refuses the whole save and stays as it is",
  async (_, content, more, status, sentence) => {
    if (content !== null) await put(COLOURS, content);
    const fine = member("moods", { expected: "absent" });
    // A bad member with a token goes second, behind a good one, so the answer must name member 1
    // and the good one must not land either. A bad member without a token goes alone as member 0,
    // because an intent with several members would be refused for the missing token instead.
    const outcome = await persistOneFileIntent(
      world,
      more.expected ? intent(fine, member("colours", more)) : intent(member("colours", more)),
    );
    expect(outcome).toEqual({
      ok: false,
      status,
      error: expect.stringContaining(sentence),
      member: more.expected ? 1 : 0,
    });
    // A moods.yaml in this folder would mean that half of an intent had landed.
    expect(await readdir(at("_enums"))).toEqual(content === null ? [] : ["colours.yaml"]);
    // Compared as bytes, because the Latin-1 row cannot be read as UTF-8 without changing it.
    expect(content === null || (await readFile(at(COLOURS))).equals(Buffer.from(content))).toBe(true);
  },
);

// The number in a message is the index of the member at fault. A generated member at index 0 can
// name no earlier one, so its cause 0 would be itself. The toString row uses a name that plain
// objects inherit, so a bare lookup by writer name would find something there.
test.each<[OneFileIntentMember[], string]>([
  [[], "an intent carries at least one member"],
  [[member("a"), member("b")], "member 0: every member of a cross-family intent must carry the token"],
  [
    [member("a", { expected: "x" }), member("a", { expected: "x" })],
    "member 1: _enums/a.yaml is named twice",
  ],
  [
    [member("a", { derivation: "generated", causedByIndex: 0 })],
    "member 0: a generated member must name an EARLIER",
  ],
  [[member("a", { causedByIndex: 0 })], "member 0: only a generated member names a cause"],
  [[member("a", { writer: "schema" })], "member 0: the schema writer does not write 'enum_list' objects"],
  [[member("a", { writer: "toString" as "schema" })], "member 0: 'toString' is not a one-file writer"],
  [[member("../a")], "member 0: '../a' is not a usable object id"],
  [[member("a", { expected: "" })], "member 0: every member of a cross-family intent must carry the token"],
])("an intent that makes no sense is refused before anything is read (%#)", async (members, error) => {
  expect(await persistOneFileIntent(world, intent(...members))).toMatchObject({
    ok: false,
    status: "invalid-intent",
    error: expect.stringContaining(error),
  });
});

test("a kind that has no writer is refused, never written some other way", async () => {
  // Writer and address agree, so the request itself is sound. It is refused as unpreparable, while
  // a writer name that is not known gives invalid-intent.
  const edge = member("e1", { writer: "edge", address: { kind: "edge", id: "e1" }, data: { id: "e1" } });
  expect(await persistOneFileIntent(world, intent(edge))).toMatchObject({
    ok: false,
    status: "unpreparable",
  });
  expect(await readdir(world)).toEqual(["_enums"]);
});

test("an unfinished earlier save and a world with a history refuse every save", async () => {
  await put(".halvek-recovery-x.json", "{}");
  expect(await persistOneFileIntent(world, intent(member("a")))).toMatchObject({
    status: "recovery-pending",
  });
  // Removed before the second half, so that the next refusal can only come from the history.
  await rm(at(".halvek-recovery-x.json"));
  await mkdir(at(".halvek/w"), { recursive: true });
  await put(".halvek/w/revision-state.json", "{}");
  expect(await persistOneFileIntent(world, intent(member("a")))).toMatchObject({
    status: "lineage-active-fenced",
  });
  // Both refusals must come before the new list is written.
  expect(await readdir(at("_enums"))).toEqual([]);
});

test("a list counts only when nothing changed while it was read", async () => {
  await put(COLOURS, "one");
  const items = [{ id: "colours" }];
  let reads = 0;
  // The first two reads change the file behind the reader's back, to "version 1" and "version 2".
  // The third leaves it alone, so that attempt counts and the token is the hash of "version 2".
  const settling = async () => {
    if (++reads < 3) await put(COLOURS, `version ${reads}`);
    return items;
  };
  expect(await listWithTokens(world, "enum_list", settling)).toEqual({
    items,
    tokens: { colours: entryByteHash("version 2") },
  });
  // The counter runs on from the first half, so each read leaves a text that was not there before.
  // No attempt can settle, and the call must give up instead of returning items with tokens that
  // may not belong to them.
  const restless = async () => {
    await put(COLOURS, `version ${++reads}`);
    return items;
  };
  await expect(listWithTokens(world, "enum_list", restless)).rejects.toThrow("the folder kept changing");
});

// ---- Pick lists --------------------------------------------------------------------------------------------

test("a pick list keeps its identity and what a newer version wrote", async () => {
  // Holds values that the reader converts, such as the number 12 and an unquoted time, beside
  // shade_of and hue, which it leaves out of its result.
  await put(
    COLOURS,
    `id: colours
object_uid: kept as it is
name: Colours
description: null
shade_of: grey
values:
  - { id: v_1, value: 12, hue: 0 }
  - { id: v_2, value: Blue, hue: 240, weight: 1 }
  - { id: v_3, value: Green, hue: 120 }
created_at: 2024-05-01T10:00:00Z
updated_at: '2024-05-01'
`,
  );
  const [colours] = await listEnumLists(world);
  // The number 12 arrives as text, the null description is gone, and the unquoted time is written
  // out with milliseconds. The quoted date was text already and stays as it was.
  expect(colours).toEqual({
    id: "colours",
    object_uid: "kept as it is",
    name: "Colours",
    values: [
      { id: "v_1", value: "12" },
      { id: "v_2", value: "Blue", weight: 1 },
      { id: "v_3", value: "Green" },
    ],
    created_at: "2024-05-01T10:00:00.000Z",
    updated_at: "2024-05-01",
  });

  const { values, ...rest } = colours as EnumList;
  // Swaps the first two values, drops v_3 and tries to bring in another identity.
  const edited = { ...rest, object_uid: "another", description: "Mine", values: [values[1]!, values[0]!] };
  await upsertEnumList(world, edited, entryByteHash(await text(COLOURS)));
  const saved = yamlCompat.load(await text(COLOURS));
  // What the reader left out must still be in the file after the save. Each hue follows its value
  // and not its position: v_2 keeps 240 although it now comes first. The identity is the one on
  // disk, not the one in the edit, and updated_at is renewed, as the old date has no Z at its end.
  expect(saved).toEqual({
    id: "colours",
    object_uid: "kept as it is",
    name: "Colours",
    description: "Mine",
    shade_of: "grey",
    values: [
      { id: "v_2", value: "Blue", hue: 240, weight: 1 },
      { id: "v_1", value: "12", hue: 0 },
    ],
    created_at: "2024-05-01T10:00:00.000Z",
    updated_at: expect.stringMatching(/^20.*Z$/),
  });
});

test("a new pick list gets an identity, a legacy one stays without", () => {
  // Null stands for no existing file. The identity in the data is not taken over: the pattern
  // wants 36 hex digits and dashes, which "copied" does not fit.
  const created = prepareEnumListBytes({ ...list("a"), object_uid: "copied" }, null);
  expect(created).toMatch(/^id: a\nobject_uid: [0-9a-f-]{36}\nname: a\nvalues: \[\]\n/);
  // Without that line the text stands for a file that has no identity, and saving over it must not
  // add one.
  const legacy = created.replace(/object_uid.*\n/, "");
  expect(prepareEnumListBytes(list("a"), legacy)).not.toContain("object_uid");
});

test("lists that cannot be read are named in the log and skipped", async () => {
  // Keeps the warnings out of the test output and records them for the comparison below.
  const warn = vi.spyOn(console, "warn").mockImplementation(() => {});
  const file = (id: string, name: string, value: string): string =>
    `id: ${id}\nname: ${name}\nvalues: [${value}]\ncreated_at: 2024-05-01\nupdated_at: 2024-05-01\n`;
  await put("_enums/b.yaml", file("b", "beta", ""));
  await put("_enums/a.yaml", file("a", "Alpha", ""));
  // The quotation marks make this weight a text, and it is refused, not converted as a number in
  // `value` would be.
  await put("_enums/heavy.yaml", file("heavy", "x", '{ id: v_1, value: Red, weight: "2" }'));
  // Both values carry the id v, which is enough to make the shape wrong.
  await put("_enums/twice.yaml", file("twice", "x", "{ id: v, value: a }, { id: v, value: b }"));
  await put("_enums/moved.yaml", file("other", "x", ""));
  // A hidden file and one ending in .yml are passed over in silence: neither has a warning in the
  // list below.
  await put("_enums/.hidden.yaml", "");
  await put("_enums/c.yml", "");
  expect((await listEnumLists(world)).map(({ name }) => name)).toEqual(["Alpha", "beta"]);
  // Sorted, so that the order in which the files are read does not matter.
  expect(warn.mock.calls.map(([message]) => message as string).sort()).toEqual([
    '[devadidov] enum lists: id "other" does not match filename (moved.yaml); skipping',
    '[devadidov] enum lists: wrong shape (the value “Red” has the weight "2"; a weight must be a number above 0); skipping (heavy.yaml)',
    "[devadidov] enum lists: wrong shape; skipping (twice.yaml)",
  ]);
});

test("a refused pick list is thrown in its own words", async () => {
  await expect(upsertEnumList(world, list("_x"))).rejects.toThrow(InvalidEnumListIdError);
  const weightless = { ...list("a"), values: [{ id: "v", value: "Red", weight: 0 }] };
  await expect(upsertEnumList(world, weightless)).rejects.toThrow(
    'pick list "a": the value “Red” has the weight 0; a weight must be a number above 0. Nothing was saved.',
  );
  // Valid YAML, but a sequence at the top. Even a save without a token, which may replace a pick
  // list, must not replace this.
  await put(COLOURS, "- a\n");
  await expect(upsertEnumList(world, list("colours"))).rejects.toThrow(
    /^pick list "colours": the existing file/,
  );
  // This token does not fit the file, so the save is refused with the general error class.
  await expect(upsertEnumList(world, list("colours"), "0")).rejects.toThrow(OneFileIntentRefused);
  expect(await text(COLOURS)).toBe("- a\n");
});
