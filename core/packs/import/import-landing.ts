/** Lands a pack in a world as one save: entries, pictures, relationships and support files, all of them or none. */
import type { CrossFamilyRefusal } from "../../../common/cross-family.ts";
import {
  type PackImportEntryResult,
  type PackImportResult,
  type RelationshipImportSummary,
  WHOLE_ARCHIVE,
} from "../../../common/packs/import.ts";
import { messageOf } from "../../../common/unknown-values.ts";
import { persistBuiltCrossFamilyIntent } from "../../entries/cross-family/cross-family-landing.ts";
import { listSchemasFromDisk } from "../../formats/entry-types/schema-store.ts";
import type { CrossFamilyOutcome } from "../../saving/cross-family-types.ts";
import { ensureSchemasMigrated } from "../../schemas/schema-migration.ts";
import { loadArchive, type LoadedArchive } from "../format/archive.ts";
import { edgePath } from "../landing/incoming-edges.ts";
import { versionedPaths } from "../landing/pack-members.ts";
import { followedBy, isLeftUnfinished } from "../landing/refused-landing.ts";
import { landAfterItsTypes } from "../landing/types-ahead.ts";
import {
  decidePackImportLocked,
  type PackImportDecision,
  type PackImportRequest,
} from "./import-decision.ts";

/** The world's entry types, after it was given its first ones. Never call it while holding the world's lock. */
export async function migratedSchemas(root: string) {
  await ensureSchemasMigrated(root);
  return listSchemasFromDisk(root);
}

/** Takes the world's locks itself. There is no decision when the save was refused before one could be made. */
export async function landPackImport(
  root: string,
  archive: LoadedArchive,
  request: PackImportRequest,
): Promise<{ outcome: CrossFamilyOutcome; decision: PackImportDecision | null }> {
  let decision: PackImportDecision | null = null;
  const outcome = await landAfterItsTypes(root, archive, () =>
    persistBuiltCrossFamilyIntent(
      root,
      async () => {
        try {
          decision = await decidePackImportLocked(root, archive, request);
          return { ok: true, intent: decision.intent };
        } catch (error) {
          return { ok: false, status: "unpreparable", error: messageOf(error) };
        }
      },
      archive.folders.typeToFolder,
    ),
  );
  return { outcome, decision };
}

/** The import of a file that the person chose. The world keeps no record of it, so it cannot be updated or uninstalled. */
export async function commitPackImport(
  root: string,
  archivePath: string,
  request: Omit<PackImportRequest, "install">,
): Promise<PackImportResult> {
  const archive = await loadArchive(archivePath, await migratedSchemas(root), root);
  const nothing = {
    ok: false,
    images_copied: 0,
    images_failed: [],
    relationships: noRelationships(),
    staged: [],
  };
  if (!archive.ok) return { ...nothing, manifest: {}, entries: failedRows([], archive.message) };

  const { manifest } = archive;
  const { outcome, decision } = await landPackImport(root, archive, request);
  const error = outcome.ok ? "" : await failureSentence(root, outcome);
  if (!decision) {
    const rows = archive.entries.map(
      ({ entry_id, entry_type }) => ({ entry_id, entry_type, status: "written" }) as const,
    );
    const entries = failedRows(rows, error);
    return { ...nothing, manifest, entries, images_failed: archive.image_paths };
  }

  const { entries, imagePaths, edges } = decision;
  const relationships = {
    ...noRelationships(),
    already_present: edges.alreadyPresent,
    dropped: edges.dropped,
  };
  if (outcome.ok) {
    const created_paths = edges.toAdd.map(({ id }) => edgePath(id));
    return {
      ok: true,
      manifest,
      entries,
      images_copied: imagePaths.length,
      images_failed: [],
      relationships: { ...relationships, written: created_paths.length, created_paths },
      staged: versionedPaths(outcome.results),
    };
  }
  return {
    ...nothing,
    manifest,
    entries: failedRows(entries, error),
    images_failed: imagePaths,
    relationships: { ...relationships, failed: edges.toAdd.length },
  };
}

async function failureSentence(root: string, refusal: CrossFamilyRefusal): Promise<string> {
  const { status, error } = refusal;
  if (await isLeftUnfinished(root, refusal)) return error;
  const reason =
    status === "target-exists" || status === "editor-stale"
      ? `a destination this import chose was occupied by something else before it could be written (${error}), so nothing was overwritten`
      : error;
  return followedBy(reason, "Nothing from this pack was written.");
}

/** What was to be written has failed. When no entry was, a row for the whole archive says why. */
function failedRows(rows: readonly PackImportEntryResult[], error: string): PackImportEntryResult[] {
  const isWritten = ({ status }: PackImportEntryResult) => status === "written" || status === "renamed";
  const failed = (entry_id: string, entry_type: string) =>
    ({ entry_id, entry_type, status: "failed", error }) as const;
  if (!rows.some(isWritten)) return [...rows, failed(WHOLE_ARCHIVE, WHOLE_ARCHIVE)];
  return rows.map((row) => (isWritten(row) ? failed(row.entry_id, row.entry_type) : row));
}

function noRelationships(): RelationshipImportSummary {
  return { written: 0, already_present: 0, dropped: 0, failed: 0, created_paths: [] };
}
