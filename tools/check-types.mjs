/* Checks the types of every room beside each other; each has settings of its own. */
import { spawn } from "node:child_process";
import { join } from "node:path";
import { text } from "node:stream/consumers";
import { projectFolder } from "./prepare.mjs";

const rooms = ["common", "runtime", "runtime/page", "runtime/testing", "core", "ui", "test"];
const compiler = join(projectFolder, "node_modules/typescript/bin/tsc");

const reports = await Promise.all(
  rooms.map(async (room) => {
    const child = spawn(process.execPath, [compiler, "-p", room], {
      cwd: projectFolder,
      stdio: ["ignore", "pipe", "inherit"],
    });
    const closed = new Promise((done) => child.on("close", (code) => done(code ?? 1)));
    return { output: await text(child.stdout), code: await closed };
  }),
);
// Rooms see into each other, so several may name the same fault. Its further lines are indented.
const faults = new Set(reports.flatMap(({ output }) => output.trimEnd().split(/\n(?! )/)));
faults.delete("");
for (const fault of faults) console.log(fault);
process.exitCode = reports.every(({ code }) => code === 0) ? 0 : 1;
