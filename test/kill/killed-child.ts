/* The child process of a kill test: node killed-child.js <program> <folder> <step before which it is killed> */
import { writeSync } from "node:fs";

import type { KillScenario } from "./kill-at-every-step.ts";
import { loadProgram, mortalDisk } from "./mortal-disk.ts";

const [program = "", folder = "", dieBefore = ""] = process.argv.slice(2);

const disk = mortalDisk(Number(dieBefore), () => {
  writeSync(1, disk.steps.at(-1) ?? "");
  process.kill(process.pid, "SIGKILL");
});
const { scenario } = loadProgram<{ scenario: KillScenario }>(program)(disk);
await scenario.operate(folder).catch((error: unknown) => {
  // The dead may still come to an end, while the files that they had open are closed before the kill.
  if (disk.steps.length < Number(dieBefore)) throw error;
});
