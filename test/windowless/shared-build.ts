/** One build of the windowless core for a whole run of tests, made when the first of them needs it. */
import { execFile } from "node:child_process";
import { existsSync, mkdtempSync, rmSync } from "node:fs";
import { mkdtemp, rename } from "node:fs/promises";
import { join } from "node:path";
import { promisify } from "node:util";

const FOLDER_OF_RUN = "TAVRO_WINDOWLESS_BUILDS";

/** The test runner's global set-up. The folder lies beside the packages, so that the core finds them. */
export function setup(): () => void {
  const folder = mkdtempSync(join(process.cwd(), "node_modules/.tavro-windowless-"));
  process.env[FOLDER_OF_RUN] = folder;
  return () => rmSync(folder, { recursive: true, force: true });
}

let built: Promise<string> | undefined;

/** The file to start. */
export const windowlessProgram = (): Promise<string> => (built ??= build());

async function build(): Promise<string> {
  // A benchmark has no test runner.
  if (!process.env[FOLDER_OF_RUN]) process.once("exit", setup());
  const folder = join(process.env[FOLDER_OF_RUN]!, "core");
  if (!existsSync(folder)) {
    const own = await mkdtemp(`${folder}-`);
    await promisify(execFile)(process.execPath, ["test/windowless/build.mjs", own]);
    await rename(own, folder).catch((error: unknown) => {
      // Another worker was quicker.
      if (!existsSync(folder)) throw error;
    });
  }
  return join(folder, "main.js");
}
