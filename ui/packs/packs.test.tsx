// @vitest-environment happy-dom
import { appendFile, writeFile } from "node:fs/promises";

import { act, configure, fireEvent, screen, within } from "@testing-library/react";
import { expect, test } from "vitest";

import { buildPack, packEdge, packEntry, putInCache } from "../../test/packs/build-pack.ts";
import { pageOnCore, press } from "../../test/page-on-core.ts";
import { startStandIns } from "../../test/services/frame/stand-ins.ts";
import { BESTIARY, FERRY, sampleArchive, sampleStoreStandIn } from "../../test/services/store-samples.ts";
import { signIn } from "../../test/signed-in.ts";
import { worldOnDisk } from "../../test/world-on-disk.ts";
import { useNotificationStore } from "../services/notifications.ts";
import { useSettingsStore } from "../store/settings-store.ts";
import { useWorldStore } from "../store/world-store.ts";
import { useMarketplaceStore } from "./model/marketplace-store.ts";
import { MY_LIBRARY_ROUTE, packRoute } from "./pack-routes.ts";

// Applies to the queries of Testing Library only. `expect.poll` has its own timeout, which is
// given where it needs to be longer.
configure({ asyncUtilTimeout: 15_000 });

/**
 * Collides with the packs' `ada` in both path and id, yet differs in its text, so an overwrite
 * could not go unnoticed.
 */
const MINE = "---\nid: ada\nname: My Ada\n---\nMine.\n";
const textOf = async (testId: string) => (await screen.findByTestId(testId)).textContent;
/**
 * Goes through the card of the pack, because the test id of the button is the same on each card.
 */
const install = async (packUid: string) =>
  fireEvent.click(
    within(await screen.findByTestId(`library-pack-${packUid}`)).getByTestId("marketplace-install-pack"),
  );

// Follows three packs through one world: the first lands beside the person's entry, the second is
// refused because of the first, and the third brings a calendar of its own that the person
// accepts.
test("without a store, a download installs beside the person's own entry, and never over another pack's", async () => {
  const entries = { "characters/ada.md": packEntry("ada", "Theirs"), "characters/bo.md": packEntry("bo") };
  await using tavro = await pageOnCore({
    files: { "characters/ada.md": MINE },
    route: MY_LIBRARY_ROUTE,
    // All three archives are in the cache from the start. Only `river-folk` names a game system,
    // and `hill-folk` has the same files under another pack id.
    async prepare(_bridge, { dataFolder }) {
      await putInCache(
        dataFolder,
        "river-folk",
        "1.0.0",
        await buildPack(entries, { game_systems: ["brass"] }),
      );
      await putInCache(dataFolder, "hill-folk", "1.0.0", await buildPack(entries, { pack_id: "hill-folk" }));
      await putInCache(dataFolder, BESTIARY, "1.0.0", await sampleArchive(BESTIARY, "1.0.0"));
    },
  });
  expect(await textOf("service-notice")).toContain("not set up");
  // The pack's proper name is known even without a store, so it does not have to come from the
  // catalogue.
  expect(await textOf(`library-pack-${BESTIARY}`)).toContain("A Birchwood Bestiary");

  await install("river-folk");
  expect(await textOf("pack-game-system-warning")).toContain("made for Brass");
  await press("Install anyway");
  expect(await textOf("pack-install-result")).toContain("1 entry landed beside your own");
  expect(await tavro.read("characters/ada.md")).toBe(MINE);
  expect(await tavro.read("characters/ada-from-river-folk.md")).toContain("Theirs");

  // `bo.md` is the one file that now belongs to another pack, hence "1 entry". The clash stops the
  // whole install, not just that file.
  await install("hill-folk");
  expect(await textOf("pack-install-clash")).toContain("1 entry of River Folk");
  fireEvent.click(within(screen.getByTestId("library-pack-hill-folk")).getByText("Remove download"));
  // Polled with its own time limit, as the card disappears only after the download has really been
  // removed.
  await expect.poll(() => screen.queryByTestId("library-pack-hill-folk"), { timeout: 60_000 }).toBeNull();

  // This pack asks about its support first. Choosing the pack's side has to leave a trace in the
  // world's calendar file, which is checked below.
  await install(BESTIARY);
  fireEvent.click(await screen.findByTestId("pack-support-switch-theirs"));
  await press("Install");
  await screen.findByText("The pack is in this world now.");
  expect(await tavro.read("calendars/_config.json")).toContain("leaf-count");
  await tavro.go("/entries/hart-at-noon");
  await screen.findByText("A guest who stays too long");
});

