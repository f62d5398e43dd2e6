/*
 * Runs pack updates and rollbacks against test worlds and checks what ends up on disk, in the Bin
 * and in the pack's record. The usual path is to install a first version, change the world as a
 * person would, download a higher version, make a plan with the preview and apply that plan with
 * some answers. The plan goes from preview to apply as it is, unless a test alters it on purpose.
 * Every test that needs a world makes its own with `await using`, so it is disposed of at the end
 * and no test sees another's changes.
 */
import { readdir, readFile, rename as moveFile } from "node:fs/promises";
import { join } from "node:path";

import { expect, test } from "vitest";

import { drawingBlock } from "../../../common/maps/drawing-block.ts";
import type { PackUpdatePlan, PackUpdatePreview } from "../../../common/packs/update.ts";
import { packEdge, packEntry, type PackFiles, packKey, TEST_PACK } from "../../../test/packs/build-pack.ts";
import { entryByteHash } from "../../disk/byte-token.ts";
import {
  persistBuiltCrossFamilyIntent,
  persistCrossFamilyIntent,
} from "../../entries/cross-family/cross-family-landing.ts";
import { buildSchemaFolderMaps } from "../../schemas/schema-folder-maps.ts";
import { planInstalledPacksRenameEntry, readInstalledPacks } from "../../singletons/installed-packs.ts";
import { listWorldTrash } from "../../world/bin/world-bin.ts";
import { removeCachedPack } from "../cache/cached-packs.ts";
import { entryTypeFile, type PackTestWorld, packTestWorld, SUPPORT_FILES } from "../pack-testing.ts";
import { classifyPicture } from "./three-way.ts";
import { applyPackUpdate, buildPackUpdateIntent } from "./update-apply.ts";
import { previewPackRollback, previewPackUpdate } from "./update-preview.ts";

const path = (id: string) => `characters/${id}.md`;
/**
 * The keys are paths in the pack, the values whole files: `{ safe: "1" }` becomes one file
 * `characters/safe.md` with the body `1`.
 */
const entries = (bodies: Record<string, string>): PackFiles =>
  Object.fromEntries(Object.entries(bodies).map(([id, body]) => [path(id), packEntry(id, body)]));

/**
 * Narrows the preview to its plan. Any refusal is thrown with its whole content, so a failing test
 * shows the reason and not just a missing field.
 */
function planOf(preview: PackUpdatePreview): PackUpdatePlan {
  if (preview.kind !== "plan") throw new Error(JSON.stringify(preview));
  return preview.plan;
}
const preview = ({ root, dataFolder }: PackTestWorld, version = "2.0.0") =>
  previewPackUpdate(root, { packUid: TEST_PACK, version, dataFolder });

/** Entries are answered by their ids here. */
function apply(world: PackTestWorld, plan: PackUpdatePlan, byId: Record<string, string> = {}, images = {}) {
  // The real answers go by the entry's key, not by its id, so the ids are turned into keys first.
  // Picture answers are passed on as they are and go by the picture's name, such as `a.png`.
  const answers = Object.fromEntries(Object.entries(byId).map(([id, answer]) => [packKey(id), answer]));
  return applyPackUpdate(world.root, plan, { entries: answers, images }, world.options());
}

/** An entry of each class, named after it. */
async function worldWithEveryClass(): Promise<PackTestWorld> {
  // This file is there before the pack brings its own `new`, so that addition finds its usual name
  // taken.
  const world = await packTestWorld({ [path("new")]: "My own, in the way" });
  const ids = [
    "same",
    "safe",
    "local",
    "conflict",
    "converged",
    "removed",
    "edited-removed",
    "deleted",
    "both-gone",
  ];
  // Everything starts with the body `1`, which is the baseline for the three-way comparison. `new`
  // is not among them, because only the next version brings it.
  await world.install(entries(Object.fromEntries(ids.map((id) => [id, "1"]))));
  // The body becomes `1+mine`. For `converged` the next version brings just that text, so both
  // sides made the same change and there is nothing to ask.
  for (const id of ["local", "conflict", "converged", "edited-removed"])
    await world.append(path(id), "+mine");
  // The files go without passing through the Bin, so the pack's record still lists them while
  // nothing is on disk.
  for (const id of ["deleted", "both-gone"]) await world.remove(path(id));
  // `removed`, `edited-removed` and `both-gone` are not in this version, which is what makes them
  // removals. The first relationship joins two entries that will land under other names, the
  // second needs an entry that the person deleted.
  await world.download("2.0.0", {
    ...entries({
      same: "1",
      safe: "2",
      local: "1",
      conflict: "2",
      converged: "1+mine",
      deleted: "2",
      new: "2",
    }),
    "relationships/e1.yaml": packEdge("e1", "conflict", "new"),
    "relationships/e2.yaml": packEdge("e2", "same", "deleted"),
  });
  return world;
}

