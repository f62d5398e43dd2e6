/*
 * Checks what a reader gets when the first-run install fails: the built-in types if writing is
 * forbidden, otherwise the error itself.
 */
import { expect, test, vi } from "vitest";

import { worldOnDisk } from "../../test/world-on-disk.ts";
import { builtInRelationshipTypes } from "../formats/relationship-type-format.ts";
import { diskIo } from "./migration-io.ts";
import { listRelationshipTypesFromDisk } from "./relationship-types.ts";

test("a world that may only be read has the built-in relationship types", async () => {
  await using home = await worldOnDisk({});
  using _quiet = vi.spyOn(console, "warn").mockImplementation(() => undefined);
  // `using` restores the spies when the test ends, even after a failed expectation.
  using mkdir = vi.spyOn(diskIo, "mkdir");
  mkdir.mockRejectedValue(Object.assign(new Error("read-only"), { code: "EROFS" }));
  expect(await listRelationshipTypesFromDisk(home.world)).toEqual(builtInRelationshipTypes());
  // The first attempt left no marker, so the install runs again here.
  mkdir.mockRejectedValue(Object.assign(new Error("full"), { code: "ENOSPC" }));
  await expect(listRelationshipTypesFromDisk(home.world)).rejects.toThrow("full");
});
