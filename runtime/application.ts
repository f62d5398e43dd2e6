import { spawn } from "node:child_process";
import { resolve } from "node:path";

import type { Application, ApplicationEvents, Platform, SystemFolder } from "./application-types.ts";
import type { DesktopOptions } from "./desktop-types.ts";
import { cancellable, EventHub } from "./events.ts";
import { lockInstance } from "./single-instance.ts";
import { systemFolder } from "./system-folders.ts";

/** What the application needs of the rest of the runtime to end well. */
export interface QuitSurroundings {
  /** Asks every main window to close; false when one stays. */
  closeWindows(): boolean;
  /** Ends the browser and all that was started for it. */
  stop(): Promise<void>;
  browserVersion(): string;
  start(): Promise<void>;
}

export class DesktopApplication extends EventHub<ApplicationEvents> implements Application {
  readonly installed: boolean;
  readonly launcher: string | undefined;
  readonly version: string;
  readonly locale: string;
  readonly platform: Platform;
  readonly processor = process.arch;
  readonly runtimeName = "Chromium";
  readonly appFolder: string;
  readonly resourcesFolder: string;
  readonly argv: readonly string[];
  name: string;
  isQuitting = false;
  relaunchesOnExit = false;
  private readonly env: Readonly<Record<string, string | undefined>>;
  private readonly endProcess: (code: number) => void;
  private readonly surroundings: QuitSurroundings;
  private readonly givenDataFolder: string | undefined;
  private chosenDataFolder: string | undefined;
  private lock: { release(): void } | undefined;
  private lockAsked = false;
  /** No window will come any more. Whoever starts the application now waits until this process has ended. */
  private isEnding = false;
  private ready: Promise<void> | undefined;
  /** Came before anybody listened. */
  private readonly early: ApplicationEvents["second-instance"][] = [];

  constructor(options: DesktopOptions, surroundings: QuitSurroundings) {
    super();
    this.surroundings = surroundings;
    this.installed = options.installed;
    this.version = options.version;
    this.platform = options.platform ?? (process.platform as Platform);
    this.appFolder = options.appFolder;
    this.resourcesFolder = options.resourcesFolder;
    this.argv = options.argv ?? process.argv;
    this.env = options.env ?? process.env;
    this.launcher = (this.installed && this.env["TAVRO_LAUNCHER"]) || undefined;
    this.name = options.name;
    // The other formats know it too, but load their data first, which every start would wait for.
    this.locale = new Intl.PluralRules().resolvedOptions().locale;
    this.endProcess = options.endProcess ?? ((code) => this.endRealProcess(code));
    const given = switchValue(this.argv, "--user-data-dir");
    this.givenDataFolder = given === undefined ? undefined : resolve(given);
  }

  get runtimeVersion(): string {
    return this.surroundings.browserVersion();
  }

  get dataFolderGivenOnCommandLine(): boolean {
    return this.givenDataFolder !== undefined;
  }

  get dataFolder(): string {
    const usual = () => resolve(systemFolder("application-data", this.platform, this.env) ?? ".", this.name);
    return this.givenDataFolder ?? this.chosenDataFolder ?? usual();
  }

  setDataFolder(folder: string): void {
    if (this.lockAsked) throw new Error("The data folder is in use already.");
    this.chosenDataFolder = folder;
  }

  setName(name: string): void {
    this.name = name;
  }

  folder(which: SystemFolder): string | undefined {
    return systemFolder(which, this.platform, this.env);
  }

  override on<Name extends keyof ApplicationEvents>(
    name: Name,
    listener: (event: ApplicationEvents[Name]) => void,
  ): () => void {
    const undo = super.on(name, listener);
    if (name === "second-instance")
      for (const event of this.early.splice(0)) this.emit("second-instance", event);
    return undo;
  }

  async requestSingleInstanceLock(): Promise<boolean> {
    if (this.lock) return true;
    this.lockAsked = true;
    const own = { argv: this.argv, workingFolder: process.cwd() };
    const release = await lockInstance(this.dataFolder, this.platform, own, (second) => {
      if (this.isEnding) return false;
      if (this.hasListeners("second-instance")) this.emit("second-instance", second);
      else this.early.push(second);
      return true;
    });
    if (release) this.lock = { release };
    return release !== undefined;
  }

  whenReady(): Promise<void> {
    this.ready ??= this.surroundings.start();
    return this.ready;
  }

  quit(): void {
    if (this.isQuitting) return;
    this.isQuitting = true;
    // Whoever asks may still be setting up what the quit will meet.
    setImmediate(() => void this.runQuit());
  }

  exit(code: number): void {
    this.isQuitting = true;
    void this.end(code);
  }

  setRelaunchOnExit(wanted: boolean): void {
    this.relaunchesOnExit = wanted;
  }

  /** The last main window is gone. */
  allWindowsClosed(): void {
    if (this.isQuitting) return;
    if (this.hasListeners("all-windows-closed")) this.emit("all-windows-closed", {});
    else this.quit();
    this.isEnding = this.isQuitting;
  }

  private async runQuit(): Promise<void> {
    const goesOn = this.asks("before-quit") && this.surroundings.closeWindows() && this.asks("will-quit");
    if (goesOn) await this.end(0);
    else this.isQuitting = false;
  }

  private asks(stage: "before-quit" | "will-quit"): boolean {
    const event = cancellable();
    this.emit(stage, event);
    return !event.defaultPrevented;
  }

  private async end(code: number): Promise<void> {
    this.isEnding = true;
    await this.surroundings.stop().catch((error: unknown) => {
      console.error("[runtime] the browser did not end well:", error);
    });
    this.lock?.release();
    this.lock = undefined;
    this.endProcess(code);
  }

  private endRealProcess(code: number): void {
    // Behind all others who wait for the exit: one of them may install a new version, and that is the one to start.
    process.once("exit", () => this.relaunchesOnExit && this.startAgain());
    process.exit(code);
  }

  /** With the same data folder, and without the link that this start may have come by. */
  private startAgain(): void {
    const [program = process.execPath, ...args] = this.launcher ? [this.launcher] : this.argv.slice(0, 2);
    if (this.givenDataFolder) args.push(`--user-data-dir=${this.givenDataFolder}`);
    spawn(program, args, { detached: true, stdio: "ignore" }).unref();
  }
}

/** The value of a switch, given as `--name=value` or `--name value`. */
export function switchValue(argv: readonly string[], name: string): string | undefined {
  const place = argv.findLastIndex((argument) => argument === name || argument.startsWith(`${name}=`));
  if (place < 0) return undefined;
  const argument = argv[place] ?? "";
  return argument === name ? argv[place + 1] : argument.slice(name.length + 1);
}
