/*
 * Lets a rename across families die at its steps and checks the state that each death left on
 * disk.
 */
import { fileURLToPath } from "node:url";

import { expect, test } from "vitest";

import { killAtEveryStep } from "../../../test/kill/kill-at-every-step.ts";

const scenarios = fileURLToPath(new URL("../../../test/kill/cross-family-scenarios.ts", import.meta.url));

test("whenever the process dies, every family's file is old or every one is new", async () => {
  const findings = await killAtEveryStep(scenarios, "renameAcrossFamilies");
  expect(findings.filter(({ state }) => state === "mixture")).toEqual([]);
  // Both ends must occur, or the lack of mixtures would prove little.
  expect(new Set(findings.map(({ state }) => state))).toEqual(new Set(["old", "new"]));
});
