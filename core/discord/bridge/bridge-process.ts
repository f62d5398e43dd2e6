/** Starts the bridge program, with nothing of our environment but what any program needs. */
import { spawn } from "node:child_process";

import { ignoreFailure } from "../../../common/listeners.ts";
import type { Environment } from "../../base/public-config.ts";

const DISCORD_LAUNCH_URL_FOR_BRIDGE = "halvek://discord/launch";
const LAST_WORDS_MS = 250;

const PASSTHROUGH_ENV = [
  "PATH",
  "SystemRoot",
  "SYSTEMROOT",
  "windir",
  "TEMP",
  "TMP",
  "TMPDIR",
  "HOME",
  "USERPROFILE",
  "APPDATA",
  "LOCALAPPDATA",
  "XDG_RUNTIME_DIR",
  "XDG_CONFIG_HOME",
  "DISPLAY",
  "WAYLAND_DISPLAY",
  "DBUS_SESSION_BUS_ADDRESS",
  "LANG",
  "LC_ALL",
];

export interface BridgeChild {
  /** False, and nothing is written, when the input is closed. */
  write(line: string): boolean;
  endInput(): void;
  kill(): void;
  onData(listener: (bytes: Uint8Array) => void): void;
  /** Called once; at once when the process has already ended. */
  onExit(listener: (code: number | null, signal: string | null) => void): void;
  onSpawnError(listener: () => void): void;
}

export interface LaunchFacts {
  readonly platform: string;
  readonly executablePath: string;
  /** What the runtime must be given to start Tavro; null when the executable is all. */
  readonly appPath: string | null;
}

/** Discord runs it when somebody presses Join while Tavro is closed. */
function discordLaunchCommand({ platform, executablePath, appPath }: LaunchFacts): string {
  if (platform === "darwin") return DISCORD_LAUNCH_URL_FOR_BRIDGE;
  const paths = appPath === null ? [executablePath] : [executablePath, appPath];
  return [...paths.map((path) => `"${path.replaceAll('"', "")}"`), DISCORD_LAUNCH_URL_FOR_BRIDGE].join(" ");
}

export function discordBridgeEnvironment(env: Environment, launch: LaunchFacts, pid: number): Environment {
  return {
    ...Object.fromEntries(
      PASSTHROUGH_ENV.filter((name) => env[name] !== undefined).map((name) => [name, env[name]]),
    ),
    HALVEK_DISCORD_LAUNCH_COMMAND: discordLaunchCommand(launch),
    HALVEK_DISCORD_WINDOW_PID: String(pid),
  };
}

export function spawnBridgeProcess(executablePath: string, env: Environment): BridgeChild {
  const child = spawn(executablePath, [], { env, stdio: "pipe", shell: false, windowsHide: true });
  child.stderr.resume();
  // A closed pipe shows as a refused write, or as the exit.
  for (const pipe of [child.stdin, child.stdout, child.stderr]) pipe.on("error", ignoreFailure);
  child.on("error", ignoreFailure);
  // A program that hangs answers no politer signal.
  const kill = () => void child.kill("SIGKILL");

  // No timer outlives the core, and a hung program would go on holding the microphone. A sound one has left by then.
  const killWithCore = () => {
    Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, LAST_WORDS_MS);
    kill();
  };
  if (child.pid !== undefined) process.once("exit", killWithCore);
  child.once("exit", () => process.off("exit", killWithCore));

  return {
    kill,
    write(line) {
      if (child.stdin.destroyed || child.stdin.writableEnded) return false;
      child.stdin.write(line);
      return true;
    },
    endInput: () => void child.stdin.end(),
    onData: (listener) => void child.stdout.on("data", listener),
    onExit(listener) {
      if (child.exitCode !== null || child.signalCode !== null) listener(child.exitCode, child.signalCode);
      // A program that could not be started never exits; it only closes.
      else child.once(child.pid === undefined ? "close" : "exit", listener);
    },
    onSpawnError(listener) {
      if (child.pid === undefined) child.once("error", listener);
    },
  };
}
