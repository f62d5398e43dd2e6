// Lands an acceptance in a world without revision history. The caller holds the world's lock and the asset manifest's.

import { persistBuiltCrossFamilyIntentLocked } from "../../entries/cross-family/cross-family-landing.ts";
import { ENTRY_WORDS } from "../../entries/entry-intents.ts";
import type { FolderMap } from "../../formats/entry-file-format.ts";
import type { AcceptanceLanding } from "./acceptance-types.ts";
import { type AcceptanceInHand, landedEntries, prepareAcceptedWritesLocked } from "./accepted-writes.ts";

/** One landing: an entry is never written without the files that it refers to. */
export async function landCoupledAcceptanceLocked(
  acceptance: AcceptanceInHand,
  typeToFolder: FolderMap,
): Promise<AcceptanceLanding> {
  const writes = await prepareAcceptedWritesLocked(acceptance, typeToFolder);
  if (!writes.ok) return writes;
  const { intent, files } = writes;
  const outcome = await persistBuiltCrossFamilyIntentLocked(
    acceptance.worldRoot,
    async () => ({ ok: true, intent }),
    typeToFolder,
    files.length === 0 ? ENTRY_WORDS : undefined,
  );
  if (!outcome.ok) {
    const { status, error, touchedPaths } = outcome;
    return { ok: false, status, error, ...(touchedPaths && { touchedPaths }) };
  }
  const { status, results, notice } = outcome;
  return {
    ok: true,
    status,
    touchedPaths: results.map(({ relativePath }) => relativePath),
    ...landedEntries(acceptance.verified.plan.members, results),
    ...(files.length > 0 && { binaries: files }),
    ...(notice && { notice }),
  };
}
