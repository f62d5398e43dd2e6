/*
 * Kills the process at every step of three acceptance scenarios and checks that none leaves a
 * mixture of old and new state.
 */
import { fileURLToPath } from "node:url";

import { expect, test } from "vitest";

import { killAtEveryStep } from "../../../test/kill/kill-at-every-step.ts";

const scenarios = fileURLToPath(new URL("../../../test/kill/acceptance-scenarios.ts", import.meta.url));

test.each(["acceptOrdinarily", "acceptIntoHistory", "keepMine"])(
  "%s: whenever the process dies, the change is still on offer, or it is decided once and its verdict is owed",
  async (scenario) => {
    const findings = await killAtEveryStep(scenarios, scenario);
    expect(findings.filter(({ state }) => state === "mixture")).toEqual([]);
    // Both outcomes must occur, which shows that the kills fell on either side of the decision.
    expect(new Set(findings.map(({ state }) => state))).toEqual(new Set(["old", "new"]));
  },
  240_000,
);
