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
