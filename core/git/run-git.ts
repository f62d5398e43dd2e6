/**
 * The one place that starts git. What holds for every call:
 *   - git is started by its full path: a bare name would first be looked for in the world's own folder on Windows.
 *   - a path names one file and never a pattern, whatever characters it holds.
 *   - no hook runs, and no program that the world's own settings name: a world may come from a stranger. The filters
 *     and the signing that the person set up for all their repositories stay.
 *   - git writes nothing through a `.git` that leads to another place, and under no name that the world's settings hold.
 *   - git reaches no other computer.
 *   - git never waits for somebody to type.
 */
import { spawn } from "node:child_process";
import { constants, statSync } from "node:fs";
import { access, readdir, stat } from "node:fs/promises";
import { userInfo } from "node:os";
import path from "node:path";

import { canReach } from "../base/file-presence.ts";
import { wayOutOfGitFolder } from "./git-folder.ts";

const SETTINGS = {
  "core.fsmonitor": "false",
  // Git's own way to say "nowhere", on Windows too.
  "core.hooksPath": "/dev/null",
  // Git would look into a repository inside the world by that one's own settings.
  "diff.ignoreSubmodules": "dirty",
  // Else a name like "Ærø.md" comes back as escapes.
  "core.quotePath": "false",
  // Else git for Windows refuses an entry whose whole path has more than 260 letters.
  "core.longpaths": "true",
  // A power cut would leave an empty object or index behind, and with that git takes no further version.
  "core.fsync": "all",
  "core.fsyncMethod": "batch",
  "i18n.logOutputEncoding": "UTF-8",
  // Would run a program for every commit read, and mix its words into the answer.
  "log.showSignature": "false",
};

const ENVIRONMENT = {
  GIT_LITERAL_PATHSPECS: "1",
  GIT_TERMINAL_PROMPT: "0",
  // A partial clone fetches what it lacks at any command, through a program that its settings name.
  GIT_ALLOW_PROTOCOL: "none",
  // A mere look at the status must not make a commit fail that runs beside it.
  GIT_OPTIONAL_LOCKS: "0",
};

/** These would point git at another repository than the world's. */
const INHERITED = ["GIT_DIR", "GIT_WORK_TREE", "GIT_INDEX_FILE"];

/** Its message is git's own. */
export class GitError extends Error {
  override name = "GitError";
}

/** What git prints, byte for byte. Throws whenever git does not end well. */
export async function runGit(root: string, args: readonly string[], input = ""): Promise<Buffer> {
  const wayOut = WRITES.has(args[0] ?? "") ? await wayOutOfGitFolder(root) : null;
  if (wayOut !== null) throw new GitError(`this world's ${wayOut} leads to another place on this computer`);
  let run = await start(root, args, input);
  if (!run.succeeded && NEEDS_A_NAME.has(args[0] ?? "") && !(await knowsThePerson(root))) {
    run = await start(root, [...(await accountAsPerson(root)), ...args], input);
  }
  const { succeeded, output, complaint, code } = run;
  if (succeeded) return output;
  // Git may end badly without a word, and then not even that may pass for a success.
  throw new GitError(complaint || output.toString("utf8").trim() || `git ended with ${code}`);
}

const WRITES = new Set(["init", "add", "commit", "tag"]);

/**
 * Git refuses to keep anything for somebody who never told it a name and an address. They go by their account on this
 * computer, or a writer would be left without a history for want of a setting that they never heard of.
 */
const NEEDS_A_NAME = new Set(["commit", "tag"]);

/** Asked of git, whose complaint about it comes in the person's language. */
async function knowsThePerson(root: string): Promise<boolean> {
  const answers = await Promise.all(
    ["GIT_AUTHOR_IDENT", "GIT_COMMITTER_IDENT"].map((who) => start(root, ["var", who], "")),
  );
  return answers.every(({ succeeded }) => succeeded);
}

function accountName() {
  const { username } = userInfo();
  return { "user.name": username, "user.email": `${username}@localhost` };
}

