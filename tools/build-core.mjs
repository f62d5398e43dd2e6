/*
 * Bundles the core so that it starts quickly:
 *   main.js      what Node is started with: runs the next one, and alone knows the version
 *   core.js      the core, with every package that it imports at the top of a module, as one function
 *   core.cache   what the engine makes of that text; another version of Node refuses it and reads the text instead. Node for
 *                another kind of processor takes it and crashes, so what is packed for one goes without.
 * The text holds no letter beyond ASCII, so that it need not be decoded, which would take as long as all else it does.
 * A package that is loaded by `import()` stays in node_modules, and costs nothing until it is used.
 */
import { build } from "esbuild";
import { readFile, writeFile } from "node:fs/promises";
import { isBuiltin } from "node:module";
import { join, resolve } from "node:path";
import { Script } from "node:vm";

const loaderOf = (version) => `const { existsSync, readFileSync } = require("node:fs");
const { join } = require("node:path");
const { pathToFileURL } = require("node:url");
const { Script } = require("node:vm");

const filename = join(__dirname, "core.js");
const cache = join(__dirname, "core.cache");
const cachedData = existsSync(cache) ? readFileSync(cache) : undefined;
const core = new Script(readFileSync(filename, "latin1"), { filename, cachedData }).runInThisContext();
core(require, pathToFileURL(filename).href, (name) => import(name), ${JSON.stringify(version)});
`;

/** Gives a build its version, the first or another. */
export const setVersion = (folder, version) => writeFile(join(folder, "main.js"), loaderOf(version));

/** In code that comes from a cache, Node 20 throws at `import()`. So the loader is asked to do it. */
const importThroughLoader = {
  name: "import-through-loader",
  setup(bundler) {
    bundler.onResolve({ filter: /^[^./]/ }, ({ kind, path }) =>
      kind === "dynamic-import"
        ? { path, namespace: "later" }
        : isBuiltin(path)
          ? { path, external: true }
          : null,
    );
    // A module that exports `then` is awaited like a promise, and so stands for the one that it imports.
    bundler.onLoad({ filter: /./, namespace: "later" }, ({ path }) => ({
      contents: `export const then = (loaded, failed) => IMPORT_PACKAGE(${JSON.stringify(path)}).then(loaded, failed);`,
    }));
  },
};

/** The bundler has escaped all strings; what is left stands in patterns, where an escape means the same, and in notes. */
function inAscii(text) {
  const [raw] = /String\.raw`[^`]*[^\0-\x7f]/.exec(text) ?? [];
  if (raw)
    throw new Error(`Raw text cannot hold letters beyond ASCII in the core; use a plain string: ${raw}`);
  return text.replace(/[^\0-\x7f]/g, (letter) => `\\u${letter.charCodeAt(0).toString(16).padStart(4, "0")}`);
}

/** `options` are those that all bundles share. */
export async function buildCore(folder, options, version = "") {
  const outfile = join(folder, "core.js");
  await build({
    entryPoints: ["core/start/main.ts"],
    ...options,
    outfile,
    platform: "node",
    target: "node20",
    format: "cjs",
    sourcemap: "linked",
    define: { ...options.define, "import.meta.url": "CORE_URL" },
    banner: { js: '(function (require, CORE_URL, IMPORT_PACKAGE, APP_VERSION) { "use strict";' },
    footer: { js: "})" },
    plugins: [importThroughLoader],
  });
  const text = inAscii(await readFile(outfile, "utf8"));
  // A stack shows the name that the cache was made with, not the one that the loader gives. What ships names no folder of ours.
  const filename = options.sourcesContent ? resolve(outfile) : "/core/core.js";
  const script = new Script(text, { filename });
  await Promise.all([
    writeFile(outfile, text),
    writeFile(join(folder, "core.cache"), script.createCachedData()),
    setVersion(folder, version),
    writeFile(join(folder, "package.json"), '{ "type": "commonjs" }\n'),
  ]);
}
