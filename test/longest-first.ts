/**
 * The order of the test files. A worker stays only while the next file is of its kind; a new one loads React, the page's
 * stand-in and every module again. So files of one kind stand together, and in each kind the longest come first.
 */
import { readFileSync } from "node:fs";
import { BaseSequencer, type TestSpecification } from "vitest/node";

/** On a fresh machine the test runner does not know which files take long, and one begun last keeps everybody waiting. */
const LONGEST = [
  "core/sync/world-sync.test.ts",
  "core/sync/random-run.test.ts",
  "core/collab/acceptance/acceptance-kills.test.ts",
  "core/packs/pack-kills.test.ts",
  "core/collab/outbox/proposing.test.ts",
  "core/history/history-kills.test.ts",
  "core/git/history.test.ts",
  "core/git/repository.test.ts",
  "core/world/bin/bin-kills.test.ts",
  "test/installed.window.test.ts",
  "test/every-screen.window.test.ts",
  "test/companion.window.test.ts",
  "test/told-the-truth.window.test.ts",
  "test/marketplace.window.test.ts",
  "test/capture.window.test.ts",
];

/** Whether modules are loaded anew, and whether there is a page. Those that load most come first. */
function kindOf({ moduleId }: TestSpecification): number {
  const isIsolated = moduleId.includes(".iso.test.");
  const hasPage = readFileSync(moduleId, "utf8").startsWith("// @vitest-environment happy-dom");
  return (isIsolated ? 0 : 2) + (hasPage ? 0 : 1);
}

function placeOf({ moduleId }: TestSpecification): number {
  const index = LONGEST.findIndex((name) => moduleId.endsWith(name));
  return index < 0 ? LONGEST.length : index;
}

export class LongestFirst extends BaseSequencer {
  override async sort(files: TestSpecification[]): Promise<TestSpecification[]> {
    const kinds = new Map(files.map((file) => [file, kindOf(file)]));
    return (await super.sort(files)).sort((a, b) => kinds.get(a)! - kinds.get(b)! || placeOf(a) - placeOf(b));
  }
}
