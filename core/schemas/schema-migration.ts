// Gives a world its own copy of its entry types before anything reads them.
//
// What a first fire writes, in this order, and what a crash leaves behind:
//   1. the entry types                 some types and no marker: the next pass writes all of them again.
//   2. for a template: pick lists, licence notice, and last the world's choice of game system. So a world that
//      names a template holds everything else the template gave it.
//   3. the marker                      the world is done; only the self-heal looks at it from now on.
// All of it is written outside the world lock, under a system-writer permit and after asking the guard.

import { readdir, rm, rmdir } from "node:fs/promises";
import path from "node:path";

import type { Schema, TemplateApplyRefusalReason, TemplateApplyResult } from "../../common/schemas.ts";
import { inWords } from "../../common/display-words.ts";
import { freeEntryFolder } from "../../common/new-ids.ts";
import { messageOf } from "../../common/unknown-values.ts";
import { isNotFound } from "../base/file-presence.ts";
import { entryByteHash } from "../disk/byte-token.ts";
import { tellSaveNotice } from "../base/save-notices.ts";
import { withSystemWriteSlot } from "../disk/system-write-quiesce.ts";
import { systemWriteAllowed } from "../disk/system-writers.ts";
import { signalIdentityFilesWritten } from "../disk/identity-write-signal.ts";
import { writeFileAtomically } from "../base/state-files.ts";
import { readPlainFile, readPlainText } from "../base/plain-files.ts";
import { ENUM_LISTS_FOLDER_NAME, prepareEnumListBytes } from "../formats/pick-list-format.ts";
import { MIGRATION_MARKER_FILENAME, SCHEMAS_FOLDER_NAME } from "../formats/entry-types/built-in-schemas.ts";
import {
  GAME_SYSTEM_CONFIG_DIRNAME,
  gameSystemConfigPath,
  resolveActiveTemplate,
  serialiseGameSystemConfig,
} from "../formats/entry-types/game-system-config.ts";
import { createOverlayIo, diskIo, isWriteForbidden, selfHealedRoots } from "./migration-io.ts";
import type { MigrationIo } from "./migration-io.ts";
import { getPersonalDefault, listPersonalDefaults } from "./personal-defaults.ts";
import {
  canonicalSchemaText,
  isShippedSchemaVersion,
  shippedSchemaAddress,
} from "../formats/entry-types/retired-shipped-versions.ts";
import { parseIfSchema, parseSchemaYaml } from "../formats/entry-types/schema-format.ts";
import {
  forgetSchemaSelfHeal,
  readerThrough,
  restoreTypesInUse,
  selfHealAssetKindField,
  selfHealItemLabels,
  selfHealMissingBundledSchemas,
  warnOfPass,
} from "./schema-self-heal.ts";
import {
  holdsEntriesOfOptionalType,
  isSchemaFileName,
  listSchemaFiles,
  serialiseAsNewWorldSchema,
} from "../formats/entry-types/schema-store.ts";
import {
  loadOfferedTemplate,
  resolveTemplateSchemaSet,
  TEMPLATE_ATTRIBUTION_FILENAME,
} from "../formats/entry-types/system-templates.ts";
import type { GameSystemTemplate, TemplateSchemaSet } from "../formats/entry-types/system-templates.ts";
import { readWorldSchemas } from "./world-type-changes.ts";
import type { WorldSchemaFiles } from "./world-type-changes.ts";
import { withoutCopies } from "../formats/one-file-folder.ts";
import { isWorldFolderThere, noteInhabitedWorld, resolveInsideRoot } from "../disk/world-file-access.ts";

export interface TemplateRefusal {
  reason: TemplateApplyRefusalReason;
  detail: string;
}

export interface SchemaMigrationResult {
  /** A first fire ran to its end, or a self-heal added at least one type. */
  applied: boolean;
  schemasWritten: string[];
  /** Types that are not for every world, written because the world holds entries of them. */
  nonGeneralDetected: string[];
  /** Only for a template apply that was refused. */
  applyRefusal?: TemplateRefusal;
  /** Only for a template apply that ran to its end. */
  applyWrites?: { enums: string[]; attribution: boolean };
}

export interface SchemaMigrationPlan {
  /** The world's types as they would be after the pass. */
  schemas: Schema[];
  /** Every file the pass would write, in the order of writing. */
  writes: string[];
  /** True when the pass would create the `_schemas` folder. */
  createsSchemasDir: boolean;
}

