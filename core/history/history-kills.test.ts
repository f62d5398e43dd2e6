/*
 * Has `killAtEveryStep` run each named scenario and judges the findings it answers. The scenarios
 * of the first test must leave no mixture of old and new. The faction migration may leave one, as
 * long as every finding keeps its promise.
 */
import { fileURLToPath } from "node:url";

import { expect, test } from "vitest";

import { killAtEveryStep } from "../../test/kill/kill-at-every-step.ts";

const scenarios = fileURLToPath(new URL("../../test/kill/history-scenarios.ts", import.meta.url));

test.each([
  "switchOn",
  "renameWithPicture",
  "saveSettingsFile",
  "saveRemovedSettingsFile",
  "saveOverAnotherProgram",
  "bringInRemovedEntry",
  "moveToBin",
  "restoreFromBin",
  "emptyBin",
])(
  "%s: whenever the process dies the world opens old or new, with a history that agrees",
  async (scenario) => {
    const findings = await killAtEveryStep(scenarios, scenario);
    expect(findings.filter(({ state }) => state === "mixture")).toEqual([]);
    // Both states must turn up, so a run whose kills all left the same state fails too.
    expect(new Set(findings.map(({ state }) => state))).toEqual(new Set(["old", "new"]));
  },
  240_000,
);

test("whenever the faction migration dies, no file is torn and the backup holds every old byte", async () => {
  const findings = await killAtEveryStep(scenarios, "migrateFactions");
  expect(findings.filter(({ promiseKept }) => !promiseKept)).toEqual([]);
  expect(findings.map(({ state }) => state)).toContain("mixture");
});