async function accountAsPerson(root: string): Promise<string[]> {
  const account = accountName();
  const name = (await askGit(root, ["config", "user.name"])) || account["user.name"];
  const address = (await askGit(root, ["config", "user.email"])) || account["user.email"];
  return ["-c", `user.name=${name}`, "-c", `user.email=${address}`];
}

export async function gitText(root: string, args: readonly string[]): Promise<string> {
  return (await runGit(root, args)).toString("utf8");
}

/**
 * For a question that git answers with "no" by ending badly and printing nothing: the answer is then the empty text.
 * Blanks around an answer are no part of it.
 */
export async function askGit(root: string, args: readonly string[]): Promise<string> {
  const { succeeded, output, complaint } = await start(root, args, "");
  if (!succeeded && complaint) throw new GitError(complaint);
  return output.toString("utf8").trim();
}

interface GitRun {
  succeeded: boolean;
  output: Buffer;
  /** What git wrote to its error output. */
  complaint: string;
  /** The exit code, or the signal that ended git. */
  code: string;
}

/** What git reads at every call. It would wait for the writer of a named pipe, and every later save for it. */
const GIT_RECORDS = [".git/HEAD", ".git/config", ".git/packed-refs"];
/** What it reads besides when it looks at the world's files. `.git` may be a link. */
const GIT_READS = [".git/index", ".git/info/exclude", ".git/info/attributes"];
/** It reads such files in every folder of the world, and in the repositories that lie there. */
const NAMED_AFTER_GIT = /(?:^|[/\\])\.git/;

async function pipesNamedAfterGit(root: string, way = ""): Promise<string[]> {
  // Git says itself what it cannot read.
  const items = await readdir(path.join(root, way), { withFileTypes: true }).catch(() => []);
  // A world can have 50,000 files, and every save asks this several times.
  const others = items.filter((item) => !item.isFile());
  const found = others.map(async (item) => {
    const name = path.join(way, item.name);
    if (item.isDirectory()) return pipesNamedAfterGit(root, name);
    return NAMED_AFTER_GIT.test(name) && isPipe(path.join(root, name)) ? [name] : [];
  });
  return (await Promise.all(found)).flat();
}

function refusePipes(root: string, names: readonly string[]): void {
  for (const name of names) {
    if (isPipe(path.join(root, name))) throw new GitError(`this world's ${name} is no ordinary file`);
  }
}

function isPipe(file: string): boolean {
  try {
    return statSync(file).isFIFO();
  } catch {
    // Git says itself what it cannot read.
    return false;
  }
}

async function start(root: string, args: readonly string[], input: string): Promise<GitRun> {
  refusePipes(root, GIT_RECORDS);
  if (READS_ONLY_RECORDS.has(args[0] ?? "")) return startAsItIs(root, args, input);
  refusePipes(root, [...GIT_READS, ...(await pipesNamedAfterGit(root))]);
  const listing = await startAsItIs(
    root,
    ["config", "--show-scope", "-z", "--get-regexp", `${NAMES_A_PROGRAM}|${NAMES_THE_PERSON}`],
    "",
  );
  // Ending badly without a word means that there are none.
  if (!listing.succeeded && listing.complaint) return listing;
  const overrides = withoutOwnPrograms(listing.output.toString("utf8"));
  return startAsItIs(root, [...overrides.flatMap((setting) => ["-c", setting]), ...args], input);
}

/** These look at no file's content and make nothing to sign, so they are spared the question about the settings. */
const READS_ONLY_RECORDS = new Set(["rev-parse", "merge-base", "ls-tree", "var"]);

const NAMES_A_PROGRAM =
  "^(filter|gpg|hook)\\.|^diff\\.(external|.*\\.(textconv|command))$|^(commit|tag)\\.gpgsign$|^tag\\.forcesignannotated$|^user\\.signingkey$|^gc\\.recentobjectshook$|^core\\.alternaterefscommand$";
/** What stands there goes into each line of git's log. */
const NAMES_THE_PERSON = "^(user|author|committer)\\.(name|email)$";
const ABOUT_SIGNING = /^(?:gpg|commit|tag)\.|^user\.signingkey$/;
const NO_SIGNING = ["commit.gpgSign=false", "tag.gpgSign=false", "tag.forceSignAnnotated=false"];

