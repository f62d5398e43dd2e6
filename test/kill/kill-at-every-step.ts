/*
 * Proves that an operation on a world survives the death of its process at any moment.
 *
 * A scenario names three functions over a folder: `prepare` fills it, `operate` changes it, `recover` does what the
 * next start does. `operate` is stopped before its first change of the disk, then in a fresh folder before its second,
 * and so on. Every disk this leaves behind is recovered, and so is the disk as it stood before each step of that
 * recovery. After a full recovery there must be the old state or the new one. A disk that was met before is not tried
 * again, which keeps all this to seconds.
 *
 * Every stop counts twice: as the death of the process, and as a power cut that also takes what was never flushed.
 *
 * Starting a process takes longer than a whole try. So the program is stopped within this process: it is started
 * afresh each time, and from the chosen moment on its disk never answers again. With `realKills` the operation also runs
 * in child processes that are killed for good.
 *
 * To try another operation, export one more `KillScenario` from a module and name both here.
 */
import { spawn } from "node:child_process";
import { createHash } from "node:crypto";
import {
  chmodSync,
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  writeFileSync,
} from "node:fs";
import { mkdtemp, rm, writeFile } from "node:fs/promises";
import { availableParallelism, tmpdir } from "node:os";
import { dirname, join, relative, sep } from "node:path";
import { fileURLToPath } from "node:url";

import { build } from "esbuild";

import { loadProgram, type Moment, type MortalDisk, mortalDisk } from "./mortal-disk.ts";

export interface KillScenario {
  prepare(folder: string): Promise<void>;
  operate(folder: string): Promise<unknown>;
  recover(folder: string): Promise<unknown>;
  /** What must be true at every moment, before any recovery too. */
  alwaysHolds?(folder: string): Promise<boolean>;
  /**
   * For files that rightly differ with the way the folder came to its state, such as a log: checks them, throws if they
   * are wrong, and puts in their place what they amount to. Runs before the folder is compared, and is never stopped.
   */
  summarise?(folder: string): Promise<void>;
}

/** One disk that deaths left behind, and what a full recovery made of it. */
export interface KillFinding {
  /** How the disk came about: the death of the operation, then that of a first recovery, if it died too. */
  deaths: string[];
  filesAtDeath: string[];
  /** Whether the scenario's `alwaysHolds` was true before the recovery. */
  promiseKept: boolean;
  state: "old" | "new" | "mixture";
  /** Files that belong to neither state. */
  strays: string[];
  /** For a mixture: where it differs from the new state. */
  differences?: string[];
}

/** Each file's path with a digest of its content. */
type Files = Map<string, string>;

type Program = (disk: MortalDisk) => { scenario: KillScenario };

/** In memory where the system offers that: folders are made and removed here by the thousand. */
const WORKSHOPS = existsSync("/dev/shm") ? "/dev/shm" : tmpdir();

export async function killAtEveryStep(
  module: string,
  scenarioName: string,
  { realKills = false } = {},
): Promise<KillFinding[]> {
  const workshop = await mkdtemp(join(WORKSHOPS, "tavro-kill-"));
  try {
    const bundles = await bundle(module, scenarioName, workshop);
    const program: Program = loadProgram(bundles.program);
    const { scenario } = program(immortalDisk());

    const template = join(workshop, "template");
    mkdirSync(template);
    await scenario.prepare(template);
    const start = takePicture(template);
    const undisturbed = join(workshop, "undisturbed");
    restorePicture(start, undisturbed);
    const { steps } = await operateUntil(program, undisturbed, Infinity);
    const toCompare = async (folder: string) => {
      await scenario.summarise?.(folder);
      return filesOf(takePicture(folder));
    };
    const states = { old: await toCompare(template), new: await toCompare(undisturbed) };

    const findings: KillFinding[] = [];
    const seen = new Set<string>();

    async function explore({ disk, death }: Remains, earlierDeaths: string[]): Promise<void> {
      const files = filesOf(disk);
      const deaths = [...earlierDeaths, death];
      const fingerprint = JSON.stringify([deaths.length, ...files]);
      if (seen.has(fingerprint)) return;
      seen.add(fingerprint);

      restorePicture(disk);
      const promiseKept = (await scenario.alwaysHolds?.(disk.folder)) ?? true;
      // A recovery that follows an interrupted one can be interrupted as well, but meets the same kinds of disk.
      const interrupted: Remains[] = [];
      const note = (moment: Moment) => void interrupted.push(...remainsAt(moment, "recover", disk.folder));
      await program(immortalDisk(earlierDeaths.length === 0 ? note : undefined)).scenario.recover(
        disk.folder,
      );
      const verdict = judge(await toCompare(disk.folder), states);
      findings.push({ deaths, filesAtDeath: [...files.keys()], promiseKept, ...verdict });
      for (const left of interrupted) await explore(left, deaths);
    }

    const stops = steps.flatMap((_step, index) => [
      { dieBefore: index + 1, inChild: false },
      ...(realKills ? [{ dieBefore: index + 1, inChild: true }] : []),
    ]);
    await inParallel(stops, async ({ dieBefore, inChild }) => {
      const folder = join(workshop, `${inChild ? "child" : "stopped"}-${dieBefore}`);
      restorePicture(start, folder);
      const remains = inChild
        ? [await killChild(bundles, folder, dieBefore)]
        : (await operateUntil(program, folder, dieBefore)).remains;
      for (const left of remains) await explore(left, []);
    });
    return findings;
  } finally {
    await rm(workshop, { recursive: true, force: true });
  }
}

