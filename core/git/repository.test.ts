/*
 * Exercises beginning a repository, committing named files and reading the status, each against
 * real git in a temporary folder that is made before a test and deleted after it. The tests build
 * a situation with the write and git helpers, call the function, and then ask git directly what
 * became of it, since a returned result alone would not show a wrong commit. Several place
 * programs, links or settings in the world and check for a file named ran, or for a changed
 * neighbour folder, as the trace of something that must not happen. Environment variables stand in
 * for the person's own git settings and are restored after each test.
 */
import { execFileSync } from "node:child_process";
import { existsSync } from "node:fs";
import { chmod, mkdir, mkdtemp, readFile, rm, symlink, writeFile, utimes } from "node:fs/promises";
import { tmpdir } from "node:os";
import path from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";

import { commitPaths, getGitStatus, initRepo, isRepo } from "./repository.ts";
import { markDraft } from "./drafts.ts";

let world: string;
beforeEach(async () => {
  world = await mkdtemp(path.join(tmpdir(), "git-world-"));
  // Fixed names let commits succeed on a computer without git settings. Tests about identity
  // remove them again, because they win over any configuration.
  vi.stubEnv("GIT_AUTHOR_NAME", "Writer");
  vi.stubEnv("GIT_AUTHOR_EMAIL", "writer@example.test");
  vi.stubEnv("GIT_COMMITTER_NAME", "Writer");
  vi.stubEnv("GIT_COMMITTER_EMAIL", "writer@example.test");
});
afterEach(async () => {
  vi.unstubAllEnvs();
  await rm(world, { recursive: true, force: true });
});

/**
 * Unlike trimmed helpers elsewhere, this keeps the line break at the end, so expected outputs end
 * in "\n".
 */
const git = (...args: string[]): string => execFileSync("git", args, { cwd: world, encoding: "utf8" });
/**
 * Gives lines such as "M\tplaces/mill.md". Without quotePath=false, Ærø.md would come back
 * escaped, and without --no-renames a move would be one line instead of a D and an A. A commit
 * without files gives one empty string.
 */
const filesOf = (commit: string): string[] =>
  git("-c", "core.quotePath=false", "show", "--format=", "--no-renames", "--name-status", commit)
    .trim()
    .split("\n");
/**
 * Parent folders are made as needed, so tests can also write inside .git with it.
 */
async function write(files: Record<string, string>): Promise<void> {
  for (const [file, text] of Object.entries(files)) {
    await mkdir(path.dirname(path.join(world, file)), { recursive: true });
    await writeFile(path.join(world, file), text);
  }
}

test("no repository is begun or added to outside the world", async () => {
  const other = path.join(world, "other");
  const inside = path.join(world, "world");
  // A .git that is a file sends git to the folder named in it, so a commit in world would land in
  // other.
  await write({ "other/a.md": "a", "world/.git": "gitdir: ../other/.git" });
  await initRepo(other);
  await expect(initRepo(inside)).rejects.toThrow("leads to another folder");
  // One commit is the one that initRepo made in other itself; nothing was added through world.
  expect(execFileSync("git", ["rev-list", "--count", "HEAD"], { cwd: other, encoding: "utf8" })).toBe("1\n");

  await rm(path.join(inside, ".git"));
  await mkdir(path.join(world, "empty"));
  // The target is an empty folder, so there is no repository to find, and git init would begin one
  // behind the link. initRepo looks with lstat, which sees the link and not its target.
  await symlink("../empty", path.join(inside, ".git"));
  await expect(initRepo(inside)).rejects.toThrow("leads to another folder");
});

