/* `npm start`: brings what is missing, builds Tavro, and opens its window. */
import { spawn } from "node:child_process";
import { join } from "node:path";
import { prepareBrowser, preparePackages, projectFolder } from "./prepare.mjs";

preparePackages();
prepareBrowser();
// A whole build takes less time than finding out what changed.
const { buildAll } = await import("./build.mjs");
await buildAll();

const main = join(projectFolder, process.env.TAVRO_BUILD ?? "build", "core/main.js");
const tavro = spawn(process.execPath, [main, ...process.argv.slice(2)], {
  cwd: projectFolder,
  stdio: "inherit",
});
for (const signal of ["SIGINT", "SIGTERM"]) process.on(signal, () => tavro.kill(signal));
tavro.on("exit", (code) => process.exit(code ?? 1));
