// Brings a world that already has its entry types up to this version of the application: built-in types it
// lacks, the `kind` field of assets, and the wording of the type once called Artifact.
//
// These are the system's own writes, made outside the world lock. Each pass therefore holds a system-writer
// permit from its first look to its last write, and asks the guard before its first byte. A marker is written
// after everything its pass wrote, so that a pass cut short runs again.

import path from "node:path";

import { freeEntryFolder } from "../../common/new-ids.ts";
import type { Schema } from "../../common/schemas.ts";
import { messageOf } from "../../common/unknown-values.ts";
import { persistenceRouteOf, readLineageActivation } from "../disk/lineage-fence.ts";
import { withSystemWriteSlot } from "../disk/system-write-quiesce.ts";
import { systemWriteAllowed } from "../disk/system-writers.ts";
import type { SystemWriterId } from "../disk/system-writers.ts";
import { signalIdentityFilesWritten } from "../disk/identity-write-signal.ts";
import {
  ASSET_KIND_FIELD_MARKER_FILENAME,
  ITEM_LABEL_MARKER_FILENAME,
  ITEM_WORDING_SCHEMA_IDS,
  SCHEMAS_FOLDER_NAME,
} from "../formats/entry-types/built-in-schemas.ts";
import { resolveActiveTemplate } from "../formats/entry-types/game-system-config.ts";
import type { ReadFileIfPresent } from "../formats/entry-types/game-system-config.ts";
import { diskIo, selfHealedRoots } from "./migration-io.ts";
import type { MigrationIo } from "./migration-io.ts";
import {
  canonicalSchemaText,
  isShippedSchemaVersion,
  shippedSchemaAddress,
} from "../formats/entry-types/retired-shipped-versions.ts";
import { parseSchemaYaml } from "../formats/entry-types/schema-format.ts";
import {
  dirExistsAndNonEmpty,
  holdsEntriesOfOptionalType,
  listSchemasFromDisk,
  prepareSchemaBytes,
  prepareSelfHealedSchemaBytes,
} from "../formats/entry-types/schema-store.ts";
import type { TemplateSchemaSet } from "../formats/entry-types/system-templates.ts";

/** The fields whose names change with the type they point at. */
export const ITEM_LABEL_FIELD_IDS: readonly string[] = [
  "notable_artifacts",
  "artifacts_present",
  "artifacts",
];

export interface MissingSchema {
  id: string;
  filename: string;
  schema: Schema;
}

export function warnOfPass(message: string): void {
  console.warn(`[ensureSchemasMigrated] ${message}`);
}

/** A pass sees the files it has itself written, also when it writes to no disk. */
export function readerThrough(io: MigrationIo): ReadFileIfPresent {
  return async (file) => ((await io.fileExists(file)) ? io.readFile(file) : null);
}

/** The built-in types no file of the world declares, whatever the files are called. Writes nothing. */
export async function missingBundledSchemas(root: string): Promise<MissingSchema[]> {
  const active = await resolveActiveTemplate(root);
  if (!active.ok) {
    warnOfPass(`self-heal skipped: ${active.detail}`);
    return [];
  }
  const present = await listSchemasFromDisk(root);
  const declared = new Set(present.map((schema) => schema.id));
  const folders = present.map((schema) => schema.folder);
  const missing: MissingSchema[] = [];
  for (const definition of active.set.schemas) {
    const { id, filename, yaml, generalPurpose } = definition;
    if (declared.has(id)) continue;
    if (!generalPurpose && !(await holdsEntriesOfOptionalType(root, definition, active.set.schemas)))
      continue;
    const schema = parseSchemaYaml(yaml);
    // The person may have given its folder to a type of their own before this one was built in.
    const folder = freeEntryFolder(schema.folder, folders);
    folders.push(folder);
    missing.push({ id, filename, schema: { ...schema, folder } });
  }
  return missing;
}

/** Answers the ids written. */
export function selfHealMissingBundledSchemas(
  root: string,
  schemasDir: string,
  io: MigrationIo,
): Promise<string[]> {
  return withSystemWriteSlot(root, async () => {
    const missing = await missingBundledSchemas(root);
    if (missing.length === 0) return [];
    const decision = await systemWriteAllowed(root, "schemas:self-heal");
    if (!decision.allowed) {
      const restored = await restoreTypesInUse(root, schemasDir, io);
      const others = missing.flatMap(({ id }) => (restored.includes(id) ? [] : id));
      if (others.length > 0) {
        const ids = others.join(", ");
        warnOfPass(`bundled schema(s) ${ids} are missing and were not re-seeded: ${decision.reason}`);
      }
      return restored;
    }

    const written = await writeMissingSchemas(schemasDir, missing, io);
    if (written.length > 0) signalUnlessDryRun(io, root, "missing bundled schemas were self-healed");
    return written;
  });
}

