/*
 * Runs the migration against a real temporary world folder and reads the disk to see what came of
 * it. A test writes files, takes a plan fingerprint from `check`, hands it to `run` and looks at
 * the result, the texts and the recorded level. The fingerprint has to be taken after the last
 * write that is meant to be approved, or the run refuses. `root` and `knownAt` are shared by the
 * helpers and set anew before each test. The last test leaves this folder aside and has scenarios
 * killed step by step instead.
 */
import { execFileSync } from "node:child_process";
import { mkdir, mkdtemp, readdir, readFile, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { fileURLToPath } from "node:url";

import { afterEach, beforeEach, expect, test } from "vitest";

import { killAtEveryStep } from "../../test/kill/kill-at-every-step.ts";
import { loadManifest } from "../world/world-manifest.ts";
import { BACKUP_PREFIX, runEntryIdentityMigration } from "./identity-migration.ts";
import { preflightEntryIdentityMigration } from "./identity-preflight.ts";

/**
 * Only `characters` is an entry folder here. Relationships and enums need no line in this map,
 * since their folders are fixed.
 */
const folders = { characters: "character" };
const worldUid = "3f0c8c1e-5d0b-4a0a-9d53-0f6f4f1f6a10";
const uid = "0b9f5f0e-1c2d-4e3f-8a4b-5c6d7e8f9a0b";
/**
 * Without an `identity_migration` line the world counts as level 0, which is what the tests expect
 * after a run that could not complete.
 */
const manifest = `world_uid: ${worldUid}\nmanifest_version: 1\n`;

let root: string;
/**
 * While this is undefined no location is on record for the world. A path other than `root` makes
 * the world look like a second copy.
 */
let knownAt: string | undefined;
const locations = {
  getWorldLocation: () => Promise.resolve(knownAt ? { world_uid: worldUid, path: knownAt } : undefined),
};

beforeEach(async () => {
  knownAt = undefined;
  root = await mkdtemp(join(tmpdir(), "tavro-migration-"));
  await write("_world/world.yaml", manifest);
});
afterEach(() => rm(root, { recursive: true, force: true }));

async function write(path: string, text: string): Promise<void> {
  await mkdir(dirname(join(root, path)), { recursive: true });
  await writeFile(join(root, path), text);
}
const read = (path: string) => readFile(join(root, path), "utf8");
const check = () => preflightEntryIdentityMigration(root, folders, locations);
const run = (plan: string) => runEntryIdentityMigration(root, folders, plan, { locations });
/**
 * A manifest that does not load gives its state in place of a number, so a failed assertion shows
 * what was wrong with it.
 */
const levelNow = async () => {
  const load = await loadManifest(root);
  return load.state === "valid" ? load.manifest.identity_migration : load.state;
};

test("a run gives every object one line, keeps a backup, records completion and commits just that", async () => {
  // The commit needs a repository, and git refuses to commit without a name and an email, which
  // the machine running the test may not have set.
  execFileSync("git", ["init", "-q"], { cwd: root });
  execFileSync("git", ["config", "user.email", "a@b.c"], { cwd: root });
  execFileSync("git", ["config", "user.name", "A"], { cwd: root });
  const before = { "characters/ash.md": "---\nid: ash\n---\nAsh.\n", "_enums/moods.yaml": "id: moods\n" };
  for (const [path, text] of Object.entries(before)) await write(path, text);
  await write("notes.txt", "not ours");

  const result = await run((await check()).planFingerprint);

  expect(result).toMatchObject({ ok: true, message: "2 objects given an identity.", markerAdvanced: true });
  expect(result.reason).toBeUndefined();
  expect(result.git).toMatchObject({ committed: true });
  const committed = execFileSync("git", ["show", "--name-only", "--format=%s"], {
    cwd: root,
    encoding: "utf8",
  });
  // The subject comes first, then the paths in git's sorted order. The manifest is in the same
  // commit as the objects, and `notes.txt` is absent although it lies untracked in the same
  // folder.
  expect(committed.trim().split(/\n+/)).toEqual([
    "Assign stable object identities",
    "_enums/moods.yaml",
    "_world/world.yaml",
    "characters/ash.md",
  ]);
  for (const { relativePath, objectUid } of result.migrated) {
    const old = before[relativePath as keyof typeof before];
    // With its one line taken out again, the file must equal the old text exactly, so any other
    // change to spacing or order would show here.
    expect((await read(relativePath)).replace(`object_uid: ${objectUid}\n`, "")).toBe(old);
    expect(await readFile(join(result.backupPath!, relativePath), "utf8")).toBe(old);
  }
  expect(await levelNow()).toBe(2);
  expect(await run((await check()).planFingerprint)).toMatchObject({ ok: true, reason: "already-complete" });
});

test("the same file gets the same identity on each computer, and another one while something here has it", async () => {
  const note = "---\nid: untitled\n---\n";
  // Puts the bare note back each time, so path and content are the same for every run. That also
  // removes the identity from the only file that held it, which leaves it free for the second run.
  const migrate = async () => {
    await write("characters/untitled.md", note);
    return (await run((await check()).planFingerprint)).migrated[0]?.objectUid;
  };
  const first = await migrate();
  expect(await migrate()).toBe(first);
  // Another program renames it, and makes the next note from the same template.
  await write("characters/oak.md", await read("characters/untitled.md"));
  // `oak.md` now holds the first identity, so the one derived for `untitled.md` is taken and a
  // fresh one has to be generated.
  expect(await migrate()).toBeDefined();
  expect(await read("characters/untitled.md")).not.toContain(first);
});

test("a run does nothing but what was approved", async () => {
  await write("characters/ash.md", "---\nid: ash\n---\n");
  const { planFingerprint } = await check();
  // This file comes after the fingerprint, so the plan made inside the run differs from the
  // approved one. The refusal must come before the backup, hence no backup folder below.
  await write("characters/oak.md", "---\nid: oak\n---\n");
  expect(await run(planFingerprint)).toMatchObject({ ok: false, reason: "plan-changed", migrated: [] });
  expect((await readdir(root)).filter((name) => name.startsWith(BACKUP_PREFIX))).toEqual([]);

  knownAt = tmpdir();
  const elsewhere = await check();
  expect(elsewhere.eligibility).toMatchObject({ reason: "duplicate-location", otherPath: tmpdir() });
  // The fingerprint is fresh this time, so the refusal comes from the eligibility and not from the
  // comparison of plans.
  expect(await run(elsewhere.planFingerprint)).toMatchObject({ ok: false, reason: "not-eligible" });
  expect(await read("characters/oak.md")).toBe("---\nid: oak\n---\n");
});

test("objects that cannot take an identity are named beforehand and do not hold up the others", async () => {
  await write("characters/ash.md", "---\nid: ash\n---\n");
  // Four ways to be blocked: YAML that does not parse, no frontmatter at all, a document closed by
  // `...`, and an identity that is a number.
  await write("characters/broken.md", "---\nid: [\n---\n");
  await write("characters/plain.md", "Only words.\n");
  await write("relationships/ended.yaml", "id: ended\n...\n");
  await write("relationships/odd.yaml", "id: odd\nobject_uid: 12\n");
  const plan = await check();
  expect(plan.toMigrate.map(({ relativePath }) => relativePath)).toEqual(["characters/ash.md"]);
  expect(plan.blockers.map(({ relativePath, state }) => [relativePath, state])).toEqual([
    ["characters/broken.md", "unparseable"],
    ["characters/plain.md", "no-frontmatter"],
    ["relationships/ended.yaml", "unparseable"],
    ["relationships/odd.yaml", "malformed"],
  ]);
  expect(await run(plan.planFingerprint)).toMatchObject({
    ok: true,
    reason: "incomplete",
    message: "1 object given an identity; 4 need attention before this world is complete.",
    markerAdvanced: false,
  });
  expect(await levelNow()).toBe(0);
  // The first run wrote one object and was `ok`. Now nothing is left to write and four blockers
  // remain, so this run achieves nothing and is not.
  expect(await run((await check()).planFingerprint)).toMatchObject({ ok: false, reason: "incomplete" });
});

test("what another program saves during the run stays as it saved it", async () => {
  await write("characters/ash.md", "---\nid: ash\n---\n");
  await write("characters/oak.md", "---\nid: oak\n---\n");
  const { planFingerprint } = await check();
  // Counts within the run only, because `check` asks the other `locations`. The first question
  // comes from the plan, the second from the completion check.
  let questions = 0;
  const meddling = {
    async getWorldLocation() {
      questions += 1;
      // The last check, when every file has its new text in memory.
      if (questions === 2) await write("characters/ash.md", "---\nid: ash\n---\nNew words.\n");
      return undefined;
    },
  };
  const result = await runEntryIdentityMigration(root, folders, planFingerprint, { locations: meddling });
  expect(result).toMatchObject({
    ok: true,
    reason: "incomplete",
    message: "1 object given an identity; 1 skipped because it changed while migration was running.",
    migrated: [{ relativePath: "characters/oak.md" }],
    skippedStale: ["characters/ash.md"],
  });
  // The landing finds other bytes than those it was to replace, leaves the file out and lands
  // `oak.md` alone in a second pass.
  expect(await read("characters/ash.md")).toBe("---\nid: ash\n---\nNew words.\n");
  expect(await levelNow()).toBe(0);
});

test("a world whose objects all have identities is only marked complete, and repaired later without a mark", async () => {
  await write("characters/ash.md", `---\nid: ash\nobject_uid: ${uid}\n---\n`);
  expect(await run((await check()).planFingerprint)).toMatchObject({
    ok: true,
    reason: "nothing-to-migrate",
    markerAdvanced: true,
  });
  // The world is at level 2 already, so this run writes the object but no manifest. It still
  // counts as complete and gives no reason.
  await write("characters/old.md", "---\nid: old\n---\n");
  const repaired = await run((await check()).planFingerprint);
  expect(repaired).toMatchObject({
    ok: true,
    markerAdvanced: false,
    migrated: [{ relativePath: "characters/old.md" }],
  });
  expect(repaired.reason).toBeUndefined();
  expect(await levelNow()).toBe(2);
});

test("whenever the process dies, either every object has its identity or none has", async () => {
  const scenarios = fileURLToPath(new URL("../../test/kill/identity-scenarios.ts", import.meta.url));
  const findings = await killAtEveryStep(scenarios, "giveIdentities");
  expect(findings.filter(({ state, promiseKept }) => state === "mixture" || !promiseKept)).toEqual([]);
  // Both outcomes have to occur. If every kill fell before the landing, the assertion above would
  // pass without having tested it.
  expect(new Set(findings.map(({ state }) => state))).toEqual(new Set(["old", "new"]));
});
