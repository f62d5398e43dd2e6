import { join } from "node:path";

import { PACK_EXTENSION } from "../../common/packs/vocabulary.ts";

/** Where the publishing checks leave the archive that a publish sends. `packId` must be a slug. */
export function preparedArchivePath(dataFolder: string, packId: string): string {
  return join(dataFolder, "pack-publish", `${packId}.${PACK_EXTENSION}`);
}
