// The file operations of a schema pass. One pass runs the same way against the disk and, as a dry run,
// against an overlay that answers what the pass would write.

import { constants } from "node:fs";
import { access, mkdir, stat } from "node:fs/promises";
import path from "node:path";

import { isNothingThere } from "../base/file-presence.ts";
import { readPlainFile } from "../base/plain-files.ts";
import { decodeUtf8Strictly } from "../base/utf8-text.ts";
import { writeFileAtomically } from "../base/state-files.ts";

export interface MigrationIo {
  readonly dryRun: boolean;
  /** True for a regular file only. */
  fileExists(file: string): Promise<boolean>;
  readFile(file: string): Promise<string>;
  writeFile(file: string, content: string): Promise<void>;
  mkdir(folder: string): Promise<void>;
}

export interface OverlayIo extends MigrationIo {
  /** In the order in which each path was first written. */
  writtenPaths(): string[];
  createdFolders(): string[];
}

/**
 * The world roots whose self-heal has run since the application started. It spares every entry request a
 * look at all schema files.
 */
export const selfHealedRoots = new Set<string>();

export const diskIo: MigrationIo = {
  dryRun: false,
  fileExists: isRegularFile,
  // The passes write back what they read, and stray bytes would come back as replacement characters.
  readFile: async (file) => decodeUtf8Strictly(await readPlainFile(file), file),
  // These files hold a person's own types: a crash must leave the old text or the new one.
  writeFile: (file, content) => writeFileAtomically(file, content),
  mkdir: async (folder) => {
    try {
      await mkdir(folder, { recursive: true });
    } catch (error) {
      // Of a disk that may only be read, the error says that the folder is missing.
      await requireWritable(path.dirname(folder));
      throw error;
    }
  },
};

async function requireWritable(folder: string): Promise<void> {
  try {
    await access(folder, constants.W_OK);
  } catch (error) {
    if (isNothingThere(error)) return;
    throw new Error(
      `Tavro may not write into ${folder}, where files that this world needs are missing. Allow it, or open a copy of the world.`,
      { cause: error },
    );
  }
}

/** A world on such a disk can still be read. */
export function isWriteForbidden(error: unknown): boolean {
  const { code, cause } = error as NodeJS.ErrnoException;
  return code === undefined ? cause !== undefined && isWriteForbidden(cause) : FORBIDDEN.has(code);
}
const FORBIDDEN: ReadonlySet<string> = new Set(["EROFS", "EACCES", "EPERM"]);

export function createOverlayIo(): OverlayIo {
  const written = new Map<string, string>();
  const folders = new Set<string>();
  return {
    dryRun: true,
    fileExists: async (file) => written.has(file) || (await diskIo.fileExists(file)),
    readFile: async (file) => written.get(file) ?? (await diskIo.readFile(file)),
    writeFile: async (file, content) => {
      written.set(file, content);
    },
    mkdir: async (folder) => {
      folders.add(folder);
    },
    writtenPaths: () => [...written.keys()],
    createdFolders: () => [...folders],
  };
}

/**
 * Throws when the disk cannot tell. Taking that for "no file" would make a pass believe that a world has no
 * types yet and write the built-in ones over the person's.
 */
async function isRegularFile(file: string): Promise<boolean> {
  try {
    return (await stat(file)).isFile();
  } catch (error) {
    if (isNothingThere(error)) return false;
    throw error;
  }
}