interface TemplateApply {
  template: GameSystemTemplate;
  /** The day to record, YYYY-MM-DD. */
  applied: string;
}

/** At most one pass for each world: a second one could read a file that the first is still writing. */
const inFlightMigrations = new Map<string, Promise<SchemaMigrationResult>>();

/** Joins the pass that runs for this world, or starts one. Never call it while holding the world lock. */
export function ensureSchemasMigrated(root: string): Promise<SchemaMigrationResult> {
  return inFlightMigrations.get(path.resolve(root)) ?? startPass(root, () => migrateWhereAllowed(root));
}

/** A world that may only be read is shown with the types that it has; without any it would seem to have no entries. */
async function migrateWhereAllowed(root: string): Promise<SchemaMigrationResult> {
  try {
    return await migrateOnce(root, diskIo);
  } catch (error) {
    if (!isWriteForbidden(error) || (await listSchemaFiles(root)).length === 0) throw error;
    warnOfPass(`the entry types stay as they are, as nothing may be written there: ${messageOf(error)}`);
    return notApplied();
  }
}

/** How many changes of its template each world is in the middle of. */
const healsHeldBack = new Map<string, number>();

/**
 * For work during which a world's types and its template disagree: a heal would bring back what the old template has.
 * The next pass after it looks at the disk again.
 */
export async function withoutSchemaSelfHeal<Result>(
  root: string,
  work: () => Promise<Result>,
): Promise<Result> {
  const key = path.resolve(root);
  healsHeldBack.set(key, (healsHeldBack.get(key) ?? 0) + 1);
  try {
    await inFlightMigrations.get(key)?.catch(() => undefined);
    return await work();
  } finally {
    const others = healsHeldBack.get(key)! - 1;
    if (others === 0) healsHeldBack.delete(key);
    else healsHeldBack.set(key, others);
    forgetSchemaSelfHeal(root);
  }
}

/** What a pass would do, without doing it. */
export async function planSchemaMigration(root: string): Promise<SchemaMigrationPlan> {
  await inFlightMigrations.get(path.resolve(root))?.catch(() => undefined);
  const overlay = createOverlayIo();
  await migrateOnce(root, overlay);

  const schemasDir = path.join(root, SCHEMAS_FOLDER_NAME);
  const writes = overlay.writtenPaths();
  const onDisk = await namesIn(schemasDir);
  const staged = writes
    .filter((file) => path.dirname(file) === schemasDir)
    .map((file) => path.basename(file));
  const read: { name: string; object: Schema }[] = [];
  for (const name of [...new Set([...(onDisk ?? []), ...staged])].toSorted()) {
    if (!isSchemaFileName(name)) continue;
    read.push({ name, object: parseSchemaYaml(await overlay.readFile(path.join(schemasDir, name))) });
  }
  return {
    schemas: withoutCopies(read).sort((a, b) => a.sort_order - b.sort_order),
    writes,
    createsSchemasDir: onDisk === null && overlay.createdFolders().includes(schemasDir),
  };
}

/**
 * Undoes what a pass wrote, for a caller that ran it under a backup and then refused its own work. Never
 * fails: whatever cannot be undone is still in that backup.
 */
export async function rollbackSchemaMigrationWrites(
  root: string,
  writtenRels: readonly string[],
  backupDir: string,
  preserved: ReadonlySet<string>,
  absentDirsDeepestFirst: readonly string[],
): Promise<void> {
  if (writtenRels.length === 0) return;
  for (const relativePath of writtenRels) {
    const file = path.join(root, relativePath);
    const undone = preserved.has(relativePath)
      ? readPlainFile(path.join(backupDir, relativePath)).then((content) =>
          writeFileAtomically(file, content),
        )
      : rm(file, { force: true });
    await undone.catch(() => undefined);
  }
  for (const folder of absentDirsDeepestFirst) {
    await rmdir(path.join(root, folder)).catch(() => undefined);
  }
  forgetSchemaSelfHeal(root);
}