/**
 * Maps each id in the characters folder to its body; the slice drops `.md`. Comparing the whole
 * map with `toEqual` also shows that no unexpected file was left behind.
 */
async function bodies(world: PackTestWorld): Promise<Record<string, string>> {
  const names = await readdir(join(world.root, "characters"));
  const read = async (name: string) =>
    [name.slice(0, -3), (await world.entry(`characters/${name}`)).content] as const;
  return Object.fromEntries(await Promise.all(names.map(read)));
}

/**
 * The ids that the first pack in the record follows, sorted so that the record's own order does
 * not matter. Undefined when no pack is installed.
 */
async function trackedIds({ root }: PackTestWorld): Promise<string[] | undefined> {
  return (await readInstalledPacks(root))[0]?.entries.map(({ entry_id }) => entry_id).toSorted();
}

test("an update keeps all that the person did, unless they say otherwise", async () => {
  await using world = await worldWithEveryClass();
  const plan = planOf(await preview(world));
  // The entries that the record follows come first, then the additions. `both-gone` has neither a
  // file here nor one in the new version, so there is nothing to take a name from and it shows as
  // `undefined`.
  expect(plan.entries.map(({ name, classification }) => `${name} ${classification}`)).toEqual([
    "Same unchanged",
    "Safe safe-update",
    "Local local-only-change",
    "Conflict conflict",
    "Converged converged",
    "Removed removed-upstream",
    "Edited-removed removal-conflict",
    "Deleted locally-deleted",
    "undefined locally-deleted",
    "New new-upstream",
  ]);
  // Only `e1` counts, since `e2` has an end that will stay deleted. Index 9 is `new`, the last row
  // of the list above.
  expect(plan).toMatchObject({ relationships: { to_add: 1 }, entries: { 9: { addition_slot_taken: true } } });
  const identity = (await world.entry(path("safe"))).data["object_uid"];

  // Only the conflict and the edited entry that the pack removed need an answer. The others get
  // their usual one.
  const outcome = await apply(world, plan, { conflict: "keep-both", "edited-removed": "keep-mine" });
  if (outcome.kind !== "updated") throw new Error(JSON.stringify(outcome));
  expect(await bodies(world)).toEqual({
    same: "1",
    safe: "2",
    local: "1+mine",
    conflict: "1+mine",
    "conflict-from-river-folk": "2",
    converged: "1+mine",
    "edited-removed": "1+mine",
    new: "My own, in the way",
    "new-from-river-folk": "2",
  });
  // With `keep-both` the record follows the pack's copy, and the person's `conflict` becomes their
  // own. The kept `edited-removed` is let go of too, as the pack has no such entry any more.
  expect(await trackedIds(world)).toEqual([
    "conflict-from-river-folk",
    "converged",
    "local",
    "new-from-river-folk",
    "safe",
    "same",
  ]);
  // The text and the pack version are new, but the entry keeps the identity that it had in this
  // world.
  expect((await world.entry(path("safe"))).data).toMatchObject({
    object_uid: identity,
    pack_origin: { pack_version: "2.0.0" },
  });
  // Both ends point to the names under which the pack's entries landed, not to the person's files
  // that have the original ids.
  expect(await world.yaml("relationships/e1.yaml")).toMatchObject({
    from_entry_id: "conflict-from-river-folk",
    to_entry_id: "new-from-river-folk",
  });
  expect(await world.text("relationships/e2.yaml")).toBeNull();
  const { folderToType } = await buildSchemaFolderMaps(world.root);
  expect(await listWorldTrash(world.root, folderToType)).toMatchObject([{ kind: "entry", label: "Removed" }]);
  // That the version is already there is found before the answers are looked at: this call answers
  // nothing, though the plan has a conflict.
  expect(await apply(world, plan)).toEqual({ kind: "already-current" });
});

