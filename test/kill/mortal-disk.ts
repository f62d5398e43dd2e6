/*
 * A disk that stops at a chosen moment: the code under test gets these modules in place of Node's own. They do the real
 * work, count every operation that changes the disk, and let the world end before the chosen one.
 *
 * Operations through callbacks or write streams are not counted, except for flushes.
 */
import fs from "node:fs";
import fsPromises, { type FileHandle } from "node:fs/promises";
import { createRequire } from "node:module";
import { resolve } from "node:path";
import { callbackify } from "node:util";
import { compileFunction } from "node:vm";

export interface MortalDisk {
  /** The operations that changed the disk, the fatal one included. */
  steps: string[];
  require: (name: string) => unknown;
}

/** What a death just before a step would leave, beside what the disk holds. */
export interface Moment {
  step: string;
  unflushed: Map<string, number>;
  /** The file that a half-done write would have left empty. */
  emptied: string | undefined;
}

type AnyFunction = (this: unknown, ...args: any[]) => any;

const oneStep = [
  "rename",
  "link",
  "unlink",
  "rm",
  "rmdir",
  "mkdir",
  "symlink",
  "chmod",
  "truncate",
  "utimes",
];
const wholeFile = { writeFile: 0, copyFile: 1 };
const intoHandle = ["writeFile", "write", "writev", "appendFile", "truncate"];

/**
 * `end` is called once, before step `dieBefore`, counted from 1, with the files whose contents were never flushed: a
 * power cut would take them too. Each comes with the length that would be left of it, which is more than nothing only
 * for a file that was appended to. It need not return.
 *
 * `beforeStep` is told of every moment at which the program could have died. Changes then take turns, so that the disk
 * stands still while it looks.
 */