// The two packs share one entry and one picture path. The picture's contents differ, so the second
// install has something to replace.
test("a pack says before and after its install that it replaces pictures of another one", async () => {
  // Plain text serves as the picture, since the test only needs contents that differ.
  const folk = (picture: string) =>
    buildPack({ "characters/ada.md": packEntry("ada"), "images/ada.png": picture });
  await using _tavro = await pageOnCore({
    route: packRoute("in-the-store"),
    // The order counts: `river-folk` is installed before the other pack is looked at, so the
    // picture in the world is known to have come with a pack.
    async prepare(bridge, { dataFolder }) {
      await putInCache(dataFolder, "river-folk", "1.0.0", await folk("Ada"));
      await bridge.marketplaceInstallPack("river-folk", "1.0.0", "skip-all");
      await putInCache(dataFolder, "in-the-store", "1.0.0", await folk("Not Ada"));
    },
  });
  expect(await textOf("pack-replaced-pictures")).toContain("replaces 1 picture that came with another pack");
  await press("Install into current world");
  // The result names the folder that holds the copy of the old picture, so the person can find it
  // again.
  expect(await textOf("pack-install-result")).toMatch(/replaced 1 picture .* “_pack-install-backup-/);
  // The install changes the installed version and with it the key of `PackContents`, which then
  // treats the pack as installed and drops the notice about replacing.
  expect(screen.queryByTestId("pack-replaced-pictures")).toBeNull();
});

// Each press of the same button meets a changed situation, and the text or its absence shows that
// the earlier problem has been cleared.
test("a download says why it did not happen, and a review that the world has outrun is made anew", async () => {
  // Declared before the page and so disposed after it: `await using` cleans up in reverse order,
  // and the store outlives the page that talks to it.
  await using standIns = await startStandIns();
  const store = await standIns.use(sampleStoreStandIn);
  await store.releaseUpdate();
  await using tavro = await pageOnCore({
    env: standIns.env,
    route: packRoute(FERRY),
    // The world needs the old version as an installed pack. Copying its files in would leave no
    // record to update from.
    async prepare(bridge, { dataFolder }) {
      await putInCache(dataFolder, FERRY, "1.0.0", await sampleArchive(FERRY, "1.0.0"));
      await bridge.marketplaceInstallPack(FERRY, "1.0.0", "skip-all");
    },
  });
  await press("⤓ Download update");
  expect(await textOf("pack-download-problem")).toContain("Sign in to download packs.");

  await signIn(tavro.bridge);
  const product = store.products.get(FERRY)!;
  // Signing in alone is not enough: the store can still decline the product to this account.
  product.isFree = false;
  await press("⤓ Download update");
  await screen.findByText(/does not offer it to your account/);

  product.isFree = true;
  // Hangs exactly one download after 2000 bytes. Without the limit of one, the attempt after Stop
  // would hang as well.
  store.server.fault({ kind: "stall-after", bytes: 2000, on: "/download", times: 1 });
  await press("⤓ Download update");
  // Proves that the share moves before the download is stopped; a bare "0%" would not match.
  await screen.findByText(/^[1-9]\d*%$/);
  await press("Stop");
  await screen.findByRole("button", { name: "⤓ Download update" });
  expect(screen.queryByTestId("pack-download-problem")).toBeNull();

  await press("⤓ Download update");
  await press("Review update…");
  await screen.findByTestId("pack-update-review");
  // Changes a file that the review has already judged. The first "Update to v1.1.0" must therefore
  // fail, and "Re-check" must find the edit and offer a choice for it.
  const edited = `${await tavro.read("characters/oda-wick.md")}Written meanwhile.\n`;
  await writeFile(`${tavro.world}/characters/oda-wick.md`, edited);
  await press("Update to v1.1.0");
  await screen.findByText(/Your world changed while this preview was open/);
  await press("Re-check");
  fireEvent.click(await screen.findByRole("radio", { name: "Keep both" }));
  await press("Update to v1.1.0");
  await screen.findByTestId("pack-update-result");
  // Compared with the whole edited text, so even a small change by the update would show.
  expect(await tavro.read("characters/oda-wick.md")).toBe(edited);
  expect(await tavro.read(`characters/oda-wick-from-${FERRY}.md`)).toContain("[[wren]]");
});

