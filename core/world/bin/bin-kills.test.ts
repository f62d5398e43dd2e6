/*
 * Runs the Bin's scenarios in a harness that kills the process at each step, then judges the state
 * found afterwards. The first group must end entirely in the old or the new state; the move to the
 * device's bin is held to a different promise, that every file can be brought back.
 */
import { fileURLToPath } from "node:url";

import { expect, test } from "vitest";

import { killAtEveryStep } from "../../../test/kill/kill-at-every-step.ts";

const scenarios = fileURLToPath(new URL("../../../test/kill/bin-scenarios.ts", import.meta.url));

test.concurrent.each(["moveToBin", "restoreFromBin", "emptyBin", "moveListItemToBin", "restoreListItem"])(
  "%s: whenever the process dies, all of it has happened after the next start, or none",
  async (scenario) => {
    const findings = await killAtEveryStep(scenarios, scenario);
    // Comparing the filtered findings with an empty list makes a failure print the offending steps
    // themselves.
    expect(findings.filter(({ state, promiseKept }) => state === "mixture" || !promiseKept)).toEqual([]);
    // Both outcomes must occur. If only one did, the kills would all have fallen on one side of
    // the change and proven little.
    expect(new Set(findings.map(({ state }) => state))).toEqual(new Set(["old", "new"]));
  },
);

test("moveToDeviceBin: whenever the process dies, every file can be brought back", async () => {
  const findings = await killAtEveryStep(scenarios, "moveToDeviceBin");
  // Guards against an empty pass: with no findings, the filters below would be satisfied without
  // testing anything.
  expect(findings.length).toBeGreaterThan(2);
  expect(findings.filter(({ promiseKept }) => !promiseKept)).toEqual([]);
  expect(
    findings.filter(({ differences }) => differences?.some((path) => path.startsWith("presets/"))),
  ).toEqual([]);
});
