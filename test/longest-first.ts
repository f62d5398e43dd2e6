/** On a fresh machine the test runner does not know which files take long, and one begun last keeps everybody waiting. */
import { BaseSequencer, type TestSpecification } from "vitest/node";

const LONGEST = [
  "core/sync/world-sync.test.ts",
  "core/sync/random-run.test.ts",
  "core/collab/outbox/proposing.test.ts",
  "core/git/restore.test.ts",
  "core/packs/hostile-archives.test.ts",
  "core/git/repository.test.ts",
  "core/schemas/template-switch.test.ts",
  "core/identity/identity-migration.test.ts",
  "core/git/history.test.ts",
  "core/entries/assets/asset-import-kills.test.ts",
  "core/entries/cross-family/cross-family-kills.test.ts",
  "core/disk/landing-kills.test.ts",
  "test/every-screen.window.test.ts",
  "test/installed.window.test.ts",
  "test/companion.window.test.ts",
];

export class LongestFirst extends BaseSequencer {
  override async sort(files: TestSpecification[]): Promise<TestSpecification[]> {
    const place = ({ moduleId }: TestSpecification) => {
      const index = LONGEST.findIndex((name) => moduleId.endsWith(name));
      return index < 0 ? LONGEST.length : index;
    };
    // Those with a page come next: each starts with fresh modules, and takes longer than its neighbours.
    const isolated = ({ moduleId }: TestSpecification) => (moduleId.includes(".iso.test.") ? 0 : 1);
    return (await super.sort(files)).sort((a, b) => place(a) - place(b) || isolated(a) - isolated(b));
  }
}
