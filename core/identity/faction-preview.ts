// What the faction migration would do to a world as it is now. Writes nothing and takes no lock.

import { isUtf8 } from "node:buffer";
import { readFile } from "node:fs/promises";
import { join } from "node:path";

import { counted } from "../../common/display-words.ts";
import type { FrontMatter } from "../../common/entries.ts";
import type {
  FactionMigrationPreflight,
  FactionOrganisationPlan,
} from "../../common/history/faction-migration.ts";
import { parseMarkdownUncached } from "../../common/markdown-text.ts";
import { hasText, isMapping } from "../../common/unknown-values.ts";
import { inPortions } from "../base/in-portions.ts";
import { entryByteHash } from "../disk/byte-token.ts";
import { listMarkdownFiles } from "../disk/markdown-files.ts";
import { readEntryFileBytes } from "../disk/world-file-access.ts";
import { type FolderMap, splitRelativePath } from "../formats/entry-file-format.ts";
import { layoutFileName } from "../world/tree-layouts.ts";
import { readMigrationMarker } from "./faction-migration-records.ts";
import { planFactionOrganisationMigration } from "./faction-plan.ts";
import type { FactionMigrationWorld } from "./faction-rows.ts";

/** A faction or a character as it was read. */
export interface EntryFile {
  /**
   * Written with forward slashes, and the key of this file in the files map.
   */
  relativePath: string;
  /**
   * Taken from the folder that the file lies in, not from its front matter.
   */
  type: string;
  id: string;
  text: string;
  /** False for a file that would lose characters if its text were written back. */
  isUtf8: boolean;
  frontmatter: FrontMatter;
  body: string;
}

export interface PreviewOptions {
  /** Where the trees' arrangements lie. Without it no faction has lines drawn. */
  layoutDir?: string | undefined;
}

export async function preflightFactionOrganisationMigration(
  root: string,
  folderToType: FolderMap,
  options: PreviewOptions = {},
): Promise<FactionMigrationPreflight> {
  // Drops the world and the texts, which only a caller of previewWithFiles gets.
  return (await previewWithFiles(root, folderToType, options)).preview;
}

/** The preview with the very texts that it was made from. */
export async function previewWithFiles(
  root: string,
  folderToType: FolderMap,
  { layoutDir }: PreviewOptions,
): Promise<{
  preview: FactionMigrationPreflight;
  world: FactionMigrationWorld;
  /**
   * Factions and characters only, by relative path.
   */
  files: Map<string, EntryFile>;
}> {
  const { files, entryTypeById } = await readWorldFiles(root, folderToType);
  const ofType = (type: string) => [...files.values()].filter((file) => file.type === type);
  // The row lists are handed over as they were read, whatever their shape, because the planner's
  // row step judges them. A roles or tenures key counts as present even when its value is empty.
  // The factions go through inPortions since each may need a layout file read.
  const world: FactionMigrationWorld = {
    factions: await inPortions(ofType("faction"), async ({ id, relativePath, frontmatter }) => ({
      id,
      relativePath,
      members: frontmatter["members"],
      hasRolesKey: Object.hasOwn(frontmatter, "roles"),
      hasTenuresKey: Object.hasOwn(frontmatter, "tenures"),
      decorativeConnectionCount: layoutDir === undefined ? 0 : await countLayoutConnections(layoutDir, id),
    })),
    characters: ofType("character").map(({ id, relativePath, frontmatter }) => ({
      id,
      relativePath,
      factionMemberships: frontmatter["faction_memberships"],
    })),
    entryTypeById,
  };

  const plan = planFactionOrganisationMigration(world);
  const marker = await readMigrationMarker(root);
  // Only files that the plan would change. Their paths come from the world built above, so each of
  // them is found in the files map.
  const paths = [...plan.factions, ...plan.characterChanges].map(({ relativePath }) => relativePath).sort();
  // The hashes come from the same texts that the plan was made from. Old rows found beside an
  // existing marker set legacyDataReappeared, but leave the status as verdictOf gave it.
  const preview = {
    ...verdictOf(plan),
    plan,
    files: paths.map((relativePath) => ({
      relativePath,
      sha256: entryByteHash(files.get(relativePath)!.text),
    })),
    marker:
      marker.present && plan.counts.legacySourceRows > 0
        ? { ...marker, legacyDataReappeared: true as const }
        : marker,
  };
  return { preview, world, files };
}