test("whoever holds the world can save an update themselves, and only once", async () => {
  await using world = await packTestWorld();
  await world.install(entries({ safe: "1" }));
  await world.download("2.0.0", entries({ safe: "2" }));
  const plan = planOf(await preview(world));
  const usual = { entries: {}, images: {} };
  const { typeToFolder } = await buildSchemaFolderMaps(world.root);
  // The plan is turned into an intent inside the callback, so each save builds it afresh from the
  // world as it is then. That is why the second save sees version 2.0.0 in place and refuses,
  // instead of writing the same changes again.
  const save = () =>
    persistBuiltCrossFamilyIntent(
      world.root,
      async () => {
        const built = await buildPackUpdateIntent(world.root, plan, usual, world.options());
        // A refusal to build becomes an ordinary failed result, with the outcome's kind as its
        // error, so the caller can read why nothing was saved.
        if (!built.ok) return { ok: false, status: "unpreparable", error: built.outcome.kind };
        return built;
      },
      typeToFolder,
    );
  expect(await save()).toMatchObject({ ok: true });
  expect(await bodies(world)).toEqual({ safe: "2" });
  expect(await save()).toMatchObject({ ok: false, error: "already-current" });
});

test("an edited entry keeps the portrait that the new version does not have, unless the person sends that away", async () => {
  await using world = await packTestWorld();
  const person = (id: string, fields = {}) => ({ [path(id)]: packEntry(id, "", fields) });
  const art = (id: string) => ({ [`assets/${id}-art.md`]: packEntry(`${id}-art`) });
  const withArt = (id: string) => ({ ...art(id), ...person(id, { hero_image: `[[${id}-art]]` }) });
  await world.install({ ...withArt("ada"), ...withArt("bo"), ...withArt("cy") });
  for (const id of ["ada", "cy"]) await world.append(path(id), "+mine");
  await world.download("2.0.0", { ...person("ada"), ...person("bo"), ...person("cy") });
  const plan = planOf(await preview(world));
  // `ada-art` gets no answer and stays, because the kept text of `ada` still shows it. `bo` was
  // not edited, so it takes the new text and its portrait goes. For `cy` the explicit answer wins,
  // though the kept text still names the portrait.
  await apply(world, plan, { ada: "keep-mine", cy: "keep-mine", "cy-art": "take-update" });
  expect(await readdir(join(world.root, "assets"))).toEqual(["ada-art.md"]);
});

test("the pack's texts follow its renamed entries through an update, and nothing counts as edited", async () => {
  const own = (id: string) => `---\nid: ${id}\n---\nMine`;
  await using world = await packTestWorld({ [path("ada")]: own("ada"), [path("cy")]: own("cy") });
  // The person's own `ada` is in the way, so the pack's lands as `ada-from-river-folk` and the
  // links to it are rewritten. `[[cy]]` stays as it is, because this version of the pack has no
  // `cy`.
  await world.install(entries({ ada: "1", bo: "[[ada]] [[cy]]", di: "[[ada]]" }), "rename-all");
  expect((await world.entry(path("bo"))).content).toBe("[[ada-from-river-folk]] [[cy]]");

  const drawing = "images/maps/bay.map.svg";
  const files = {
    ...entries({ ada: "1", bo: "[[ada]] [[cy]]", cy: "[[di]]", di: "[[ada]] 2" }),
    "maps/bay.md": packEntry("bay", "", { drawing }),
    [drawing]: drawingBlock({ regions: [{ linked_entry: "cy" }] }),
  };
  await world.download("2.0.0", files);
  const plan = planOf(await preview(world));
  // In order: `ada`, `bo`, `di`, then the additions. `bo` has another text on disk than in the
  // pack, but only because its link was rewritten, and that does not count as an edit. `di` really
  // changed, from `[[ada]]` to `[[ada]] 2`.
  expect(plan.entries.map(({ classification }) => classification)).toEqual([
    "unchanged",
    "unchanged",
    "safe-update",
    "new-upstream",
    "new-upstream",
  ]);
  await apply(world, plan);
  expect(await world.text(drawing)).toContain('"linked_entry": "cy-from-river-folk"');
  // `bo` was unchanged in the plan and is still written to: the pack now has a `cy`, which lands
  // under another name, so the link has to follow it.
  expect(await bodies(world)).toMatchObject({
    bo: "[[ada-from-river-folk]] [[cy-from-river-folk]]",
    "cy-from-river-folk": "[[di]]",
    di: "[[ada-from-river-folk]] 2",
  });

  // The same files come again under a higher version. Had the rewritten links or the rewritten
  // drawing been compared as they stand, these would show as changes.
  await world.download("3.0.0", files);
  const next = planOf(await preview(world, "3.0.0"));
  expect(next.entries.every(({ classification }) => classification === "unchanged")).toBe(true);
  expect(next.images).toMatchObject([{ classification: "image-unchanged" }]);
});

