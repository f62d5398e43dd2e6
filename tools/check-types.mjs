/* Checks the types of every room beside each other; each has settings of its own. */
import { spawn } from "node:child_process";
import { join } from "node:path";
import { projectFolder } from "./prepare.mjs";

const rooms = ["common", "runtime", "runtime/page", "runtime/testing", "core", "ui", "test"];
const compiler = join(projectFolder, "node_modules/typescript/bin/tsc");

const codes = await Promise.all(
  rooms.map(
    (room) =>
      new Promise((done) => {
        const child = spawn(process.execPath, [compiler, "-p", room], {
          cwd: projectFolder,
          stdio: "inherit",
        });
        child.on("exit", (code) => done(code ?? 1));
      }),
  ),
);
process.exit(codes.every((code) => code === 0) ? 0 : 1);
