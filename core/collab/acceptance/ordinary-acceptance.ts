// Lands an acceptance in a world without revision history. The caller holds the world's lock and the asset manifest's.

import { persistBuiltCrossFamilyIntentLocked } from "../../entries/cross-family/cross-family-landing.ts";
import { describePersistenceFailure, planEntryIntentLocked } from "../../entries/entry-intents.ts";
import { persistEntryMutationLocked } from "../../entries/ordinary-entry-save.ts";
import type { FolderMap } from "../../formats/entry-file-format.ts";
import { type AcceptanceLanding, refusal } from "./acceptance-types.ts";
import {
  type AcceptanceInHand,
  type AcceptedWrites,
  landedEntries,
  prepareAcceptedWritesLocked,
} from "./accepted-writes.ts";

export async function landCoupledAcceptanceLocked(
  acceptance: AcceptanceInHand,
  typeToFolder: FolderMap,
): Promise<AcceptanceLanding> {
  const writes = await prepareAcceptedWritesLocked(acceptance, typeToFolder);
  if (!writes.ok) return writes;
  const land = writes.files.length === 0 ? landEntries : landWithFiles;
  return land(acceptance, writes, typeToFolder);
}

async function landEntries(
  { worldRoot, verified }: AcceptanceInHand,
  { intent, entries }: AcceptedWrites,
  typeToFolder: FolderMap,
): Promise<AcceptanceLanding> {
  const members = entries.map(({ type, id, frontmatter, body, expected, derivation }) => {
    return { type, id, frontmatter, body, expectedByteHash: expected, derivation };
  });
  const plan = await planEntryIntentLocked(worldRoot, { ...intent, members }, typeToFolder);
  const outcome = await persistEntryMutationLocked(worldRoot, plan);
  if (outcome.status !== "saved" && outcome.status !== "saved-cleanup-pending") {
    return {
      ...refusal(outcome.status, describePersistenceFailure(outcome)),
      ...(outcome.status === "interrupted-recoverable" && { touchedPaths: [...outcome.touchedPaths] }),
    };
  }
  const { notice } = outcome;
  const results = outcome.results.map((result) => ({ ...result, token: result.byteHash }));
  return {
    ok: true,
    status: outcome.status,
    touchedPaths: [...outcome.touchedPaths],
    ...landedEntries(verified.plan.members, results),
    ...(notice && { notice }),
  };
}

/** One landing: an entry is never written without the files that it refers to. */
async function landWithFiles(
  { worldRoot, verified }: AcceptanceInHand,
  { intent, files }: AcceptedWrites,
  typeToFolder: FolderMap,
): Promise<AcceptanceLanding> {
  const outcome = await persistBuiltCrossFamilyIntentLocked(
    worldRoot,
    async () => ({ ok: true, intent }),
    typeToFolder,
  );
  if (!outcome.ok) return refusal(outcome.status, outcome.error);
  const { status, results, notice } = outcome;
  return {
    ok: true,
    status,
    touchedPaths: results.map(({ relativePath }) => relativePath),
    ...landedEntries(verified.plan.members, results),
    binaries: files,
    ...(notice && { notice }),
  };
}
