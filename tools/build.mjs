/*
 * Bundles the application into build/:
 *   core/                   the privileged process, started by its main.js
 *   ui/                     the page: index.html, main.js with its chunks, styles, fonts and brand pictures
 *   bridge-script.js        the one trusted script of the page, a function of its port
 *   runtime/page-script.js  the runtime's own part of the page
 *   companion/              the players' pages, for a web server; no part of an installed Tavro
 * `TAVRO_BUILD=build-other` names another folder, for a second build beside a running one.
 * The old build stays in place until the new one is whole.
 */
import { build } from "esbuild";
import { execFileSync } from "node:child_process";
import { cp, mkdir, mkdtemp, readFile, rename, rm, stat } from "node:fs/promises";
import { basename, join, relative } from "node:path";
import { fileURLToPath } from "node:url";
import { buildCompanion } from "./build-companion.mjs";
import { buildCore } from "./build-core.mjs";
import { joinChunks } from "./join-chunks.mjs";
import { projectFolder } from "./prepare.mjs";

const DAY_MS = 86_400_000;
const at = (...parts) => join(projectFolder, ...parts);
const { version: ownVersion } = JSON.parse(await readFile(at("package.json"), "utf8"));

/** What the settings screen says about this build, so that a report can name it. */
function buildFacts() {
  const git = (...args) => {
    try {
      return execFileSync("git", args, { cwd: projectFolder, encoding: "utf8", stdio: "pipe" }).trim();
    } catch {
      return "";
    }
  };
  return {
    builtAt: new Date().toISOString(),
    commit: git("rev-parse", "--short", "HEAD"),
    commitDate: git("log", "-1", "--format=%cI"),
    localChanges: git("status", "--porcelain") !== "",
  };
}

const sharedOptions = (installed) => ({
  absWorkingDir: projectFolder,
  bundle: true,
  logLevel: "warning",
  legalComments: "none",
  // The log needs the places of the sources, and only whoever develops their text.
  sourcesContent: !installed,
  define: {
    "process.env.NODE_ENV": '"production"',
    APP_INSTALLED: String(installed),
    APP_BUILD: JSON.stringify(buildFacts()),
  },
});

export async function buildAll({
  folder = at(process.env.TAVRO_BUILD ?? "build"),
  minify = true,
  installed = false,
} = {}) {
  const workshop = await mkdtemp(at("node_modules/.tavro-build-"));
  try {
    await buildInto(join(workshop, "new"), minify, sharedOptions(installed));
    if (!installed) await buildCompanion(join(workshop, "new/companion"), await publicConfig());
    await putInPlace(join(workshop, "new"), folder);
  } finally {
    await rm(workshop, { recursive: true, force: true });
  }
}

/** Another build may do the same at this moment: the later one then takes the place of the earlier. */
export async function putInPlace(fresh, folder) {
  for (let turn = 1; ; turn += 1) {
    try {
      await keepForOpenWindows(join(folder, "ui"), join(fresh, "ui"));
      await rename(folder, `${fresh}-old-${turn}`).catch(ignoreMissing);
      return await rename(fresh, folder);
    } catch (error) {
      // What was to be copied has moved, or the place is taken again.
      if (turn === 20 || !["ENOENT", "ENOTEMPTY", "EEXIST"].includes(error.code)) throw error;
    }
  }
}

/** A window that is open loads its next screens from the build that it began with, and those have other names now. */
async function keepForOpenWindows(old, fresh) {
  const builtAt = await stat(join(old, "main.js")).catch(ignoreMissing);
  if (!builtAt) return;
  const isRecent = async (file) => (await stat(file)).mtimeMs > builtAt.mtimeMs - DAY_MS;
  await cp(join(old, "chunks"), join(fresh, "chunks"), {
    recursive: true,
    force: false,
    preserveTimestamps: true,
    filter: async (file) => !file.endsWith(".map") && isRecent(file),
  });
}

