/*
 * Runs both bulk changes against a fake core whose files are altered behind the store's back, as
 * another program would do it.
 */
import { expect, test } from "vitest";

import { installFakeBridge } from "../store/testing/fake-bridge.ts";
import { useWorldStore } from "../store/world-store.ts";
import { useDialogsStore } from "../services/dialogs.tsx";
import { addTagsToSelectedAssets, setLicenceOfAssets } from "./asset-changes.ts";

test("assets are changed over what another program wrote, but not over what it says of the same", async () => {
  const core = installFakeBridge({
    entries: ["ash", "elm"].map((id) => ({ type: "asset", fields: { id } })),
  });
  const { loadInto } = useWorldStore.getState();
  await loadInto(core.settings.doverodizPath!);
  const rows = () => useWorldStore.getState().entries;
  const elm = () => core.file("asset", "elm")!;

  // The store's rows were loaded before this tag was written, so finding both tags afterwards
  // proves that the newest file was read.
  elm().frontmatter["tags"] = ["leafy"];
  await addTagsToSelectedAssets(rows(), ["tree"]);
  expect(elm().frontmatter["tags"]).toEqual(["leafy", "tree"]);
  // A single tag stored as plain text becomes part of a list and isn't added twice.
  elm().frontmatter["tags"] = "leafy";
  await addTagsToSelectedAssets(rows(), ["leafy", "old"]);
  expect(elm().frontmatter["tags"]).toEqual(["leafy", "old"]);

  elm().frontmatter["license"] = "CC0";
  // Not awaited yet: the change stays pending until the dialog is answered.
  const said = setLicenceOfAssets(rows(), "proprietary");
  await expect
    .poll(() => useDialogsStore.getState().active)
    .toMatchObject({
      message: expect.stringContaining("License of “elm” was changed elsewhere"),
    });
  useDialogsStore.getState().active?.resolve(true as never);
  await said;
  expect(elm().frontmatter["license"]).toBe("CC0");
  // The conflict over one asset keeps the other from being changed too.
  expect(core.file("asset", "ash")!.frontmatter["license"]).toBeUndefined();
});
