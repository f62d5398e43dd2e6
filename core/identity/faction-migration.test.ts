/*
 * Runs the faction migration on temporary worlds and compares the files byte for byte with what
 * they were or should become. The first tests follow an approved run and look at what has to
 * survive in the rewritten text. The next ones bring about refusals, failures and stops, and
 * expect every entry to be as before, with at most a backup folder added. The last one kills the
 * process at each step and accepts only the old world or the new one.
 */
import { appendFile, mkdir, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { fileURLToPath } from "node:url";

import { afterEach, expect, test, vi } from "vitest";

import { worldCalls } from "../../common/bridge/world.ts";
import { OWN_WORLD } from "../../test/history-world.ts";
import * as renaming from "../base/patient-rename.ts";
import { registerHistoryChannels } from "../bridge/history-channels.ts";
import { createTestBridge } from "../bridge/registry-testing.ts";
import { bytesIn, temporaryWorld } from "../history/history-testing.ts";
import { runFactionOrganisationMigration } from "./faction-migration.ts";
import { preflightFactionOrganisationMigration } from "./faction-preview.ts";
import { killAtEveryStep } from "../../test/kill/kill-at-every-step.ts";

// The spy on renamePatiently below would otherwise stay in place and make renames fail in later
// tests.
afterEach(() => vi.restoreAllMocks());

const folders = { factions: "faction", characters: "character", places: "place" };
const GUILD = "factions/guild.md";
const ASH = "characters/ash.md";
/**
 * The same membership is told from both sides, so it must become one tenure and not two. The guild
 * ends without a line break and the character with a Windows one, which shows whether the
 * rewriting leaves the bodies alone.
 */
const files = {
  [GUILD]:
    "---\nid: guild\nentry_type: faction\nmembers:\n  - {character: '[[ash]]', role: Cook, rank: 2}\nmotto: Salt\n---\nNo line break",
  [ASH]:
    "---\nid: ash\nfaction_memberships:\n  - {faction: '[[guild]]', role: Cook, rank: 2}\nborn: 2001-02-03\n---\n\nAsh.\r\n",
};
/**
 * Leaves out the backup folders, since a run that fails or stops after copying keeps its backup in
 * the world.
 */
const entriesIn = async (root: string) => {
  const all = Object.entries(await bytesIn(root));
  return Object.fromEntries(all.filter(([path]) => !path.startsWith("_faction-organisation-backup-")));
};

test("the preview writes nothing, and the approved run changes the memberships and nothing else", async () => {
  const { world, read, dataFolder: layoutDir } = await temporaryWorld(files);
  // The two connections here are what the report is later expected to count as preserved.
  await writeFile(join(layoutDir, "faction-guild.json"), '{"connections":[1,2]}');
  const preview = await preflightFactionOrganisationMigration(world, folders, { layoutDir });
  expect(preview.message).toBe("1 tenure across 1 role would be created in 1 faction file.");
  expect(await bytesIn(world)).toEqual(files);

  // The hashes of the preview serve as the approval, as they would after a person has agreed to
  // it.
  const options = { expectedFileHashes: preview.files, layoutDir };
  const result = await runFactionOrganisationMigration(world, folders, options);
  expect(result).toMatchObject({
    ok: true,
    changedFiles: [ASH, GUILD],
    markerWritten: true,
    git: { committed: false },
  });
  // New ids end in an underscore and six hex digits that the test cannot foresee. They are cut
  // off, so that `role_1a2b3c` compares as `role`.
  expect((await read(GUILD)).replaceAll(/_[0-9a-f]{6}\b/g, "")).toBe(
    "---\nid: guild\nentry_type: faction\nroles:\n  - id: role\n    title: Cook\n    order: 2\ntenures:\n  - id: tenure\n    role_id: role\n    character: '[[ash]]'\nmotto: Salt\n---\nNo line break",
  );
  expect(await read(ASH)).toBe("---\nid: ash\nborn: 2001-02-03\n---\n\nAsh.\r\n");
  // The backup must hold both files as they were before the run, and nothing besides them.
  expect(await bytesIn(result.backupPath!)).toEqual(files);
  expect(await read(result.reportPath!)).toContain("Decorative layout connections preserved: 2.");
  // The approval is out of date by now, yet this is no stale preview: a plan without files ends
  // the run before any hashes are compared.
  expect(await runFactionOrganisationMigration(world, folders, options)).toMatchObject({
    ok: true,
    outcome: "nothing-to-migrate",
  });

  // Puts the old character file back, as a copy from elsewhere might. The marker of the finished
  // run must not hide the legacy row, so the preview reports it and blocks.
  await writeFile(join(world, ASH), files[ASH]);
  expect(await preflightFactionOrganisationMigration(world, folders)).toMatchObject({
    status: "blocked",
    marker: { migrationVersion: 1, reportPath: result.reportPath, legacyDataReappeared: true },
  });
});

test("comments, layout and a person's own fields of a membership outlast the migration", async () => {
  const { world, read } = await temporaryWorld({
    // Of the same id as the member, and no hindrance.
    "places/ash.md": "---\nid: ash\n---\n",
    [GUILD]:
      "---\nid: guild # ours\n# Who is in it\nmembers:\n- character: '[[ash]]'\n  role: Cook # acting\n  notes: 'We are #1'\n  id: 7\n  oath: salt\n  __proto__: x\n# Its words\nmotto: \"Salt\"\n---\n",
    [ASH]:
      "---\r\nid: 'ash'\r\nfaction_memberships:\r\n  # since the war\r\n  - {faction: '[[guild]]', role: Cook, notes: 'We are #1', oath: bread}\r\nborn: 2001-02-03\r\n---\r\nAsh.",
  });
  expect(await runFactionOrganisationMigration(world, folders)).toMatchObject({ ok: true });
  // The guild's own `id` and `oath` come out as `membership_id` and `membership_oath`, because the
  // tenure has an id of its own and the character's row already gives an `oath`. The comment on
  // the role moves up instead of being lost, and `__proto__` is carried over like any other key.
  // No rank was given, so the role has no order.
  expect((await read(GUILD)).replaceAll(/_[0-9a-f]{6}\b/g, "")).toBe(
    "---\nid: guild # ours\n# Who is in it\n# acting\nroles:\n  - id: role\n    title: Cook\ntenures:\n  - id: tenure\n    role_id: role\n    character: '[[ash]]'\n    notes: 'We are #1'\n    oath: bread\n    membership_id: 7\n    membership_oath: salt\n    __proto__: x\n# Its words\nmotto: \"Salt\"\n---\n",
  );
  // Only the membership rows go. The comment among them, the quotes around the id and the Windows
  // line breaks stay.
  expect(await read(ASH)).toBe("---\r\nid: 'ash'\r\n# since the war\r\nborn: 2001-02-03\r\n---\r\nAsh.");
});

test("a world that changed since its preview is not touched", async () => {
  const { world } = await temporaryWorld(files);
  const { files: expectedFileHashes } = await preflightFactionOrganisationMigration(world, folders);
  // The addition is in the body, far from any membership. The hash covers it all the same, so the
  // approval no longer holds.
  await appendFile(join(world, ASH), "More.");
  const before = await bytesIn(world);
  expect(await runFactionOrganisationMigration(world, folders, { expectedFileHashes })).toMatchObject({
    outcome: "stale-preflight",
    staleFiles: [ASH],
  });
  expect(await bytesIn(world)).toEqual(before);
});

// Each row gives the expected outcome, some words of its message, and what to do to the world
// beforehand. A lone 0xe9 byte at the end of a file is not valid UTF-8.
test.each<[string, string, (root: string) => Promise<unknown>]>([
  ["verification-failed", "not UTF-8", (root) => appendFile(join(root, ASH), Buffer.from([0xe9]))],
  [
    "verification-failed",
    "legacy members survived",
    (root) => writeFile(join(root, GUILD), "---\nmembers: Ash and Bo\n---\n"),
  ],
  [
    "blocked",
    "revision lineage is active",
    async (root) => {
      await mkdir(join(root, ".halvek/any"), { recursive: true });
      // An empty journal is enough to block the run.
      await writeFile(join(root, ".halvek/any/change-journal.log"), "");
    },
  ],
  [
    "write-failed-rolled-back",
    `failed writing ${ASH}`,
    async () => {
      // Taken before the spy is set, since the mock would otherwise call itself. Only renames onto
      // the character file fail, so the guild can be replaced first and then be put back.
      const { renamePatiently } = renaming;
      vi.spyOn(renaming, "renamePatiently").mockImplementation((from, to) =>
        to.endsWith("ash.md") ? Promise.reject(new Error("EBUSY")) : renamePatiently(from, to),
      );
    },
  ],
])("%s (%s) leaves every file as it was", async (outcome, words, arrange) => {
  const { world } = await temporaryWorld(files);
  await arrange(world);
  // Taken after the arranging, which changes files itself in some of the rows.
  const before = await bytesIn(world);
  expect(await runFactionOrganisationMigration(world, folders)).toMatchObject({
    outcome,
    message: expect.stringContaining(words),
  });
  expect(await entriesIn(world)).toEqual(before);
});

// Asked through the bridge, because the migration function itself accepts a call without an
// approval. The last value names a file but has no hash for it.
test.each([[undefined], [null], ["all"], [[{ relativePath: ASH }]]])(
  "no run begins on the approval %j",
  async (approval) => {
    const { registry, ask } = createTestBridge();
    // The save dialog rejects, so a run that reached it would fail with other words than the
    // expected ones.
    registerHistoryChannels(registry, {
      activation: OWN_WORLD,
      dialogs: { showSave: () => Promise.reject(new Error("not asked")) },
      layoutDir: "",
    });
    await expect(ask(worldCalls.factionOrganisationMigrationRun, approval)).rejects.toThrow(
      "requires the approved files",
    );
  },
);

test.each(["copying", "writing"])("stopped while %s, the migration has changed no file", async (step) => {
  const { world } = await temporaryWorld(files);
  const stopper = new AbortController();
  // Stops the run from inside its own progress report, at the moment the named step is announced.
  // Both stops come after the backup was begun, which is why a backupPath is expected each time.
  const onProgress = (progress: { step: string }) => progress.step === step && stopper.abort();
  const watcher = { stop: stopper.signal, onProgress };
  expect(await runFactionOrganisationMigration(world, folders, { watcher })).toMatchObject({
    ok: false,
    outcome: "stopped",
    backupPath: expect.any(String),
  });
  expect(await entriesIn(world)).toEqual(files);
});

test("whenever the process dies, all factions and characters are migrated or none is", async () => {
  const scenarios = fileURLToPath(new URL("../../test/kill/identity-scenarios.ts", import.meta.url));
  const findings = await killAtEveryStep(scenarios, "migrateFactions");
  // Filtering first makes a failure show the offending steps themselves.
  expect(findings.filter(({ state, promiseKept }) => state === "mixture" || !promiseKept)).toEqual([]);
  // Both states must turn up, or the kills did not fall on both sides of the landing. This also
  // fails when there are no findings, which the check above would let through.
  expect(new Set(findings.map(({ state }) => state))).toEqual(new Set(["old", "new"]));
});
