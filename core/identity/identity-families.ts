/*
 * Which files of a world hold an object with an identity. Whoever asks that, for one path or for the whole world, asks
 * here, so that the answers cannot drift apart.
 */
import { readdir } from "node:fs/promises";
import { join, relative, sep } from "node:path";

import type { OneFileObjectKind } from "../../common/one-file.ts";
import type { FolderMap } from "../entries/entry-file-format.ts";
import { isNotFound } from "../shell/state-files.ts";
import { IGNORED_DIRECTORY_NAMES, listMarkdownFiles } from "../entries/markdown-files.ts";

export type IdentityKind = "entry" | OneFileObjectKind;

export interface IdentityFamily {
  kind: IdentityKind;
  /** The entry's type; for every other kind the kind itself. */
  type: string;
  format: "markdown" | "yaml";
}

interface YamlFamily {
  folder: string;
  kind: Exclude<IdentityKind, "entry" | "vocabulary">;
  /** Files of the folder that are no objects. */
  excluded: readonly string[];
}

const YAML_IDENTITY_FAMILIES: readonly YamlFamily[] = [
  { folder: "relationships", kind: "edge", excluded: ["types.yaml"] },
  { folder: "calendars", kind: "calendar", excluded: [] },
  { folder: "_schemas", kind: "schema", excluded: [] },
  { folder: "_enums", kind: "enum_list", excluded: [] },
];

const VOCABULARY_ROOT = "languages";

/** The family of what lies at a world-relative path, whether or not it exists; null for all other files. */
export function identityFamilyOf(relativePath: string, folderToType: FolderMap): IdentityFamily | null {
  const segments = relativePath.split(/[/\\]/).filter((segment) => segment !== "");
  if (segments.some((segment) => segment.startsWith("."))) return null;
  const [folder = "", second = "", third, fourth = ""] = segments;
  if (segments.length === 4) {
    const isWord = folder === VOCABULARY_ROOT && third === "vocabulary" && fourth.endsWith(".md");
    return isWord ? { kind: "vocabulary", type: "vocabulary", format: "markdown" } : null;
  }
  if (segments.length !== 2) return null;
  if (
    second.toLowerCase().endsWith(".md") &&
    !IGNORED_DIRECTORY_NAMES.has(folder) &&
    Object.hasOwn(folderToType, folder)
  ) {
    return { kind: "entry", type: folderToType[folder]!, format: "markdown" };
  }
  const family = YAML_IDENTITY_FAMILIES.find((one) => one.folder === folder);
  return family && isRecordFile(family, second)
    ? { kind: family.kind, type: family.kind, format: "yaml" }
    : null;
}

/** A folder that could not be listed, and so may hold objects that nobody has seen. */
export interface ScanProblem {
  kind: IdentityKind;
  /** World-relative; `.` for the world itself. */
  folder: string;
  reason: string;
}

export interface IdentityFile {
  /** World-relative, with `/`. */
  relativePath: string;
  kind: IdentityKind;
  format: IdentityFamily["format"];
}

/** Every file of the world that holds such an object. Only its folders are read. */
export async function listIdentityFiles(
  root: string,
  folderToType: FolderMap,
): Promise<{ files: IdentityFile[]; scanProblems: ScanProblem[] }> {
  const files: IdentityFile[] = [];
  const scanProblems: ScanProblem[] = [];

  const list = async (kind: IdentityKind, folder: string) => {
    try {
      return await readdir(join(root, folder), { withFileTypes: true });
    } catch (error) {
      if (!isNotFound(error)) scanProblems.push({ kind, folder, reason: reasonOf(error) });
      return [];
    }
  };

  const entryPaths = await listMarkdownFiles(root, (folder, error) => {
    // It went while the world was walked.
    if (isNotFound(error)) return;
    const path = relative(root, folder).split(sep).join("/");
    scanProblems.push({ kind: "entry", folder: path || ".", reason: reasonOf(error) });
  });
  for (const path of entryPaths) {
    const relativePath = path.split(sep).join("/");
    if (identityFamilyOf(relativePath, folderToType)?.kind === "entry") {
      files.push({ relativePath, kind: "entry", format: "markdown" });
    }
  }

  for (const language of await list("vocabulary", VOCABULARY_ROOT)) {
    if (!language.isDirectory() || language.name.startsWith(".")) continue;
    const folder = `${VOCABULARY_ROOT}/${language.name}/vocabulary`;
    for (const { name } of await list("vocabulary", folder)) {
      if (!name.endsWith(".md") || name.startsWith(".")) continue;
      files.push({ relativePath: `${folder}/${name}`, kind: "vocabulary", format: "markdown" });
    }
  }

  for (const family of YAML_IDENTITY_FAMILIES) {
    for (const { name } of await list(family.kind, family.folder)) {
      if (!isRecordFile(family, name)) continue;
      files.push({ relativePath: `${family.folder}/${name}`, kind: family.kind, format: "yaml" });
    }
  }
  return { files, scanProblems };
}

function isRecordFile({ excluded }: YamlFamily, name: string): boolean {
  return name.endsWith(".yaml") && !name.startsWith(".") && !excluded.includes(name);
}

function reasonOf(error: unknown): string {
  const { code, message } = error as NodeJS.ErrnoException;
  return code ?? message;
}
