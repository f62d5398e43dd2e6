/*
 * Runs whole intents against a real folder on disk and compares both the answer and the files that
 * are left. Each test starts from a new world that holds one entry, `events/feast.md`, and most go
 * through `save`, which wraps a few members into an intent. The members declared at the top are
 * shared, and a test spreads one and changes a field to get a faulty variant. The last test calls
 * the planning of removals directly, with a planner of its own.
 */
import { mkdir, mkdtemp, readdir, readFile, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import path from "node:path";
import { afterEach, beforeEach, expect, test } from "vitest";

import { DEFAULT_EVENT_TYPES } from "../../../common/world-settings.ts";
import { sha256OfBytes } from "../../disk/file-content-hash.ts";
import { entryByteHash } from "../../disk/byte-token.ts";
import { persistBuiltCrossFamilyIntent, persistCrossFamilyIntent } from "./cross-family-landing.ts";
import { planRemovalsLocked } from "./cross-family-removals.ts";
import type { CrossFamilyIntent, CrossFamilyMember } from "../../saving/cross-family-types.ts";

const uid = "11111111-1111-4111-8111-111111111111";
/**
 * Its type is the one that `withoutFestivals` takes off the list, so the two members below belong
 * to one action: the type goes, and the entry loses its `type` line.
 */
const feast = `---\nid: feast\nobject_uid: ${uid}\ntype: festival\n---\nThey danced.\n`;
const folders = { event: "events", place: "places" };

let world: string;
beforeEach(async () => {
  world = await mkdtemp(path.join(tmpdir(), "cross-family-"));
  await put("events/feast.md", feast);
});
afterEach(() => rm(world, { recursive: true, force: true }));

async function put(file: string, content: string | Uint8Array): Promise<void> {
  await mkdir(path.dirname(path.join(world, file)), { recursive: true });
  await writeFile(path.join(world, file), content);
}
const textOf = (file: string) => readFile(path.join(world, file), "utf8");

/**
 * Latin-1 turns each byte into one character, so pictures and texts alike can be compared exactly.
 * The keys are relative to the world, which has another folder name in each test.
 */
async function filesOfWorld(): Promise<Record<string, string>> {
  const items = await readdir(world, { recursive: true, withFileTypes: true });
  const files = items.filter((item) => item.isFile()).map((item) => path.join(item.parentPath, item.name));
  const texts = await Promise.all(files.map((file) => readFile(file, "latin1")));
  return Object.fromEntries(files.map((file, index) => [path.relative(world, file), texts[index]!]));
}

const authored = { derivation: "authored" } as const;
const generated = { derivation: "generated", causedByIndex: 0 } as const;
/**
 * A new world has no `event-types.json`, hence the token `absent`. Once a test has saved this
 * member, it must send the hash of the file instead.
 */
const withoutFestivals: CrossFamilyMember = {
  family: "singleton",
  action: { family: "event-types", types: DEFAULT_EVENT_TYPES.filter(({ id }) => id !== "festival") },
  expected: "absent",
  ...authored,
};
const untypedFeast: CrossFamilyMember = {
  family: "entry",
  type: "event",
  id: "feast",
  // An identity that a page sends is never taken over.
  frontmatter: { id: "feast", object_uid: "stolen" },
  body: "They danced.\n",
  expected: entryByteHash(feast),
  ...generated,
};
const edge = (id: string, source: string, target: string): CrossFamilyMember => ({
  family: "one-file",
  writer: "edge",
  address: { kind: "edge", id },
  data: { id, source_id: source, target_id: target, type: "ally", score: 10 },
  expected: "absent",
  ...generated,
});
const intentOf = (...members: CrossFamilyMember[]): CrossFamilyIntent => ({
  intent: "Drop festivals",
  subsystem: "test",
  members,
});
const save = (...members: CrossFamilyMember[]) =>
  persistCrossFamilyIntent(world, intentOf(...members), folders);

test("files of several families land together, each answered in its place", async () => {
  const outcome = await save(withoutFestivals, untypedFeast);
  const list = await textOf("event-types.json");
  expect(outcome).toEqual({
    ok: true,
    status: "saved",
    results: [
      {
        family: "singleton",
        relativePath: "event-types.json",
        token: entryByteHash(list),
        created: true,
        bytes: list,
      },
      {
        family: "entry",
        relativePath: "events/feast.md",
        token: entryByteHash(await textOf("events/feast.md")),
        created: false,
        identity: { state: "present", value: uid },
      },
    ],
  });
  expect(JSON.parse(list)).toHaveLength(9);
  // The `type` line is gone, and the identity is the one from the disk, not the `stolen` one that
  // the member carried.
  expect(await textOf("events/feast.md")).toBe(`---\nid: feast\nobject_uid: ${uid}\n---\nThey danced.\n`);
});

test("an entry takes its identity along to its new file name", async () => {
  const rename: CrossFamilyMember = {
    family: "entry-rename",
    type: "event",
    fromId: "feast",
    toId: "great-feast",
    frontmatter: { id: "great-feast" },
    body: "",
    expected: entryByteHash(feast),
    ...authored,
  };
  // The spelling differs from `great-feast.md` in case only. It must count as taken even on a disk
  // that tells the two apart, or the world could not be moved to one that does not.
  await put("events/Great-Feast.md", "Another system's spelling of the same name.");
  expect(await save(rename)).toMatchObject({ status: "target-exists", member: 0 });

  await rm(path.join(world, "events/Great-Feast.md"));
  expect(await save(rename)).toMatchObject({
    ok: true,
    results: [{ relativePath: "events/great-feast.md", renamedFrom: "events/feast.md", created: true }],
  });
  // The whole world is compared, which shows that the old file is gone. The member's frontmatter
  // has no `object_uid`, so the one here can only come from the old file.
  expect(await filesOfWorld()).toEqual({
    "events/great-feast.md": `---\nid: great-feast\nobject_uid: ${uid}\n---\n`,
  });
});

// Here the old and the new name are equal once in lower case, so the check for taken names must
// not take the entry's own file for another one.
test("a file name that has capitals is no obstacle to itself in lower case", async () => {
  await put("events/Harvest-Home.md", "Sheaves.");
  const renamed = await save({
    family: "entry-rename",
    type: "event",
    fromId: "Harvest-Home",
    toId: "harvest-home",
    frontmatter: { id: "harvest-home" },
    body: "Sheaves.",
    expected: entryByteHash("Sheaves."),
    ...authored,
  });
  expect(renamed).toMatchObject({ ok: true });
  // The names are read from the folder, since on a disk that ignores case a look at either path
  // would find the file.
  expect(Object.keys(await filesOfWorld()).filter((file) => /harvest/i.test(file))).toEqual([
    "events/harvest-home.md",
  ]);
});

/**
 * These bytes are no valid UTF-8, so a copy that went through text would come out changed.
 */
const picture = Buffer.from([0x89, 0x50, 0xff]);
/**
 * Without a `sourcePath` the member carries the bytes itself. Hash and size are those of `picture`
 * either way, so a file at `sourcePath` must hold the same bytes.
 */
const copy = (relativePath: string, sourcePath?: string): CrossFamilyMember => ({
  family: "opaque",
  relativePath,
  ...(sourcePath === undefined ? { sourceBytes: picture } : { sourcePath }),
  contentHash: sha256OfBytes(picture),
  size: picture.length,
  media: "image",
  expected: "absent",
  ...authored,
});

test("a picture lands with its row, decided from what the disk holds inside the locks", async () => {
  await put("elsewhere/inn.png", picture);
  const outcome = await persistBuiltCrossFamilyIntent(
    world,
    async (root) => ({
      ok: true,
      intent: intentOf(copy("images/inn.png", path.join(root, "elsewhere/inn.png")), {
        family: "asset-manifest",
        changes: [
          {
            op: "add",
            record: {
              asset_uid: uid,
              path: "images/inn.png",
              sha256: sha256OfBytes(picture),
              kind: "image",
              imported_at: "2026-01-01T00:00:00.000Z",
            },
          },
        ],
        expected: "absent",
        ...generated,
      }),
    }),
    folders,
  );
  expect(outcome).toMatchObject({ ok: true });
  expect(await readFile(path.join(world, "images/inn.png"))).toEqual(picture);
  expect(await textOf("_world/asset-manifest.yaml")).toContain("path: images/inn.png");

  // A builder may find that there is nothing to do. That is a success with no results, not a
  // refusal.
  const nothing = async () => ({ ok: true, intent: null }) as const;
  expect(await persistBuiltCrossFamilyIntent(world, nothing, folders)).toEqual({
    ok: true,
    status: "saved",
    results: [],
  });
});

// Each row has a name, the members to save and the part of the refusal that matters. Most put a
// faulty member beside a sound one, to show that the sound one is not written either. Sixty-four
// times `f` has the form of a hash but fits no file here.
test.each<[string, CrossFamilyMember[], object]>([
  [
    "an entry changed",
    [withoutFestivals, { ...untypedFeast, expected: "f".repeat(64) }],
    { status: "editor-stale" },
  ],
  [
    "a settings file changed",
    [{ ...withoutFestivals, expected: "f".repeat(64) }, untypedFeast],
    { status: "editor-stale", member: 0 },
  ],
  [
    "a relationship is not one",
    [withoutFestivals, untypedFeast, edge("a", "", "")],
    { status: "unpreparable", member: 2 },
  ],
  [
    "one file would get two contents",
    [withoutFestivals, copy("Event-Types.json")],
    { status: "invalid-intent", member: 1, error: expect.stringContaining("members 0 and 1 both target") },
  ],
  [
    "a file would leave the world",
    [copy("../inn.png")],
    { status: "invalid-intent", error: expect.stringContaining("is not a path inside this world") },
  ],
  [
    "a derived change is of another family",
    [{ ...withoutFestivals, derive: () => ({ family: "variables" }) }],
    { status: "invalid-intent", error: expect.stringContaining("cannot change its family") },
  ],
])("nothing at all is written when %s", async (_, members, refusal) => {
  // The contents are compared too, not just the names, so a file that was overwritten would show
  // as well.
  const before = await filesOfWorld();
  expect(await save(...members)).toMatchObject({ ok: false, ...refusal });
  expect(await filesOfWorld()).toEqual(before);
});

test("a change that changes nothing refuses the intent, and so does an unfinished save", async () => {
  await save(withoutFestivals);
  // With the token of the file as it now is, the member gets past the check for staleness and
  // fails only because the list would stay the same.
  const again = { ...withoutFestivals, expected: entryByteHash(await textOf("event-types.json")) };
  expect(await save(again, untypedFeast)).toMatchObject({
    error: "member 0: event-types.json would not change, and a member of an intent is a real change",
  });

  await put(`.halvek-recovery-${uid}.json`, "{}");
  // A builder that rejects shows that the refusal comes before the build: had it been called, the
  // test would fail with this error.
  const neverRun = () => Promise.reject(new Error("must not be built"));
  expect(await persistBuiltCrossFamilyIntent(world, neverRun, folders)).toMatchObject({
    status: "recovery-pending",
  });
});

test("removals with one key become one item of the Bin, which knows what to attach again", async () => {
  const trashOf = (id: string, label: string, extra?: Record<string, unknown>): CrossFamilyMember => ({
    family: "entry-lifecycle",
    action: "trash",
    type: "place",
    id,
    trashItem: { key: "k", kind: "entry", label, ...(extra && { extra }) },
    expected: "f".repeat(64),
    ...authored,
  });
  const reattach = [
    { type: "event", id: "feast" },
    { type: "event", id: "battle" },
  ];
  const seen: unknown[] = [];
  const feast = { type: "event", id: "feast", frontmatter: {} };
  // Stands for what the earlier planning steps leave behind. The cast lets it hold only the fields
  // needed here.
  const planned = [{ family: "entry", prepared: feast, proposedByteHash: "after" }] as unknown as Parameters<
    typeof planRemovalsLocked
  >[3];
  const intent = intentOf(untypedFeast, trashOf("inn", "The Inn"), trashOf("bar", "A Bar", { reattach }));
  const refusal = await planRemovalsLocked(world, intent, folders, planned, {
    planners: {
      "entry-lifecycle": async (_root, member, { groupOf }) => {
        // Both removals have the key `k`, so the group handed out must be one and the same object
        // for both.
        seen.push(groupOf(member));
        const path = `places/${member.id}.md`;
        return {
          ok: true,
          planned: {
            relativePath: path,
            currentByteHash: member.expected,
            proposedBytes: "",
            proposedByteHash: "absent",
            writes: [],
            report: {},
          },
        };
      },
    },
  });
  // Without a planner for the family the removal is refused. Member 1 is named, the first removal,
  // as the entry at 0 is none.
  expect(await planRemovalsLocked(world, intent, folders, [], { planners: {} })).toMatchObject({
    ok: false,
    status: "unpreparable",
    member: 1,
  });
  expect(refusal).toBeNull();
  // The entry that was there already, and one for each of the two removals.
  expect(planned).toHaveLength(3);
  expect(seen[0]).toBe(seen[1]);
  // The label comes from the first member of the group, while `extra` comes from the second, the
  // only one that has it. `feast` is rewritten by the same intent, so its new hash is noted;
  // `battle` is not, and gets null.
  expect(seen[0]).toEqual({
    uid: expect.any(String),
    kind: "entry",
    label: "The Inn",
    extra: {
      reattach: [
        { ...reattach[0], afterByteHash: "after" },
        { ...reattach[1], afterByteHash: null },
      ],
    },
  });
});
