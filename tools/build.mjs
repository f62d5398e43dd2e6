/*
 * Bundles the application into build/:
 *   core/main.js            the privileged process
 *   ui/                     the page: main.js with its chunks, styles, fonts and index.html
 *   bridge-script.js        the one trusted script of the page, a function of its port
 *   runtime/page-script.js  the runtime's own part of the page
 */
import { build } from "esbuild";
import { cp, mkdir, readFile, rm } from "node:fs/promises";
import { existsSync } from "node:fs";
import { join } from "node:path";
import { projectFolder } from "./prepare.mjs";

const at = (...parts) => join(projectFolder, ...parts);
const { version } = JSON.parse(await readFile(at("package.json"), "utf8"));

const common = {
  absWorkingDir: projectFolder,
  bundle: true,
  logLevel: "warning",
  legalComments: "none",
  define: { "process.env.NODE_ENV": '"production"', APP_VERSION: JSON.stringify(version) },
};

export async function buildAll({ folder = at("build"), minify = true } = {}) {
  await rm(folder, { recursive: true, force: true });
  await mkdir(folder, { recursive: true });
  const page = { ...common, minify, target: "chrome120", sourcemap: "linked" };
  await Promise.all([
    build({
      ...common,
      entryPoints: ["core/shell/main.ts"],
      outfile: join(folder, "core/main.js"),
      platform: "node",
      target: "node20",
      format: "esm",
      packages: "external",
      sourcemap: "linked",
    }),
    build({
      ...page,
      entryPoints: { main: "ui/main.tsx" },
      outdir: join(folder, "ui"),
      format: "esm",
      splitting: true,
      jsx: "automatic",
      loader: { ".woff2": "file", ".webp": "file", ".svg": "file", ".png": "file" },
      assetNames: "assets/[name]-[hash]",
      chunkNames: "chunks/[name]-[hash]",
    }),
    ...[
      ["ui/bridge/bridge-script.ts", "bridge-script.js"],
      ["runtime/page/page-script.ts", "runtime/page-script.js"],
    ].map(([entry, outfile]) =>
      build({
        ...page,
        sourcemap: false,
        entryPoints: [entry],
        outfile: join(folder, outfile),
        format: "iife",
        globalName: "script",
      }),
    ),
    cp(at("ui/shell/index.html"), join(folder, "ui/index.html")),
    existsSync(at("resources")) ? cp(at("resources"), join(folder, "resources"), { recursive: true }) : null,
  ]);
}

if (
  process.argv[1] &&
  import.meta.url.endsWith("/tools/build.mjs") &&
  process.argv[1].endsWith("build.mjs")
) {
  const started = performance.now();
  await buildAll();
  console.log(`Built in ${Math.round(performance.now() - started)} ms.`);
}
