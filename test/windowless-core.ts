/**
 * The real core in a process of its own, without a browser. A test asks it through the very bridge that the page has.
 * Each start has fresh module state and its own environment, and neither fake clocks nor a test's DOM reach it.
 */
import { fork } from "node:child_process";

import type { Devadidov } from "../common/bridge/devadidov.ts";
import type { PagePort } from "../common/page-port.ts";
import { type PageScope, publishBridge } from "../ui/bridge/bridge-script.ts";
import type { DesktopCall, FromCore, ToCore } from "./windowless/protocol.ts";
import { windowlessProgram } from "./windowless/shared-build.ts";

export interface WindowlessOptions {
  /** From `worldOnDisk`, for instance; the caller removes it. */
  readonly dataFolder: string;
  /** Development switches, or the `env` of the stand-ins. */
  readonly env?: Readonly<Record<string, string>> | undefined;
}

export interface WindowlessCore extends AsyncDisposable {
  readonly bridge: Devadidov;
  /** Those that the core answers or listens to once it has started. */
  readonly channels: readonly string[];
  /** What the core has asked of the person or the system so far. */
  readonly calls: readonly DesktopCall[];
  /** The paths for the next picker, or the button of the next message box. Unprepared, the person gives up. */
  readonly choose: (...choice: string[]) => void;
  /** As when the person drops a file or folder on the window. The page may name it from then on. */
  readonly drop: (path: string) => void;
  /** As when the person opens a `halvek://` link. */
  readonly openLink: (url: string) => void;
  /** Everything the core has printed so far. */
  readonly output: () => string;
  /** For the message of a test that waits in vain: what the core still owes the page, and what it has printed. */
  readonly describe: () => string;
  readonly isRunning: () => boolean;
  /** Ends the core at once, as a power cut would. What the page still waits for is never answered. */
  readonly kill: () => Promise<void>;
}

export async function startWindowlessCore({ dataFolder, env }: WindowlessOptions): Promise<WindowlessCore> {
  const program = await windowlessProgram();
  const child = fork(program, [`--user-data-dir=${dataFolder}`], {
    env: { ...process.env, HALVEK_DISABLE_EULA_GATE: "1", ...env },
    execArgv: [],
    serialization: "advanced",
    silent: true,
  });
  let printed = "";
  for (const stream of [child.stdout, child.stderr]) stream?.on("data", (text) => (printed += String(text)));
  const ended = new Promise((done) => child.once("exit", done));
  child.once("exit", (code) => {
    // Whatever the page still asked is never answered, and the test only sees that nothing happens.
    if (code !== 0 && !child.killed) console.error(`The core ended by itself. It printed:\n${printed}`);
  });
  const tell = (message: ToCore) => {
    if (child.connected) child.send(message, () => undefined);
  };

  const calls: DesktopCall[] = [];
  const asked = new Map<
    number,
    { channel: string; answer: (value: unknown) => void; fail: (error: Error) => void }
  >();
  let lastId = 0;
  const takeAsked = (id: number) => {
    const question = asked.get(id);
    asked.delete(id);
    return question;
  };
  const listeners = new Set<{ channel: string; listener: (payload: unknown) => void }>();
  const { facts, channels } = await new Promise<Extract<FromCore, { kind: "ready" }>>((ready, failed) => {
    void ended.then(() => failed(new Error(`The core did not start. It printed:\n${printed}`)));
    child.on("message", (message: FromCore) => {
      if (message.kind === "ready") ready(message);
      else if (message.kind === "call") calls.push(message.call);
      else if (message.kind === "answer") takeAsked(message.id)?.answer(message.value);
      else if (message.kind === "error") takeAsked(message.id)?.fail(new Error(message.message));
      else if (message.kind === "failure") console.error("The core goes on after a failure:", message.stack);
      else
        for (const { channel, listener } of Array.from(listeners))
          if (channel === message.channel) listener(message.payload);
    });
  });

  const port: PagePort = {
    facts,
    invoke: (channel, args) =>
      new Promise((answer, fail) => {
        const id = ++lastId;
        asked.set(id, { channel, answer, fail });
        tell({ kind: "request", id, channel, args });
      }),
    send: (channel, args) => tell({ kind: "send", channel, args }),
    on(channel, listener) {
      const heard = { channel, listener };
      listeners.add(heard);
      return () => void listeners.delete(heard);
    },
    pathOfFile: (file) => (file as { path?: string }).path ?? "",
  };
  const scope: PageScope & { devadidov?: Devadidov } = {};
  publishBridge(port, scope);

  const kill = async () => {
    child.kill("SIGKILL");
    await ended;
  };
  return {
    bridge: scope.devadidov as Devadidov,
    channels,
    calls,
    choose: (...choice) => tell({ kind: "choose", choice }),
    drop: (path) => tell({ kind: "drop", path }),
    openLink: (url) => tell({ kind: "link", url }),
    output: () => printed,
    describe: () =>
      [
        child.connected ? "The core runs." : "The core has ended.",
        `Not answered: ${Array.from(asked.values(), ({ channel }) => channel).join(", ") || "nothing"}.`,
        `Printed:\n${printed}`,
      ].join(" "),
    isRunning: () => child.connected,
    kill,
    [Symbol.asyncDispose]: kill,
  };
}
