/* A feature's benchmark imports the application's own modules, which Node cannot run as they are. */
import { build } from "esbuild";
import { readdirSync } from "node:fs";
import { join } from "node:path";
import { projectFolder } from "../prepare.mjs";

const FEATURES = "tools/bench/features";

export function listFeatures() {
  return readdirSync(join(projectFolder, FEATURES))
    .filter((name) => name.endsWith(".mjs"))
    .map((name) => name.slice(0, -".mjs".length))
    .sort();
}

/** Without an `outfile` it only proves that the benchmark still fits the code. */
export async function bundleFeature(feature, { outfile } = {}) {
  const { metafile, warnings } = await build({
    absWorkingDir: projectFolder,
    entryPoints: [`${FEATURES}/${feature}.mjs`],
    ...(outfile ? { outfile } : { write: false }),
    bundle: true,
    platform: "node",
    target: "node20",
    format: "esm",
    packages: "external",
    jsx: "automatic",
    metafile: true,
    logLevel: "silent",
  });
  return { needsWindow: "test/launch-tavro.ts" in metafile.inputs, warnings };
}