function judge(
  found: Files,
  states: { old: Files; new: Files },
): Pick<KillFinding, "state" | "strays" | "differences"> {
  const strays = [...found.keys()].filter((path) => !states.old.has(path) && !states.new.has(path));
  const differencesFrom = (state: Files) =>
    [...new Set([...found.keys(), ...state.keys()])].filter(
      (path) => !strays.includes(path) && found.get(path) !== state.get(path),
    );
  if (differencesFrom(states.old).length === 0) return { state: "old", strays };
  const differences = differencesFrom(states.new);
  return differences.length === 0 ? { state: "new", strays } : { state: "mixture", strays, differences };
}

// ---- Running and stopping ----------------------------------------------------------------------------------

interface Remains {
  disk: Picture;
  /** What ended the process, and before which step. */
  death: string;
}

function immortalDisk(beforeStep?: (moment: Moment) => void): MortalDisk {
  return mortalDisk(Infinity, () => {}, beforeStep);
}

/**
 * What a death at this moment leaves behind: one disk, or more when there is something unflushed. Of what was being
 * appended to a file, a power cut takes all or leaves a part.
 */
function remainsAt({ step, unflushed, emptied }: Moment, task: string, folder: string): Remains[] {
  const before = `before: ${steady(step, folder)}`;
  const picture = withEmptied(takePicture(folder), emptied);
  const remains = [{ disk: picture, death: `${task} died ${before}` }];
  if (unflushed.size === 0) return remains;
  remains.push({ disk: withoutContents(picture, unflushed), death: `power cut in ${task} ${before}` });
  const torn = withTornEnds(picture, unflushed);
  return torn ? [...remains, { disk: torn, death: `power cut in the middle of ${task} ${before}` }] : remains;
}

function withTornEnds(picture: Picture, safeLengths: ReadonlyMap<string, number>): Picture | null {
  const halves = new Map<string, number>();
  for (const { path, content } of picture.items) {
    const full = join(picture.folder, path);
    const safe = safeLengths.get(full) ?? 0;
    if (content && safe > 0) halves.set(full, Math.floor((safe + content.length) / 2));
  }
  return halves.size > 0 ? withoutContents(picture, new Map([...safeLengths, ...halves])) : null;
}

/** There are no remains if it never died. */
async function operateUntil(
  program: Program,
  folder: string,
  dieBefore: number,
): Promise<{ steps: string[]; remains: Remains[] }> {
  return new Promise((settle, fail) => {
    const disk = mortalDisk(dieBefore, (unflushed) => {
      const moment = { step: disk.steps.at(-1)!, unflushed, emptied: undefined };
      settle({ steps: disk.steps, remains: remainsAt(moment, "operate", folder) });
    });
    // Synchronous steps cannot be made to wait forever, so the dead may still come to an end. Nobody listens.
    const isAlive = () => disk.steps.length < dieBefore;
    program(disk)
      .scenario.operate(folder)
      .then(
        () => isAlive() && settle({ steps: disk.steps, remains: [] }),
        (error: unknown) => isAlive() && fail(error),
      );
  });
}

async function killChild(
  bundles: { child: string; program: string },
  folder: string,
  dieBefore: number,
): Promise<Remains> {
  const child = spawn(process.execPath, [bundles.child, bundles.program, folder, String(dieBefore)], {
    stdio: ["ignore", "pipe", "pipe"],
  });
  let step = "";
  let printed = "";
  child.stdout.setEncoding("utf8").on("data", (text: string) => (step += text));
  child.stderr.setEncoding("utf8").on("data", (text: string) => (printed += text));
  await new Promise((settle, fail) => child.on("error", fail).on("close", settle));
  if (child.signalCode !== "SIGKILL")
    throw new Error(`the child ended by itself before step ${dieBefore}. It printed:\n${printed}`);
  return { disk: takePicture(folder), death: `killed before: ${steady(step, folder)}` };
}

