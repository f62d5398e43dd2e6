/** Writes a bundle into a folder outside the world. An item that fails is named, and the next one follows. */
import { randomUUID } from "node:crypto";
import { copyFile, mkdir, readdir, realpath, rm, stat, writeFile } from "node:fs/promises";
import path from "node:path";

import { EXPORT_MANIFEST_FILE, type ExportBundleResult } from "../../../common/documents/export-bundle.ts";
import { isPaintFolder } from "../../../common/maps/map-paths.ts";
import { isMapping, isText, listOrNone, messageOf } from "../../../common/unknown-values.ts";
import { renamePatiently } from "../../base/patient-rename.ts";
import { requirePlainFile } from "../../base/quick-work.ts";
import { hasGitSegment, isInBin } from "../../disk/real-place.ts";
import { PathEscapeError, resolveInsideRoot } from "../../disk/world-file-access.ts";
import { exportDestinationProblem, outputFileProblem } from "../../entries/export-destination.ts";
import { serializeMarkdown } from "../../formats/entry-file-format.ts";

/** Goes by the text of the path alone. */
export function resolveWithin(root: string, relative: string): string {
  const base = path.resolve(root);
  const target = path.resolve(base, relative);
  // The added separator keeps a sibling with the same beginning out: with the root /out,
  // "../outer/a.md" resolves to /outer/a.md, which starts with /out but not with /out/. The root
  // itself is accepted.
  if (target === base || target.startsWith(path.join(base, path.sep))) return target;
  throw Object.assign(new PathEscapeError(relative), { message: `path "${relative}" escapes its root` });
}

/**
 * Takes entries, pictures, other files and the manifest in that order, one at a time, and a later
 * item replaces an earlier one of the same path. Only a refused destination, or one that cannot be
 * made, ends the export early; failures after that are gathered in the result.
 */
export async function writeExportBundle(sourceRoot: string, payload: unknown): Promise<ExportBundleResult> {
  const given = isMapping(payload) ? payload : {};
  const destination = isText(given["destination"]) ? given["destination"] : "";
  const result: ExportBundleResult = {
    destination,
    writtenFiles: 0,
    copiedImages: 0,
    skippedImages: 0,
    errors: [],
  };
  // Must come before the mkdir, which would otherwise already leave a folder in the world.
  const refused = await exportDestinationProblem(sourceRoot, destination, "folder");
  if (refused !== null) return { ...result, errors: [refused], refused };
  await mkdir(destination, { recursive: true });

  // Checks the text of the path first, then what stands on the disk. The check of the destination
  // as a whole cannot see a link further down, so each output is checked again just before its
  // write.
  async function outputFor(relative: string): Promise<string> {
    const output = resolveWithin(destination, relative);
    const problem = await outputFileProblem(sourceRoot, output);
    if (problem !== null) throw new Error(problem);
    return output;
  }

  // Items that are no mappings are dropped silently. The text is made inside the try, so an item
  // that cannot be serialized costs only itself.
  async function writeTexts(items: unknown, textOf: (item: Record<string, unknown>) => unknown) {
    for (const item of listOrNone(items).filter(isMapping)) {
      const { relativePath } = item;
      try {
        const text = textOf(item);
        if (!isText(relativePath) || !isText(text)) throw new Error("it has no path or no text");
        await land(await outputFor(relativePath), (file) => writeFile(file, text));
        result.writtenFiles += 1;
      } catch (error) {
        result.errors.push(`failed to write ${String(relativePath)}: ${messageOf(error)}`);
      }
    }
  }

  // Throws for a picture that may not travel, and the caller notes the error and counts the skip.
  // A missing one is counted here instead, without an error.
  async function copyPicture(relative: string): Promise<void> {
    const source = resolveWithin(sourceRoot, relative);
    const output = await outputFor(relative);
    // Follows links, so the kind found is that of the target; where the target lies is checked
    // further down.
    const found = await stat(source).catch(() => null);
    if (found === null) {
      result.skippedImages += 1;
      return;
    }
    const isFolder = found.isDirectory();
    if (!isFolder) requirePlainFile(found, relative);
    if (!(await mayTravelAsPicture(sourceRoot, relative, { isFolder })))
      throw new Error("it is not a picture");
    if (isFolder) await mkdir(output, { recursive: true });
    // An entry of the listing that is a link or a folder is not a file here, so neither linked
    // layers nor deeper folders are copied.
    const files = isFolder
      ? (await readdir(source, { withFileTypes: true }))
          .filter((inside) => inside.isFile())
          .map(({ name }) => path.join(relative, name))
      : [relative];
    for (const file of files) {
      await land(await outputFor(file), (copy) => copyFile(resolveWithin(sourceRoot, file), copy));
      // Counts files, not requested pictures: a folder of three layers adds 3. If the third fails,
      // 2 stay counted and the whole folder adds one skip.
      result.copiedImages += 1;
    }
  }

  await writeTexts(given["entries"], ({ frontmatter, body }) =>
    isMapping(frontmatter) && isText(body) ? serializeMarkdown(frontmatter, body) : null,
  );
  for (const picture of listOrNone(given["imagesToCopy"]).filter(isText)) {
    await copyPicture(picture).catch((error: unknown) => {
      result.errors.push(`failed to copy ${picture}: ${messageOf(error)}`);
      result.skippedImages += 1;
    });
  }
  await writeTexts(given["files"], ({ content }) => content);
  if (isMapping(given["manifest"])) {
    try {
      // Inside the try because a manifest that refers to itself makes stringify throw. The
      // manifest does not count among writtenFiles.
      const text = JSON.stringify(given["manifest"], null, 2);
      await land(await outputFor(EXPORT_MANIFEST_FILE), (file) => writeFile(file, text));
    } catch (error) {
      result.errors.push(`failed to write manifest: ${messageOf(error)}`);
    }
  }
  return result;
}

/**
 * A picture is copied unread, and anybody may have written its path. Named as one, an entry's file or a folder of
 * entries would leave with all its secrets, and so would the history, the Bin or a file that a link leads out to.
 */
async function mayTravelAsPicture(root: string, relative: string, { isFolder }: { isFolder: boolean }) {
  const real = await realpath(resolveInsideRoot(root, relative));
  // Both sides are resolved, since a world that is itself reached through a link would otherwise
  // seem to lie elsewhere. The rules below then judge the target's name: in.png that links to
  // places/secret.md is judged as places/secret.md.
  const place = path.relative(await realpath(root), real).replaceAll(path.sep, "/");
  if (hasGitSegment(place) || isInBin(place)) return false;
  if (isFolder) return isPaintFolder(place);
  // No entry lies among the attachments, which may be texts too.
  return place.startsWith("attachments/") || !/\.(?:md|json|ya?ml)$/i.test(place);
}

/** By a rename, so that a link which stands at the name is replaced and never written through. */
async function land(output: string, write: (file: string) => Promise<void>): Promise<void> {
  await mkdir(path.dirname(output), { recursive: true });
  // In the same folder as the output, so the rename stays on one file system and the name changes
  // in one step, with no half-written file under it.
  const temporary = path.join(path.dirname(output), `.${randomUUID()}.tmp`);
  try {
    await write(temporary);
    await renamePatiently(temporary, output);
  } catch (error) {
    // With force, a temporary file that was never made raises no error of its own, and the first
    // error is the one reported.
    await rm(temporary, { force: true });
    throw error;
  }
}
