/*
 * Fewer and larger scripts for the page. The bundler makes a file of whatever the same screens share: a hundred small
 * requests at each start, and as many again for the first entry. Its files are bundled once more here, so that all
 * that every start loads is one file, and the small things that screens share are another.
 */
import { build } from "esbuild";
import { readFile } from "node:fs/promises";
import { dirname, resolve } from "node:path";
import { projectFolder } from "./prepare.mjs";

/** In bytes. Anything larger waits until a screen needs it. */
const SMALL = 8_000;

/** `outputs` is the bundler's own report on `main` and all that came with it, by paths in the project. */
export async function joinChunks(main, outputs, options) {
  const scripts = Object.keys(outputs).filter((path) => path.endsWith(".js"));
  function neededBy(path, found = new Set()) {
    if (found.has(path)) return found;
    found.add(path);
    for (const needed of outputs[path].imports)
      if (needed.kind === "import-statement") neededBy(needed.path, found);
    return found;
  }
  const atStart = neededBy(main);
  const isSmall = (path) => !outputs[path].entryPoint && outputs[path].bytes < SMALL;
  // Only with all that it needs in turn: otherwise two files could wait for each other.
  const shared = scripts.filter((path) =>
    [...neededBy(path)].every((needed) => atStart.has(needed) || isSmall(needed)),
  );

  // The bundler puts into one file what the same entry points need. So every screen is made to need all of this.
  const needAll = [main, ...shared]
    .map((path) => `import ${JSON.stringify(resolve(projectFolder, path))};`)
    .join("\n");
  const screens = new Set(
    scripts
      .filter((path) => outputs[path].entryPoint && path !== main)
      .map((path) => resolve(projectFolder, path)),
  );
  const needWhatIsShared = {
    name: "need-what-is-shared",
    setup: ({ onLoad }) =>
      onLoad({ filter: /\.js$/ }, async ({ path }) =>
        // At the end, for the source map counts from the top.
        screens.has(path)
          ? { contents: `${await readFile(path, "utf8")}\n${needAll}`, resolveDir: dirname(path) }
          : undefined,
      ),
  };
  await build({ ...options, entryPoints: { main }, plugins: [needWhatIsShared] });
}