async function buildInto(folder, minify, common) {
  await mkdir(folder);
  const page = { ...common, minify, target: "chrome120", sourcemap: "linked" };
  const script = (entry, outfile, globalName) =>
    build({
      ...page,
      sourcemap: false,
      entryPoints: [entry],
      outfile: join(folder, outfile),
      format: "iife",
      ...(globalName && { globalName }),
    });
  await Promise.all([
    buildCore(join(folder, "core"), common, ownVersion),
    buildPage(folder, page),
    // A file of its own, which nothing loads before somebody speaks.
    build({
      ...page,
      sourcemap: false,
      entryPoints: ["ui/capture/speech/speech-worker.ts"],
      outfile: join(folder, "ui/speech/speech-worker.js"),
      format: "esm",
      // The runtime for the processor alone is half the size.
      alias: { "onnxruntime-web/webgpu": "onnxruntime-web/wasm" },
    }),
    ...["mjs", "wasm"].map((ending) =>
      cp(
        at(`node_modules/onnxruntime-web/dist/ort-wasm-simd-threaded.${ending}`),
        join(folder, `ui/speech/ort-wasm-simd-threaded.${ending}`),
      ),
    ),
    script("ui/shell/boot-watchdog-start.ts", "ui/boot-watchdog.js"),
    script("ui/maps/files/png-worker.ts", "ui/png-worker.js"),
    script("ui/views/trees/generations-worker.ts", "ui/generations-worker.js"),
    script("ui/editing/file-offers/office-worker.ts", "ui/office-worker.js"),
    script("ui/capture/recorder/sound-worklet.ts", "ui/sound-worklet.js"),
    script("ui/bridge/bridge-script.ts", "bridge-script.js", "script"),
    script("runtime/page/page-script.ts", "runtime/page-script.js", "script"),
    cp(at("ui/shell/index.html"), join(folder, "ui/index.html")),
    // The core puts these into the page of a screenplay that it prints.
    ...["latin", "latin-ext"].flatMap((letters) =>
      ["400-normal", "700-normal", "400-italic"].map((cut) =>
        cp(
          at(`node_modules/@fontsource/courier-prime/files/courier-prime-${letters}-${cut}.woff2`),
          join(folder, `ui/fonts/CourierPrime-${letters}-${cut}.woff2`),
        ),
      ),
    ),
    cp(at("resources/brand"), join(folder, "ui/brand"), {
      recursive: true,
      // The window's own icon is no picture of the page.
      filter: (source) => !basename(source).startsWith("icon."),
    }),
  ]);
}

async function buildPage(folder, page) {
  const options = {
    ...page,
    format: "esm",
    splitting: true,
    assetNames: "assets/[name]-[hash]",
    chunkNames: "chunks/[name]-[hash]",
  };
  const apart = `${folder}-apart`;
  const { metafile } = await build({
    ...options,
    entryPoints: { main: "ui/main.tsx" },
    plugins: [reactOnce],
    outdir: apart,
    jsx: "automatic",
    loader: {
      ".md": "text",
      ".yaml": "text",
      ".woff2": "file",
      ".webp": "file",
      ".svg": "file",
      ".png": "file",
    },
    metafile: true,
  });
  await joinChunks(relative(projectFolder, join(apart, "main.js")), metafile.outputs, {
    ...options,
    outdir: join(folder, "ui"),
  });
  await Promise.all([
    cp(join(apart, "assets"), join(folder, "ui/assets"), { recursive: true }),
    cp(join(apart, "main.css"), join(folder, "ui/main.css")),
  ]);
}

/** React is no ES module: every file that imports it would make its own copy of all its names. One module now does. */
const reactOnce = {
  name: "react-once",
  setup({ onResolve, onLoad }) {
    onResolve({ filter: /^react(-dom)?(\/jsx-runtime|\/client)?$/ }, ({ path, kind, namespace }) =>
      kind === "import-statement" && namespace === "file" ? { path, namespace: "react-once" } : undefined,
    );
    onLoad({ filter: /./, namespace: "react-once" }, async ({ path }) => {
      const { default: react } = await import(path);
      const names = Object.keys(react).join(", ");
      return {
        contents: `import react from "${path}"; export default react; export const { ${names} } = react;`,
        resolveDir: projectFolder,
      };
    });
  },
};

/** As for a Tavro that is run from source: the environment first, then the project's own file. */
async function publicConfig() {
  const text = await readFile(at("public-config.json"), "utf8").catch(ignoreMissing);
  return { ...JSON.parse(text ?? "{}"), ...process.env };
}

function ignoreMissing(error) {
  if (error.code !== "ENOENT") throw error;
}

if (process.argv[1] === fileURLToPath(import.meta.url)) {
  const started = performance.now();
  await buildAll();
  console.log(`Built in ${Math.round(performance.now() - started)} ms.`);
}
