/**
 * The order of the test files. A worker takes only files with a page, or only files without; a new one loads React and the
 * page's stand-in again. So those with a page stand together, and in each kind the longest come first.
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

const hasPage = ({ moduleId }: TestSpecification) =>
  readFileSync(moduleId, "utf8").startsWith("// @vitest-environment happy-dom");

function placeOf({ moduleId }: TestSpecification): number {
  const index = LONGEST.findIndex((name) => moduleId.endsWith(name));
  return index < 0 ? LONGEST.length : index;
}

export class LongestFirst extends BaseSequencer {
  override async sort(files: TestSpecification[]): Promise<TestSpecification[]> {
    const withPage = new Set(files.filter(hasPage));
    return (await super.sort(files)).sort(
      (a, b) => Number(withPage.has(b)) - Number(withPage.has(a)) || placeOf(a) - placeOf(b),
    );
  }
}