/**
 * A world with a history gets no new types. But without its type no entry is shown at all, so those come back whose file
 * another program has removed. Answers their ids.
 */
export async function restoreTypesInUse(
  root: string,
  schemasDir: string,
  io: MigrationIo,
): Promise<string[]> {
  if (persistenceRouteOf(await readLineageActivation(root)).route !== "tracked") return [];
  const inUse: MissingSchema[] = [];
  for (const one of await missingBundledSchemas(root)) {
    if (await dirExistsAndNonEmpty(path.join(root, one.schema.folder))) inUse.push(one);
  }
  const written = await writeMissingSchemas(schemasDir, inUse, io);
  if (written.length > 0) signalUnlessDryRun(io, root, "bundled schemas that are in use were restored");
  return written;
}

/** Answers the ids written. */
export async function writeMissingSchemas(
  schemasDir: string,
  missing: readonly MissingSchema[],
  io: MigrationIo = diskIo,
): Promise<string[]> {
  const written: string[] = [];
  if (missing.length > 0) await io.mkdir(schemasDir);
  for (const { id, filename, schema } of missing) {
    const file = path.join(schemasDir, filename);
    if (await io.fileExists(file)) {
      warnOfPass(`bundled schema ${id} was not re-seeded: ${filename} holds another entry type`);
      continue;
    }
    await io.writeFile(file, prepareSelfHealedSchemaBytes(schema));
    written.push(id);
  }
  return written;
}

interface OneTimePass {
  marker: string;
  writer: SystemWriterId;
  /** In the log. */
  name: string;
}

/** A pass over the world's types that writes its marker itself, once nothing is left to do. Answers whether any changed. */
function runOnce(
  schemasDir: string,
  io: MigrationIo,
  { marker: markerName, writer, name }: OneTimePass,
  knownSet: TemplateSchemaSet | undefined,
  run: (set: TemplateSchemaSet, marker: string, root: string) => Promise<boolean>,
): Promise<boolean> {
  const root = path.dirname(schemasDir);
  return withSystemWriteSlot(root, async () => {
    const marker = path.join(schemasDir, markerName);
    if (await io.fileExists(marker)) return false;
    const decision = await systemWriteAllowed(root, writer);
    if (!decision.allowed) {
      warnOfPass(decision.reason);
      return false;
    }
    const set = knownSet ?? (await activeSet(root, io, name));
    return set ? run(set, marker, root) : false;
  });
}

/** Adds the `kind` field to the world's assets, once. Answers whether it did. */
export function selfHealAssetKindField(
  schemasDir: string,
  io: MigrationIo,
  knownSet?: TemplateSchemaSet,
): Promise<boolean> {
  const pass: OneTimePass = {
    marker: ASSET_KIND_FIELD_MARKER_FILENAME,
    writer: "schemas:asset-kind-backfill",
    name: 'asset "kind" backfill',
  };
  return runOnce(schemasDir, io, pass, knownSet, async (set, marker, root) => {
    const definition = set.schemas.find((schema) => schema.id === "asset");
    const kindField =
      definition && parseSchemaYaml(definition.yaml).fields.find((field) => field.id === "kind");
    if (!definition || !kindField) return false;

    const file = path.join(schemasDir, definition.filename);
    let text: string;
    try {
      text = await io.readFile(file);
    } catch {
      // A world without the type has nothing to add the field to.
      await writeAssetKindMarker(marker, io);
      return false;
    }
    let schema: Schema;
    try {
      schema = parseSchemaYaml(text);
    } catch (error) {
      warnOfPass(`asset.yaml did not parse; the "kind" field was not added: ${messageOf(error)}`);
      return false;
    }
    if (schema.fields.some((field) => field.id === "kind")) {
      await writeAssetKindMarker(marker, io);
      return false;
    }
    let updated: string;
    try {
      updated = prepareSchemaBytes({ ...schema, fields: [...schema.fields, kindField] }, text);
    } catch (error) {
      // The file holds content of a newer version that could not be kept.
      warnOfPass(`the "kind" field was not added to asset.yaml: ${messageOf(error)}`);
      return false;
    }
    await io.writeFile(file, updated);
    signalUnlessDryRun(io, root, "the asset kind field was backfilled");
    await writeAssetKindMarker(marker, io);
    return true;
  });
}

