/** What the page asks about the pictures and attachments of the open world. */
import { access } from "node:fs/promises";

import { bridgeMembers } from "../../common/bridge/members.ts";
import type { Desktop } from "../../runtime/index.ts";
import { loadAssetManifest } from "../entries/asset-manifest.ts";
import { readEntryFile, readEntryFileBytes, resolveInsideRoot } from "../entries/world-file-access.ts";
import { requireDoverodizRoot } from "../shell/world-helpers.ts";
import { isFilledText } from "./argument-checks.ts";
import type { BridgeRegistry } from "./registry.ts";

export interface AssetChannelServices {
  system: Pick<Desktop["system"], "openFile">;
}

export function registerAssetChannels(registry: BridgeRegistry, { system }: AssetChannelServices): void {
  const members = bridgeMembers;

  registry.handle(members.assetManifestLoad, () => loadAssetManifest(requireDoverodizRoot()));

  registry.handle(members.readAttachmentText, (relativePath) =>
    readEntryFile(requireDoverodizRoot(), pathFrom(relativePath)),
  );
  registry.handle(members.readAttachmentBytes, (relativePath) =>
    readEntryFileBytes(requireDoverodizRoot(), pathFrom(relativePath)),
  );

  registry.handle(members.openAssetFile, async (relativePath) => {
    const root = requireDoverodizRoot();
    if (!isFilledText(relativePath)) return { error: "No file path was given." };
    let file: string;
    try {
      file = resolveInsideRoot(root, relativePath);
    } catch (error) {
      console.warn("[devadidov] an asset outside the world was not opened:", error);
      return { error: "That file is not inside this world folder." };
    }
    try {
      await access(file);
    } catch {
      return { error: "That file is no longer where Tavro left it." };
    }
    const problem = await system.openFile(file);
    if (problem === "") return { opened: true };
    console.warn(`[devadidov] an asset was not opened: ${problem}`);
    return { error: "Your computer could not open that file." };
  });
}

function pathFrom(relativePath: unknown): string {
  if (!isFilledText(relativePath)) throw new Error("No file path was given.");
  return relativePath;
}
