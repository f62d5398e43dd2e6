/*
 * Kills a real process at each step of one import that also makes an entry, and sorts what every
 * death left behind.
 */
import { fileURLToPath } from "node:url";

import { expect, test } from "vitest";

import { killAtEveryStep } from "../../../test/kill/kill-at-every-step.ts";

const scenarios = fileURLToPath(new URL("../../../test/kill/asset-import-scenarios.ts", import.meta.url));

test("whenever the process dies, the picture, its row and its entry are all there or none is", async () => {
  const findings = await killAtEveryStep(scenarios, "bringPictureBack", { realKills: true });
  expect(findings.filter(({ state, promiseKept }) => state === "mixture" || !promiseKept)).toEqual([]);
  // Both states must turn up: kills that all fell before the landing, or all after it, would pass
  // the check above and prove little.
  expect(new Set(findings.map(({ state }) => state))).toEqual(new Set(["old", "new"]));
});