export function mortalDisk(
  dieBefore: number,
  end: (unflushed: Map<string, number>) => void,
  beforeStep?: (moment: Moment) => void,
): MortalDisk {
  const steps: string[] = [];
  /** Files with unflushed contents. Two names of one file share one mark. */
  const marks = new Map<string, { unflushed: boolean; safeLength?: number }>();
  const underWay = new Set<Promise<unknown>>();
  const openHandles = new Set<FileHandle>();
  /** The paths of files that were opened synchronously, by their numbers. */
  const openFiles = new Map<number, string>();

  let lastChange: Promise<unknown> = Promise.resolve();

  const isOver = () => steps.length >= dieBefore;

  function unflushedFiles(): Map<string, number> {
    const atRisk = [...marks].filter(([, { unflushed }]) => unflushed);
    return new Map(atRisk.map(([path, { safeLength = 0 }]) => [path, safeLength]));
  }

  function step(name: string, emptied?: string): void {
    beforeStep?.({ step: name, unflushed: unflushedFiles(), emptied });
    if (!isOver()) {
      steps.push(name);
      if (!isOver()) return;
      // What the system already has under way still reaches the disk.
      void Promise.allSettled(underWay).then(async () => {
        await Promise.allSettled([...openHandles].map((handle) => handle.close()));
        for (const file of openFiles.keys()) fs.closeSync(file);
        openFiles.clear();
        end(unflushedFiles());
      });
    }
    throw new TheEnd();
  }

  function markUnflushed(path: string, { isAppend = false } = {}): void {
    const mark = marks.get(path) ?? { unflushed: false };
    if (!isAppend) mark.safeLength = 0;
    else if (!mark.unflushed) mark.safeLength = fs.statSync(path).size;
    mark.unflushed = true;
    marks.set(path, mark);
  }

  /** Only the note matters here, and real flushes would take most of the time. */
  function noteFlush(path: string): void {
    step(`flush ${path}`);
    const mark = marks.get(path);
    if (mark) mark.unflushed = false;
  }

  /** The bookkeeping of one call: counts it, then answers what to note once it is done. */
  const noted: Record<string, (args: unknown[]) => () => void> = {};
  for (const name of oneStep) {
    noted[name] = (args) => {
      const [from = "", to = ""] = args.filter((arg) => typeof arg === "string").map((path) => resolve(path));
      step([name, from, to].join(" ").trim());
      return () => {
        if (name === "link") marks.set(from, marks.get(from) ?? { unflushed: false });
        if (name === "link" || name === "rename") marks.set(to, marks.get(from) ?? { unflushed: false });
        if (name === "rename" || name === "unlink" || name === "rm") marks.delete(from);
      };
    };
  }
  for (const [name, target] of Object.entries(wholeFile)) {
    noted[name] = (args) => {
      const opened = openFiles.get(args[target] as number);
      if (opened !== undefined) {
        step(`${name} into ${opened}`);
        markUnflushed(opened);
        return () => {};
      }
      const path = resolve(String(args[target]));
      step(`${name} ${path}`);
      // One call, but a crash can fall between emptying the file and filling it.
      if (steps.length + 1 >= dieBefore) fs.closeSync(fs.openSync(path, "w"));
      step(`${name} ${path}, half done`, path);
      markUnflushed(path);
      return () => {};
    };
  }

  /** After the end, nothing asynchronous ever answers: no `catch` or `finally` of the code under test runs. */
  async function live<Result>(work: () => Promise<Result>): Promise<Result> {
    try {
      if (isOver()) throw new TheEnd();
      const running = work();
      underWay.add(running);
      const result = await running.finally(() => underWay.delete(running));
      if (!isOver()) return result;
    } catch (error) {
      if (!isOver()) throw error;
    }
    return new Promise(() => {});
  }

  function inTurn<Result>(work: () => Promise<Result>): Promise<Result> {
    if (!beforeStep) return live(work);
    const turn = lastChange.then(work);
    lastChange = turn.catch(() => {});
    return turn;
  }

  function mortalHandle(handle: FileHandle, path: string): FileHandle {
    openHandles.add(handle);
    return new Proxy(handle, {
      get(target, key) {
        const method: unknown = Reflect.get(target, key, target);
        if (typeof method !== "function") return method;
        return (...args: unknown[]) => {
          const name = String(key);
          const isFlush = name === "sync" || name === "datasync";
          return (isFlush || intoHandle.includes(name) ? inTurn : live)(async () => {
            if (name === "close") openHandles.delete(handle);
            if (intoHandle.includes(name)) {
              step(`${name} into ${path}`);
              markUnflushed(path, { isAppend: name === "appendFile" });
            }
            return isFlush ? noteFlush(path) : method.apply(target, args);
          });
        };
      },
    });
  }

  const promised: Record<string, unknown> = { ...fsPromises };
  const synchronous: Record<string, unknown> = { ...fs };
  for (const [name, original] of Object.entries(fsPromises as unknown as Record<string, AnyFunction>)) {
    if (typeof original !== "function") continue;
    promised[name] = (...args: unknown[]) =>
      (noted[name] ? inTurn : live)(async () => {
        const done = noted[name]?.(args);
        const result = await original(...args);
        done?.();
        return result;
      });
  }
  promised["open"] = (path: string, flags?: string | number, mode?: number) =>
    (changesFile(flags) ? inTurn : live)(async () => {
      if (changesFile(flags)) step(`open ${resolve(path)}`);
      return mortalHandle(await fsPromises.open(path, flags, mode), resolve(path));
    });
  for (const [name, note] of Object.entries(noted)) {
    const original = (fs as unknown as Record<string, AnyFunction>)[`${name}Sync`]!;
    synchronous[`${name}Sync`] = (...args: unknown[]) => {
      const done = note(args);
      const result: unknown = original(...args);
      done();
      return result;
    };
  }
  synchronous["openSync"] = (path: string, flags?: string | number, mode?: number) => {
    if (changesFile(flags)) step(`open ${resolve(path)}`);
    const file = fs.openSync(path, flags ?? "r", mode);
    openFiles.set(file, resolve(path));
    return file;
  };
  synchronous["closeSync"] = (file: number) => {
    // The end has closed it already.
    if (openFiles.delete(file)) fs.closeSync(file);
  };
  synchronous["fsync"] = callbackify((file: number) => {
    const path = openFiles.get(file)!;
    return inTurn(async () => noteFlush(path));
  });
  synchronous["promises"] = promised;

  const nodeRequire = createRequire(resolve("package.json"));
  return {
    steps,
    require(name) {
      if (/^(node:)?fs\/promises$/.test(name)) return promised;
      return /^(node:)?fs$/.test(name) ? synchronous : nodeRequire(name);
    },
  };
}

/** A bundled program, ready to be started afresh on one disk after another: each start has its own module state. */
export function loadProgram<Exports>(file: string): (disk: MortalDisk) => Exports {
  const run = compileFunction(fs.readFileSync(file, "utf8"), ["require", "module", "exports"], {
    filename: file,
  });
  return (disk) => {
    const module = { exports: {} };
    run(disk.require, module, module.exports);
    return module.exports as Exports;
  };
}

/** Only a synchronous call can meet it; it cannot be made to wait forever. */
class TheEnd extends Error {
  override message = "the process is dead; this error exists in tests only";
}

/** A plain "r+" changes nothing by itself. */
function changesFile(flags: string | number | undefined): boolean {
  if (typeof flags === "number") return (flags & (fs.constants.O_CREAT | fs.constants.O_TRUNC)) !== 0;
  return flags !== undefined && /[wa]/.test(flags);
}
