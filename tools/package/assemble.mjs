/* The folder that an installed Tavro runs from: Node, the build, the core's packages, the resources and the licences. */
import { build as bundle } from "esbuild";
import { existsSync } from "node:fs";
import { cp, readdir, readFile, rm, writeFile } from "node:fs/promises";
import { join, relative } from "node:path";
import { projectFolder } from "../prepare.mjs";
import { keyringOf, locked, nodeOf } from "./fetched-packages.mjs";
import { SYSTEMS } from "./systems.mjs";

const at = (...parts) => join(projectFolder, ...parts);
const readJson = async (path) => JSON.parse(await readFile(path, "utf8"));

/** What the core loads by `import()`, with all that those need in turn, by their places in the lock file. */
async function corePackages(build) {
  const places = new Set();
  function add(name, from) {
    const place = `${from && `${from}/`}node_modules/${name}`;
    if (!locked[place]) {
      if (from === "") throw new Error(`The lock file has no ${name}.`);
      return add(name, from.replace(/\/?node_modules\/(?:@[^/]+\/)?[^/]+$/, ""));
    }
    if (places.has(place)) return;
    places.add(place);
    for (const needed of Object.keys(locked[place].dependencies ?? {})) add(needed, place);
  }
  const core = await readFile(join(build, "core/core.js"), "utf8");
  for (const [, name] of core.matchAll(/IMPORT_PACKAGE\("(?!node:)((?:@[^/"]+\/)?[^/"]+)/g)) add(name, "");
  return [...places];
}

/** Of every package that ships, as a folder or inside a bundle. */
async function packageLicences() {
  const texts = [];
  for (const [place, { dev, version, license = "see its text" }] of Object.entries(locked)) {
    if (place === "" || dev || !existsSync(at(place))) continue;
    const files = (await readdir(at(place), { withFileTypes: true })).filter(
      (file) => file.isFile() && /^(?:licen[cs]e|copying|notice)/i.test(file.name),
    );
    const words = await Promise.all(files.map(({ name }) => readFile(at(place, name), "utf8")));
    texts.push(
      [`===== ${place.split("node_modules/").at(-1)} ${version} (${license})`, ...words].join("\n\n"),
    );
  }
  return `${texts.join("\n\n")}\n`;
}

/** A rule of the core itself, for it must be the same on both sides. */
export async function importFromCore(module) {
  const { outputFiles } = await bundle({
    entryPoints: [at("core", module)],
    bundle: true,
    write: false,
    format: "esm",
    platform: "node",
  });
  return import(`data:text/javascript,${encodeURIComponent(outputFiles[0].text)}`);
}

/** Sifted by the core's own rule, so that nothing else in the file, least of all a secret, is handed out. */
async function publicConfigOf(file) {
  const { applyPublicConfig } = await importFromCore("base/public-config.ts");
  const values = {};
  if (file) applyPublicConfig(await readJson(file), values);
  return values;
}

/** Adds to a build all that is the same on every system. */
export async function completeBuild(build, { config, feed, publicKey }) {
  const copy = (from, to, filter) =>
    cp(from, join(build, to), { recursive: true, ...(filter && { filter }) });
  await writeFile(
    join(build, "core/public-config.json"),
    `${JSON.stringify(await publicConfigOf(config), null, 2)}\n`,
  );
  // The page has its own copy of the brand's pictures.
  await copy(
    at("resources"),
    "resources",
    (path) => !/^resources\/brand\/(?!icon\.)/.test(relative(projectFolder, path)),
  );
  if (feed)
    await writeFile(
      join(build, "resources/app-update.yml"),
      `url: ${JSON.stringify(feed)}\npublicKey: ${publicKey}\nupdaterCacheDirName: tavro-updater\n`,
    );
  for (const place of await corePackages(build)) {
    await copy(
      at(place),
      place,
      (path) => !/\.(?:map|d\.[cm]?ts)$/.test(path) && path !== at(place, "node_modules"),
    );
  }
  await copy(at("ui/styles/fonts"), "licences/fonts", (path) => !path.endsWith(".woff2"));
  // Node's package for Windows comes without it.
  await copy(join(await nodeOf(SYSTEMS.linux), "LICENSE"), "licences/node.txt");
  await writeFile(join(build, "licences/packages.txt"), await packageLicences());
}

export async function assemble(build, system, folder) {
  await cp(build, folder, { recursive: true });
  if (!system.keyring.includes(process.arch)) await rm(join(folder, "core/core.cache"));
  await cp(join(await nodeOf(system), "bin", system.node.program), join(folder, system.node.program));
  await cp(await keyringOf(system), join(folder, "node_modules/@napi-rs", `keyring-${system.keyring}`), {
    recursive: true,
  });
}
