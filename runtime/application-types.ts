import type { Audible, Cancellable } from "./events.ts";

export type Platform = "win32" | "darwin" | "linux";

/** Folders of the system. Each of the personal ones may be missing on a given machine. */
export type SystemFolder =
  | "application-data"
  | "home"
  | "temp"
  | "desktop"
  | "documents"
  | "downloads"
  | "music"
  | "pictures"
  | "videos";

export interface ApplicationEvents {
  /**
   * Another start of the application found this one running and handed over its command line. Those that came early
   * wait for the first listener.
   */
  "second-instance": { readonly argv: readonly string[]; readonly workingFolder: string };
  /**
   * The last main window is gone, and nobody is quitting. Without a listener the application quits, on macOS too: the
   * place in the dock is the browser's, so nobody could come back to an application without a window.
   */
  "all-windows-closed": Record<string, never>;
  /** First stage of a quit. A prevented quit leaves everything as it was. */
  "before-quit": Cancellable;
  /** Second stage: all windows are closed. A prevented one waits until `quit()` is asked again. */
  "will-quit": Cancellable;
}

export interface Application extends Audible<ApplicationEvents> {
  /** True for an installed build, false for a run from source. */
  readonly installed: boolean;
  /** What starts an installed build, whichever version it is by then. The running program is only this version. */
  readonly launcher: string | undefined;
  readonly version: string;
  /** The language of the system, such as "en-GB". */
  readonly locale: string;
  readonly platform: Platform;
  /** The kind of processor, such as "x64". */
  readonly processor: string;
  readonly runtimeName: string;
  /** The version of the browser, or empty text before the first window was asked for. */
  readonly runtimeVersion: string;
  /** The folder that holds the application's own code (the project folder in a run from source). */
  readonly appFolder: string;
  /** The folder of what is shipped beside the code. */
  readonly resourcesFolder: string;
  readonly argv: readonly string[];

  /** A quit is under way, and nobody has prevented it so far. */
  readonly isQuitting: boolean;

  /** The name that keys the data folder's default place and the secure storage. */
  readonly name: string;
  setName(name: string): void;

  /** Where the application keeps its own data. `--user-data-dir` wins over every other choice. */
  readonly dataFolder: string;
  readonly dataFolderGivenOnCommandLine: boolean;
  /** Only before the lock is asked for; later it throws, for things already lie in the old place. */
  setDataFolder(folder: string): void;
  /** Absent when this machine has no such folder. */
  folder(which: SystemFolder): string | undefined;

  /**
   * True when this process is the only one on its data folder. Otherwise its command line has been
   * handed to the one that is, and this process should quit.
   */
  requestSingleInstanceLock(): Promise<boolean>;
  /** Resolves once the runtime can open windows. Assets and channels are best registered before. */
  whenReady(): Promise<void>;

  /**
   * Asks for the ordinary quit: before-quit, the windows close, will-quit, exit. Returns at once.
   * Asking again while a quit is under way changes nothing; after a cancelled one it starts anew.
   */
  quit(): void;
  /** Ends the process now, without asking anybody. */
  exit(code: number): void;
  /** Whether the application is started again once this process has ended. */
  setRelaunchOnExit(wanted: boolean): void;
  readonly relaunchesOnExit: boolean;
}
