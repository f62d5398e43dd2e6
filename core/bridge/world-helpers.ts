/** What stands between the channel handlers and the open world. Nothing in here comes from the page. */
import type { SystemFolder } from "../../runtime/index.ts";
import { activeWorldRoot, requireActiveWorldRoot, setActiveWorld } from "../world/world-lease.ts";
import { testSwitch } from "../base/development-switches.ts";
import type { SettingsStore } from "../shell/settings.ts";
import type { WorldDeletionContext } from "../world/removal/deletion-context.ts";

/** The open world's root at this moment. Throws when none is open; handlers let that reach the page. */
export function requireWorldRoot(): string {
  return requireActiveWorldRoot();
}

/**
 * Closes the open world, and answers once the settings say so too: the next launch must not reopen a world that was just
 * removed or deleted.
 */
export async function closeActiveWorldInMain(settings: Pick<SettingsStore, "save">): Promise<void> {
  setActiveWorld(null);
  await settings.save();
  console.log("[devadidov] doverodiz closed");
}

/** The folders of this computer and of the application, as the runtime knows them. */
export interface ComputerFolders {
  readonly dataFolder: string;
  readonly appFolder: string;
  readonly resourcesFolder: string;
  folder(which: SystemFolder): string | undefined;
}

/** Folders that no world operation may delete or take for a world. */
export function worldDeleteProtectedPaths(computer: ComputerFolders): string[] {
  const folder = (which: SystemFolder) => () => computer.folder(which);
  return [
    folder("home"),
    folder("temp"),
    folder("application-data"),
    () => computer.dataFolder,
    folder("desktop"),
    folder("documents"),
    folder("downloads"),
    folder("music"),
    folder("pictures"),
    folder("videos"),
    () => computer.appFolder,
    () => computer.resourcesFolder,
  ]
    .map(pathOrNothing)
    .filter((path) => path !== "");
}

function pathOrNothing(lookUp: () => string | undefined): string {
  try {
    return lookUp() ?? "";
  } catch {
    // This computer has no such folder.
    return "";
  }
}

export interface WorldDeletionServices {
  computer: ComputerFolders;
  settings: Pick<SettingsStore, "save">;
  moveToTrash: (path: string) => Promise<void>;
  readLocalAccountId: () => Promise<string | null>;
  listRecentFolders: () => Promise<readonly { path: string }[]>;
}

/** Built anew for every request. */
export function worldDeletionContext(services: WorldDeletionServices): WorldDeletionContext {
  const { computer, settings, moveToTrash, readLocalAccountId, listRecentFolders } = services;
  const hasTrash = testSwitch("DEVADIDOV_TEST_OS_TRASH") !== "unavailable";
  return {
    // Asked each time: a deletion waits for running saves, and meanwhile another world may be opened.
    get currentWorld() {
      return activeWorldRoot();
    },
    protectedPaths: worldDeleteProtectedPaths(computer),
    ...(hasTrash && { trashItem: moveToTrash }),
    deletion: {
      userDataDir: computer.dataFolder,
      localAccountId: readLocalAccountId,
      knownWorldRoots: async () => (await listRecentFolders()).map(({ path }) => path),
    },
    closeWorld: () => closeActiveWorldInMain(settings),
  };
}
