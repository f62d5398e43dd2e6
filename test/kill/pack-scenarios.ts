import { mkdir, readdir, rm } from "node:fs/promises";
import { join } from "node:path";

import type { PackUpdatePreview } from "../../common/packs/update.ts";
import { recoverInterruptedTransactions } from "../../core/disk/landing-recovery.ts";
import { installPackFromCache } from "../../core/packs/install/install.ts";
import { uninstallPack } from "../../core/packs/install/uninstall.ts";
import { applyPackUpdate } from "../../core/packs/update/update-apply.ts";
import { previewPackRollback, previewPackUpdate } from "../../core/packs/update/update-preview.ts";
import { ensureSchemasMigrated } from "../../core/schemas/schema-migration.ts";
import { buildPack, packEntry, putInCache, TEST_PACK } from "../packs/build-pack.ts";
import type { KillScenario } from "./kill-at-every-step.ts";

/** The second changes an entry and adds one, so going back moves that one to the Bin. Every file multiplies the tries. */
const first = { "characters/ada.md": packEntry("ada", "One"), "images/a.png": "A picture" };
const second = {
  ...first,
  "characters/ada.md": packEntry("ada", "Two"),
  "characters/bo.md": packEntry("bo"),
};
const VERSIONS = { "1.0.0": first, "2.0.0": second };

type Step = (root: string, dataFolder: string) => Promise<{ kind: string }>;

const install: Step = (root, dataFolder) =>
  installPackFromCache(root, TEST_PACK, "1.0.0", "skip-all", { dataFolder });
const uninstall: Step = (root, dataFolder) => uninstallPack(root, TEST_PACK, { dataFolder, dryRun: false });
const update = applying((root, dataFolder) =>
  previewPackUpdate(root, { packUid: TEST_PACK, version: "2.0.0", dataFolder }),
);
const rollBack = applying((root, dataFolder) => previewPackRollback(root, TEST_PACK, dataFolder));

function applying(preview: (root: string, dataFolder: string) => Promise<PackUpdatePreview>): Step {
  return async (root, dataFolder) => {
    const answer = await preview(root, dataFolder);
    if (answer.kind !== "plan") return answer;
    return applyPackUpdate(root, answer.plan, { entries: {}, images: {} }, { dataFolder });
  };
}

/** A safety copy is made before the save and is no part of it, so it belongs to neither state and is taken away. */
async function take(step: Step, folder: string): Promise<void> {
  const root = join(folder, "world");
  const outcome = await step(root, join(folder, "data"));
  if (!["installed", "updated", "uninstalled"].includes(outcome.kind))
    throw new Error(JSON.stringify(outcome));
  for (const name of await readdir(root)) {
    if (name.startsWith("_pack-")) await rm(join(root, name), { recursive: true });
  }
}

function scenario(before: readonly Step[], step: Step): KillScenario {
  return {
    async prepare(folder) {
      await mkdir(join(folder, "world"));
      await ensureSchemasMigrated(join(folder, "world"));
      for (const [version, files] of Object.entries(VERSIONS)) {
        await putInCache(
          join(folder, "data"),
          TEST_PACK,
          version,
          await buildPack(files, { pack_version: version }),
        );
      }
      for (const earlier of before) await take(earlier, folder);
    },
    operate: (folder) => take(step, folder),
    recover: (folder) => recoverInterruptedTransactions(join(folder, "world")),
  };
}

export const installPack = scenario([], install);
export const updatePack = scenario([install], update);
export const rollBackPack = scenario([install, update], rollBack);
export const removePack = scenario([install], uninstall);