/** Gives a world that holds none of the template's files its game system. It may create the world's folder. */
export async function applyTemplateToFreshWorld(
  root: string,
  templateId: string,
  options: { applied?: string } = {},
): Promise<TemplateApplyResult> {
  const loaded = await loadOfferedTemplate(templateId);
  if (!loaded.ok) return { status: "refused", reason: loaded.reason, detail: loaded.problems.join("; ") };
  const { template } = loaded;
  const applied = options.applied ?? new Date().toISOString().slice(0, "YYYY-MM-DD".length);

  const key = path.resolve(root);
  while (inFlightMigrations.has(key)) await inFlightMigrations.get(key)?.catch(() => undefined);
  const result = await startPass(root, () => migrateOnce(root, diskIo, { template, applied }));

  if (result.applyRefusal) return { status: "refused", ...result.applyRefusal };
  return {
    status: "applied",
    template: template.manifest.id,
    template_version: template.manifest.version,
    schemasWritten: result.schemasWritten,
    enumsWritten: result.applyWrites?.enums ?? [],
    attributionWritten: result.applyWrites?.attribution ?? false,
  };
}

/** Starts a pass and registers it in one step, so that no other can slip in between. */
function startPass(
  root: string,
  migrate: () => Promise<SchemaMigrationResult>,
): Promise<SchemaMigrationResult> {
  const key = path.resolve(root);
  const pass = migrate();
  inFlightMigrations.set(key, pass);
  const unregister = (): void => {
    inFlightMigrations.delete(key);
  };
  pass.then(unregister, unregister);
  return pass;
}

function migrateOnce(root: string, io: MigrationIo, apply?: TemplateApply): Promise<SchemaMigrationResult> {
  return withSystemWriteSlot(root, async () => {
    // A pass writes into these folders by their names; it ends here when one of them is a link out of the world.
    const folders = apply
      ? [SCHEMAS_FOLDER_NAME, ENUM_LISTS_FOLDER_NAME, GAME_SYSTEM_CONFIG_DIRNAME]
      : [SCHEMAS_FOLDER_NAME];
    for (const folder of folders) resolveInsideRoot(root, folder);
    const schemasDir = path.join(root, SCHEMAS_FOLDER_NAME);
    if (await io.fileExists(path.join(schemasDir, MIGRATION_MARKER_FILENAME))) {
      noteInhabitedWorld(root);
      if (apply) return refused({ reason: "not-fresh", detail: "this world already has its entry types" });
      return healOncePerStart(root, schemasDir, io);
    }
    // A world that was renamed or deleted while it was open must not come back as an empty one.
    if (!apply && !(await isWorldFolderThere(root))) {
      warnOfPass("no schemas were materialised: the world's folder is not there");
      return notApplied();
    }
    const decision = await systemWriteAllowed(root, "schemas:defaults-migration");
    if (!decision.allowed) {
      if (apply) return refused({ reason: "lineage-active", detail: decision.reason });
      warnOfPass(decision.reason);
      const schemasWritten = await restoreTypesInUse(root, schemasDir, io);
      return { applied: schemasWritten.length > 0, schemasWritten, nonGeneralDetected: [] };
    }
    return apply ? applyTemplate(root, schemasDir, io, apply) : firstFire(root, schemasDir, io);
  });
}

async function healOncePerStart(
  root: string,
  schemasDir: string,
  io: MigrationIo,
): Promise<SchemaMigrationResult> {
  if (selfHealedRoots.has(root) || healsHeldBack.has(path.resolve(root))) return notApplied();
  // Noted before it runs: a heal that fails would otherwise fail every request until the next start.
  if (!io.dryRun) selfHealedRoots.add(root);
  const schemasWritten = await selfHealMissingBundledSchemas(root, schemasDir, io);
  await selfHealAssetKindField(schemasDir, io);
  await selfHealItemLabels(schemasDir, io);
  return { applied: schemasWritten.length > 0, schemasWritten, nonGeneralDetected: [] };
}

async function firstFire(root: string, schemasDir: string, io: MigrationIo): Promise<SchemaMigrationResult> {
  const active = await resolveActiveTemplate(root, readerThrough(io));
  if (!active.ok) {
    warnOfPass(`no schemas were materialised: ${active.detail}`);
    return notApplied();
  }
  const types = await writeSchemaSet(root, schemasDir, io, active.set, await listPersonalDefaultsOrNone());
  await finish(root, schemasDir, io);
  return { applied: true, ...types };
}

