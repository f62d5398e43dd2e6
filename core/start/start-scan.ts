/** What happens between the channels and the first window: the settings are read, and the remembered world is opened. */
import { readdir, stat } from "node:fs/promises";
import { resolve } from "node:path";

import { listMarkdownFiles } from "../disk/markdown-files.ts";
import type { OperatorRestoreResult } from "../history/recovery-switches.ts";
import type { RecentFolders } from "../world/recent-folders.ts";
import { activeWorldRoot, setActiveWorld } from "../world/world-lease.ts";
import type { FirstScreen } from "../shell/first-screen.ts";
import type { SettingsStore } from "../shell/settings.ts";
import { listSchemaFolders } from "../formats/entry-types/schema-store.ts";
import { lookAheadAtOccupancy } from "../world/occupancy/occupancy-index.ts";

export type RestoreTool = (root: string) => Promise<OperatorRestoreResult>;

/** In the order in which they run, whatever their order on the command line. */
const RECOVERY_SWITCHES = [
  {
    flag: "--restore-pre-stage32-schemas",
    moved: "_schemas/",
    missing: "_schemas/ folder",
    next: "schemas:listAll IPC will re-run the migration from bundled defaults",
  },
  {
    flag: "--restore-pre-stage6-2a-calendars",
    moved: "marker",
    missing: "marker",
    next: "calendars:list IPC will re-run the bundled-default migration",
  },
  {
    flag: "--restore-pre-stage7-2a-relationship-types",
    moved: "relationships/",
    missing: "relationships/ folder",
    next: "relationship-types:list IPC will re-run the bundled-default migration",
  },
  {
    flag: "--restore-pre-master-store-registry",
    moved: "_packs/",
    missing: "_packs/ folder",
    next: "pack-registry:list IPC will re-run the registry migration",
  },
] as const;

export type RecoveryFlag = (typeof RECOVERY_SWITCHES)[number]["flag"];

export interface StartScanServices {
  /** The folder of the world that was open last. */
  readonly remembered: string | null;
  readonly recentFolders: Pick<RecentFolders, "addRecentFolder" | "listRecentFolders">;
  readonly firstScreen: Pick<FirstScreen, "mayOpen">;
  readonly argv: readonly string[];
  readonly restoreTools: Partial<Record<RecoveryFlag, RestoreTool>>;
}

/** Answers the folder of the world that was open last. */
export async function readSettingsAtStart(
  settings: Pick<SettingsStore, "migrateLegacyThemeSettings" | "readSettings" | "hydrateSettings">,
): Promise<string | null> {
  await settings.migrateLegacyThemeSettings();
  const stored = await settings.readSettings();
  settings.hydrateSettings(stored);
  return stored.doverodizPath;
}

export async function logInitialScan(services: StartScanServices): Promise<void> {
  const { remembered, recentFolders, firstScreen } = services;
  const bootWorld = remembered === null ? null : await worldIsThere(remembered, recentFolders);
  if (remembered !== null && bootWorld === null) {
    // The file keeps the path: an unplugged drive may be back at the next start.
    console.log(`[devadidov] configured doverodiz folder is missing (${remembered}); prompting for a folder`);
  }
  const isWanted = bootWorld !== null && (await firstScreen.mayOpen(bootWorld));
  setActiveWorld(isWanted ? bootWorld : null);

  const root = activeWorldRoot();
  if (root === null) {
    console.log("[devadidov] no doverodiz folder configured yet; user will be prompted on first launch");
    return;
  }
  // Nobody looks at the list before there is a window, and the window need not wait for two flushes of the disk.
  recentFolders
    .addRecentFolder(root)
    .catch((error: unknown) => console.warn("[devadidov] could not seed recent folder:", error));
  await runRecoverySwitches(root, services);
  console.log(`[devadidov] doverodiz path: ${root}`);
}

/** By then the page has read the world, and shows it. */
const LISTED_AFTER_MS = 10_000;

/**
 * For the time in which the browser starts: reads who holds which identity, which the opening asks first, and prints the
 * world's files once nobody waits any more. Writes nothing, and never fails.
 */
export async function lookAheadAtWorld(): Promise<void> {
  const root = activeWorldRoot();
  if (root === null) return;
  try {
    const types = await listSchemaFolders(root);
    const folderToType = Object.fromEntries(types.map(({ folder, id }) => [folder, id]));
    // A world without types is about to get them, and would be read again then.
    if (types.length > 0) await lookAheadAtOccupancy(root, folderToType);
  } catch {
    // The opening meets the same, and tells the person.
  }
  setTimeout(() => void printEntryFiles(root), LISTED_AFTER_MS).unref();
}

/**
 * Where a drive was connected, its folder can stay behind, empty. A world that was open before holds something, and what
 * was written in its place now would be out of sight once the drive is back.
 */
async function worldIsThere(
  remembered: string,
  { listRecentFolders }: Pick<RecentFolders, "listRecentFolders">,
): Promise<string | null> {
  const folder = await folderIsThere(remembered);
  const names = folder === null ? null : await readdir(folder).catch(() => null);
  if (names?.length !== 0) return folder;
  const wasOpen = (await listRecentFolders()).some((known) => known.path === resolve(remembered));
  return wasOpen ? null : folder;
}

/** The path itself when a folder is there, and null when anything else is, or when that cannot be told. */
export async function folderIsThere(candidate: string): Promise<string | null> {
  try {
    return (await stat(candidate)).isDirectory() ? candidate : null;
  } catch {
    return null;
  }
}

async function runRecoverySwitches(
  root: string,
  { argv, restoreTools }: Pick<StartScanServices, "argv" | "restoreTools">,
): Promise<void> {
  for (const { flag, moved, missing, next } of RECOVERY_SWITCHES) {
    if (!argv.includes(flag)) continue;
    try {
      const restore = restoreTools[flag];
      if (!restore) throw new Error("this build has no such tool; nothing was moved");
      const { applied, backupPath, refused } = await restore(root);
      if (refused !== undefined) console.error(`[devadidov] ${refused}`);
      else if (applied) {
        console.warn(`[devadidov] ${flag}: renamed ${moved} to ${backupPath}`);
        console.warn(`[devadidov] next ${next}`);
      } else console.log(`[devadidov] ${flag}: no ${missing} present, nothing to restore`);
    } catch (error) {
      // The person still needs a window, most of all now.
      console.error(`[devadidov] ${flag} failed:`, error);
    }
  }
}

async function printEntryFiles(root: string): Promise<void> {
  try {
    const files = await listMarkdownFiles(root);
    const lines = files.map((file) => `  - ${file}`);
    console.log([`[devadidov] found ${files.length} markdown file(s):`, ...lines].join("\n"));
  } catch (error) {
    console.error("[devadidov] failed to scan doverodiz folder:", error);
  }
}
