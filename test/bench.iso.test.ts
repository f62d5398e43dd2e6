import { build } from "esbuild";
import { expect, test } from "vitest";

test("the benchmark fits the code that it measures", async () => {
  // It runs by hand only, so nobody would see that a module it needs has changed.
  const bundled = build({
    entryPoints: ["tools/bench/figures.mjs"],
    bundle: true,
    platform: "node",
    format: "esm",
    packages: "external",
    write: false,
    logLevel: "silent",
  });
  await expect(bundled).resolves.toMatchObject({ errors: [], warnings: [] });
});