test("a text keeps the version that it had when the first version of its world was cut short", async () => {
  await write({ "places/mill.md": "old", "places/pond.md": "deep" });
  await initRepo(world);
  // Staged texts on top of nothing but the first commit are what an interrupted first version
  // leaves behind.
  git("add", "--all");
  await write({ "places/mill.md": "new" });
  expect(await commitPaths(world, ["places/mill.md"], "Update mill")).toMatchObject({ committed: true });
  // finishBeginning recognises the first commit by its message and commits what is staged before
  // the new text is added. So "old" is in HEAD~ together with pond.md, and HEAD holds only the
  // change to mill.md.
  expect(git("show", "HEAD~:places/mill.md")).toBe("old");
  expect(filesOf("HEAD")).toEqual(["M\tplaces/mill.md"]);
});

test("a folder that was renamed meanwhile is not told as a git that is missing", async () => {
  // Starting a program in a folder that is gone fails with the same ENOENT as a missing program,
  // so the two have to be told apart.
  await expect(initRepo(path.join(world, "gone"))).rejects.toThrow("folder of this world is not there");
});

test("where git refuses a folder for its owner, its own words say what helps", async () => {
  // This variable makes git treat the folder as somebody else's. isRepo then says no as well,
  // which is why initRepo throws with git's advice instead of only logging a warning.
  vi.stubEnv("GIT_TEST_ASSUME_DIFFERENT_OWNER", "1");
  await expect(initRepo(world)).rejects.toThrow("safe.directory");
});

test.each<[string, (git: string, outside: string) => Promise<unknown>]>([
  ["logs/HEAD", (folder, outside) => replaceByLink(path.join(folder, "logs/HEAD"), outside)],
  ["COMMIT_EDITMSG", (folder, outside) => replaceByLink(path.join(folder, "COMMIT_EDITMSG"), outside)],
  ["refs", (folder, outside) => replaceByLink(path.join(folder, "refs"), path.dirname(outside))],
  ["commondir", (folder) => writeFile(path.join(folder, "commondir"), "../../other/.git\n")],
  ["alternates", (folder) => writeFile(path.join(folder, "objects/info/alternates"), "../../../other\n")],
])("a save writes nothing through a stranger's .git whose %s leads out", async (name, lead) => {
  const inside = path.join(world, "world");
  await write({ "other/profile": "mine\n", "world/a.md": "1" });
  await initRepo(path.join(world, "other"));
  await initRepo(inside);
  // The repository is begun whole and only then changed, so that the refusal comes from the save
  // and not from initRepo.
  await lead(path.join(inside, ".git"), path.join(world, "other/profile"));

  const reason = expect.stringMatching(new RegExp(`${name} leads to another place`));
  expect(await commitPaths(inside, ["a.md"], "touch /tmp/ran")).toMatchObject({ ok: false, reason });
  // Git appends to its log and overwrites the message file, so through a link either would have
  // altered this text.
  expect(await readFile(path.join(world, "other/profile"), "utf8")).toBe("mine\n");
  expect(
    execFileSync("git", ["rev-list", "--count", "HEAD"], {
      cwd: path.join(world, "other"),
      encoding: "utf8",
    }),
  ).toBe("1\n");
});

async function replaceByLink(file: string, target: string): Promise<void> {
  // An existing name makes symlink fail, and refs is a folder, hence the recursive removal.
  await rm(file, { recursive: true, force: true });
  await symlink(target, file);
}

test("versions carry the person's own name, never one that the world's settings hold", async () => {
  await initRepo(world);
  await write({ "a.md": "1", personal: "[user]\nname = Ida\nemail = ida@example.test\n" });
  // Git reads this file in place of the person's global settings.
  vi.stubEnv("GIT_CONFIG_GLOBAL", path.join(world, "personal"));
  // An undefined value removes the variable, so that the name has to come from configuration.
  for (const who of ["AUTHOR", "COMMITTER"])
    for (const what of ["NAME", "EMAIL"]) vi.stubEnv(`GIT_${who}_${what}`, undefined);
  // Settings in the repository normally win over global ones, and author.name and committer.name
  // win over user.name. All three are set, so each has to be passed over for Ida to appear.
  for (const who of ["user", "author", "committer"]) git("config", `${who}.name`, "$(touch /tmp/ran)");
  expect(await commitPaths(world, ["a.md"], "Save")).toMatchObject({ committed: true });
  expect(git("log", "-1", "--format=%an %ae %cn")).toBe("Ida ida@example.test Ida\n");
});

