import { afterEach, expect, test, vi } from "vitest";

import { setActiveWorld } from "../world/world-lease.ts";
import { requireWorldRoot, worldDeletionContext } from "./world-helpers.ts";

afterEach(() => {
  vi.unstubAllEnvs();
  vi.restoreAllMocks();
  setActiveWorld(null);
});

function contextOf(trashed: string[]) {
  return worldDeletionContext({
    computer: {
      dataFolder: "/data/Halvek",
      appFolder: "/app",
      resourcesFolder: "",
      // Covers the three ways a lookup can end: a path, undefined, and a throw.
      folder(which) {
        if (which === "music") throw new Error("no such folder");
        return which === "home" || which === "desktop" ? `/home/ann/${which}` : undefined;
      },
    },
    settings: {
      save: async () => {
        // The file must name no world, so the lease has let go before it is written.
        expect(requireWorldRoot).toThrow("no doverodiz folder is configured");
      },
    },
    moveToTrash: async (path) => void trashed.push(path),
    readLocalAccountId: async () => "account",
    listRecentFolders: async () => [{ path: "/worlds/b" }, { path: "/worlds/a" }],
  });
}

test("a deletion is told the open world, this computer's own folders and how to close the world", async () => {
  vi.spyOn(console, "log").mockImplementation(() => undefined);
  setActiveWorld("/worlds/a");
  const trashed: string[] = [];
  const context = contextOf(trashed);
  expect(context.currentWorld).toBe("/worlds/a");
  // Twelve lookups leave four paths. The one that throws, the undefined ones and the empty
  // resources folder drop out, and the rest keep their order.
  expect(context.protectedPaths).toEqual(["/home/ann/home", "/data/Halvek", "/home/ann/desktop", "/app"]);
  expect(await context.deletion.knownWorldRoots()).toEqual(["/worlds/b", "/worlds/a"]);
  await context.trashItem?.("/worlds/a");
  expect(trashed).toEqual(["/worlds/a"]);
  // This also runs the expectation inside save, which would reject here if the lease were still
  // held.
  await context.closeWorld();
  expect(requireWorldRoot).toThrow("no doverodiz folder is configured");
});

test("a development run can be a computer without a trash", () => {
  vi.stubEnv("DEVADIDOV_TEST_OS_TRASH", "unavailable");
  // The key has to be absent altogether, not present with an undefined value.
  expect(contextOf([])).not.toHaveProperty("trashItem");
});
