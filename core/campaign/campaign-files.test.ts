/*
 * Exercises campaign storage and campaign export on a real temporary directory, so links, missing
 * files and stray bytes behave as the file system makes them. Before each test a fresh folder
 * receives a world with an images directory, and the whole folder goes afterwards. Callers state
 * the text they believe is on disk, and the tests check both the answer and what the disk holds
 * then. The crash test works differently: it hands its scenarios to a runner and judges just the
 * states that come back.
 */
import { mkdir, mkdtemp, readdir, readFile, rm, symlink, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { fileURLToPath } from "node:url";

import { afterEach, beforeEach, expect, test } from "vitest";

import { killAtEveryStep } from "../../test/kill/kill-at-every-step.ts";
import { exportCampaignFolder, exportFolderName } from "./campaign-export.ts";
import {
  campaignFilePath,
  type CampaignWorld,
  deleteCampaignFile,
  listCampaignFiles,
  readCampaignBytes,
  writeCampaignBytes,
} from "./campaign-files.ts";

const UID = "22222222-2222-4222-8222-222222222222";
/**
 * The two forms of expectation: no file may exist yet, or, with over, the file must hold exactly
 * these bytes.
 */
const ABSENT = { kind: "absent" } as const;
const over = (bytes: string) => ({ kind: "bytes", bytes }) as const;

let folder: string;
let world: CampaignWorld;
beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), "tavro-campaign-"));
  // The world sits one level below the temporary folder, so a test can put things outside the
  // world and still have them cleaned up.
  world = { root: join(folder, "world"), worldUid: "11111111-1111-4111-8111-111111111111" };
  await mkdir(join(world.root, "images"), { recursive: true });
});
afterEach(() => rm(folder, { recursive: true, force: true }));

test.each(["createCampaign", "saveCampaign"])(
  "%s: whenever the process dies, the file is the whole old one or the whole new one",
  async (scenario) => {
    const scenarios = fileURLToPath(new URL("../../test/kill/campaign-scenarios.ts", import.meta.url));
    const findings = await killAtEveryStep(scenarios, scenario, { realKills: false });
    // Both states must turn up. A run that found just "old" would fail too, since it never got as
    // far as publishing the new text.
    expect(new Set(findings.map(({ state }) => state))).toEqual(new Set(["old", "new"]));
  },
);

test("nothing is written or deleted over a text that the caller has not read", async () => {
  await expect(writeCampaignBytes(world, UID, "mine", over("one"))).rejects.toThrow("there is none");
  // The byte order mark has to survive writing and reading. If it were dropped, the expectation of
  // both rivals below would match nothing.
  await writeCampaignBytes(world, UID, "\uFEFFone", ABSENT);
  await expect(writeCampaignBytes(world, UID, "mine", ABSENT)).rejects.toThrow("one exists");
  // Both start from the same expectation. Writes to one path run in turn, so the first leaves
  // "first" on disk and the second then fails its comparison.
  const rivals = await Promise.allSettled(
    ["first", "second"].map((text) => writeCampaignBytes(world, UID, text, over("\uFEFFone"))),
  );
  expect(rivals.map(({ status }) => status)).toEqual(["fulfilled", "rejected"]);
  await expect(deleteCampaignFile(world, UID, over("one"), "")).rejects.toThrow("cannot show the bytes");
  expect(await readCampaignBytes(world, UID)).toBe("first");
  // The empty second list also shows that no temporary file stayed behind, because a name ending
  // in .tmp would be listed there.
  expect(await listCampaignFiles(world)).toEqual({ campaignUids: [UID], unrecognisedFiles: [] });
});

test("only a missing file is absent, and no uid or link leads out of the world", async () => {
  expect(await readCampaignBytes(world, UID)).toBeNull();
  await expect(readCampaignBytes(world, `../${UID}`)).rejects.toThrow("refusing a campaign uid");
  const file = campaignFilePath(world, UID);
  await mkdir(dirname(file), { recursive: true });
  // The byte 0xff never occurs in UTF-8. Reading must throw here, for null would mean absent and
  // invite a new campaign over a damaged one.
  await writeFile(file, Buffer.from([0x7b, 0xff]));
  await expect(readCampaignBytes(world, UID)).rejects.toThrow("not UTF-8");
  await rm(dirname(file), { recursive: true });
  // The campaigns folder becomes a link to the directory above the world. No campaign lies there,
  // so the expectation of absence holds and the link itself has to cause the refusal.
  await symlink(folder, dirname(file));
  await expect(writeCampaignBytes(world, UID, "mine", ABSENT)).rejects.toThrow(/link/);
});

// The die takes two UTF-16 units, so the last label is 81 long. The expected name drops the die
// whole instead of keeping half of it.
test.each([
  ["", "Campaign"],
  ["...", "Campaign"],
  ["a/b:c. ", "a b c"],
  [`${"x".repeat(79)}🎲`, "x".repeat(79)],
])("the export of %j is a folder of a name that every system takes", (label, name) => {
  expect(exportFolderName(label)).toBe(`${name} (Tavro campaign)`);
});

test("an export takes the campaign's media and nothing else of the world, by whatever road it is named", async () => {
  await writeCampaignBytes(world, UID, "text", ABSENT);
  await writeFile(join(world.root, "images/a.png"), "picture");
  await writeFile(join(folder, "outside"), "secret");
  await symlink(join(folder, "outside"), join(world.root, "images/out.png"));
  // This link leads to a file inside the world, yet it is refused like the one that leads out.
  await symlink(campaignFilePath(world, UID), join(world.root, "images/in.png"));
  const refused = [
    "images/out.png",
    "images/in.png",
    "images",
    "_world/hosting.yaml",
    "../outside",
    "C:\\a.png",
    "/tmp/a.png",
  ];
  // The second entry names a.png again, with a leading space and a backslash. It is neither copied
  // twice nor reported as left out, hence mediaCopied is 1.
  const mediaRefs = ["images/a.png", " images\\a.png", "images/gone.png", ...refused];
  const request = {
    ...world,
    campaignUid: UID,
    expectedText: "text",
    mediaRefs,
    label: "Days",
    parent: folder,
  };

  const made = join(folder, "Days (Tavro campaign)");
  expect(await exportCampaignFolder(request)).toEqual({
    outcome: "exported",
    folder: made,
    mediaCopied: 1,
    leftOut: [
      { path: "images/gone.png", why: "missing" },
      ...refused.map((path) => ({ path, why: "not-a-world-file" })),
    ],
  });
  expect(await readdir(join(made, "world-files/images"))).toEqual(["a.png"]);
  expect(await readFile(join(made, `${UID}.json`), "utf8")).toBe("text");

  // Taken after the successful export. The three attempts below must add nothing to this folder,
  // not even a half-made export.
  const before = await readdir(folder);
  expect(await exportCampaignFolder({ ...request, expectedText: "older" })).toMatchObject({
    outcome: "refused",
  });
  expect(await exportCampaignFolder({ ...request, parent: world.root })).toMatchObject({
    outcome: "refused",
  });
  // This path treats a picture as a directory. That fails the whole export, whereas a picture that
  // is merely gone is listed as missing.
  expect(await exportCampaignFolder({ ...request, mediaRefs: ["images/a.png/b"] })).toMatchObject({
    outcome: "failed",
  });
  expect(await readdir(folder)).toEqual(before);
});
