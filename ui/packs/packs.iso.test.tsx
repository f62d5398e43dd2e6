// @vitest-environment happy-dom
import { writeFile } from "node:fs/promises";

import { configure, fireEvent, screen, within } from "@testing-library/react";
import { expect, test } from "vitest";

import { buildPack, packEdge, packEntry, putInCache } from "../../test/packs/build-pack.ts";
import { pageOnCore } from "../../test/page-on-core.ts";
import { startStandIns } from "../../test/services/frame/stand-ins.ts";
import { BESTIARY, FERRY, sampleArchive, sampleStoreStandIn } from "../../test/services/store-samples.ts";
import { signIn } from "../../test/signed-in.ts";
import { MY_LIBRARY_ROUTE, packRoute } from "./pack-routes.ts";

configure({ asyncUtilTimeout: 15_000 });

/**
 * Has the same path and id as the `ada` entry in the packs below, so that each of them meets a
 * file of the person's own.
 */
const MINE = "---\nid: ada\nname: My Ada\n---\nMine.\n";
/**
 * Waits until the button exists. A string has to match the whole name, so "Install" does not hit
 * "Install into current world".
 */
const press = async (name: string | RegExp) => fireEvent.click(await screen.findByRole("button", { name }));
const textOf = async (testId: string) => (await screen.findByTestId(testId)).textContent;
/**
 * Every card in the library carries the same test id on its install button, so the search is
 * confined to the card of one pack.
 */
const install = async (packUid: string) =>
  fireEvent.click(
    within(await screen.findByTestId(`library-pack-${packUid}`)).getByTestId("marketplace-install-pack"),
  );

