/*
 * Stops a landing at each of its steps and checks, for three scenarios, that the disk then holds
 * the old state or the new one and never a mixture.
 */
import { fileURLToPath } from "node:url";

import { expect, test } from "vitest";

import { killAtEveryStep, type KillFinding } from "../../test/kill/kill-at-every-step.ts";

const scenarios = fileURLToPath(new URL("../../test/kill/landing-scenarios.ts", import.meta.url));

test.concurrent.each([
  { scenario: "editAndCreate", realKills: true },
  { scenario: "restoreFromBin", realKills: false },
  { scenario: "moveToBin", realKills: false },
])(
  "$scenario: whenever the process dies, the disk holds all of the change or none",
  async ({ scenario, realKills }) => {
    const findings = await killAtEveryStep(scenarios, scenario, { realKills });

    expect(findings.filter(({ state, promiseKept }) => state === "mixture" || !promiseKept)).toEqual([]);
    // Both outcomes have to turn up, since a run that saw only old or only new would pass the
    // first check without ever crossing the change.
    expect(new Set(findings.map(({ state }) => state))).toEqual(new Set(["old", "new"]));

    // Files staged before any record names them stay as inert litter. Of an announced landing, recovery leaves nothing.
    const wasAnnounced = ({ deaths, filesAtDeath }: KillFinding) =>
      deaths.length > 1 || filesAtDeath.some((file) => /^\.halvek-recovery-[^.]*\.json$/.test(file));
    expect(findings.filter((found) => found.strays.length > 0 && wasAnnounced(found))).toEqual([]);
  },
);
