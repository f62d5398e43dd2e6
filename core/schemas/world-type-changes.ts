// What every change of a world's set of types shares, whether a preset or another game system brings it: reading the type
// files as they stand, the history that such a change would miss, and the git commits before and after it.

import type { EnumList } from "../../common/one-file.ts";
import { type ByteToken, ABSENT } from "../../common/persistence.ts";
import { createHash } from "node:crypto";
import path from "node:path";

import type { Schema, SchemaFieldDef } from "../../common/schemas.ts";
import { namesInFolder } from "../base/files-if-present.ts";
import { entryByteHash } from "../disk/byte-token.ts";
import { withoutIdentity } from "../disk/object-uid.ts";
import type { CrossFamilyMember } from "../saving/cross-family-types.ts";
import { commitPaths, isRepo } from "../git/repository.ts";
import { readLineageActivation } from "../disk/lineage-fence.ts";
import { isSomethingAt } from "../base/file-presence.ts";
import { readPlainText } from "../base/plain-files.ts";
import { SCHEMAS_FOLDER_NAME } from "../formats/entry-types/built-in-schemas.ts";
import { parseIfSchema } from "../formats/entry-types/schema-format.ts";
import { isSchemaFileName } from "../formats/entry-types/schema-store.ts";

export interface WorldSchemaFile {
  /** Of the type in it, or the file's name when it does not read. */
  id: string;
  /** World-relative. */
  rel: string;
  raw: string;
  /** Null when the file does not read as a type. */
  value: Schema | null;
}

export type WorldSchemaFiles = ReadonlyMap<string, WorldSchemaFile>;

/** Unlike the list of types, this goes past a file that does not read: a change must never overwrite it. */
export async function readWorldSchemas(root: string): Promise<WorldSchemaFiles> {
  const folder = path.join(root, SCHEMAS_FOLDER_NAME);
  const files = new Map<string, WorldSchemaFile>();
  for (const name of (await namesInFolder(folder)).filter(isSchemaFileName).toSorted()) {
    const raw = await readPlainText(path.join(folder, name));
    const value = parseIfSchema(raw);
    const id = value?.id ?? name.slice(0, -".yaml".length);
    // A copy beside the type's own file, as shared drives leave them, is not the type.
    if (files.has(id) && name !== `${id}.yaml`) continue;
    files.set(id, { id, rel: `${SCHEMAS_FOLDER_NAME}/${name}`, raw, value });
  }
  return files;
}

/** Which folder holds the entries of which type, as the save engine takes it. */
export function typeFolders(files: WorldSchemaFiles): Record<string, string> {
  return Object.fromEntries(
    [...files.values()].flatMap(({ value }) => (value ? [[value.id, value.folder]] : [])),
  );
}

export function fieldLabel(field: SchemaFieldDef): string {
  return field.name.trim() === "" ? field.id : field.name;
}

/** Null when the world certainly keeps no revision history; otherwise the fitting sentence. */
export async function historyProblem(
  root: string,
  sentences: { active: string; unsure: (detail: string) => string },
): Promise<string | null> {
  const lineage = await readLineageActivation(root);
  if (lineage.state === "not-activated") return null;
  return lineage.state === "activated" ? sentences.active : sentences.unsure(lineage.detail);
}

/** The writes of such a change, each over the very text that the preview saw. */
export function schemaWrite(schema: Schema, files: WorldSchemaFiles): CrossFamilyMember {
  return {
    family: "one-file",
    writer: "schema",
    address: { kind: "schema", id: schema.id },
    data: withoutIdentity(schema),
    expected: tokenOfSchema(schema.id, files),
    derivation: "authored",
  };
}

export function enumListWrite(list: EnumList, prior: string | null): CrossFamilyMember {
  return {
    family: "one-file",
    writer: "enum_list",
    address: { kind: "enum_list", id: list.id },
    data: withoutIdentity(list),
    expected: prior === null ? ABSENT : entryByteHash(prior),
    derivation: "authored",
  };
}

export function tokenOfSchema(id: string, files: WorldSchemaFiles): ByteToken {
  const file = files.get(id);
  return file ? entryByteHash(file.raw) : ABSENT;
}

/** How much of a change git will keep: a folder inside somebody else's repository does not count. */
export async function backupKind(root: string): Promise<"git" | "no-history"> {
  return (await isRepo(root)) ? "git" : "no-history";
}

export type BackupPoint =
  | { ok: true; commit: string | null; /** The files that the point covers. */ paths: readonly string[] }
  | { ok: false; reason: string };

/** Commits those of the files that exist, so that the person can go back to what was there before. */
export async function takeBackupPoint(
  root: string,
  paths: readonly string[],
  message: string,
): Promise<BackupPoint> {
  const existing = await existingPaths(root, paths);
  if (existing.length === 0) return { ok: true, commit: null, paths: existing };
  const result = await commitPaths(root, existing, message);
  if (!result.ok) return result;
  return { ok: true, commit: result.committed ? result.commitHash : null, paths: existing };
}

/** Commits what the change wrote and removed. Answers git's reason when it could not. */
export async function commitChange(
  root: string,
  paths: readonly string[],
  message: string,
): Promise<string | null> {
  const result = await commitPaths(root, [...new Set(paths)], message);
  return result.ok ? null : result.reason;
}

export async function existingPaths(root: string, paths: readonly string[]): Promise<string[]> {
  const found = await Promise.all(
    [...new Set(paths)].map(async (file) => ((await isSomethingAt(path.join(root, file))) ? file : null)),
  );
  return found.filter((file) => file !== null);
}

/** Stands for everything a preview read and decided: the change compares it with its own. */
export function previewToken(lines: readonly string[]): string {
  return createHash("sha256").update(lines.join("\n"), "utf8").digest("hex");
}