/**
 * Puts one version of River Folk in the cache, with an entry for each name and all of them marked
 * as hidden spoilers. Giving another `body` per version is what makes an update differ from what
 * is installed.
 */
const withRiverFolk = async (dataFolder: string, version: string, body: string, names = ["traitor"]) => {
  const files = Object.fromEntries(
    names.map((name) => [`characters/${name}.md`, packEntry(name, body, { spoiler_level: "hidden" })]),
  );
  // The version is given twice, once as the place in the cache and once inside the pack, and the
  // two should agree.
  await putInCache(dataFolder, "river-folk", version, await buildPack(files, { pack_version: version }));
};

// The first half changes the spoiler setting while a review is open; the second half starts an
// uninstall for which the installed version's archive is gone.
test("a review does not name an entry that the spoiler setting hides, and an uninstall says what it must leave", async () => {
  await using _tavro = await pageOnCore({
    route: MY_LIBRARY_ROUTE,
    // 1.1.0 adds `spy`, so the review holds both a changed and a new entry. Removing the cached
    // 1.0.0 takes away what an uninstall would compare the world's files with.
    async prepare(bridge, { dataFolder }) {
      await withRiverFolk(dataFolder, "1.0.0", "One");
      await withRiverFolk(dataFolder, "1.1.0", "Two", ["traitor", "spy"]);
      await bridge.marketplaceInstallPack("river-folk", "1.0.0", "skip-all");
      await bridge.marketplaceRemoveCachedPack("river-folk", "1.0.0");
    },
  });
  await press("Review update…");
  expect(await textOf("pack-update-review")).toMatch(/Traitor.*Spy/);
  // The store is changed from outside a React event, so `act` is needed to have the new render
  // finished before the next check.
  act(() => useSettingsStore.setState(({ view }) => ({ view: { ...view, spoilerThreshold: "public" } })));
  // Looks at the markup and not only at the text, since a hidden name could also leak through an
  // attribute.
  expect((await screen.findByTestId("pack-update-review")).outerHTML).not.toMatch(/traitor|spy/i);

  await press("Not now");
  await press("Uninstall…");
  expect(await textOf("pack-uninstall")).toContain("download is not on this computer");
});

// Drives the store directly and without a route, as the subject is the history on disk and not the
// page.
test("what a pack changes is a version of the world's history", async () => {
  await using tavro = await pageOnCore({
    async prepare(bridge, { dataFolder }) {
      await withRiverFolk(dataFolder, "1.0.0", "One");
      await withRiverFolk(dataFolder, "1.1.0", "Two");
      await bridge.gitInitRepo();
    },
  });
  // The messages of the versions that touched this one file, read anew at each poll.
  const versions = async () =>
    (await tavro.bridge.gitLogForFile("characters/traitor.md")).map(({ message }) => message);
  const packs = () => useMarketplaceStore.getState();
  await act(() => packs().installPack("river-folk", "1.0.0"));
  // Polled, because the version in the history may appear only after the install call has ended.
  await expect.poll(versions).toEqual(["Install a content pack"]);
  // The preview comes first, as `applyUpdate` takes only the decisions and has to find in the
  // store what they apply to. Here there are none to make, because the entry was not edited.
  await act(() => packs().previewUpdate("river-folk", "1.1.0"));
  await act(() => packs().applyUpdate({ entries: {}, images: {} }));
  await expect.poll(versions).toHaveLength(2);
  // Uninstalling takes two steps as well: the first prepares the question, the second acts on it.
  await act(() => packs().startUninstall("river-folk"));
  await act(() => packs().confirmUninstall());
  // A file that was removed but not recorded would be listed as deleted. An empty list shows that
  // the uninstall became a version of its own.
  await expect.poll(async () => (await tavro.bridge.gitStatus()).deleted).toEqual([]);
});