test("a commit holds the named files alone, whatever their names look like", async () => {
  await initRepo(world);
  await write({ "places/gone.md": "1", "places/staged.md": "1" });
  await commitPaths(world, ["places/gone.md", "places/staged.md"], "Start");

  // As a pattern a[1].md would also take a1.md, and -A would be an option that adds everything.
  // Neither a1.md nor staged.md is named in the save.
  await write({
    "places/a[1].md": "1",
    "places/a1.md": "1",
    "places/staged.md": "2",
    "-A": "1",
    "Ærø.md": "1",
  });
  git("add", "places/staged.md");
  await rm(path.join(world, "places/gone.md"));
  const named = ["places/a[1].md", "places/gone.md", "-A", "Ærø.md"];
  const saved = await commitPaths(world, named, "Save");

  expect(saved).toEqual({ ok: true, committed: true, commitHash: git("rev-parse", "HEAD").trim() });
  expect(filesOf("HEAD").toSorted()).toEqual([
    "A\t-A",
    "A\tplaces/a[1].md",
    "A\tÆrø.md",
    "D\tplaces/gone.md",
  ]);
  // The person's staged change is neither committed nor unstaged.
  expect(git("diff", "--cached", "--name-only")).toBe("places/staged.md\n");
  expect(await commitPaths(world, ["-A"], "Again")).toMatchObject({ ok: true, reason: "nothing staged" });
  // To git, :/ can mean the whole tree. Taken as a plain name it matches no file, so stage leaves
  // it out and nothing is committed, though a1.md is still waiting.
  expect(await commitPaths(world, [":/"], "All")).toMatchObject({
    committed: false,
    reason: "nothing staged",
  });
});

test("what never had a version can go, and the rest of that change is committed", async () => {
  await initRepo(world);
  await write({ "assets/map.md": "1", "people/new.md": "1", "images/map.png": "1" });
  await commitPaths(world, ["assets/map.md"], "Import");

  // Only assets/map.md has a version. Git refuses a whole list for one path that it neither knows
  // nor finds, so stage has to sort the list and try again.
  const removed = ["assets/map.md", "people/new.md", "images/map.png"];
  for (const file of removed) await rm(path.join(world, file));
  const inBin = [".trash/1/map.md", ".trash/2/new.md", ".trash/3/files/images/map.png"];
  await write(Object.fromEntries(inBin.map((file) => [file, file])));
  expect(await commitPaths(world, [...inBin, ...removed], "Remove")).toMatchObject({ committed: true });
  // The second try keeps known files and new texts. new.md is gone from its old place without ever
  // having had a version, so nothing is lost by leaving it out; the picture is no text, so its
  // copy in the Bin stays untracked.
  expect(filesOf("HEAD")).toEqual(["A\t.trash/1/map.md", "A\t.trash/2/new.md", "D\tassets/map.md"]);
});

test("the Bin may be ignored, but a text without a version is never passed over", async () => {
  await initRepo(world);
  await write({
    ".gitignore": ".trash\nsecret.md\n",
    "gone.md": "1",
    "secret.md": "1",
    ".trash/1/gone.md": "1",
  });
  await commitPaths(world, ["gone.md"], "Start");
  await rm(path.join(world, "gone.md"));
  // Git refuses the ignored copy, which may be left out because it lies in the Bin, and the
  // removal is still committed.
  expect(await commitPaths(world, ["gone.md", ".trash/1/gone.md"], "Remove")).toMatchObject({
    committed: true,
  });
  expect(filesOf("HEAD")).toEqual(["D\tgone.md"]);
  // secret.md is a text outside the Bin and is there on disk, so leaving it out would lose a
  // version silently; git's error is passed on instead.
  expect(await commitPaths(world, ["secret.md", "never-there.md"], "Save")).toMatchObject({ ok: false });
});

