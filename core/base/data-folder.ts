/**
 * Which folder holds the application's own data. The internal name keys that folder and the system's secure storage, so
 * it never changes; what a person reads is the product's name.
 */
import { existsSync } from "node:fs";
import { join } from "node:path";

export const PRODUCT_NAME = "Tavro";
export const INTERNAL_APP_NAME = "Halvek";
export const DATA_FOLDER_NAME = "Halvek";
const LEGACY_LINUX_FOLDER_NAME = "halvek";

/** Its presence marks a data folder in use. */
export const SETTINGS_FILE = "halvek-settings.json";

export interface DataFolderFacts {
  platform: string;
  currentFolder: string;
  /** The system's folder for the data of all applications. */
  applicationDataFolder: string;
  givenOnCommandLine: boolean;
  fileExists(path: string): boolean;
}

/** The folder that must become the data folder, or null when the current one is right. */
export function keptUserDataFolder(facts: DataFolderFacts): string | null {
  if (facts.givenOnCommandLine) return null;
  const holdsSettings = (folder: string) => facts.fileExists(join(folder, SETTINGS_FILE));
  const usual = join(facts.applicationDataFolder, DATA_FOLDER_NAME);
  const legacy = join(facts.applicationDataFolder, LEGACY_LINUX_FOLDER_NAME);
  const keepsLegacy = facts.platform === "linux" && !holdsSettings(usual) && holdsSettings(legacy);
  const wanted = keepsLegacy ? legacy : usual;
  return wanted === facts.currentFolder ? null : wanted;
}

/** What the runtime must let us ask and set. */
export interface DataFolderHost {
  readonly platform: string;
  readonly dataFolder: string;
  readonly dataFolderGivenOnCommandLine: boolean;
  folder(which: "application-data"): string | undefined;
  setName(name: string): void;
  setDataFolder(folder: string): void;
}

/** Runs once, before anything reads or writes the data folder. */
export function settleDataFolder(host: DataFolderHost): void {
  // The macOS and Linux keyrings file the stored sign-in under this name. Windows keys it to the user.
  if (host.platform !== "win32") host.setName(INTERNAL_APP_NAME);
  const applicationDataFolder = host.folder("application-data");
  if (applicationDataFolder === undefined) return;
  const kept = keptUserDataFolder({
    platform: host.platform,
    currentFolder: host.dataFolder,
    applicationDataFolder,
    givenOnCommandLine: host.dataFolderGivenOnCommandLine,
    fileExists: existsSync,
  });
  if (kept !== null) host.setDataFolder(kept);
}
