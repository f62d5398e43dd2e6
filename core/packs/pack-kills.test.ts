/*
 * Runs four pack operations through a harness that kills the process at its steps, and accepts no
 * finding where old and new are mixed.
 */
import { fileURLToPath } from "node:url";

import { expect, test } from "vitest";

import { killAtEveryStep } from "../../test/kill/kill-at-every-step.ts";

const scenarios = fileURLToPath(new URL("../../test/kill/pack-scenarios.ts", import.meta.url));

test.each(["installPack", "updatePack", "rollBackPack", "removePack"])(
  "%s: whenever the process dies, the world has all of it or none",
  async (scenario) => {
    const findings = await killAtEveryStep(scenarios, scenario);
    expect(findings.filter(({ state }) => state === "mixture")).toEqual([]);
    // Both states must turn up, so kills that all fell on one side of the change would fail.
    expect(new Set(findings.map(({ state }) => state))).toEqual(new Set(["old", "new"]));
  },
);