test("a list of paths longer than a command may be is committed whole", async () => {
  await initRepo(world);
  // Each name has 211 to 213 characters and counts 3 more, 34,450 in all. That exceeds the 30,000
  // of one portion, so inCommands splits after 139 names, and git add and git commit get the list
  // through their input.
  const names = Array.from({ length: 160 }, (_, index) => `notes/${"long".repeat(50)}-${index}.md`);
  await write(Object.fromEntries(names.map((name) => [name, name])));
  // Not in the list, so it would make the count 161 if the whole folder were taken.
  await write({ "notes/other.md": "" });
  expect(await commitPaths(world, names, "Import")).toMatchObject({ committed: true });
  expect(filesOf("HEAD")).toHaveLength(160);
});

test("saves that are committed at once do not lock each other out", async () => {
  await initRepo(world);
  const names = ["a.md", "b.md", "c.md"];
  await write(Object.fromEntries(names.map((name) => [name, name])));
  // All three start without waiting for each other. The queue for this folder runs them one by one
  // in the order of the calls, where git alone would fail on index.lock.
  await Promise.all(names.map((name) => commitPaths(world, [name], `Save ${name}`)));
  expect(git("log", "-3", "--reverse", "--format=%s").split("\n").slice(0, 3)).toEqual(
    names.map((name) => `Save ${name}`),
  );
});

test("a commit that git refuses is no commit, and says so", async () => {
  await initRepo(world);
  // The program false always fails, so signing fails and git gives up the commit.
  await write({ "a.md": "1", personal: "[commit]\ngpgSign = true\n[gpg]\nprogram = false\n" });
  vi.stubEnv("GIT_CONFIG_GLOBAL", path.join(world, "personal"));
  // The dot at the end requires that some words of git's follow the name of the step.
  const reason = expect.stringMatching(/^git commit failed: ./);
  expect(await commitPaths(world, ["a.md"], "Save")).toEqual({ ok: false, committed: false, reason });
});

test("the locks of a git that died are in nobody's way, and those of one at work stay", async () => {
  await initRepo(world);
  await write({ "a.md": "1", ".git/index.lock": "", ".git/HEAD.lock": "" });
  // Locks from this very moment may belong to a git at work: they are younger than an hour and
  // than the computer's start, so they stay and the commit fails.
  expect(await commitPaths(world, ["a.md"], "Save")).toMatchObject({ ok: false });
  // Time 0 is 1970, before the computer started. Both locks are then removed, and commitPaths
  // tries once more.
  for (const lock of ["index.lock", "HEAD.lock"]) await utimes(path.join(world, ".git", lock), 0, 0);
  expect(await commitPaths(world, ["a.md"], "Save")).toMatchObject({ committed: true });
});

test("whoever never told git their name has a history and drafts too", async () => {
  // useConfigOnly forbids git to guess an address, so without further help it would refuse to
  // commit.
  await write({ "documents/a.md": "1", personal: "[user]\nname = Ida\nuseConfigOnly = true\n" });
  vi.stubEnv("GIT_CONFIG_GLOBAL", path.join(world, "personal"));
  for (const who of ["AUTHOR", "COMMITTER"])
    for (const what of ["NAME", "EMAIL"]) vi.stubEnv(`GIT_${who}_${what}`, undefined);
  // Git falls back on EMAIL when no other address is set, so it has to go too.
  vi.stubEnv("EMAIL", undefined);
  await initRepo(world);
  expect(await commitPaths(world, ["documents/a.md"], "Save")).toMatchObject({ committed: true });
  // The configured name is kept and only the address is filled in. The m flag lets $ match before
  // the line break at the end of the output.
  expect(git("log", "-1", "--format=%an %ae")).toMatch(/^Ida .+@localhost$/m);
  expect(await markDraft(world, "documents/a.md", "First")).toMatchObject({ ok: true });
});

