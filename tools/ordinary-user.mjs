/*
 * Nobody uses Tavro as the system's administrator, whose browser has no sandbox and keeps its warnings to itself. Where
 * an administrator starts the tests, as in a container, those of the window run as a user who is made for them.
 */
import { execFileSync, spawnSync } from "node:child_process";
import { chownSync, mkdirSync, mkdtempSync, rmSync, statSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { browserOfLinux, projectFolder } from "./prepare.mjs";

const NAME = "tavro-tests";
const FOLDER = `/home/${NAME}`;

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
  const folder = mkdtempSync(join(FOLDER, "run-"));
  // The last browser may still write into its home for a moment.
  const leave = () => rmSync(folder, { recursive: true, force: true, maxRetries: 20, retryDelay: 50 });
  try {
    const cwd = join(folder, "tavro");
    copyProject(cwd, { uid, gid });
    // New with every run, so that no test lives on what an earlier one left.
    const home = join(folder, "home");
    mkdirSync(home);
    for (const own of [folder, home]) chownSync(own, uid, gid);
    // These lead npm and other programs to the administrator's own folders.
    const others = Object.entries(process.env).filter(([name]) => !/^(?:npm|XDG)_/i.test(name));
    const env = { ...Object.fromEntries(others), HOME: home, USER: NAME, LOGNAME: NAME };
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
  if (isMissing) execFileSync("useradd", ["--home-dir", FOLDER, "--create-home", NAME], { stdio: "pipe" });
  return { uid: idOf("-u"), gid: idOf("-g") };
}

/** The project may lie where only the administrator can read, and some tests write beside its packages. */
function copyProject(target, { uid, gid }) {
  // Links cost neither time nor space, but lead to no other disk.
  const isSameDisk = statSync(projectFolder).dev === statSync(FOLDER).dev;
  // Its verdict would be about the folders of other runs, which come and go meanwhile.
  spawnSync("cp", [isSameDisk ? "-al" : "-a", projectFolder, target], { stdio: "ignore" });
  const packages = join(target, "node_modules");
  for (const name of [".vite", ".vite-temp"]) rmSync(join(packages, name), { recursive: true, force: true });
  // Where fetching failed before, the test that needs it tries again and says why.
  const fetched = join(packages, ".cache/tavro-package");
  mkdirSync(fetched, { recursive: true });
  for (const own of [target, packages, fetched]) chownSync(own, uid, gid);
}
