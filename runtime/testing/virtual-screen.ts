/**
 * A screen with a window manager, one for each process of the tests: on a shared one, windows take the focus from each
 * other, and the pointer moves between a press and its release.
 */
import { execFile, execFileSync, spawn } from "node:child_process";
import { mkdtemp, open, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { Readable } from "node:stream";
import { setTimeout as wait } from "node:timers/promises";
import { promisify } from "node:util";

const PROGRAMS = ["Xvfb", "openbox", "wmctrl", "xdotool", "setpriv"];
/** Larger than any window of the tests, so that there is a corner for the pointer. */
const [WIDTH, HEIGHT] = [1920, 1200];

export function hasVirtualScreen(): boolean {
  try {
    execFileSync("which", PROGRAMS);
    return true;
  } catch {
    return false;
  }
}

export interface VirtualScreen {
  /** Presses keys one after the other, in the window that has the focus. */
  press(...keys: string[]): Promise<unknown>;
  /** Clicks at a place inside the window with this title. */
  rightClick(title: string, place: { x: number; y: number }): Promise<void>;
  /** Presses the close button of the window with this title. */
  closeWindow(title: string): Promise<unknown>;
  /** Resolves when a window with this title is there and has the focus. */
  untilFocused(title: string): Promise<void>;
  /** Resolves when the focused window has found its place and size, as it does once it is painted. */
  untilPainted(): Promise<void>;
  /** Moves the pointer to where no window is: there it hides nothing, and meets nothing that the driver's is to press. */
  parkPointer(): Promise<unknown>;
  /** How many dots of this colour, such as `0xff00ff`, can be seen. */
  count(colour: number): Promise<number>;
}

let started: Promise<VirtualScreen> | undefined;

/** The screen of this process, which ends with it. `DISPLAY` names it for all that is started from now on. */
export const startVirtualScreen = (): Promise<VirtualScreen> => (started ??= start());

/** Undefined where nobody has started one: then no window may be seen, for it would open before somebody's eyes. */
export const ownScreen = (): Promise<VirtualScreen> | undefined => started;

async function start(): Promise<VirtualScreen> {
  const folder = await mkdtemp(join(tmpdir(), "tavro-screen-"));
  // A worker that is killed could not end its screen itself.
  const command = ["--pdeathsig", "TERM", "Xvfb", "-noreset", "-displayfd", "3", "-fbdir", folder];
  const server = spawn("setpriv", [...command, "-screen", "0", `${WIDTH}x${HEIGHT}x24`], {
    stdio: ["ignore", "ignore", "ignore", "pipe"],
  });
  const numbers = server.stdio[3] as Readable;
  const display = await new Promise<string>((done, fail) => {
    let line = "";
    numbers.on("data", (text) => {
      line += String(text);
      // The line's end comes by itself, and a server that cannot write it ends.
      if (line.endsWith("\n")) done(`:${line.trim()}`);
    });
    server.once("exit", () => fail(new Error("The virtual screen did not start.")));
  });
  process.env["DISPLAY"] = display;
  numbers.destroy();
  server.unref();
  const run = async (program: string, ...args: string[]) => (await promisify(execFile)(program, args)).stdout;
  const parkPointer = () => run("xdotool", "mousemove", `${WIDTH - 1}`, `${HEIGHT - 1}`);
  await parkPointer();
  spawn("openbox", { stdio: "ignore" }).unref();
  // It names its display before it makes this file, and answers programs after.
  const dots = await open(join(folder, "Xvfb_screen0"));
  await rm(folder, { recursive: true });
  return {
    parkPointer,
    press: (...keys) => run("xdotool", "key", "--delay", "60", ...keys),
    rightClick: async (title, { x, y }) => {
      const [id = ""] = (await run("xdotool", "search", "--name", `^${title}$`)).split("\n");
      await run("xdotool", "mousemove", "--window", id, `${x}`, `${y}`, "click", "3");
    },
    closeWindow: (title) => run("wmctrl", "-F", "-c", title),
    untilFocused: async (title) => {
      for (;;) {
        const focused = await run("xdotool", "getactivewindow", "getwindowname").catch(() => "");
        if (focused.trim() === title) return;
        await wait(50);
      }
    },
    untilPainted: async () => {
      for (let last = ""; ;) {
        await wait(150);
        const geometry = await run("xdotool", "getactivewindow", "getwindowgeometry");
        if (geometry === last) return;
        last = geometry;
      }
    },
    count: async (colour) => {
      const picture = new Uint32Array(WIDTH * HEIGHT);
      const { size } = await dots.stat();
      // They stand at the end of the file. The first byte of each means nothing.
      await dots.read(picture, 0, picture.byteLength, size - picture.byteLength);
      return picture.reduce((found, dot) => ((dot & 0xffffff) === colour ? found + 1 : found), 0);
    },
  };
}