async function bundle(module: string, scenarioName: string, outdir: string) {
  const source = join(outdir, "program.ts");
  await writeFile(source, `export { ${scenarioName} as scenario } from ${JSON.stringify(module)};`);
  const child = join(dirname(fileURLToPath(import.meta.url)), "killed-child.ts");
  const common = { bundle: true, platform: "node", logLevel: "error" } as const;
  const files = { program: join(outdir, "program.cjs"), child: join(outdir, "child.mjs") };
  await Promise.all([
    build({ ...common, entryPoints: [source], format: "cjs", outfile: files.program }),
    build({ ...common, entryPoints: [child], format: "esm", outfile: files.child }),
  ]);
  return files;
}

async function inParallel<Item>(items: Item[], work: (item: Item) => Promise<void>): Promise<void> {
  const queue = items.values();
  const takeTurns = async () => {
    for (const item of queue) await work(item);
  };
  // All end before the first failure is told, for the caller removes the folder that they work in.
  const ends = await Promise.allSettled(Array.from({ length: availableParallelism() }, takeTurns));
  const failure = ends.find((end) => end.status === "rejected");
  if (failure) throw failure.reason;
}

// ---- Folders -----------------------------------------------------------------------------------------------

/** A whole folder held in memory. What a world's files say about their place is true only in the same folder. */
interface Picture {
  folder: string;
  items: { path: string; mode: number; /** Null for a folder. */ content: Buffer | null }[];
}

function takePicture(folder: string): Picture {
  const items = readdirSync(folder, { recursive: true, encoding: "utf8" }).map((path) => {
    const full = join(folder, path);
    const status = statSync(full);
    return { path, mode: status.mode, content: status.isDirectory() ? null : readFileSync(full) };
  });
  return { folder, items: items.sort(byPath) };
}

function byPath(a: { path: string }, b: { path: string }): number {
  return a.path < b.path ? -1 : 1;
}

function withEmptied({ folder, items }: Picture, file: string | undefined): Picture {
  if (!file?.startsWith(folder + sep) || !existsSync(dirname(file))) return { folder, items };
  const path = relative(folder, file);
  const mode = items.find((item) => item.path === path)?.mode ?? 0o644;
  const others = items.filter((item) => item.path !== path);
  return { folder, items: [...others, { path, mode, content: Buffer.alloc(0) }].sort(byPath) };
}

function restorePicture({ items, folder: origin }: Picture, folder = origin): void {
  rmSync(folder, { recursive: true, force: true });
  mkdirSync(folder);
  for (const { path, mode, content } of items) {
    const full = join(folder, path);
    if (content === null) mkdirSync(full);
    else writeFileSync(full, content);
    chmodSync(full, mode);
  }
}

function withoutContents({ folder, items }: Picture, safeLengths: ReadonlyMap<string, number>): Picture {
  return {
    folder,
    items: items.map((item) => ({
      ...item,
      content: item.content?.subarray(0, safeLengths.get(join(folder, item.path))) ?? null,
    })),
  };
}

function filesOf({ folder, items }: Picture): Files {
  const files = new Map<string, string>();
  for (const { path, content } of items) {
    if (content === null) continue;
    const name = steady(path.split(sep).join("/"), folder);
    const found = digest(steady(content.toString("latin1"), folder));
    // Folders that are named by fresh identities look alike here, and each of their files counts.
    files.set(name, [...(files.get(name)?.split(" ") ?? []), found].sort().join(" "));
  }
  return files;
}

/** The text without what differs from run to run: fresh identities, times, and digests of what holds them. */
function steady(text: string, folder: string): string {
  return text
    .replaceAll(folder + sep, "")
    .replaceAll(folder, "<folder>")
    .replaceAll(/[0-9a-f]{8}(-[0-9a-f]{4}){3}-[0-9a-f]{12}/g, "<uuid>")
    .replaceAll(/\d{4}-\d\d-\d\dT\d\d:\d\d:\d\d\.\d{3}Z/g, "<time>")
    .replaceAll(/\d{8}T\d{9}Z/g, "<stamp>")
    .replaceAll(/\b[0-9a-z]+-[0-9a-z]+\.halvek-tmp/g, "<staged>")
    .replaceAll(/\b[0-9a-z]+-[0-9a-z]+(?=\.former\.halvek-tmp)/g, "<run>")
    .replaceAll(/\.\d+\.\d{13}\.\d+\.[0-9a-f]{12}(?=\.tmp)/g, ".<run>")
    .replaceAll(/\b[0-9a-f]{64}\b/g, "<digest>");
}

function digest(text: string): string {
  return createHash("sha256").update(text).digest("hex");
}