async function applyTemplate(
  root: string,
  schemasDir: string,
  io: MigrationIo,
  { template, applied }: TemplateApply,
): Promise<SchemaMigrationResult> {
  const set = resolveTemplateSchemaSet(template);
  const personalIds = await listPersonalDefaultsOrNone();
  const refusal = await freshWorldRefusal(root, schemasDir, template, set, io, personalIds);
  if (refusal) return refused(refusal);

  const types = await writeSchemaSet(root, schemasDir, io, set, personalIds);
  if (template.enums.length > 0) {
    const enumsDir = path.join(root, ENUM_LISTS_FOLDER_NAME);
    await io.mkdir(enumsDir);
    for (const { filename, list } of template.enums) {
      await io.writeFile(path.join(enumsDir, filename), prepareEnumListBytes(list, null));
    }
  }
  if (template.attribution !== null) {
    await io.writeFile(path.join(root, TEMPLATE_ATTRIBUTION_FILENAME), template.attribution);
  }
  const { id, version } = template.manifest;
  await io.mkdir(path.join(root, GAME_SYSTEM_CONFIG_DIRNAME));
  const choice = serialiseGameSystemConfig({ template: id, template_version: version, applied });
  await io.writeFile(gameSystemConfigPath(root), choice);
  await finish(root, schemasDir, io);
  return {
    applied: true,
    ...types,
    applyWrites: {
      enums: template.enums.map((list) => list.id).toSorted(),
      attribution: template.attribution !== null,
    },
  };
}

/** Null when nothing that the apply would write is there yet. Reads only. */
export async function freshWorldRefusal(
  root: string,
  schemasDir: string,
  template: GameSystemTemplate,
  set: TemplateSchemaSet,
  io: MigrationIo,
  personalIds: readonly string[] = [],
): Promise<TemplateRefusal | null> {
  const ownTypes = idsOutside(set, personalIds).map((id) => `${id}.yaml`);
  const candidates = [
    gameSystemConfigPath(root),
    ...set.schemas.map(({ filename }) => path.join(schemasDir, filename)),
    ...template.enums.map(({ filename }) => path.join(root, ENUM_LISTS_FOLDER_NAME, filename)),
    ...(template.attribution === null ? [] : [path.join(root, TEMPLATE_ATTRIBUTION_FILENAME)]),
    ...ownTypes.map((filename) => path.join(schemasDir, filename)),
  ];
  const present: string[] = [];
  for (const file of candidates) {
    if (await io.fileExists(file)) present.push(path.relative(root, file).replaceAll(path.sep, "/"));
  }
  return present.length > 0
    ? { reason: "not-fresh", detail: `already present: ${present.join(", ")}` }
    : null;
}

/** What the writing of each type needs to know of the others. */
interface TypeWriting {
  io: MigrationIo;
  set: TemplateSchemaSet;
  /** The types as the pass found them. */
  before: WorldSchemaFiles;
  folders: string[];
  /** The names of types that were not as they were shipped. */
  replaced: string[];
}

/** Writes every type of the set and every personal default, then the backfills of the types just written. */
async function writeSchemaSet(
  root: string,
  schemasDir: string,
  io: MigrationIo,
  set: TemplateSchemaSet,
  personalIds: readonly string[],
): Promise<{ schemasWritten: string[]; nonGeneralDetected: string[] }> {
  const schemasWritten: string[] = [];
  const nonGeneralDetected: string[] = [];
  const before = await readWorldSchemas(root);
  const folders = [...before.values()].flatMap(({ value }) => value?.folder ?? []);
  const writing: TypeWriting = { io, set, before, folders, replaced: [] };
  await io.mkdir(schemasDir);

  const general = set.schemas.filter((definition) => definition.generalPurpose);
  const optional = set.schemas.filter((definition) => !definition.generalPurpose);
  for (const definition of [...general, ...optional]) {
    const { id, filename, yaml, generalPurpose } = definition;
    if (!generalPurpose) {
      if (!(await holdsEntriesOfOptionalType(root, definition, set.schemas))) continue;
      nonGeneralDetected.push(id);
    }
    const file = path.join(schemasDir, filename);
    const takesPersonal = personalIds.includes(id) && !set.templateProvidedIds.has(id);
    const isWritten =
      takesPersonal &&
      (await writePersonal(id, file, writing, (message) => {
        const which = generalPurpose ? `"${id}"` : `"${id}" (non-general)`;
        warnOfPass(`personal-default for ${which} failed to load; falling back to bundled: ${message}`);
      }));
    if (!isWritten) await writeTypeAnew(file, parseSchemaYaml(yaml), writing);
    schemasWritten.push(id);
  }

  for (const id of idsOutside(set, personalIds)) {
    const file = path.join(schemasDir, `${id}.yaml`);
    const isWritten = await writePersonal(id, file, writing, (message) =>
      warnOfPass(`custom personal-default for "${id}" failed to load; skipping: ${message}`),
    );
    if (isWritten) schemasWritten.push(id);
  }
  if (writing.replaced.length > 0 && !io.dryRun) {
    tellSaveNotice(
      `Hidden files of this world are missing, so Tavro had to write entry types anew: ${inWords(writing.replaced)}. What they were before is kept in the folder ${SCHEMAS_FOLDER_NAME}.`,
    );
  }

  await selfHealAssetKindField(schemasDir, io, set);
  await selfHealItemLabels(schemasDir, io, set);
  return { schemasWritten: schemasWritten.toSorted(), nonGeneralDetected: nonGeneralDetected.toSorted() };
}

