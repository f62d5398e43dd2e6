// @vitest-environment happy-dom
import { cp, rename } from "node:fs/promises";

import { act, screen, within } from "@testing-library/react";
import { expect, test } from "vitest";

import { pageOnCore } from "../../../test/page-on-core.ts";
import { changeDraft } from "../../collab/propose/draft-store.ts";
import { deskKeyOf, loadKeptProposal } from "../../collab/propose/kept-proposals.ts";
import { EMPTY_DRAFT } from "../../collab/propose/proposal-draft.ts";
import { rememberedChanges, rememberSentChange } from "../../collab/propose/sent-changes.ts";
import { entryIndexOf } from "../../store/entry-index.ts";
import {
  allKeptDrafts,
  discardKeptDraft,
  keepDraft,
  keptDraftsOf,
  recoveryDraftKey,
} from "../../store/kept-drafts.ts";
import { followMovedWorlds, useWorldManifestStore } from "../../store/world-identity-store.ts";
import { useWorldStore } from "../../store/world-store.ts";
import { findWorkOfLostFolders, takeKeptWorkAlong } from "./moved-world.ts";

/**
 * A folder with this manifest has a world_uid to be known by. The tests that leave it out have
 * only their entries to go by.
 */
const IDENTITY = {
  "_world/world.yaml": "world_uid: 0b7e2a3c-1111-4222-8333-444455556666\nmanifest_version: 1\n",
};

// Both rows must end alike, though a world with a world_uid and one without are recognised in
// different ways.
test.each([
  ["with an identity", IDENTITY],
  ["without one", {}],
])("what was typed and not saved follows a world %s whose folder was renamed", async (_, identity) => {
  followMovedWorlds(takeKeptWorkAlong);
  await using tavro = await pageOnCore({
    files: { ...identity, "places/quay.md": "---\nname: Quay\n---\nWet.\n" },
  });
  // Reads the store afresh on each call, so the second rename starts from the folder that the
  // first one led to.
  const world = () => useWorldStore.getState();
  // The entry's text has no object_uid, so its draft is matched by loadedAs against the row's
  // byteHash. A rename leaves the bytes as they are, and the two stay equal.
  const { entry, byteHash } = world().getEntryById("quay")!;
  keepDraft(recoveryDraftKey(tavro.world, "place", "quay"), { loadedAs: byteHash, entry, body: "Typed." });
  changeDraft(tavro.world, (draft) => ({ ...draft, intent: "Say when the ferry runs" }));
  const sent = { changesetUid: "pv2-1", intent: "Mend", sentAt: "2026-01-01", entryCount: 1, newEntries: [] };
  rememberSentChange({ ...sent, world: tavro.world });

  // The rename happens while the world is open, and only the load that follows tells the stores
  // about the new folder.
  const renameTo = async (folder: string) => {
    tavro.drop(folder);
    await rename(world().path!, folder);
    await act(() => world().loadInto(folder, { activate: true }));
  };
  const [renamed, again] = [`${tavro.folder}/renamed`, `${tavro.folder}/again`];
  await renameTo(renamed);
  await within(await screen.findByTestId("kept-drafts")).findByRole("link", { name: "Quay" });
  await tavro.go("/vodeziz-eviz?tab=propose");
  await screen.findByDisplayValue("Say when the ferry runs");
  expect(rememberedChanges()).toMatchObject([{ ...sent, world: renamed }]);

  // What was dealt with there does not come back when the folder is renamed once more.
  await discardKeptDraft(recoveryDraftKey(renamed, "place", "quay"));
  // Stands for a proposal that was dealt with, so the second rename has nothing left to bring.
  changeDraft(renamed, () => EMPTY_DRAFT);
  await renameTo(again);
  // Called directly and awaited, so the empty list below cannot merely mean that the search had
  // not finished.
  await findWorkOfLostFolders(again, entryIndexOf(world().entries).byKey);
  expect(await allKeptDrafts()).toEqual([]);
  // The earlier folders are checked too, because a proposal left under one of them could be
  // carried along again.
  for (const folder of [tavro.world, renamed, again])
    expect(await loadKeptProposal(deskKeyOf(folder))).toEqual(EMPTY_DRAFT);
});

test("a world that is still in its folder keeps what was typed there, though another holds the same entry", async () => {
  await using tavro = await pageOnCore({ files: { "places/quay.md": "---\nname: Quay\n---\nWet.\n" } });
  const original = `${tavro.folder}/original`;
  // A plain copy has the same bytes and so the same byteHash. The draft therefore passes as being
  // about this entry, and only the whereabouts of its folder can keep it where it is.
  await cp(tavro.world, original, { recursive: true });
  const { getEntryById, entries } = useWorldStore.getState();
  const { entry, byteHash } = getEntryById("quay")!;
  keepDraft(recoveryDraftKey(original, "place", "quay"), { loadedAs: byteHash, entry, body: "Typed." });
  const look = () => findWorkOfLostFolders(tavro.world, entryIndexOf(entries).byKey);
  // Looked for twice, before the other folder is among the recent ones and after. A draft taken by
  // the first look would not come back with the second, so the one check at the end covers both.
  await look();
  tavro.drop(original);
  await tavro.bridge.recentFoldersAdd(original);
  await look();
  // The exact list also rules out a second draft under the opened world.
  expect((await allKeptDrafts()).map(({ world }) => world)).toEqual([original]);
});