/** The settings that put back what the person has for each such setting of the world, or else switch it off. */
function withoutOwnPrograms(listing: string): string[] {
  const personal = new Map<string, string>();
  const own = new Set<string>();
  for (const [, scope, name = "", value = "true"] of listing.matchAll(
    /([^\0]*)\0([^\n\0]*)(?:\n([^\0]*))?\0/g,
  )) {
    if (scope === "global" || scope === "system") personal.set(name, value);
    else own.add(name);
  }
  const withoutPersonal: Record<string, string> = accountName();
  return [...own].flatMap((name) => {
    // Git would read the rest of such a name as the value, or be given another name than the one it holds.
    if (/[=\uFFFD]/.test(name))
      throw new GitError(`this world's git settings hold a setting named "${name}"`);
    if (ABOUT_SIGNING.test(name)) return NO_SIGNING;
    if (name.startsWith("hook.")) return `${name.slice(0, name.lastIndexOf("."))}.enabled=false`;
    return `${name}=${personal.get(name) ?? withoutPersonal[name] ?? ""}`;
  });
}

/** For what holds git up all the same. No first version of a large world takes as long. */
const LONGEST_RUN_MS = 20 * 60_000;

async function startAsItIs(root: string, args: readonly string[], input: string): Promise<GitRun> {
  const program = await findGit();
  // The system would say that git is missing.
  if (!(await canReach(root))) throw new GitError("the folder of this world is not there");
  const settings = Object.entries(SETTINGS).flatMap(([key, value]) => ["-c", `${key}=${value}`]);
  const env: NodeJS.ProcessEnv = { ...process.env, ...ENVIRONMENT };
  for (const name of INHERITED) delete env[name];

  return new Promise((resolve, reject) => {
    const git = spawn(program, [...settings, ...args], {
      cwd: root,
      env,
      windowsHide: true,
      timeout: LONGEST_RUN_MS,
    });
    const output: Buffer[] = [];
    const complaint: Buffer[] = [];
    git.stdout.on("data", (chunk: Buffer) => output.push(chunk));
    git.stderr.on("data", (chunk: Buffer) => complaint.push(chunk));
    git.on("error", reject);
    git.on("close", (code, signal) => {
      resolve({
        succeeded: code === 0,
        output: Buffer.concat(output),
        complaint: Buffer.concat(complaint).toString("utf8").trim(),
        code: String(code ?? signal),
      });
    });
    // Git may end before it has read everything; its own answer says why.
    git.stdin.on("error", () => undefined);
    git.stdin.end(input);
  });
}

/** Where a Mac has the git that its `/usr/bin/git` hands over to. */
const MAC_DEVELOPER_TOOLS = [
  "/var/db/xcode_select_link/usr/bin",
  "/Library/Developer/CommandLineTools/usr/bin",
  "/Applications/Xcode.app/Contents/Developer/usr/bin",
];

/**
 * The folders of the search path. On a Mac without developer tools the git in `/usr/bin` is none: at every call it would
 * ask the person, in a window of its own, to install them.
 */
function foldersOf(searchPath: string): string[] {
  const folders = searchPath.split(path.delimiter);
  if (process.platform !== "darwin") return folders;
  return folders.flatMap((folder) => (folder === "/usr/bin" ? MAC_DEVELOPER_TOOLS : folder));
}

let found: { searchPath: string; program: string } | null = null;

async function findGit(): Promise<string> {
  const searchPath = process.env["PATH"] ?? "";
  if (found?.searchPath === searchPath) return found.program;
  const name = process.platform === "win32" ? "git.exe" : "git";
  for (const folder of foldersOf(searchPath)) {
    // A relative folder would be looked for in the world.
    if (!path.isAbsolute(folder)) continue;
    const program = path.join(folder, name);
    if (!(await isProgram(program))) continue;
    found = { searchPath, program };
    return program;
  }
  throw new GitError("Git was not found on this computer.");
}

async function isProgram(file: string): Promise<boolean> {
  try {
    await access(file, constants.X_OK);
    return (await stat(file)).isFile();
  } catch {
    return false;
  }
}
