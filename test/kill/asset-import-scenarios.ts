import { createHash } from "node:crypto";
import { mkdir, readFile, writeFile } from "node:fs/promises";
import { join } from "node:path";

import { persistAssetImport } from "../../core/entries/assets/asset-import.ts";
import { prepareAssetManifestBytes } from "../../core/formats/asset-manifest.ts";
import { recoverInterruptedTransactions } from "../../core/disk/landing-recovery.ts";
import type { KillScenario } from "./kill-at-every-step.ts";

const picture = Buffer.from([0x89, 0x50, 0x4e, 0x47, 0xff, 0xfe, 0x00]);
/** As if a folder of the person's lay inside the world: the harness looks at one folder. */
const chosenFile = "downloads/harbour.png";

/** A picture comes in that was registered once and went missing, so an old row moves to it; its entry is new. */
export const bringPictureBack: KillScenario = {
  async prepare(folder) {
    await mkdir(join(folder, "downloads"));
    await writeFile(join(folder, chosenFile), picture);
    const record = {
      asset_uid: "3f0c8c1e-5d0b-4a0a-9d53-0f6f4f1f6a10",
      sha256: createHash("sha256").update(picture).digest("hex"),
      path: "images/assets/lost.png",
      kind: "image",
      imported_at: "2024-01-01T00:00:00.000Z",
    } as const;
    const manifest = prepareAssetManifestBytes(null, [{ op: "add", record }]);
    if (!manifest.ok) throw new Error(manifest.reason);
    await mkdir(join(folder, "_world"));
    await writeFile(join(folder, "_world/asset-manifest.yaml"), manifest.bytes);
  },
  async operate(folder) {
    const result = await persistAssetImport(
      folder,
      {
        lane: "image",
        sourcePath: join(folder, chosenFile),
        destSubfolder: "assets",
        entry: { type: "asset", idBase: "harbour", avoidIds: [], frontmatter: { name: "Harbour" }, body: "" },
      },
      { asset: "assets" },
    );
    if (!result.ok) throw new Error(result.error);
  },
  recover: recoverInterruptedTransactions,
  alwaysHolds: async (folder) => (await readFile(join(folder, chosenFile))).equals(picture),
};
