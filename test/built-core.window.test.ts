/*
 * Runs the built core in a process of its own, stops it early and checks that the stack it printed
 * can be led back to TypeScript sources.
 */
import { spawnSync } from "node:child_process";
import { resolve } from "node:path";

import { expect, test } from "vitest";

import { inSourcePlaces } from "../core/base/source-places.ts";

/** Ends the core at its first import of Node's own modules, with the stack of that moment. */
const STOP_AT_ONCE = `
  const Module = require("node:module");
  const load = Module.prototype.require;
  Module.prototype.require = function (name) {
    if (["node:fs", "node:path", "node:url", "node:vm"].includes(name)) return load.call(this, name);
    console.log(new Error().stack);
    process.exit();
  };
  load.call(module, process.argv[1]);
`;

test("a stack from the core, as it is run from its cache, can be traced to our own files", () => {
  const build = resolve(process.env["TAVRO_BUILD"] ?? "build");
  const main = resolve(build, "core/main.js");
  // With `-e` there is no script path among the arguments, so `main` arrives as `process.argv[1]`,
  // which the script loads.
  const { stdout } = spawnSync(process.execPath, ["-e", STOP_AT_ONCE, main], { encoding: "utf8" });
  // One place such as `name.ts:12` is enough.
  expect(inSourcePlaces(stdout, build)).toMatch(/[\w-]+\.ts:\d+/);
});
