/*
 * Plays out what can happen to a world folder and its identity: first adoption, a move, a copy, a
 * lost or unusable manifest, a hosted world, a list of locations that cannot be written. Each test
 * starts with an empty world folder and no list, both under one temporary base. Most then adopt
 * the world, change the folders or files behind the functions' backs, and ask again. They compare
 * the answer with what lies on disk, because a refusal has to leave the identity alone, except
 * where only the recording of the place failed.
 */
import { cp, mkdir, mkdtemp, readdir, readFile, rename, rm, stat, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import path from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";

import { copyCampaigns } from "./copied-campaigns.ts";
import { hostingRecordPath, recordWorldHosted } from "./hosting-record.ts";
import {
  adoptWorld,
  cloneAsNewWorld,
  createWorldManifestGuarded,
  resolveWorldIdentity,
  useThisLocation,
} from "./world-identity.ts";
import { createWorldLocations, WORLD_LOCATIONS_FILENAME, type WorldLocations } from "./world-locations.ts";
import { generateWorldUid, loadManifest, manifestPath } from "./world-manifest.ts";

let base: string;
let root: string;
let registry: string;
let locations: WorldLocations;

beforeEach(async () => {
  base = await mkdtemp(path.join(tmpdir(), "identity-"));
  root = path.join(base, "world");
  // The very file that `locations` keeps, so tests can read it or damage it directly. Its `data`
  // folder is not made here; a test that writes the file first has to create it.
  registry = path.join(base, "data", WORLD_LOCATIONS_FILENAME);
  locations = createWorldLocations(path.join(base, "data"));
  await mkdir(root);
  // Silences the warnings and also counts them for the last test; `restoreAllMocks` starts the
  // count anew for each test.
  vi.spyOn(console, "warn").mockImplementation(() => undefined);
});
afterEach(async () => {
  vi.restoreAllMocks();
  await rm(base, { recursive: true, force: true });
});

/**
 * Throws unless the world ends up identified, so a test that only needs an adopted world stops
 * here and not at a later, misleading assertion. It can be called again once the manifest is gone,
 * and then gives another identity.
 */
async function adopted(): Promise<string> {
  const adoption = await adoptWorld(root, locations);
  if (!adoption.ok || adoption.status.state !== "identified") throw new Error("not adopted");
  return adoption.status.manifest.world_uid;
}

async function writeWorldFile(file: string, text: string): Promise<void> {
  await mkdir(path.dirname(path.join(root, file)), { recursive: true });
  await writeFile(path.join(root, file), text);
}

/**
 * Copies the manifest too, so afterwards two folders claim the same identity. The target name is
 * fixed, which allows for one copy in a test.
 */
async function copyOfWorld(): Promise<string> {
  const copy = path.join(base, "copy");
  await cp(root, copy, { recursive: true });
  return copy;
}

/** Makes the list of locations unwritable: a folder stands in its place. */
async function blockRegistry(): Promise<void> {
  // Clears a list that may already exist, since a folder cannot be made where a file stands;
  // `force` covers the case that there is none.
  await rm(registry, { force: true });
  await mkdir(path.join(registry, "in the way"), { recursive: true });
}

test("a world is recorded at first sight and not again", async () => {
  expect(await resolveWorldIdentity(root, locations)).toEqual({ state: "no-manifest", path: root });
  const uid = await adopted();
  expect(JSON.parse(await readFile(registry, "utf8"))).toEqual([{ world_uid: uid, path: root }]);
  const { mtimeMs } = await stat(registry);
  // The detour through `..` and the closing slash normalise to `root`, so the place counts as
  // known and the list is not written: its time of change stays the same.
  expect(await resolveWorldIdentity(`${root}/../world/`, locations)).toMatchObject({
    state: "identified",
    path: root,
  });
  expect((await stat(registry)).mtimeMs).toBe(mtimeMs);
});

test("a moved world keeps its identity and its new place is recorded", async () => {
  const uid = await adopted();
  const moved = path.join(base, "moved");
  // After the rename nothing is left at the recorded place. That alone tells a move from a copy,
  // where both folders can be reached.
  await rename(root, moved);
  expect(await resolveWorldIdentity(moved, locations)).toMatchObject({
    state: "relocated",
    previousPath: root,
  });
  expect(await locations.getWorldLocation(uid)).toEqual({ world_uid: uid, path: moved });
});

test("a copy changes nothing until the user says which folder keeps the identity", async () => {
  const uid = await adopted();
  const copy = await copyOfWorld();
  expect(await resolveWorldIdentity(copy, locations)).toMatchObject({
    state: "duplicate-location",
    otherPath: root,
  });
  expect(await locations.getWorldLocation(uid)).toMatchObject({ path: root });

  // Only the list changes, and with it the roles: the copy is now the recorded home, so the
  // original folder is the one reported as a duplicate.
  expect(await useThisLocation(copy, locations)).toMatchObject({ ok: true, status: { state: "identified" } });
  expect(await resolveWorldIdentity(root, locations)).toMatchObject({
    state: "duplicate-location",
    otherPath: copy,
  });
});

test("a copy made a new world leaves its source alone, and keeps the campaigns that were played in it", async () => {
  const uid = await adopted();
  // The umlaut in the name shows that the text comes through unharmed when the identity inside the
  // campaign file is replaced.
  const campaign = { world_uid: uid, campaign: { name: "Der Blüten Fall" } };
  await writeWorldFile(`.halvek/${uid}/campaigns/c.json`, JSON.stringify(campaign));
  await writeWorldFile(`.halvek/${uid}/session-captures/s.jsonl`, "said");
  // Stands for what must not go along: the copy leaves this file under the old identity, while
  // campaigns and captures move to the new one.
  await writeWorldFile(`.halvek/${uid}/collab-pending-verdicts.json`, "owed by the source");
  const copy = await copyOfWorld();
  const change = await cloneAsNewWorld(copy, locations);
  if (!change.ok || change.status.state !== "identified") throw new Error("not cloned");
  const { world_uid } = change.status.manifest;
  const own = path.join(copy, ".halvek", world_uid);
  expect(JSON.parse(await readFile(path.join(own, "campaigns/c.json"), "utf8"))).toEqual({
    ...campaign,
    world_uid,
  });
  expect(await readFile(path.join(own, "session-captures/s.jsonl"), "utf8")).toBe("said");
  expect(await readdir(path.join(copy, ".halvek", uid))).toEqual(["collab-pending-verdicts.json"]);
  // The source still has its campaigns, its captures and the verdicts file.
  expect(await readdir(path.join(root, ".halvek", uid))).toHaveLength(3);
  expect(await resolveWorldIdentity(root, locations)).toMatchObject({
    state: "identified",
    manifest: { world_uid: uid },
  });
  expect(await locations.listWorldLocations()).toHaveLength(2);
});

test("what was played lies under a new identity before the world has it, in case that is interrupted", async () => {
  const [uid, next] = [await adopted(), generateWorldUid()];
  await writeWorldFile(`.halvek/${uid}/session-captures/s.jsonl`, "said");
  // Calls the first step of a clone by itself, as if the rest had never run. The manifest still
  // names the old identity, and the captures can be read under both, so stopping here loses
  // nothing.
  await copyCampaigns(root, uid, next);
  for (const each of [uid, next]) {
    expect(await readFile(path.join(root, ".halvek", each, "session-captures/s.jsonl"), "utf8")).toBe("said");
  }
});

test("a world that lost its identity file keeps its campaigns when it gets a new identity", async () => {
  const lost = await adopted();
  await writeWorldFile(`.halvek/${lost}/campaigns/c.json`, `{"world_uid":"${lost}"}`);
  // Without its manifest the world looks as if it had never been adopted, and the next adoption
  // makes a new uid. The campaigns under the old one are then taken over.
  await rm(manifestPath(root));
  const uid = await adopted();
  const campaign = path.join(root, ".halvek", uid, "campaigns/c.json");
  expect(await readFile(campaign, "utf8")).toBe(`{"world_uid":"${uid}"}`);
});

test("a world with a history, or one in doubt, gets no new identity", async () => {
  await mkdir(path.join(root, ".halvek/uid"), { recursive: true });
  // An empty journal under some identity's folder is enough to count as a history; no manifest is
  // needed.
  await writeFile(path.join(root, ".halvek/uid/change-journal.log"), "");
  const reason = expect.stringContaining("keeps a revision history");
  expect(await adoptWorld(root, locations)).toEqual({ ok: false, reason });
  // The same refusal comes in three shapes: a bare reason, a failed write with a message, and a
  // named refusal. The clone also shows the order of the tests: this world has no manifest, yet
  // the history is what gets named.
  expect(await createWorldManifestGuarded(root)).toEqual({
    ok: false,
    reason: "write-failed",
    message: reason,
  });
  expect(await cloneAsNewWorld(root, locations)).toEqual({
    ok: false,
    refusal: "world-keeps-history",
    reason,
  });

  // A torn activation file leaves the question open, and an open question refuses just as a known
  // history does.
  await writeFile(path.join(root, ".halvek/uid/lineage-activation.json"), "{");
  expect(await adoptWorld(root, locations)).toMatchObject({
    reason: expect.stringContaining("could not confirm"),
  });
  // None of the refused calls has written a manifest.
  expect(await loadManifest(root)).toEqual({ state: "absent" });
});

test("a hosted world, or one that may be, is not made a new world", async () => {
  const uid = await adopted();
  await recordWorldHosted(root, "2026-01-02T03:04:05.006Z");
  expect(await cloneAsNewWorld(root, locations)).toMatchObject({ ok: false, refusal: "world-is-hosted" });
  // A record in a format this build does not know says nothing about hosting, so it is refused as
  // unreadable and not taken as absent.
  await writeFile(hostingRecordPath(root), "hosting_version: 2\n");
  expect(await cloneAsNewWorld(root, locations)).toMatchObject({
    refusal: "hosting-state-unreadable",
    reason: expect.stringContaining(
      "_world/ was written by a newer version of Tavro (format 2, this build knows 1). Stop",
    ),
  });
  expect(await loadManifest(root)).toMatchObject({ manifest: { world_uid: uid } });
});

test("a manifest that cannot be used refuses every action and stays as it is", async () => {
  await mkdir(path.join(root, "_world"));
  await writeFile(manifestPath(root), "manifest_version: 9\n");
  expect(await resolveWorldIdentity(root, locations)).toMatchObject({ state: "manifest-problem" });
  // `createManifest` does not write over a file it cannot use, and the answer covers both cases in
  // one sentence.
  expect(await adoptWorld(root, locations)).toEqual({
    ok: false,
    reason: "This world already has an identity, or its manifest could not be read.",
  });
  expect(await useThisLocation(root, locations)).toMatchObject({ refusal: "not-identified" });
  expect(await cloneAsNewWorld(root, locations)).toMatchObject({ refusal: "not-identified" });
  expect(await readFile(manifestPath(root), "utf8")).toBe("manifest_version: 9\n");
});

test("an identity that was written counts, though its place could not be recorded", async () => {
  await blockRegistry();
  // Adoption still succeeds: the manifest is written before the place is recorded, and a failure
  // of the second step only causes a warning.
  const uid = await adopted();
  expect(await useThisLocation(root, locations)).toMatchObject({ refusal: "location-not-recorded" });
  expect(await cloneAsNewWorld(root, locations)).toMatchObject({ refusal: "location-not-recorded" });
  const load = await loadManifest(root);
  // The clone was refused for the place alone, after its new identity had been written, so the
  // manifest already holds another uid.
  expect(load.state === "valid" && load.manifest.world_uid).not.toBe(uid);
});

test("the list of places keeps what it does not know and survives damage and haste", async () => {
  await mkdir(path.dirname(registry));
  await writeFile(
    registry,
    JSON.stringify([{ world_uid: "a", path: "/a", note: 1 }, { world_uid: "a", path: "/b" }, 3]),
  );
  expect(await locations.getWorldLocation("a")).toMatchObject({ path: "/a" });
  // Both are started together, and neither may overwrite the other. New entries go to the front,
  // so c stands before b.
  await Promise.all(["b", "c"].map((uid) => locations.rememberWorldLocation(uid, `/${uid}`)));
  expect(await locations.listWorldLocations()).toEqual([
    { world_uid: "c", path: "/c" },
    { world_uid: "b", path: "/b" },
    { world_uid: "a", path: "/a", note: 1 },
    { world_uid: "a", path: "/b" },
  ]);
  expect(await locations.forgetWorldLocation("a")).toBe(true);
  // False shows that the first call took away both entries for a.
  expect(await locations.forgetWorldLocation("a")).toBe(false);

  await writeFile(registry, "{ torn");
  expect(await locations.listWorldLocations()).toEqual([]);
  // Once in the whole test: the torn file is reported, whereas the stray 3 above was dropped in
  // silence.
  expect(console.warn).toHaveBeenCalledOnce();
});