function verdictOf({
  blockers,
  counts,
}: FactionOrganisationPlan): Pick<FactionMigrationPreflight, "status" | "message"> {
  // Comes first because a plan with blockers can still hold tenures from other pairs, and would
  // otherwise be reported as ready.
  if (blockers.length > 0) {
    const message = `${counted(blockers.length, "issue")} must be resolved before this world can migrate. Nothing has been changed.`;
    return { status: "blocked", message };
  }
  // Without old rows, a single faction in the new model is enough for "already-compatible"; a
  // world with none has nothing to migrate.
  if (counts.legacySourceRows === 0) {
    return counts.factionsNewModelOnly > 0
      ? { status: "already-compatible", message: "Every faction already uses the new organisation model." }
      : { status: "nothing-to-migrate", message: "No legacy faction membership data found." };
  }
  const message = `${counted(counts.tenuresToCreate, "tenure")} across ${counted(counts.rolesToCreate, "role")} would be created in ${counted(counts.factionFilesChanged, "faction file")}.`;
  return { status: "ready", message };
}

/** A file that cannot be read or parsed takes no part. Of the other types only the ids are kept. */
async function readWorldFiles(root: string, folderToType: FolderMap) {
  const read = await inPortions(await listMarkdownFiles(root), async (listed) => {
    const split = splitRelativePath(listed);
    // The own-key test keeps a folder named like an inherited property, such as "constructor",
    // from passing as a known type.
    if (!split || !Object.hasOwn(folderToType, split.folder)) return null;
    const relativePath = listed.replaceAll("\\", "/");
    const bytes = await readEntryFileBytes(root, relativePath).catch(() => null);
    if (bytes === null) return null;
    // Decoding puts a replacement character where bytes are not valid UTF-8, so isUtf8 has to be
    // asked of the bytes and not of this text.
    const text = bytes.toString("utf8");
    const { data: frontmatter, content: body, parseErrors } = parseMarkdownUncached(text);
    if (parseErrors.length > 0) return null;
    const type = folderToType[split.folder]!;
    // An id in the front matter goes before the one from the path, which serves when the former is
    // absent or blank.
    const id = hasText(frontmatter["id"]) ? frontmatter["id"] : split.id;
    // For other types file becomes false, so their text is not kept and they reach only the id
    // map.
    const takesPart = type === "faction" || type === "character";
    return {
      id,
      type,
      file: takesPart && { relativePath, type, id, text, isUtf8: isUtf8(bytes), frontmatter, body },
    };
  });
  const entries = read.filter((entry) => entry !== null);
  const characters = entries.filter(({ type }) => type === "character");
  // A map keeps the last value given for a key, so the characters are listed a second time at the
  // end. If a place and a character are both "ash", the id maps to "character".
  return {
    // Ids are unique within a type only, and a member is the character among them.
    entryTypeById: new Map([...entries, ...characters].map(({ id, type }) => [id, type])),
    files: new Map<string, EntryFile>(
      entries.flatMap(({ file }) => (file ? [[file.relativePath, file]] : [])),
    ),
  };
}

/**
 * The number feeds a note and the plan's count, never a decision about rows, so a layout that is
 * absent, unreadable, not JSON or of another shape simply counts as 0.
 */
async function countLayoutConnections(layoutDir: string, factionId: string): Promise<number> {
  try {
    const layout: unknown = JSON.parse(
      await readFile(join(layoutDir, layoutFileName("faction", factionId)), "utf8"),
    );
    return isMapping(layout) && Array.isArray(layout["connections"]) ? layout["connections"].length : 0;
  } catch {
    return 0;
  }
}
