/*
 * `npm run package`: the installers of all three systems and the feed's latest.yml, in dist/. Runs on Linux.
 *   --config FILE    the public configuration to bake in (default: public-config.json, if there is one)
 *   --feed ADDRESS   where the installed copies look for updates; without it they never do
 *   --key FILE       signs the feed; made when there is none (default: ~/.config/tavro-release/update-key.pem)
 *   --systems LIST   some of linux,windows,macos
 *   --version V, --out FOLDER, --quick (hardly compressed, for trials)
 *   --build FOLDER   keeps the build there, and packs what an earlier run left there
 */
import { createHash } from "node:crypto";
import { existsSync } from "node:fs";
import { mkdir, mkdtemp, readFile, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { basename, join, resolve } from "node:path";
import { parseArgs } from "node:util";
import { preparePackagers, preparePackages, projectFolder } from "./prepare.mjs";

preparePackages();
const { buildAll } = await import("./build.mjs");
const { setVersion } = await import("./build-core.mjs");
const { assemble, completeBuild } = await import("./package/assemble.mjs");
const { OWN_KEY, publicHalf, signatureOf, signingKey } = await import("./package/sign-feed.mjs");
const { SYSTEMS } = await import("./package/systems.mjs");

const text = (otherwise) => ({ type: "string", ...(otherwise && { default: otherwise }) });
const ownConfig = join(projectFolder, "public-config.json");
const { values: options } = parseArgs({
  options: {
    config: text(existsSync(ownConfig) && ownConfig),
    feed: text(),
    key: text(OWN_KEY),
    systems: text(Object.keys(SYSTEMS).join()),
    version: text(JSON.parse(await readFile(join(projectFolder, "package.json"), "utf8")).version),
    out: text(join(projectFolder, "dist")),
    build: text(),
    quick: { type: "boolean", default: false },
  },
});
const names = options.systems.split(",");
if (!names.every((name) => Object.hasOwn(SYSTEMS, name)))
  throw new Error(`The systems are ${Object.keys(SYSTEMS).join(", ")}.`);
if (!/^\d+\.\d+\.\d+(?:-[\w.]+)?$/.test(options.version)) throw new Error("A version looks like 1.2.3.");
if (names.some((name) => name !== "linux")) preparePackagers();

const key = await signingKey(resolve(options.key));
const out = resolve(options.out);
await mkdir(out, { recursive: true });
const workshop = await mkdtemp(join(tmpdir(), "tavro-package-"));
// Beside node_modules, for a build is moved into its place and a move cannot cross disks.
const build = options.build ?? (await mkdtemp(join(projectFolder, "node_modules/.tavro-installed-")));
try {
  if (!existsSync(join(build, "core"))) await buildAll({ folder: build, installed: true });
  await setVersion(join(build, "core"), options.version);
  await completeBuild(build, { ...options, publicKey: publicHalf(key) });
  const files = await Promise.all(
    names.map(async (name) => {
      const system = SYSTEMS[name];
      const folder = join(workshop, name);
      await assemble(build, system, join(folder, system.appFolder));
      const installer = join(out, system.fileName(options.version));
      await rm(installer, { force: true });
      await system.pack(folder, installer, options);
      const bytes = await readFile(installer);
      console.log(`${installer} (${Math.round(bytes.length / 1e6)} MB)`);
      return {
        url: basename(installer),
        sha512: createHash("sha512").update(bytes).digest("base64"),
        size: bytes.length,
      };
    }),
  );
  const feed = { version: options.version, files };
  const rows = files.map(
    ({ url, sha512, size }) => `  - url: ${url}\n    sha512: ${sha512}\n    size: ${size}\n`,
  );
  await writeFile(
    join(out, "latest.yml"),
    `version: ${feed.version}\nfiles:\n${rows.join("")}signature: ${await signatureOf(feed, key)}\n`,
  );
} finally {
  const finished = options.build ? [workshop] : [workshop, build];
  await Promise.all(finished.map((folder) => rm(folder, { recursive: true, force: true })));
}
