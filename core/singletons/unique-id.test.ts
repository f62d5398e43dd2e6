/*
 * Checks that an id is the name in plain letters, numbered past taken ids, with a fallback for
 * symbols alone.
 */
import { expect, test } from "vitest";

import { deriveUniqueId } from "./unique-id.ts";

test("the id of a new item comes from its name", () => {
  const taken = [{ id: "aera-2" }, { id: "aera" }];
  expect(deriveUniqueId("  Ärá!", taken, "calendar")).toBe("ara");
  expect(deriveUniqueId("AERA", taken, "calendar")).toBe("aera-3");
  expect(deriveUniqueId("!?", taken, "calendar")).toBe("calendar");
});