// Runs the same update twice, first with a Bin that fails and then with a working one. The copy
// has to come before the replacement, or the first run would lose the person's text.
test("what the person lets an update replace is in the Bin first, or nothing is replaced", async () => {
  const file = "characters/traitor.md";
  await using tavro = await pageOnCore({
    route: MY_LIBRARY_ROUTE,
    async prepare(bridge, { dataFolder, world }) {
      await withRiverFolk(dataFolder, "1.0.0", "One");
      await withRiverFolk(dataFolder, "1.1.0", "Two");
      await bridge.marketplaceInstallPack("river-folk", "1.0.0", "skip-all");
      // Turns "One" into "One and mine", so the entry differs from 1.0.0 as well as from 1.1.0 and
      // the review has to ask.
      await appendFile(`${world}/${file}`, " and mine");
    },
  });
  // Chooses "Take update" on purpose: this is the one answer that puts the person's own text at
  // risk.
  const update = async () => {
    await press("Review update…");
    fireEvent.click(await screen.findByRole("radio", { name: "Take update" }));
    await press("Update to v1.1.0");
  };
  const real = globalThis.devadidov!;
  // Only `trashCopies` is replaced, on a copy of the bridge, so everything else still reaches the
  // core and `real` stays untouched.
  globalThis.devadidov = { ...real, trashCopies: () => Promise.reject(new Error("the disk is full")) };
  await update();
  expect(await textOf("pack-message")).toMatch(/Nothing was replaced.*the disk is full/);
  // The file still holds both the pack's text and the addition, so the update stopped before
  // writing.
  expect(await tavro.read(file)).toContain("One and mine");

  globalThis.devadidov = real;
  // The message of the failed run has to be closed before the review can be opened again.
  await press("Close");
  await update();
  expect(await textOf("pack-update-result")).toContain("Your own version of 1 entry is in the Bin.");
  expect(await tavro.read(file)).toContain("Two");
  // `toMatchObject` also compares the length of a list, so there is exactly one copy and the
  // failed run left none behind.
  expect(await tavro.bridge.listTrash()).toMatchObject([
    { label: "Copy of Traitor, from before a pack was updated" },
  ]);
});

/**
 * A promise that can be settled from outside. The executor runs at once, so `resolve` is already
 * the real one when the object is returned; the empty function only gives the variable a value
 * until then.
 */
function moment() {
  let resolve = () => {};
  const promise = new Promise<void>((come) => (resolve = come));
  return { promise, resolve };
}

/** Lets the core do the call, and keeps its answer from the page until `release`. */
function holdAnswer(member: "marketplacePreviewPackInstall" | "marketplaceInstallPack") {
  // Taken before the bridge is swapped, so that `held` calls the core and not itself.
  const real = globalThis.devadidov!;
  // Two separate signals: `asked` tells the test that the core has been called, and `released`
  // tells `held` that it may answer.
  const [asked, released] = [moment(), moment()];
  const held = async (...args: unknown[]) => {
    // The call starts before `asked` is settled. A test that has waited for `asked` thus knows
    // that the request is on its way, though not that it has finished.
    const answer = (real[member] as (...args: unknown[]) => Promise<unknown>)(...args);
    asked.resolve();
    // Once released, the promise stays settled, so further calls pass without waiting.
    await released.promise;
    return answer;
  };
  globalThis.devadidov = { ...real, [member]: held };
  return { asked: asked.promise, release: released.resolve };
}

