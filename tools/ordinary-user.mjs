/*
 * Nobody uses Tavro as the system's administrator, whose browser has no sandbox and keeps its warnings to itself. Where
 * an administrator starts the tests, as in a container, those of the window run as a user who is made for them.
 */
import { execFileSync, spawnSync } from "node:child_process";
import { chownSync, mkdirSync, mkdtempSync, rmSync, statSync, symlinkSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { browserOfLinux, projectFolder } from "./prepare.mjs";

const NAME = "tavro-tests";
const HOME = `/home/${NAME}`;

/** Options for `spawn`, and what to call when all is done. */
export function asOrdinaryUser() {
  if (process.platform === "linux" && process.getuid() === 0) {
    try {
      return asUserForTests();
    } catch (error) {
      console.warn(`The window is tested as the administrator, and not as people use it. ${error.message}`);
    }
  }
  return { options: { cwd: projectFolder, env: process.env }, leave: () => {} };
}

function asUserForTests() {
  const { uid, gid } = userForTests();
  const folder = mkdtempSync(join(HOME, "run-"));
  const leave = () => rmSync(folder, { recursive: true, force: true });
  try {
    const cwd = join(folder, "tavro");
    chownSync(folder, uid, gid);
    copyProject(cwd, { uid, gid });
    const env = { ...process.env, HOME, USER: NAME, LOGNAME: NAME };
    const options = { cwd, env, uid, gid };
    // Fails where this user cannot run Node, read what is ours, or write temporary files.
    const trial =
      'fs.readFileSync("package.json"); fs.rmdirSync(fs.mkdtempSync(`${os.tmpdir()}/tavro-trial-`))';
    execFileSync(process.execPath, ["-e", trial], { ...options, stdio: "pipe" });
    const browser = browserOfLinux();
    const page = ["--headless", `--user-data-dir=${folder}/trial`, "--dump-dom", "about:blank"];
    if (spawnSync(browser, page, { ...options, stdio: "ignore", timeout: 60_000 }).status !== 0) {
      console.warn(
        "This system gives an ordinary user's browser no sandbox. The window is tested without it.",
      );
      env.TAVRO_BROWSER = join(folder, "browser");
      const script = `#!/bin/sh\nexec '${browser}' --no-sandbox --test-type "$@"\n`;
      writeFileSync(env.TAVRO_BROWSER, script, { mode: 0o755 });
    }
    return { options, leave };
  } catch (error) {
    leave();
    throw error;
  }
}

function userForTests() {
  const idOf = (kind) => Number(execFileSync("id", [kind, NAME], { encoding: "utf8", stdio: "pipe" }));
  const isMissing = spawnSync("id", [NAME]).status !== 0;
  if (isMissing) execFileSync("useradd", ["--home-dir", HOME, "--create-home", NAME], { stdio: "pipe" });
  return { uid: idOf("-u"), gid: idOf("-g") };
}

/** The project may lie where only the administrator can read, and some tests write beside its packages. */
function copyProject(target, { uid, gid }) {
  // Links cost neither time nor space, but lead to no other disk.
  const isSameDisk = statSync(projectFolder).dev === statSync(HOME).dev;
  // Its verdict would be about the folders of other runs, which come and go meanwhile.
  spawnSync("cp", [isSameDisk ? "-al" : "-a", projectFolder, target], { stdio: "ignore" });
  const packages = join(target, "node_modules");
  for (const name of [".vite", ".vite-temp", ".cache"])
    rmSync(join(packages, name), { recursive: true, force: true });
  // What the packager fetches stays for the next run.
  const cache = join(HOME, ".cache");
  mkdirSync(cache, { recursive: true });
  symlinkSync(cache, join(packages, ".cache"));
  for (const own of [target, packages, cache]) chownSync(own, uid, gid);
}