test("an update's relationships find the person whose portrait has the same id", async () => {
  await using world = await packTestWorld();
  // The portrait needs a key of its own. Two entries of a pack under one key would make the
  // preview refuse the pack.
  const portrait = packEntry("ada", "", { object_uid: packKey("portrait"), file_path: "images/ada.png" });
  const files = { ...entries({ ada: "1", bo: "1" }), "assets/ada.md": portrait, "images/ada.png": "picture" };
  await world.install(files);
  await world.download("2.0.0", { ...files, "relationships/e1.yaml": packEdge("e1", "ada", "bo") });
  await apply(world, planOf(await preview(world)), {}, { "ada.png": "keep-mine" });
  expect(await world.yaml("relationships/e1.yaml")).toMatchObject({ from_entry_id: "ada" });
});

/**
 * Goes through the Bin, unlike `world.remove`, so a record of the removal stays behind. The hash
 * ties the request to the bytes that are there now, so the file must exist.
 */
async function throwAway({ root, text }: PackTestWorld, id: string): Promise<void> {
  const { typeToFolder } = await buildSchemaFolderMaps(root);
  const removal = {
    family: "entry-lifecycle",
    action: "trash",
    type: "character",
    id,
    expected: entryByteHash((await text(path(id)))!),
    derivation: "authored",
  } as const;
  // The subsystem matters: the preview takes a removal for the person's own unless its first
  // history line starts with `pack:`.
  const intent = { intent: "Delete", subsystem: "trashEntries", members: [removal] };
  expect(await persistCrossFamilyIntent(root, intent, typeToFolder)).toMatchObject({ ok: true });
}

/**
 * Changes the pack's record together with the file name, so the record goes on following the
 * entry. Moving the file alone would look like a deletion.
 */
async function rename({ root, text, put }: PackTestWorld, from: string, to: string): Promise<void> {
  const registry = "_config/installed-packs.yaml";
  const renamed = planInstalledPacksRenameEntry(
    await text(registry),
    { type: "character", from, to },
    undefined,
  );
  await put(registry, renamed!);
  await moveFile(join(root, path(from)), join(root, path(to)));
}

test("an entry that the person threw away is known again, though the pack's record has forgotten it", async () => {
  await using world = await packTestWorld({ [path("eve")]: "Mine" });
  await world.install(entries({ ada: "1", bo: "1", cy: "1", di: "1", eve: "1" }), "rename-all");
  await throwAway(world, "bo");
  await throwAway(world, "eve-from-river-folk");

  // Without `cy` and `di` the pack removes both. `cy` goes, `di` is kept by the answer below, and
  // the record follows neither afterwards, nor the two that were thrown away.
  await world.download("2.0.0", entries({ ada: "1", bo: "2", eve: "2" }));
  await apply(world, planOf(await preview(world)), { di: "keep-mine" });
  await world.download("3.0.0", entries({ ada: "1", bo: "3", cy: "3", di: "3", eve: "3" }));
  // Leaves out `ada`, the only entry that the record still follows.
  const additions = planOf(await preview(world, "3.0.0")).entries.slice(1);
  expect(additions.map((item) => [item.incoming_entry_id, item.classification, item.known_as])).toEqual([
    ["bo", "new-upstream", "deleted"],
    // The update took this one out, not the person.
    ["cy", "new-upstream", undefined],
    ["di", "new-upstream", "still-here"],
    // The person has an entry of their own under this name.
    ["eve", "new-upstream", "deleted"],
  ]);
});