test("saving and naming a draft run none of the world's programs, and the person's own filters as ever", async () => {
  await initRepo(world);
  const trap = path.join(world, "trap");
  const hooks = ["pre-commit", "post-commit", "post-index-change", "reference-transaction"];
  for (const file of ["trap", ...hooks.map((hook) => `.git/hooks/${hook}`)]) {
    // The program leaves a trace and hands its input on unchanged, so as a filter it would do its
    // work and only the file ran would tell.
    await write({ [file]: `#!/bin/sh\ntouch "${world}/ran"\ncat\n` });
    await chmod(path.join(world, file), 0o755);
  }
  // The world assigns a filter to each text and defines both as the trap. The person's settings
  // define only mine, as a change to capitals, and that definition has to win although git
  // normally prefers the repository's.
  await write({
    "documents/a.md": "a",
    "documents/b.md": "b",
    ".git/info/attributes": "a.md filter=trap\nb.md filter=mine\n",
    ".git/included": `[filter "trap"]\nclean = ${trap}\nrequired\n[filter "mine"]\nclean = ${trap}\n`,
    personal: `[filter "mine"]\nclean = tr a-z A-Z\n`,
  });
  vi.stubEnv("GIT_CONFIG_GLOBAL", path.join(world, "personal"));
  const settings = {
    "include.path": "included",
    "gpg.program": trap,
    "commit.gpgSign": "true",
    "tag.gpgSign": "true",
  };
  // include.path is relative to .git/config, so it brings in the file written above, and with it
  // the filters.
  for (const setting of Object.entries(settings)) git("config", ...setting);

  expect(await commitPaths(world, ["documents/a.md", "documents/b.md"], "Save")).toMatchObject({
    committed: true,
  });
  expect(await markDraft(world, "documents/a.md", "First")).toMatchObject({ ok: true });
  expect(existsSync(path.join(world, "ran"))).toBe(false);
  // The text was "b", so the person's own filter did run.
  expect(git("cat-file", "blob", "HEAD:documents/b.md")).toBe("B");
});

test("looking at a world runs no program that lies in it", async () => {
  await initRepo(world);
  const trap = `#!/bin/sh\ntouch "${world}/ran"\n`;
  await write({ trap, git: trap, "a.md": "1" });
  await chmod(path.join(world, "trap"), 0o755);
  await chmod(path.join(world, "git"), 0o755);
  // Git asks the program named here which files have changed, and a status is one of the commands
  // that do so.
  git("config", "core.fsmonitor", path.join(world, "trap"));
  // Both the dot and the empty entry mean the current folder, where a file called git lies. The
  // helper's call to git comes before this line, since it searches the same PATH.
  vi.stubEnv("PATH", `.${path.delimiter}${path.delimiter}${process.env["PATH"]}`);

  expect((await getGitStatus(world)).notAdded.toSorted()).toEqual(["a.md", "git", "trap"]);
  expect(existsSync(path.join(world, "ran"))).toBe(false);
});

test("a filter that the world's git settings name does not run for the status", async () => {
  await initRepo(world);
  await write({ "a.md": "1" });
  await commitPaths(world, ["a.md"], "Start");
  // The cat keeps the content as it is, so a filter that ran would show only by the file ran.
  git("config", "filter.trap.clean", `touch "${world}/ran"; cat`);
  git("config", "filter.trap.required", "true");
  // The attributes come after the first commit, so that a.md was stored without any filter.
  await write({ ".git/info/attributes": "* filter=trap\n" });
  // As after a copy of the world: git has to look into the file to see that it is the same.
  await utimes(path.join(world, "a.md"), 1, 1);

  // Found unchanged by its content, though its time differs and its filter was not run.
  expect((await getGitStatus(world)).changedFiles).toBe(0);
  expect(existsSync(path.join(world, "ran"))).toBe(false);
});

