/* What an installer brings and this machine does not install: Node and the keyring's program, for every system. */
import { execFile } from "node:child_process";
import { createHash } from "node:crypto";
import { existsSync } from "node:fs";
import { mkdir, mkdtemp, readdir, readFile, rename, rm } from "node:fs/promises";
import { dirname, join } from "node:path";
import { promisify } from "node:util";
import { projectFolder } from "../prepare.mjs";
import { NODE_VERSION, SYSTEMS } from "./systems.mjs";

const run = promisify(execFile);
const at = (...parts) => join(projectFolder, ...parts);
export const { packages: locked } = JSON.parse(await readFile(at("package-lock.json"), "utf8"));

/** Unpacked once its digest is the one that we know. */
async function fetched(name, version, integrity) {
  const folder = at("node_modules/.cache/tavro-package", `${name.replace("/", "-")}-${version}`);
  if (existsSync(folder)) return folder;
  await mkdir(dirname(folder), { recursive: true });
  const fresh = await mkdtemp(`${folder}.`);
  try {
    // One more try costs ten seconds without a network, and the usual two more than a minute.
    const options = ["--json", "--loglevel=silent", "--prefer-offline", "--fetch-retries=1"];
    await run("npm", ["pack", ...options, `${name}@${version}`], { cwd: fresh }).catch((error) => {
      throw new Error(`npm could not fetch ${name} ${version}: ${reasonOf(error)}`);
    });
    const [archive] = await readdir(fresh);
    const digest = createHash("sha512")
      .update(await readFile(join(fresh, archive)))
      .digest("base64");
    if (`sha512-${digest}` !== integrity)
      throw new Error(`${name} ${version} is not the package that we know.`);
    await run("tar", ["-xzf", join(fresh, archive), "-C", fresh]);
    await rename(join(fresh, "package"), folder).catch((error) => {
      // Another run was quicker.
      if (!existsSync(folder)) throw error;
    });
    return folder;
  } finally {
    await rm(fresh, { recursive: true, force: true });
  }
}

function reasonOf({ stdout, message }) {
  try {
    return JSON.parse(stdout).error.summary;
  } catch {
    return message;
  }
}

export const nodeOf = ({ node }) => fetched(node.name, NODE_VERSION, node.integrity);

export function keyringOf({ keyring }) {
  const name = `@napi-rs/keyring-${keyring}`;
  const { version, integrity } = locked[`node_modules/${name}`];
  return fetched(name, version, integrity);
}

/** Beforehand, for the tests make installers and need no network. */
export async function prepareInstallers() {
  if (process.platform !== "linux") return;
  const systems = Object.values(SYSTEMS);
  const results = await Promise.allSettled([...systems.map(nodeOf), ...systems.map(keyringOf)]);
  // Without a network, all fail for the same reason.
  const failed = results.find(({ status }) => status === "rejected");
  if (failed) console.warn(`${failed.reason.message}\nThe test of the installers will try again.`);
}
