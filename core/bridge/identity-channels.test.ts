import { mkdir, mkdtemp, readFile, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";

import { afterEach, beforeEach, expect, test } from "vitest";

import type { EntryIdentityPreflight, IdentityResolutionReport } from "../../common/identity.ts";
import { setActiveWorld } from "../world/world-lease.ts";
import { registerIdentityChannels } from "./identity-channels.ts";
import { createBridgeRegistry, noOwnerService } from "./registry.ts";

/**
 * Used for the two colliding entries and also as the uid in the world's manifest.
 */
const uid = "0b9f5f0e-1c2d-4e3f-8a4b-5c6d7e8f9a0b";

let root: string;
let ask: (channel: string, ...args: unknown[]) => Promise<unknown>;

beforeEach(async () => {
  root = await mkdtemp(join(tmpdir(), "tavro-identity-channels-"));
  const handlers = new Map<string, (...args: never[]) => unknown>();
  const messages = {
    handle: (channel: string, handler: (...args: never[]) => unknown) => void handlers.set(channel, handler),
    listen: () => undefined,
  };
  registerIdentityChannels(createBridgeRegistry(messages as never, noOwnerService), {
    locations: { getWorldLocation: async () => undefined },
  });
  // The first argument takes the place of the sender, with a window whose send does nothing,
  // because the migration reports its progress there. An unknown channel gives undefined and no
  // error.
  ask = async (channel, ...args) =>
    handlers.get(channel)?.(...([{ window: { send: () => undefined } }, ...args] as never[]));
});
// The world is closed before its folder is removed, so the next test does not start with a root
// that is gone.
afterEach(async () => {
  setActiveWorld(null);
  await rm(root, { recursive: true, force: true });
});

test("a page can neither choose an identity, nor leave the world, nor migrate without an approval", async () => {
  // Supplying toUid is refused even when it equals fromUid: the field itself is not allowed,
  // whatever its value.
  expect(await ask("identity:reidentify", { path: "a.md", fromUid: uid, toUid: uid })).toEqual({
    ok: false,
    status: "not-a-collision",
    detail: "'toUid' cannot be supplied: the new identity is always made by Tavro",
  });
  // A way upwards, an absolute path, a backslash, an empty text and no path at all must all meet
  // the same refusal.
  for (const path of ["../a.md", "/a.md", "a\\b.md", "", undefined]) {
    expect(await ask("identity:reidentify", { path, fromUid: uid })).toMatchObject({
      detail: "the file must be named by its place inside the world",
    });
  }
  await expect(ask("entry-identity:migrate", "")).rejects.toThrow("requires the approved plan");
  // Without an expected path the answer is wrong-world, and it comes without an error although no
  // world is open.
  expect(await ask("identity:resolveOnLoad", undefined)).toMatchObject({ status: "wrong-world" });
});

test("a copied file in a fresh world is found, and an older world can be migrated", async () => {
  await mkdir(join(root, "characters"));
  // Two files share one object_uid and form the collision, while old.md has none and is what the
  // migration has to fill in.
  await writeFile(join(root, "characters/ash.md"), `---\nid: ash\nobject_uid: ${uid}\n---\n`);
  await writeFile(join(root, "characters/ash copy.md"), `---\nid: ash\nobject_uid: ${uid}\n---\n`);
  await writeFile(join(root, "characters/old.md"), "---\nid: old\n---\n");
  setActiveWorld(root);

  const { asks } = (await ask("identity:resolveOnLoad", root)) as IdentityResolutionReport;
  expect(asks).toMatchObject([{ paths: ["characters/ash copy.md", "characters/ash.md"] }]);
  expect(await ask("object-identity:duplicates")).toMatchObject({ collisions: [{ objectUid: uid }] });
  expect(await ask("identity:reidentify", { path: "characters/ash copy.md", fromUid: uid })).toMatchObject({
    ok: true,
  });

  // The manifest is written only now, as the steps before have to work in a world without one. The
  // migration is expected to advance its marker there.
  await mkdir(join(root, "_world"), { recursive: true });
  const manifest = `world_uid: ${uid}\nmanifest_version: 1\n`;
  await writeFile(join(root, "_world/world.yaml"), manifest);
  // The fingerprint from the preflight is the approval that the migration asks for, so it must be
  // taken after the last change to the files.
  const { planFingerprint } = (await ask("entry-identity:preflight")) as EntryIdentityPreflight;
  expect(await ask("entry-identity:migrate", planFingerprint)).toMatchObject({
    ok: true,
    markerAdvanced: true,
  });
  expect(await readFile(join(root, "characters/old.md"), "utf8")).toContain("object_uid: ");
});
