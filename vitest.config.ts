import { defineConfig } from "vitest/config";
import { LongestFirst } from "./test/longest-first.ts";
import { isWholeRun, PATIENCE_MS } from "./test/patience.ts";

const all = ["{runtime,core,ui,common,test}/**/*.test.{ts,tsx}"];
const inWindow = ["{runtime,test}/**/*.window.test.ts"];

/*
 * Two kinds of test, told apart by their file names:
 *   *.test.ts(x)     share a process and its packages, but each file loads our own modules anew, without the state of another;
 *   *.window.test.ts drive a real Chromium window, a few at a time.
 */
export default defineConfig({
  test: {
    // Many tests start programs. A process of its own does that far more cheaply than one that all threads share.
    pool: "forks",
    // Generous: a busy machine is no fault, and a test that hangs still ends.
    testTimeout: 240_000,
    hookTimeout: 120_000,
    // A busy machine can stumble; a real fault fails every time. Whatever needed its second try is named at the end.
    retry: isWholeRun ? 1 : 0,
    // What a green test prints says nothing, and would bury the words of a red one. `--silent=false` shows all.
    silent: "passed-only",
    reporters: ["default", "./test/second-tries.ts"],
    sequence: { sequencer: LongestFirst },
    globalSetup: ["test/windowless/shared-build.ts"],
    expect: { poll: { timeout: PATIENCE_MS } },
    alias: [
      // Under Node, `react-router/dom` loads a second copy of the router, which knows nothing of the first.
      { find: "react-router/dom", replacement: "react-router" },
    ],
    projects: [
      {
        extends: true,
        test: {
          name: "unit",
          include: all,
          exclude: inWindow,
          // With a process for each file, each would load React and the page's stand-in again.
          isolate: false,
          setupFiles: ["test/fresh-modules.ts", "test/patient-page-tests.ts"],
        },
      },
      {
        extends: true,
        test: {
          name: "window",
          include: inWindow,
          setupFiles: ["test/only-tavro.ts"],
          expect: { poll: { timeout: 60_000 } },
          maxWorkers: 3,
          isolate: false,
          // Only tests of another turn may have another number of workers. `npm test` runs both turns at once.
          sequence: { groupOrder: 1 },
        },
      },
    ],
  },
});