// The moment of the switch decides the result. During the preview nothing has been written, so
// neither world gets the pack. During the install the core already has its order, so the pack
// lands in the first world, and in no case in the second.
test.each([
  ["marketplacePreviewPackInstall", false],
  ["marketplaceInstallPack", true],
] as const)("a world that is opened during %s gets nothing of the pack", async (member, landsInTheFirst) => {
  await using other = await worldOnDisk({ "characters/ada.md": MINE });
  await using tavro = await pageOnCore({
    prepare: (_bridge, { dataFolder }) => withRiverFolk(dataFolder, "1.0.0", "One"),
  });
  tavro.drop(other.world);
  const { asked, release } = holdAnswer(member);
  // Not awaited: the answer is held back, so waiting here would never end.
  const installing = useMarketplaceStore.getState().installPack("river-folk", "1.0.0");
  // Makes sure that the request was made for the first world before the second one is opened.
  await asked;
  tavro.drop(other.world);
  // The second world becomes the active one while the first request is still without an answer.
  await act(() => useWorldStore.getState().loadInto(other.world, { activate: true }));
  release();
  await act(() => installing);

  // Reading a file that does not exist rejects, which counts as "not there".
  const hasIt = (read: typeof other.read) => read("characters/traitor.md").then(Boolean, () => false);
  expect([await hasIt(tavro.read), await hasIt(other.read)]).toEqual([landsInTheFirst, false]);
  // The late answer must not pull the page back to the first world, and the second must not show a
  // result for a pack that it never received.
  expect(useWorldStore.getState()).toMatchObject({ status: "ready", path: other.world });
  expect(useMarketplaceStore.getState()).toMatchObject({ installing: null, installResult: null });
});

// An install makes the page take in new files, and that must not throw away a draft in an open
// editor.
test("what is typed into an entry while an install runs is still there when it ends", async () => {
  await using tavro = await pageOnCore({
    files: { "characters/ada.md": MINE },
    route: "/entries/ada",
    prepare: (_bridge, { dataFolder }) => withRiverFolk(dataFolder, "1.0.0", "One"),
  });
  const { release } = holdAnswer("marketplaceInstallPack");
  // Starts the install and goes on, so that the typing below falls between the request and its
  // answer.
  const installing = useMarketplaceStore.getState().installPack("river-folk", "1.0.0");
  fireEvent.click(await screen.findByTestId("entry-mode-edit"));
  // Only typed, not saved: the new name exists in the form alone and would be lost if the form
  // were built again from the file.
  fireEvent.change(await screen.findByDisplayValue("My Ada"), { target: { value: "Ada the Bold" } });
  release();
  await installing;
  // Shows that the install did take place; otherwise the surviving draft would prove nothing.
  expect(await tavro.read("characters/traitor.md")).toContain("One");
  await screen.findByDisplayValue("Ada the Bold");
  // No pack page is open on this route, so the outcome is looked for among the notifications.
  expect(useNotificationStore.getState().current?.message).toBe("The pack is in this world now.");
});

// The world also holds a place with the id `bo`. The pack's character `bo` has a path of its own
// and is therefore a clean install, but it shares the name that links use.
test("a pack file is shown before it is imported, and one that is no pack is refused", async () => {
  await using tavro = await pageOnCore({
    files: { "characters/ada.md": MINE, "places/bo.md": "---\nid: bo\nname: Bo Hill\n---\n" },
    route: "/marketplace",
  });
  const file = `${tavro.folder}/folk.halvekpack`;
  // A refused file must leave the dialog usable, which the later "Choose another file…" depends
  // on.
  await writeFile(file, "not an archive");
  tavro.choose(file);
  await press("Import a pack file…");
  await screen.findByTestId("pack-import-refused");

  // One entry that meets the person's own, one that meets only a namesake, and a relationship that
  // joins the two.
  const files = {
    "characters/ada.md": packEntry("ada"),
    "characters/bo.md": packEntry("bo", "", { name: "Bo the Younger" }),
    "relationships/e1.yaml": packEdge("e1", "ada", "bo"),
  };
  await writeFile(file, await buildPack(files));
  tavro.choose(file);
  await press("Choose another file…");
  expect(await textOf("pack-import-clean-install")).toContain("Bo the Younger");
  // Only `bo` counts here: `ada` meets an entry of the same type, which is a conflict and not a
  // namesake.
  expect(await textOf("pack-namesakes")).toContain("brings 1 entry under a file name");
  fireEvent.click(screen.getByRole("radio", { name: /^Keep mine/ }));
  await press("Import into this world");
  // The two sentences stand in separate elements, so `textContent` runs them together without a
  // space.
  expect(await textOf("pack-import-result")).toContain("1 entry written.1 entry left out");
  expect(await tavro.read("characters/ada.md")).toBe(MINE);

  // The type is part of the address because the id `bo` now belongs to both a place and a
  // character.
  await tavro.go("/entries/bo?type=character");
  await press("River folk, version 1.0.0");
  await screen.findByText(/This world keeps no record of the pack/);
});
