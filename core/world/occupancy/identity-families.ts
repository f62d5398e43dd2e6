/*
 * Which files of a world hold an object with an identity. Whoever asks that, for one path or for the whole world, asks
 * here, so that the answers cannot drift apart.
 */
import { readdir } from "node:fs/promises";
import { join, relative, sep } from "node:path";

import type { MigrationObjectKind, ScanProblem } from "../../../common/identity.ts";
import { codeOrMessage } from "../../../common/unknown-values.ts";
import { isNotFound } from "../../base/file-presence.ts";
import type { FolderMap } from "../../formats/entry-file-format.ts";
import { IGNORED_DIRECTORY_NAMES, listMarkdownFiles } from "../../disk/markdown-files.ts";
import { byCodeUnits } from "../../../common/text-order.ts";

export interface IdentityFamily {
  kind: MigrationObjectKind;
  /** The entry's type; for every other kind the kind itself. */
  type: string;
  format: "markdown" | "yaml";
}

interface YamlFamily {
  folder: string;
  kind: Exclude<MigrationObjectKind, "entry" | "vocabulary">;
  /** Files of the folder that are no objects. */
  excluded: readonly string[];
}

export const YAML_IDENTITY_FAMILIES: readonly YamlFamily[] = [
  { folder: "relationships", kind: "edge", excluded: ["types.yaml"] },
  { folder: "calendars", kind: "calendar", excluded: [] },
  { folder: "_schemas", kind: "schema", excluded: [] },
  { folder: "_enums", kind: "enum_list", excluded: [] },
];

export const VOCABULARY_ROOT = "languages";
const VOCABULARY: IdentityFamily = { kind: "vocabulary", type: "vocabulary", format: "markdown" };

/** The family of what lies at a world-relative path, whether or not it exists; null for all other files. */
export function identityFamilyOf(relativePath: string, folderToType: FolderMap): IdentityFamily | null {
  const segments = relativePath.split(/[/\\]/).filter((segment) => segment !== "");
  if (segments.some((segment) => segment.startsWith("."))) return null;
  const [folder = "", second = "", third, fourth = ""] = segments;
  if (segments.length === 4) {
    return folder === VOCABULARY_ROOT && third === "vocabulary" && fourth.endsWith(".md") ? VOCABULARY : null;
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
  return family && isRecordFile(family, second) ? yamlFamily(family) : null;
}

export interface IdentityFile extends IdentityFamily {
  /** World-relative, with `/`. */
  relativePath: string;
}

/** Every file of the world that holds such an object, always in the same order. Only folders are read. */
export async function listIdentityFiles(
  root: string,
  folderToType: FolderMap,
): Promise<{ files: IdentityFile[]; scanProblems: ScanProblem[] }> {
  const files: IdentityFile[] = [];
  const scanProblems: ScanProblem[] = [];

  const list = async (kind: MigrationObjectKind, folder: string) => {
    try {
      return await readdir(join(root, folder), { withFileTypes: true });
    } catch (error) {
      if (!isNotFound(error)) scanProblems.push({ kind, folder, reason: codeOrMessage(error) });
      return [];
    }
  };
  const namesIn = async (kind: MigrationObjectKind, folder: string) =>
    (await list(kind, folder)).map(({ name }) => name).sort();

  const entryPaths = await listMarkdownFiles(root, (folder, error) => {
    const path = relative(root, folder).split(sep).join("/");
    const mayHoldEntries = path === "" || Object.hasOwn(folderToType, path);
    // Or it went while the world was walked.
    if (!mayHoldEntries || isNotFound(error)) return;
    scanProblems.push({ kind: "entry", folder: path || ".", reason: codeOrMessage(error) });
  });
  for (const path of entryPaths) {
    const relativePath = sep === "/" ? path : path.split(sep).join("/");
    const family = identityFamilyOf(relativePath, folderToType);
    if (family?.kind === "entry") files.push({ relativePath, ...family });
  }

  for (const language of await list("vocabulary", VOCABULARY_ROOT)) {
    if (!language.isDirectory() || language.name.startsWith(".")) continue;
    const folder = `${VOCABULARY_ROOT}/${language.name}/vocabulary`;
    for (const name of await namesIn("vocabulary", folder)) {
      if (!name.endsWith(".md") || name.startsWith(".")) continue;
      files.push({ relativePath: `${folder}/${name}`, ...VOCABULARY });
    }
  }

  for (const family of YAML_IDENTITY_FAMILIES) {
    for (const name of await namesIn(family.kind, family.folder)) {
      if (isRecordFile(family, name)) {
        files.push({ relativePath: `${family.folder}/${name}`, ...yamlFamily(family) });
      }
    }
  }
  return { files, scanProblems: scanProblems.sort((a, b) => byCodeUnits(a.folder, b.folder)) };
}

function isRecordFile({ excluded }: YamlFamily, name: string): boolean {
  return name.endsWith(".yaml") && !name.startsWith(".") && !excluded.includes(name);
}

function yamlFamily({ kind }: YamlFamily): IdentityFamily {
  return { kind, type: kind, format: "yaml" };
}