test("what was proposed and sent follows its person to the folder that they choose over another", async () => {
  followMovedWorlds(takeKeptWorkAlong);
  await using tavro = await pageOnCore({ files: { ...IDENTITY, "places/quay.md": "Wet." } });
  const copy = `${tavro.folder}/copy`;
  await cp(tavro.world, copy, { recursive: true });
  changeDraft(tavro.world, (draft) => ({ ...draft, intent: "Say when the ferry runs" }));
  const sent = { changesetUid: "pv2-1", intent: "Mend", sentAt: "2026-01-01", entryCount: 1, newEntries: [] };
  rememberSentChange({ ...sent, world: tavro.world });
  tavro.drop(copy);
  await act(() => useWorldStore.getState().loadInto(copy, { activate: true }));
  // The load can finish before the two locations have been compared, so the test waits for that
  // result before it chooses.
  await expect
    .poll(() => useWorldManifestStore.getState().resolution?.state, { timeout: 10_000 })
    .toBe("duplicate-location");
  // Both folders still exist here. In takeKeptWorkAlong, isChosen skips the question of
  // whereabouts, where the answer "here" would leave everything behind.
  await act(() => useWorldManifestStore.getState().useThisLocation());
  expect((await loadKeptProposal(deskKeyOf(copy))).intent).toBe("Say when the ferry runs");
  // Exactly one record is expected. Sent changes are moved even when the old folder may come back,
  // unlike drafts and proposals, which are then copied.
  expect(rememberedChanges()).toMatchObject([{ ...sent, world: copy }]);
});

test("a backup copy that is opened while the drive is away does not take what was typed from the original", async () => {
  followMovedWorlds(takeKeptWorkAlong);
  await using tavro = await pageOnCore({
    files: { ...IDENTITY, "places/quay.md": "---\nname: Quay\n---\nWet.\n" },
  });
  const open = (folder: string) => {
    tavro.drop(`${tavro.folder}/${folder}`);
    return act(() => useWorldStore.getState().loadInto(`${tavro.folder}/${folder}`, { activate: true }));
  };
  const offered = async () =>
    within(await screen.findByTestId("kept-drafts")).findByRole("link", { name: "Quay" });
  await cp(tavro.world, `${tavro.folder}/backup`, { recursive: true });
  await cp(tavro.world, `${tavro.folder}/drive/sea`, { recursive: true });
  // After this nothing lies at the first path, so only the drive and the backup are left to be
  // opened.
  await rename(tavro.world, `${tavro.folder}/gone`);
  await open("drive/sea");
  const { entry, byteHash } = useWorldStore.getState().getEntryById("quay")!;
  const original = recoveryDraftKey(`${tavro.folder}/drive/sea`, "place", "quay");
  keepDraft(original, { loadedAs: byteHash, entry, body: "Typed." });
  // An empty intent clears the whole proposal, and any other text replaces the intent alone.
  const propose = (folder: string, intent: string) =>
    changeDraft(`${tavro.folder}/${folder}`, (draft) => (intent ? { ...draft, intent } : EMPTY_DRAFT));
  propose("drive/sea", "Say when");

  // The parent folder vanishes along with the world, as when a drive is unplugged. In the rename
  // test above the parent stayed.
  await rename(`${tavro.folder}/drive`, `${tavro.folder}/unplugged`);
  await open("backup");
  await offered();
  // Once it is dealt with there, it does not come again with every start.
  await discardKeptDraft(recoveryDraftKey(`${tavro.folder}/backup`, "place", "quay"));
  propose("backup", "");
  // The draft under drive/sea still exists and still matches the entry. Its copiedTo names the
  // backup, and that is what makes the search pass over it.
  await findWorkOfLostFolders(`${tavro.folder}/backup`, entryIndexOf(useWorldStore.getState().entries).byKey);
  expect(await keptDraftsOf(`${tavro.folder}/backup`)).toEqual([]);

  // Discarding the draft in the backup removed only the copy, so the original must still be
  // offered once its folder is back.
  await rename(`${tavro.folder}/unplugged`, `${tavro.folder}/drive`);
  await open("drive/sea");
  await offered();

  // What is written on there is new to the copy.
  propose("drive/sea", "Say when the ferry runs");
  await rename(`${tavro.folder}/drive`, `${tavro.folder}/unplugged`);
  // The backup's proposal was emptied earlier, after "Say when" had been copied to it. The longer
  // intent is new since then, so it must arrive although a copy was already made once.
  await takeKeptWorkAlong(`${tavro.folder}/drive/sea`, `${tavro.folder}/backup`);
  const copied = await loadKeptProposal(deskKeyOf(`${tavro.folder}/backup`));
  expect(copied.intent).toBe("Say when the ferry runs");
});
