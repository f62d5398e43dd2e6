/*
 * Looks for missing files through a fake bridge that reports every path but `there.png` as gone,
 * and watches the map in the store. Looks that overlap must end together, an equal finding must
 * keep the map, and a different one must replace it.
 */
import { expect, onTestFinished, test } from "vitest";

import { toLoadedEntry } from "./loaded-entry.ts";
import { lookForMissingFiles, useMissingFilesStore } from "./missing-files.ts";
import { installFakeBridge } from "./testing/fake-bridge.ts";

const places = (...paths: string[]) =>
  paths.map((path, index) =>
    toLoadedEntry({
      type: "place",
      id: `p${index}`,
      relativePath: `places/p${index}.md`,
      frontmatter: { id: `p${index}`, name: "P", images: [{ path }] },
      body: "",
      parseErrors: [],
      byteHash: "",
    }),
  );

test("what is missing stays the same object until it changes, or every entry would be checked again", async () => {
  const core = installFakeBridge();
  onTestFinished(() => core.uninstall());
  core.answer("assetsMissing", () => async (paths) => paths.filter((path) => path !== "there.png"));
  const known = () => useMissingFilesStore.getState().missing;
  const rows = places("there.png", "gone.png");
  // The first one is overtaken, and ends with the second.
  await Promise.race([lookForMissingFiles(rows), lookForMissingFiles(rows).then(() => undefined)]);
  // Had the overtaken look ended by itself, the race could be over with the map still empty.
  const before = known();
  expect([...before.keys()]).toEqual(["gone.png"]);
  await lookForMissingFiles(places("there.png", "gone.png"));
  expect(known()).toBe(before);
  await lookForMissingFiles(places("there.png"));
  expect(known().size).toBe(0);
});