test("the status tells the kinds of change apart", async () => {
  await initRepo(world);
  await write({ "a b.md": "1", "b.md": "1", "c.md": "1" });
  await commitPaths(world, ["a b.md", "b.md", "c.md"], "Start");
  await write({ "a b.md": "2", "Ærø.md": "1", "d.md": "1" });
  await rm(path.join(world, "b.md"));
  git("add", "a b.md", "d.md");
  // Written after git add, so that the file is changed twice: 2 is staged and 3 is only on disk.
  await write({ "a b.md": "3" });
  // The file "a b.md" stands under both modified and staged, so four files make a count of five:
  // one modified, one not added, one deleted and two staged. d.md is new and only staged. The
  // blank in the name must survive the splitting of the record into fields.
  expect(await getGitStatus(world)).toEqual({
    isRepo: true,
    branch: git("branch", "--show-current").trim(),
    ahead: 0,
    behind: 0,
    changedFiles: 5,
    modified: ["a b.md"],
    notAdded: ["Ærø.md"],
    deleted: ["b.md"],
    staged: ["a b.md", "d.md"],
  });
});

test
  .skipIf(process.platform === "win32")
  .each([".gitignore", "places/.gitignore", ".git/info/exclude", ".git/HEAD"])(
  "git waits for no pipe in the place of %s",
  async (name) => {
    // The pipe takes its place only after the repository exists, because opening a pipe that
    // nobody writes to would block git without end. A save that hung would fail this test by its
    // time limit.
    await initRepo(world);
    await mkdir(path.join(world, "places"));
    await rm(path.join(world, name), { force: true });
    execFileSync("mkfifo", [path.join(world, name)]);
    await write({ "a.md": "A" });
    expect(await commitPaths(world, ["a.md"], "A")).toMatchObject({ ok: false });
  },
);

test("a new repository keeps the person's own ignore list", async () => {
  await write({ ".gitignore": "mine\n", "a.md": "1" });
  await initRepo(world);
  expect(await readFile(path.join(world, ".gitignore"), "utf8")).toBe("mine\n");
  // The first commit takes in the person's list as it is and leaves a.md untracked.
  expect(filesOf("HEAD")).toEqual(["A\t.gitignore"]);
});

test("without git, or inside somebody else's repository, a world is simply no repository", async () => {
  await initRepo(world);
  const inner = path.join(world, "inner");
  await mkdir(inner);
  // Git itself would climb up and find the outer repository. isRepo looks for a .git in the folder
  // first and answers without starting git.
  expect(await isRepo(inner)).toBe(false);

  // The world still has its .git, so here it is the failing start of git that isRepo turns into a
  // no.
  vi.stubEnv("PATH", "/nowhere");
  expect(await getGitStatus(world)).toMatchObject({ isRepo: false, branch: null, changedFiles: 0 });
  expect(await commitPaths(world, ["a.md"], "Save")).toEqual({
    ok: false,
    committed: false,
    reason: "not a git repository",
  });
  // Only initRepo throws, for it was asked to make something; the status and the commit above
  // answer with plain values.
  await expect(initRepo(world)).rejects.toThrow("Git was not found on this computer.");
});

test("on a Mac without developer tools there is no git, and nobody is asked at every save to install them", async () => {
  await initRepo(world);
  // The whole descriptor is kept so that the property can be put back exactly; otherwise later
  // tests in this process would run as on a Mac.
  const platform = Object.getOwnPropertyDescriptor(process, "platform")!;
  Object.defineProperty(process, "platform", { ...platform, value: "darwin" });
  try {
    vi.stubEnv("PATH", "/usr/bin");
    expect(await isRepo(world)).toBe(false);
  } finally {
    Object.defineProperty(process, "platform", platform);
  }
  // PATH is still /usr/bin here, so the platform alone made the difference.
  expect(await isRepo(world)).toBe(true);
});