test("an entry of the person's own that has the name of the pack's now is never taken for that", async () => {
  await using world = await packTestWorld();
  await world.install(entries({ ada: "1", bo: "1", cy: "1" }));
  // A file with the pack's id but another identity. Only the identity tells it from the pack's
  // entry, since path and type are the same.
  const own = (id: string) => `---\nid: ${id}\nobject_uid: ${packKey(`own ${id}`)}\n---\nMine`;
  await world.put(path("ada"), own("ada"));
  // Another program gives no identity.
  await world.put(path("bo"), "Mine too");
  await world.put(path("cy"), own("cy"));
  await world.download("2.0.0", entries({ ada: "2", bo: "2" }));
  const plan = planOf(await preview(world));
  expect(plan.entries.map(({ classification }) => classification)).toEqual([
    "locally-deleted",
    "locally-deleted",
    "locally-deleted",
  ]);
  // `ada` comes back beside the person's file, as its name is taken. `cy` is not in the new
  // version, so taking the update brings nothing and must not touch the person's own `cy`. `bo` is
  // unanswered and stays deleted.
  await apply(world, plan, { ada: "take-update", cy: "take-update" });
  expect(await bodies(world)).toEqual({
    ada: "Mine",
    "ada-from-river-folk": "2",
    bo: "Mine too",
    cy: "Mine",
  });
  expect(await trackedIds(world)).toEqual(["ada-from-river-folk"]);
});

test("what the pack's record no longer follows keeps the name that it had here", async () => {
  await using world = await packTestWorld({ [path("ada")]: "Mine", [path("di")]: "Mine" });
  const files = entries({ ada: "1", bo: "[[ada]]", di: "1" });
  await world.install(files, "rename-all");
  // `ida` is not a name that could be worked out from the pack's id, so the removal can only be
  // found again through the name that the pack's record remembers.
  await rename(world, "ada-from-river-folk", "ida");
  await throwAway(world, "ida");
  await world.download("2.0.0", entries({ ada: "1", bo: "[[ada]]" }));
  await apply(world, planOf(await preview(world)), { di: "keep-mine" });
  // Two rounds, because the remembered names must also outlast an update in which the same
  // additions are turned down once more.
  for (const version of ["3.0.0", "4.0.0"]) {
    await world.download(version, files);
    const plan = planOf(await preview(world, version));
    expect(plan.entries.map((item) => [item.incoming_entry_id, item.classification, item.known_as])).toEqual([
      ["bo", "unchanged", undefined],
      ["ada", "new-upstream", "deleted"],
      ["di", "new-upstream", "still-here"],
    ]);
    await apply(world, plan, { ada: "keep-mine", di: "keep-mine" });
  }
});

test("every usual answer can be turned round, and the safety copy has what was replaced", async () => {
  await using world = await worldWithEveryClass();
  // For `both-gone` neither side has a file, so this answer has no effect on the result.
  const taken = ["local", "conflict", "edited-removed", "deleted", "both-gone"].map((id) => [
    id,
    "take-update",
  ]);
  const answers = { safe: "keep-mine", new: "keep-mine", removed: "keep-mine", ...Object.fromEntries(taken) };
  const outcome = await apply(world, planOf(await preview(world)), answers);
  if (outcome.kind !== "updated") throw new Error(JSON.stringify(outcome));

  expect(await bodies(world)).toEqual({
    same: "1",
    safe: "1",
    local: "1",
    conflict: "2",
    converged: "1+mine",
    removed: "1",
    deleted: "2",
    new: "My own, in the way",
  });
  // `safe` is still followed, though its update was turned down. `removed` is still on disk but no
  // longer followed, because the new version does not have it.
  expect(await trackedIds(world)).toEqual(["conflict", "converged", "deleted", "local", "safe", "same"]);
  expect(await readFile(join(outcome.backupDir, path("conflict")), "utf8")).toContain("1+mine");

  // The baseline has moved on, so what was kept shows as the person's own change from now on.
  await world.download("3.0.0", entries({ safe: "2" }));
  // The baseline for `safe` is now `2`, the file still says `1` and the download brings `2`. The
  // pack has changed nothing since, so only the local side differs.
  const next = planOf(await preview(world, "3.0.0")).entries.find(({ entry_id }) => entry_id === "safe");
  expect(next?.classification).toBe("local-only-change");
});

