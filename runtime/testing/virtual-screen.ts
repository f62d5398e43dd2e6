/** A screen of its own with a window manager, for tests of what only a real window shows. */
import { execFile, execFileSync, spawn } from "node:child_process";
import type { Readable } from "node:stream";
import { promisify } from "node:util";

const PROGRAMS = ["Xvfb", "openbox", "wmctrl", "xdotool"];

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
  stop(): void;
}

/** Sets `DISPLAY` for this process and those it starts. */
export async function startVirtualScreen(): Promise<VirtualScreen> {
  const server = spawn("Xvfb", ["-displayfd", "3", "-screen", "0", "1400x1000x24"], {
    stdio: ["ignore", "ignore", "ignore", "pipe"],
  });
  const display = await new Promise<string>((done) =>
    (server.stdio[3] as Readable).once("data", (text) => done(`:${String(text).trim()}`)),
  );
  process.env["DISPLAY"] = display;
  const manager = spawn("openbox", { stdio: "ignore" });
  const run = async (program: string, ...args: string[]) => (await promisify(execFile)(program, args)).stdout;
  return {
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
        await new Promise((done) => setTimeout(done, 50));
      }
    },
    untilPainted: async () => {
      for (let last = ""; ;) {
        await new Promise((done) => setTimeout(done, 150));
        const geometry = await run("xdotool", "getactivewindow", "getwindowgeometry");
        if (geometry === last) return;
        last = geometry;
      }
    },
    stop: () => {
      manager.kill();
      server.kill();
    },
  };
}
