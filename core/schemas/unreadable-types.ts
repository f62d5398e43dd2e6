// An entry type that cannot be read keeps its whole world shut, for without it no entry could be told from a stray file.
// A person may go on without such files. Each stays beside the others under a name that no longer counts, and the next
// pass over the world's types gives the built-in ones back.

import { rm } from "node:fs/promises";
import path from "node:path";

import type { SetAside } from "../../common/world.ts";
import { keepUnreadableAside } from "../base/state-files.ts";
import { persistenceRouteOf, readLineageActivation } from "../disk/lineage-fence.ts";
import { signalIdentityFilesWritten } from "../disk/identity-write-signal.ts";
import { repairProblemLocked } from "../disk/recovery-records.ts";
import { isNoFileOfWorld, readEntryFile, resolveInsideRoot } from "../disk/world-file-access.ts";
import { withWorldTransaction } from "../disk/world-transaction.ts";
import { SCHEMAS_FOLDER_NAME } from "../formats/entry-types/built-in-schemas.ts";
import { parseIfSchema } from "../formats/entry-types/schema-format.ts";
import { listSchemaFiles } from "../formats/entry-types/schema-store.ts";
import { forgetSchemaSelfHeal, missingBundledSchemas, writeMissingSchemas } from "./schema-self-heal.ts";

/** World-relative. A file that the disk does not give out is not among them: it may be whole. */
export async function listUnreadableTypes(root: string): Promise<string[]> {
  const unreadable: string[] = [];
  for (const file of (await listSchemaFiles(root)).toSorted()) {
    try {
      const text = await readEntryFile(root, file);
      if (text !== null && !parseIfSchema(text)) unreadable.push(file);
    } catch (error) {
      if (isNoFileOfWorld(error)) unreadable.push(file);
    }
  }
  return unreadable;
}

export function setUnreadableTypesAside(root: string): Promise<SetAside> {
  return withWorldTransaction(root, async () => {
    const problem = await repairProblemLocked(root);
    if (problem !== null) return { ok: false, reason: problem };
    const keptFiles: string[] = [];
    for (const file of await listUnreadableTypes(root)) {
      const place = resolveInsideRoot(root, file, { lastName: "not-followed" });
      const kept = await keepUnreadableAside(place);
      if (kept === null) continue;
      await rm(place, { force: true });
      keptFiles.push(`${SCHEMAS_FOLDER_NAME}/${path.basename(kept)}`);
    }
    // In a world with a history that pass brings back only what is in use, and here the person was promised them all.
    if (persistenceRouteOf(await readLineageActivation(root)).route === "tracked") {
      await writeMissingSchemas(
        resolveInsideRoot(root, SCHEMAS_FOLDER_NAME),
        await missingBundledSchemas(root),
      );
    }
    forgetSchemaSelfHeal(root);
    signalIdentityFilesWritten(root, "unreadable entry types were set aside");
    return { ok: true, keptFiles };
  });
}