const field = (id: string, type = "text") => ({ id, name: id, type });
const boat = (...fields: object[]) => ({ "_schemas/boat.yaml": entryTypeFile("boat", "boats", fields) });

test("what a pack brought for its entries follows it, unless the person has changed it", async () => {
  await using world = await packTestWorld();
  const before = { ...SUPPORT_FILES, ...boat(field("oars")) };
  await world.install(before);
  // The replacements run over every file and change only those that contain the words. The
  // calendar has none of them and has to come out as `same`.
  const after = Object.entries({ ...before, ...boat(field("oars"), field("crew")) }).map(([name, text]) => [
    name,
    text.replace("value: Eel", "value: River eel").replace("name: Flood", "name: High water"),
  ]);
  await world.download("2.0.0", Object.fromEntries(after));
  const plan = planOf(await preview(world));
  expect(plan.support).toMatchObject({
    schemas: [{ state: "outdated" }],
    calendar: { state: "same" },
    eventTypes: { added: [], updated: ["High water"], kept: [] },
    relationshipTypes: { updated: [] },
    pickLists: [{ state: "outdated" }],
  });

  // Changed after the plan was shown.
  await world.put("_enums/fish.yaml", SUPPORT_FILES["_enums/fish.yaml"].replace("Eel", "Pike"));
  // The update goes on and leaves the changed list alone. An edit to an entry after the preview
  // would have stopped it instead.
  expect(await apply(world, plan)).toMatchObject({ kind: "updated" });
  expect(await world.yaml("_schemas/boat.yaml")).toMatchObject({ fields: [{ id: "oars" }, { id: "crew" }] });
  expect(await world.text("event-types.json")).toContain("High water");
  expect(await world.text("_enums/fish.yaml")).toContain("Pike");
});

const rig = (...options: string[]) => ({ ...field("rig", "choice"), options });
const parts = [field("oars"), rig("sloop", "ketch")];
const [oars, withCrew] = [boat(...parts), boat(...parts, field("crew"))];

// Each row has the entry type as the person has it, then as the new version brings it. In the rows
// that start from `oars` the person changed nothing, and it is still asked about, because the new
// version would lose or change the meaning of what they may have filled in.
test.each([
  ["the person has a field of their own", boat(field("oars"), field("mine")), withCrew],
  ["a field is gone that they may have filled in", oars, boat(field("crew"))],
  ["a choice is gone that they may have made", oars, boat(field("oars"), rig("sloop"))],
  ["a field means something else", oars, boat(field("oars", "number"))],
  ["nothing tells any more what the pack had brought", oars, withCrew, true],
])("an entry type is asked about where %s", async (_why, own, next, isDownloadGone = false) => {
  await using world = await packTestWorld();
  await world.install(oars);
  await world.put("_schemas/boat.yaml", own["_schemas/boat.yaml"]);
  await world.download("2.0.0", next);
  // Without the old download there is nothing to compare the person's file with, so even an
  // untouched one counts as `different`.
  if (isDownloadGone) await removeCachedPack(TEST_PACK, "1.0.0", world.dataFolder);
  const plan = planOf(await preview(world));
  expect(plan.support?.schemas).toMatchObject([{ state: "different" }]);
  await apply(world, plan);
  expect(await world.text("_schemas/boat.yaml")).toBe(own["_schemas/boat.yaml"]);
});