/**
 * Many programs leave names with a leading dot behind when they copy a folder, and then a world has its types but no
 * marker. What a person had made of a type is kept beside its new text, and its entries stay in their folder.
 */
async function writeTypeAnew(file: string, schema: Schema, writing: TypeWriting): Promise<void> {
  const { io, set, folders, replaced } = writing;
  const known = writing.before.get(schema.id)?.value;
  const folder = known?.folder ?? freeEntryFolder(schema.folder, folders);
  if (!known) folders.push(folder);
  const next = { ...schema, folder };

  const text = (await io.fileExists(file)) ? await readPlainText(file) : null;
  if (text !== null && !isNobodysWork(text, next, set)) {
    // Named by its content, so that a dry run knows the name and a repeated pass keeps no second copy.
    await io.writeFile(`${file}.earlier-${entryByteHash(text).slice(0, 12)}.txt`, text);
    replaced.push(known?.name ?? schema.name);
  }
  await io.writeFile(file, serialiseAsNewWorldSchema(next));
}

/** Whether the text says what will stand there in its place, or what an earlier version of Tavro wrote. */
function isNobodysWork(text: string, next: Schema, set: TemplateSchemaSet): boolean {
  const known = parseIfSchema(text);
  if (known?.id !== next.id) return false;
  return (
    canonicalSchemaText(known) === canonicalSchemaText(next) ||
    isShippedSchemaVersion(shippedSchemaAddress(set, next.id), known)
  );
}

/** False when there is no such personal default, or when it failed, which `onFailure` hears. */
async function writePersonal(
  id: string,
  file: string,
  writing: TypeWriting,
  onFailure: (message: string) => void,
): Promise<boolean> {
  try {
    const personal = await getPersonalDefault(id);
    if (!personal) return false;
    // Under another type's name it would leave the world without the type the file is named after.
    if (personal.schema.id !== id) throw new Error(`it holds the entry type "${personal.schema.id}"`);
    await writeTypeAnew(file, personal.schema, writing);
    return true;
  } catch (error) {
    onFailure(messageOf(error));
    return false;
  }
}

async function finish(root: string, schemasDir: string, io: MigrationIo): Promise<void> {
  const marker = `# Stage 32 Part 1 schema migration applied at ${new Date().toISOString()}\n`;
  await io.writeFile(path.join(schemasDir, MIGRATION_MARKER_FILENAME), marker);
  if (!io.dryRun) signalIdentityFilesWritten(root, "the schema first-fire migration wrote schemas");
}

async function listPersonalDefaultsOrNone(): Promise<string[]> {
  try {
    return await listPersonalDefaults();
  } catch (error) {
    warnOfPass(`personal-defaults listing failed; falling back to bundled defaults: ${messageOf(error)}`);
    return [];
  }
}

function idsOutside(set: TemplateSchemaSet, ids: readonly string[]): string[] {
  return ids.filter((id) => !set.schemas.some((definition) => definition.id === id));
}

function notApplied(): SchemaMigrationResult {
  return { applied: false, schemasWritten: [], nonGeneralDetected: [] };
}

function refused(applyRefusal: TemplateRefusal): SchemaMigrationResult {
  return { ...notApplied(), applyRefusal };
}

/** Null when the folder is missing. */
async function namesIn(folder: string): Promise<string[] | null> {
  try {
    return await readdir(folder);
  } catch (error) {
    if (isNotFound(error)) return null;
    throw error;
  }
}