/** Never fails: without its marker the pass runs again and finds nothing to do. */
export async function writeAssetKindMarker(markerPath: string, io: MigrationIo): Promise<void> {
  await writeMarker(markerPath, io, 'Asset "kind" field backfill', "asset-kind");
}

/** Gives unedited files of the five affected types their present wording, once. Answers whether any changed. */
export function selfHealItemLabels(
  schemasDir: string,
  io: MigrationIo,
  knownSet?: TemplateSchemaSet,
): Promise<boolean> {
  const pass: OneTimePass = {
    marker: ITEM_LABEL_MARKER_FILENAME,
    writer: "schemas:item-label-backfill",
    name: "Item label update",
  };
  return runOnce(schemasDir, io, pass, knownSet, async (set, marker, root) => {
    let changedAny = false;
    for (const id of ITEM_WORDING_SCHEMA_IDS) {
      const definition = set.schemas.find((schema) => schema.id === id);
      const file = definition && path.join(schemasDir, definition.filename);
      if (!file || !(await io.fileExists(file))) continue;
      let updated: string | null;
      try {
        updated = withCurrentWording(await io.readFile(file), id, set, parseSchemaYaml(definition.yaml));
      } catch (error) {
        warnOfPass(
          `${definition.filename} did not read; its Item wording was left as it is: ${messageOf(error)}`,
        );
        continue;
      }
      if (updated === null) continue;
      await io.writeFile(file, updated);
      changedAny = true;
    }
    if (changedAny) signalUnlessDryRun(io, root, "the Item wording was brought up to date");
    // Written even when files were skipped: turning history on waits for this marker.
    await writeMarker(marker, io, "Item wording update", "Item wording");
    return changedAny;
  });
}

/** The file's new text, or null when it is to stay: it was edited, or it has the words already. */
function withCurrentWording(
  text: string,
  id: string,
  set: TemplateSchemaSet,
  current: Schema,
): string | null {
  const schema = parseSchemaYaml(text);
  if (schema.id !== id || !isShippedSchemaVersion(shippedSchemaAddress(set, id), schema)) return null;
  const updated: Schema = {
    ...schema,
    ...(id === "artifact" && {
      name: current.name,
      ...(current.plural_name !== undefined && { plural_name: current.plural_name }),
    }),
    fields: schema.fields.map((field) => {
      if (!ITEM_LABEL_FIELD_IDS.includes(field.id)) return field;
      const name = current.fields.find((candidate) => candidate.id === field.id)?.name;
      return name === undefined ? field : { ...field, name };
    }),
  };
  if (canonicalSchemaText(updated) === canonicalSchemaText(schema)) return null;
  return prepareSchemaBytes(updated, text);
}

export function backfillAssetKindField(root: string): Promise<boolean> {
  return selfHealAssetKindField(path.join(root, SCHEMAS_FOLDER_NAME), diskIo);
}

export function backfillItemLabels(root: string): Promise<boolean> {
  return selfHealItemLabels(path.join(root, SCHEMAS_FOLDER_NAME), diskIo);
}

/** For whoever changed the world's types under a pass that counts them as healed. */
export function forgetSchemaSelfHeal(root: string): void {
  selfHealedRoots.delete(root);
}

async function activeSet(root: string, io: MigrationIo, pass: string): Promise<TemplateSchemaSet | null> {
  const active = await resolveActiveTemplate(root, readerThrough(io));
  if (active.ok) return active.set;
  warnOfPass(`${pass} skipped: ${active.detail}`);
  return null;
}

async function writeMarker(marker: string, io: MigrationIo, pass: string, shortName: string): Promise<void> {
  try {
    await io.writeFile(marker, `# ${pass} applied at ${new Date().toISOString()}\n`);
  } catch (error) {
    warnOfPass(`could not write the ${shortName} marker: ${messageOf(error)}`);
  }
}

/** The passes write outside the shared landing, so the identity index must be told. */
function signalUnlessDryRun(io: MigrationIo, root: string, reason: string): void {
  if (!io.dryRun) signalIdentityFilesWritten(root, reason);
}