test("a plan that is unanswered, altered or out of date changes nothing", async () => {
  await using world = await worldWithEveryClass();
  const plan = planOf(await preview(world));
  const answers = { conflict: "keep-mine", "edited-removed": "keep-mine" };
  const before = await world.snapshot();

  // `keep-both` is no valid answer to a safe update, so `safe` counts as unanswered, beside
  // `conflict`, which has no answer at all.
  expect(await apply(world, plan, { safe: "keep-both", "edited-removed": "keep-mine" })).toEqual({
    kind: "unresolved-conflicts",
    keys: [packKey("safe"), packKey("conflict")],
  });
  // A plan that calls everything harmless would need no answers. It is refused because its rows no
  // longer match what the world and the download give.
  const harmless = plan.entries.map((item) => ({
    ...item,
    classification: "safe-update" as const,
    blocking: false,
  }));
  expect(await apply(world, { ...plan, entries: harmless })).toEqual({ kind: "world-changed-since-preview" });
  expect(await world.snapshot()).toEqual(before);

  await world.append(path("local"), " and more");
  expect(await apply(world, plan, answers)).toEqual({ kind: "world-changed-since-preview" });
  // Front matter that cannot be parsed makes the preview stop and name the file, instead of taking
  // the entry for edited or deleted.
  await world.put(path("safe"), "---\n[\n---\n");
  expect(await preview(world)).toMatchObject({
    kind: "local-content-unreadable",
    relativePath: path("safe"),
  });
});

test("an addition with no free name refuses the whole update", async () => {
  // The first suffix is empty and the rest run from `-2` to `-50`, which makes 50 names. With
  // plain `new` that is 51 occupied paths, the number in the message below.
  const suffixes = Array.from({ length: 50 }, (_, n) => (n === 0 ? "" : `-${n + 1}`));
  const ids = ["new", ...suffixes.map((suffix) => `new-from-river-folk${suffix}`)];
  await using world = await packTestWorld(Object.fromEntries(ids.map((id) => [path(id), "Mine"])));
  await world.install(entries({ ada: "1" }));
  await world.download("2.0.0", entries({ ada: "2", new: "2" }));
  expect(await apply(world, planOf(await preview(world)))).toEqual({
    kind: "destination-unavailable",
    relativePath: path("new-from-river-folk-50"),
    message: "every candidate name up to '-50' (51 paths in all) was already occupied",
  });
  // `ada` could have been updated without trouble, but the update lands as a whole or not at all.
  expect((await bodies(world))["ada"]).toBe("1");
});

test("two entries under one key cannot be told apart, so their pack is not updated", async () => {
  await using world = await packTestWorld();
  await world.install({
    [path("ada")]: packEntry("ada"),
    [path("bo")]: packEntry("bo", "", { object_uid: packKey("ada") }),
  });
  await world.download("2.0.0", entries({ ada: "2" }));
  expect(await preview(world)).toEqual({ kind: "lineage-unsupported" });
});

test("a rollback goes to the highest earlier download, and only a rollback goes down", async () => {
  await using world = await packTestWorld();
  const { root, dataFolder } = world;
  await world.install(entries({ ada: "1.0" }));
  expect(await previewPackRollback(root, TEST_PACK, dataFolder)).toEqual({ kind: "no-previous-version" });
  // As text `1.9.0` sorts after `1.10.0`, so this pair shows that versions are compared by number.
  // The rollback from 2.0.0 has to pick 1.10.0.
  for (const version of ["1.10.0", "1.9.0", "2.0.0"])
    await world.download(version, entries({ ada: version }));
  await apply(world, planOf(await preview(world)));

  const plan = planOf(await previewPackRollback(root, TEST_PACK, dataFolder));
  // The same plan without its direction is an ordinary update to a lower version. The refusal
  // changes nothing, so the full plan can still be applied right after it.
  const { direction: _rollback, ...asUpdate } = plan;
  expect(await apply(world, asUpdate)).toEqual({ kind: "downgrade-refused", installedVersion: "2.0.0" });
  expect(await apply(world, plan)).toMatchObject({ record: { installed_version: "1.10.0" } });
  expect(await bodies(world)).toEqual({ ada: "1.10.0" });
});

