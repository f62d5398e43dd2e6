import { spawnSync } from "node:child_process";

import { expect, test } from "vitest";

interface Bundler {
  listFeatures: () => string[];
  bundleFeature: (feature: string) => Promise<{ warnings: unknown[] }>;
}

const bundler = new URL("../tools/bench/bundle.mjs", import.meta.url).href;
const { bundleFeature, listFeatures } = (await import(bundler)) as Bundler;

// They run by hand only, so nobody would see that a module one of them needs has changed.
test.each(listFeatures())("the benchmark of %s fits the code that it measures", async (feature) => {
  expect((await bundleFeature(feature)).warnings).toEqual([]);
});

// In plain JavaScript, a missing argument is the one fault of a call that the compiler names without knowing more.
test("the benchmarks give every function all that it asks for", { timeout: 120_000 }, () => {
  const options =
    "--ignoreConfig --noEmit --allowJs --checkJs --strict false --module preserve --allowImportingTsExtensions --skipLibCheck --jsx react-jsx --target es2023 --types node";
  const files = listFeatures().map((feature) => `tools/bench/features/${feature}.mjs`);
  const compiler = ["node_modules/typescript/bin/tsc", ...options.split(" "), ...files];
  const { stdout } = spawnSync(process.execPath, compiler, { encoding: "utf8" });
  // What names no file is about the options.
  expect(stdout.split("\n").filter((line) => /^error|TS2554/.test(line))).toEqual([]);
});
