/*
 * Runs the operator recovery tools against a real temporary world and checks both what they move
 * and what they leave alone. The tests go either through the table of flags, as the start does, or
 * straight to `moveCanonicalFolderAside` with a fixed time. Refusals are checked twice, by their
 * reason and by listing the world's folder afterwards.
 */
import { mkdir, mkdtemp, readdir, readFile, rm, symlink, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";

import { setIdentityWriteListener } from "../disk/identity-write-signal.ts";
import { LINEAGE_ACTIVATION_RECORD } from "../disk/lineage-fence.ts";
import { RESTORE_TOOLS } from "../start/recovery-switches-by-flag.ts";
import { moveCanonicalFolderAside, OPERATOR_TOOL_IDS, OPERATOR_TOOL_POLICIES } from "./recovery-switches.ts";
import type { OperatorToolId } from "./recovery-switches.ts";

/**
 * Fixed, so that backup names can be written out in full and two moves fall into the same second.
 */
const NOW = new Date("2026-03-01T12:30:45.678Z");
const SCHEMAS = "recovery:schemas-pre-stage32";

let world: string;
beforeEach(async () => {
  world = await mkdtemp(join(tmpdir(), "recovery-switches-"));
});
afterEach(async () => {
  // The listener outlives a test unless it is taken away here.
  setIdentityWriteListener(null);
  await rm(world, { recursive: true, force: true });
});

async function put(file: string, text = "mine"): Promise<void> {
  await mkdir(dirname(join(world, file)), { recursive: true });
  await writeFile(join(world, file), text);
}
const moveSchemas = () => moveCanonicalFolderAside(world, SCHEMAS, "_schemas", NOW);

test.each(OPERATOR_TOOL_IDS)("%s moves its own path aside, and only when there is one", async (id) => {
  const { launchFlag, folder, shape, backupStem } = OPERATOR_TOOL_POLICIES[id];
  const restore = RESTORE_TOOLS[launchFlag];
  // The world is still empty, so this is the case of nothing to restore, which carries no
  // `refused` text.
  expect(await restore(world)).toEqual({ applied: false, backupPath: null });

  const written = shape === "file" ? folder : `${folder}/things.yaml`;
  await put(written);
  // A bystander. For the calendar tool it lies in the same folder as the registered file, which
  // shows that only that file moves.
  await put("calendars/tides.yaml");
  const { applied, backupPath } = await restore(world);
  expect(applied).toBe(true);
  expect(backupPath?.startsWith(join(world, backupStem))).toBe(true);
  // For a folder the rest of the path is added, such as `/things.yaml`; for a file nothing is left
  // to add and the backup is the file itself.
  expect(await readFile(backupPath! + written.slice(folder.length), "utf8")).toBe("mine");
  expect(await restore(world)).toEqual({ applied: false, backupPath: null });
  expect(await readFile(join(world, "calendars/tides.yaml"), "utf8")).toBe("mine");
});

test("an earlier backup is never written over, and the identities are looked at anew", async () => {
  const heard = vi.fn<(root: string, reason: string) => void>();
  setIdentityWriteListener(heard);
  await put("_schemas/a.yaml", "first");
  await moveSchemas();
  await put("_schemas/a.yaml", "second");
  // Both moves ask for the same name, so the second one gets the suffix `-2`.
  expect(await moveSchemas()).toMatchObject({ backupRelative: "_schemas.backup-2026-03-01T12-30-45-2" });
  expect(await readFile(join(world, "_schemas.backup-2026-03-01T12-30-45/a.yaml"), "utf8")).toBe("first");
  expect(heard).toHaveBeenCalledTimes(2);
});

test.each<[string, () => Promise<unknown>, string]>([
  [
    "its history is on",
    () => put(`.halvek/h/${LINEAGE_ACTIVATION_RECORD}`, '{"state":"activated"}'),
    "is unavailable because",
  ],
  [
    "an interrupted save waits",
    () => put(".halvek-recovery-x.json"),
    "1 interrupted save(s) are still waiting",
  ],
  [
    "a link stands there",
    async () => {
      // The real folder has to go first, since a link cannot be made over it. The link leads to an
      // existing folder, so following it would find nothing amiss.
      await rm(join(world, "_schemas"), { recursive: true });
      await symlink(tmpdir(), join(world, "_schemas"));
    },
    "symbolic link",
  ],
  [
    "a file stands there",
    async () => {
      await rm(join(world, "_schemas"), { recursive: true });
      await put("_schemas");
    },
    "_schemas is not a folder",
  ],
])("nothing is moved in a world when %s", async (_case, prepare, reason) => {
  await put("_schemas/a.yaml");
  await prepare();
  // Listed after the preparation, so the comparison at the end covers the attempted move alone.
  const before = await readdir(world);
  const outcome = await moveSchemas();
  expect(outcome).toMatchObject({ outcome: "refused", reason: expect.stringContaining(reason) as string });
  // Case is ignored because some reasons begin a sentence with these words and others end with
  // them.
  expect(outcome).toMatchObject({ reason: expect.stringMatching(/nothing was moved/i) as string });
  expect(await readdir(world)).toEqual(before);
});

test("no tool moves anything but its registered path", async () => {
  await put("characters/mira.md");
  // A registered tool with another tool's path, then a tool that does not exist. The folder named
  // is really there, so only the checks keep it in place.
  const wrong = [moveCanonicalFolderAside(world, SCHEMAS, "characters"), "only move its registered folder"];
  const unknown = [
    moveCanonicalFolderAside(world, "recovery:all" as OperatorToolId, "characters"),
    "'recovery:all' is not a registered operator recovery tool. Nothing was moved.",
  ];
  for (const [moving, reason] of [wrong, unknown]) {
    expect(await moving).toMatchObject({
      outcome: "refused",
      reason: expect.stringContaining(reason as string) as string,
    });
  }
  expect(await readdir(world)).toEqual(["characters"]);
});