// The incoming picture is always `2`. Without a baseline only equality can be judged, so `1`
// against `2` is `different`. With baseline `1` and local `1` only the pack changed, which is
// safe. A local `2` already equals what comes, and `mine` differs from both, a conflict.
test.each([
  [undefined, undefined, "new"],
  [undefined, "2", "identical"],
  [undefined, "1", "different"],
  ["2", "2", "image-unchanged"],
  ["1", "1", "safe-image-update"],
  ["2", "mine", "image-local-only"],
  ["1", "2", "image-local-only"],
  ["1", "mine", "image-conflict"],
])("a picture with the baseline %s, now %s and coming as 2 is %s", (baseline, local, classification) => {
  expect(classifyPicture(baseline, local, "2")).toBe(classification);
});

test("a picture is updated where the person moved it, with its identity, and only when they agree", async () => {
  await using world = await packTestWorld();
  await world.install({ "images/a.png": "a1", "images/b.png": "b1" });
  await world.put("art/a.png", "a1");
  await world.remove("images/_packs/river-folk/a.png");
  const manifest = "_world/asset-manifest.yaml";
  // Only the path in the manifest changes, so the picture keeps its row and its identity. The
  // update has to find it by that row and not by the folder where the pack put it.
  await world.put(
    manifest,
    (await world.text(manifest))!.replace("images/_packs/river-folk/a.png", "art/a.png"),
  );
  const [before] = await world.assets();
  // The manifest does not know this one, so the plan takes its place for free.
  await world.put("images/_packs/river-folk/c.png", "Mine");
  await world.download("2.0.0", { "images/a.png": "a2", "images/b.png": "b2", "images/c.png": "c2" });

  const plan = planOf(await preview(world));
  // An installed picture has no recorded baseline yet, so a difference cannot be put down to
  // either side and both need an answer. `c.png` is not asked about, as the plan sees it as new.
  expect(await apply(world, plan)).toEqual({
    kind: "unresolved-conflicts",
    keys: ["image:a.png", "image:b.png"],
  });
  await apply(world, plan, {}, { "a.png": "take-update", "b.png": "keep-mine" });
  expect((await world.assets())[0]).toMatchObject({ asset_uid: before?.asset_uid, path: "art/a.png" });
  expect(await world.text("art/a.png")).toBe("a2");
  expect(await world.text("images/_packs/river-folk/b.png")).toBe("b1");
  // The person's file in the way is kept under another name, not overwritten.
  expect(await world.text("images/_packs/river-folk/c-kept.png")).toBe("Mine");

  await world.download("3.0.0", { "images/a.png": "a3", "images/b.png": "b2" });
  // That update recorded `a2` and `b2` as baselines. `a.png` is still `a2` and may take `a3`;
  // `b.png` was kept as `b1` while the pack stays at `b2`, so only the local side differs.
  expect(planOf(await preview(world, "3.0.0")).images).toMatchObject([
    { classification: "safe-image-update" },
    { classification: "image-local-only" },
  ]);
});

// The drawing and its painted layer make one picture together. When the person keeps their own
// version of one, the other stays at version 1 as well, since version 3 of it would not fit.
test.each([
  ["maps/bay.map.svg", ["mine", "painted 1"]],
  ["maps/bay.layers/ground.png", ["drawn 1", "mine"]],
])("a map of which %s is kept stays together", async (own, expected) => {
  await using world = await packTestWorld();
  const [drawing, paint] = ["images/maps/bay.map.svg", "images/maps/bay.layers/ground.png"];
  const map = (version: string) => ({
    "maps/bay.md": packEntry("bay", "", { drawing }),
    [drawing]: `drawn ${version}`,
    [paint]: `painted ${version}`,
  });
  await world.install(map("1"));
  // The first update records what each picture was.
  await world.download("2.0.0", { ...map("1"), ...entries({ ada: "1" }) });
  await apply(world, planOf(await preview(world)));
  await world.put(`images/${own}`, "mine");
  await world.download("3.0.0", map("3"));
  const plan = planOf(await preview(world, "3.0.0"));
  expect(await apply(world, plan, {}, { [own]: "keep-mine" })).toMatchObject({ kind: "updated" });
  expect([await world.text(drawing), await world.text(paint)]).toEqual(expected);
});
