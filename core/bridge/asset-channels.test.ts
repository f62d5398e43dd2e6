import { mkdtemp, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import path from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";

import { bridgeMembers } from "../../common/bridge/members.ts";
import { setActiveWorld } from "../world/world-lease.ts";
import { registerAssetChannels } from "./asset-channels.ts";
import { createTestBridge } from "./registry-testing.ts";

let folder: string;
beforeEach(async () => {
  folder = await mkdtemp(path.join(tmpdir(), "asset-channels-"));
  setActiveWorld(folder);
  vi.spyOn(console, "warn").mockImplementation(() => undefined);
});
afterEach(async () => {
  setActiveWorld(null);
  vi.restoreAllMocks();
  await rm(folder, { recursive: true, force: true });
});

test("opens only files of the open world, and says why it did not", async () => {
  await writeFile(path.join(folder, "tide.pdf"), "");
  await writeFile(path.join(folder, "odd.pdf"), "");
  const opened: string[] = [];
  const { registry, ask } = createTestBridge();
  registerAssetChannels(registry, {
    system: {
      openFile: async (file) => {
        opened.push(file);
        return file.endsWith("odd.pdf") ? "no program" : "";
      },
    },
  });
  const open = (relativePath: unknown) => ask(bridgeMembers.openAssetFile, relativePath);

  expect(await open("tide.pdf")).toEqual({ opened: true });
  expect(await open("odd.pdf")).toEqual({ error: "Your computer could not open that file." });
  expect(await open("gone.pdf")).toEqual({ error: "That file is no longer where Tavro left it." });
  expect(await open("../other.pdf")).toEqual({ error: "That file is not inside this world folder." });
  expect(await open("")).toEqual({ error: "No file path was given." });
  expect(opened).toEqual([path.join(folder, "tide.pdf"), path.join(folder, "odd.pdf")]);
});
