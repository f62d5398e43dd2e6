/** Reads another tool's export. Nothing here writes into the world. */
import { randomUUID } from "node:crypto";
import { rmSync } from "node:fs";
import { mkdtemp, readFile, rm, stat } from "node:fs/promises";
import { tmpdir } from "node:os";
import { basename, join } from "node:path";

import { decodedText } from "../../../common/decoded-text.ts";
import type {
  MigrationFile,
  MigrationReadAnswer,
  MigrationSourceBundle,
  MigrationTool,
} from "../../../common/documents/migration.ts";
import { messageOf } from "../../../common/unknown-values.ts";
import { supplyPath } from "../../base/supplied-paths.ts";
import { readFolder } from "./read-folder.ts";
import { readZip } from "./read-zip.ts";
import { extensionOf, newBudget } from "./reading-budget.ts";

/** Where the pictures of each archive were unpacked, by the token of its read. */
const tempFolders = new Map<string, string>();

type Refusal = Extract<MigrationReadAnswer, { ok: false }>;
const refused = (reason: Refusal["reason"], message: string): Refusal => ({ ok: false, reason, message });

/**
 * Expected failures come back as refusals. After a success the caller holds a token, and pictures
 * from a zip stay on disk until it is given to releaseSource. For a folder or a JSON file the
 * token has no folder behind it, and releasing it does nothing.
 */
export async function readMigrationSource(
  tool: MigrationTool,
  path: string,
  budget = newBudget(),
): Promise<MigrationReadAnswer> {
  const found = await stat(path).catch(() => null);
  if (!found) return refused("not-found", "That file or folder could not be found.");
  const token = randomUUID();
  const label = basename(path);

  async function bundled(
    kind: MigrationSourceBundle["kind"],
    files: MigrationFile[],
  ): Promise<MigrationReadAnswer> {
    if (files.length === 0) {
      // An archive has its temporary folder by now, and a refusal carries no token by which the
      // caller could release it.
      await releaseSource(token);
      return refused("empty", "There is nothing Tavro can read in there.");
    }
    // Compares code units, so the order does not depend on the system's language. Equal paths, as
    // two parts of an archive may hold, stay in the order in which they were read.
    files.sort((a, b) => (a.path < b.path ? -1 : Number(a.path > b.path)));
    return { ok: true, bundle: { tool, label, kind, files, skipped: budget.skipped, token } };
  }

  // Asked before the extension, so a folder named "notes.zip" is still walked.
  if (found.isDirectory()) return bundled("folder", await readFolder(path, budget));
  if (extensionOf(path) === "json") {
    if (found.size > budget.limits.maxTotalTextBytes)
      return refused("unsupported", "That file is too large to read.");
    return bundled("json", [{ path: label, size: found.size, text: decodedText(await readFile(path)) }]);
  }
  if (extensionOf(path) !== "zip")
    return refused("unsupported", "Choose a folder, a .zip file or a .json file.");

  const archive = await readFile(path).catch(() => null);
  if (!archive) return refused("not-found", "That file could not be read.");
  const tempFolder = supplyPath(await mkdtemp(join(tmpdir(), "halvek-migration-")));
  // Noted before the reading starts, so a quit in the middle of it finds the folder too.
  tempFolders.set(token, tempFolder);
  try {
    // The await is needed: a promise returned as it is would fail outside this try, and the folder
    // would stay behind.
    return await bundled("zip", await readZip(archive, tempFolder, budget));
  } catch (error) {
    await releaseSource(token);
    return refused("bad-zip", `This is not a zip file Tavro can open (${messageOf(error)}).`);
  }
}

const WITH_ALL_IN_IT = { recursive: true, force: true };

export async function releaseSource(token: string): Promise<void> {
  const folder = tempFolders.get(token);
  // Forgotten before the removal is awaited, so a second call with the same token finds nothing to
  // do.
  tempFolders.delete(token);
  if (folder !== undefined) await rm(folder, WITH_ALL_IN_IT).catch(() => undefined);
}

/** On the spot: the process is about to end, and would not live to finish a removal that it had only begun. */
export function releaseAllSources(): void {
  for (const folder of tempFolders.values()) {
    // Inside the loop, so one folder that cannot be removed does not keep the others.
    try {
      rmSync(folder, WITH_ALL_IN_IT);
    } catch {
      // The system clears its temporary folder in the end.
    }
  }
  tempFolders.clear();
}