// `river-folk` and `hill-folk` bring the same two files. The first install may land beside
// `ada.md`, but the second then meets `bo.md`, which belongs to the first pack by now.
test("without a store, a download installs beside the person's own entry, and never over another pack's", async () => {
  const entries = { "characters/ada.md": packEntry("ada", "Theirs"), "characters/bo.md": packEntry("bo") };
  await using tavro = await pageOnCore({
    files: { "characters/ada.md": MINE },
    route: MY_LIBRARY_ROUTE,
    // Puts the archives straight into the cache of downloads, so no store is needed at any point.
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
  expect(await textOf("service-notice")).toContain("not configured");

  await install("river-folk");
  expect(await textOf("pack-game-system-warning")).toContain("made for brass");
  await press("Install anyway");
  expect(await textOf("pack-install-result")).toContain("1 entry landed beside your own");
  // The person's file must be unchanged to the last character, while the pack's version gets a
  // name with the pack's id in it.
  expect(await tavro.read("characters/ada.md")).toBe(MINE);
  expect(await tavro.read("characters/ada-from-river-folk.md")).toContain("Theirs");

  // One entry and not two: `bo.md` came with River Folk, but `ada.md` is the person's own and does
  // not count as another pack's.
  await install("hill-folk");
  expect(await textOf("pack-install-clash")).toContain("1 entry of River Folk");
  fireEvent.click(within(screen.getByTestId("library-pack-hill-folk")).getByText("Remove download"));
  // The card goes away some time after the click. `queryByTestId` gives null for a missing
  // element, where `getByTestId` would throw.
  await expect.poll(() => screen.queryByTestId("library-pack-hill-folk"), { timeout: 15_000 }).toBeNull();

  await install(BESTIARY);
  fireEvent.click(await screen.findByTestId("pack-support-switch-theirs"));
  await press("Install");
  await screen.findByText("The pack is in this world now.");
  expect(await tavro.read("calendars/_config.json")).toContain("leaf-count");
  await tavro.go("/entries/hart-at-noon");
  await screen.findByText("A guest who stays too long");
});

// Walks one update through its failures in turn: signed out, not offered to the account, stopped
// halfway, and finally a review that no longer fits the world.
test("a download says why it did not happen, and a review that the world has outrun is made anew", async () => {
  await using standIns = await startStandIns();
  const store = await standIns.use(sampleStoreStandIn);
  await store.releaseUpdate();
  await using tavro = await pageOnCore({
    env: standIns.env,
    route: packRoute(FERRY),
    // Version 1.0.0 is already installed when the page looks, so the newer release shows up as an
    // update.
    async prepare(bridge, { dataFolder }) {
      await putInCache(dataFolder, FERRY, "1.0.0", await sampleArchive(FERRY, "1.0.0"));
      await bridge.marketplaceInstallPack(FERRY, "1.0.0", "skip-all");
    },
  });
  await press("⤓ Download update");
  expect(await textOf("pack-download-problem")).toContain("Sign in to download packs.");

  await signIn(tavro.bridge);
  const product = store.products.get(FERRY)!;
  product.isFree = false;
  await press("⤓ Download update");
  await screen.findByText(/does not offer it to your account/);

  product.isFree = true;
  // The transfer hangs after 2000 bytes, which leaves a running download to stop. The fault is
  // used up after one time, so the later attempt goes through.
  store.server.fault({ kind: "stall-after", bytes: 2000, on: "/download", times: 1 });
  await press("⤓ Download update");
  // Needs a percentage above zero: "7%" matches and "0%" does not, so bytes have arrived before
  // Stop is pressed.
  await screen.findByText(/^[1-9]\d*%$/);
  await press("Stop");
  await screen.findByRole("button", { name: "⤓ Download update" });
  // A download that the person stopped is not reported as a problem.
  expect(screen.queryByTestId("pack-download-problem")).toBeNull();

  await press("⤓ Download update");
  await press("Review update…");
  await screen.findByTestId("pack-update-review");
  // Written to the disk while the review is open, so the plan on screen is out of date and the
  // update must refuse to apply it.
  const edited = `${await tavro.read("characters/oda-wick.md")}Written meanwhile.\n`;
  await writeFile(`${tavro.world}/characters/oda-wick.md`, edited);
  await press("Update to v1.1.0");
  await screen.findByText(/Your world changed while this preview was open/);
  await press("Re-check");
  fireEvent.click(await screen.findByRole("radio", { name: "Keep both" }));
  await press("Update to v1.1.0");
  await screen.findByTestId("pack-update-result");
  // "Keep both" leaves the edited file exactly as it was and writes the pack's new version beside
  // it.
  expect(await tavro.read("characters/oda-wick.md")).toBe(edited);
  expect(await tavro.read(`characters/oda-wick-from-${FERRY}.md`)).toContain("[[wren]]");
});

test("a pack file is shown before it is imported, and one that is no pack is refused", async () => {
  await using tavro = await pageOnCore({ files: { "characters/ada.md": MINE }, route: "/marketplace" });
  const file = `${tavro.folder}/folk.halvekpack`;
  // First a file that cannot be read as a pack, to show that a refusal leaves the way open to
  // choose another.
  await writeFile(file, "not an archive");
  tavro.choose(file);
  await press("Import a pack file…");
  await screen.findByTestId("pack-import-refused");

  const files = {
    "characters/ada.md": packEntry("ada"),
    "characters/bo.md": packEntry("bo", "", { name: "Bo the Younger" }),
    "relationships/e1.yaml": packEdge("e1", "ada", "bo"),
  };
  await writeFile(file, await buildPack(files));
  tavro.choose(file);
  await press("Choose another file…");
  expect(await textOf("pack-import-clean-install")).toContain("Bo the Younger");
  fireEvent.click(screen.getByRole("radio", { name: /^Keep mine/ }));
  await press("Import into this world");
  // There is no space after the full stop because `textContent` joins neighbouring elements
  // directly. `bo` is written and `ada` is left out.
  expect(await textOf("pack-import-result")).toContain("1 entry written.1 entry left out");
  expect(await tavro.read("characters/ada.md")).toBe(MINE);

  // An entry from an imported file still names its pack, but unlike after an install the world has
  // no record to lead to.
  await tavro.go("/entries/bo");
  await press("River folk, version 1.0.0");
  await screen.findByText(/This world keeps no record of the pack/);
});
