/** Pictures that the owner picked, copied into the pack's folder to wait for a decision. No copy is ever deleted here. */
import { randomBytes } from "node:crypto";
import { readdir, readFile, stat } from "node:fs/promises";
import { extname, isAbsolute, join } from "node:path";

import {
  anyText,
  filledText,
  finiteNumber,
  flag,
  matching,
  nullOr,
  oneOf,
  orElse,
  record,
  rowsOrNone,
  where,
  wholeNumber,
} from "../../../common/readers.ts";
import {
  ARTWORK_IMPORT_EXTS,
  ARTWORK_IMPORT_STATUSES,
  type ArtworkImport,
  type ArtworkImportResult,
  type ArtworkImportView,
  MATCH_BANDS,
  MATCH_METHODS,
} from "../../../common/studio/artwork.ts";
import { isOneOf, isText, mappingOrEmpty } from "../../../common/unknown-values.ts";
import { writeFileAtomically } from "../../base/state-files.ts";
import { sha256OfBytes } from "../../disk/file-content-hash.ts";
import {
  ARTWORK_MAX_EDGE,
  ARTWORK_WEBP_QUALITY,
  type ConvertPictureToWebp,
} from "../../shell/picture-conversion.ts";
import { ENTRY_REFERENCE, picturePath, sha256Text } from "./artwork-approvals.ts";
import {
  type AuthorFile,
  type AuthorFolder,
  changeAuthorFile,
  listAt,
  noteOtherVersion,
  pathBelow,
  prepareAuthorFile,
  readAuthorFile,
  salvageRows,
  sortedBy,
} from "./author-files.ts";

const ARTWORK_IMPORTS_DIR = "_author/imports";
const SIZES = ["original_byte_size", "original_width", "original_height", "width", "height"] as const;

/**
 * Both ends are allowed, so 0 and 1 are scores.
 */
const score = where(finiteNumber, (value) => value >= 0 && value <= 1);
const readStatus = oneOf(...ARTWORK_IMPORT_STATUSES);
const readMatch = record({
  ...ENTRY_REFERENCE,
  score: nullOr(score),
  method: oneOf(...MATCH_METHODS),
  band: oneOf(...MATCH_BANDS),
  ambiguous: flag,
});
/**
 * At most three alternatives are kept: of five good ones, the first three in the order given.
 */
const readAlts = (value: unknown) => rowsOrNone(record({ ...ENTRY_REFERENCE, score }))(value).slice(0, 3);
const readAttached = record({
  image_path: where(picturePath, (path) => !path.includes("\\")),
  ...ENTRY_REFERENCE,
  role: oneOf("hero", "gallery"),
});

/**
 * A damaged `byte_size` becomes 0. The other fields have no fallback, because without id, name,
 * path or hash the copy cannot be found or recognised; a fault in one of them costs the whole row.
 */
const readCopy = record({
  id: matching(/^[a-z0-9]{6,40}$/),
  original_filename: filledText,
  file: where(anyText, (file) => file.startsWith(`${ARTWORK_IMPORTS_DIR}/`) && !/\.\.|\\/.test(file)),
  byte_size: orElse(wholeNumber(0), 0),
  sha256: sha256Text,
});
/**
 * An unreadable match or attachment turns into null and the row survives, but an unknown status
 * drops it.
 */
const readDecision = record({
  imported_at: orElse(anyText, ""),
  status: readStatus,
  match: orElse(readMatch, null),
  alts: readAlts,
  attached: orElse(readAttached, null),
});

/**
 * The sizes are read one by one, outside the two records, so an unusable width is left out alone
 * and does not cost the row.
 */
function readImport(row: Record<string, unknown>): ArtworkImport | undefined {
  const [copy, decision] = [readCopy(row), readDecision(row)];
  const sizes = SIZES.flatMap((key) => (wholeNumber(1)(row[key]) ? [[key, row[key]] as const] : []));
  return copy && decision && { ...copy, ...Object.fromEntries(sizes), ...decision };
}

/**
 * Sets no `refuses`, so a damaged file does not stop a change: changeAuthorFile keeps the old file
 * aside and writes the rows that could be read.
 */
const FILE: AuthorFile<ArtworkImport[]> = {
  path: "_author/artwork-imports.yaml",
  name: "artwork imports",
  lineWidth: -1,
  empty: () => [],
  salvage(document, lose) {
    noteOtherVersion(document, lose);
    return salvageRows(listAt(document, "imports"), readImport, lose);
  },
  document: (imports) => ({ version: 1, imports }),
};

export const readArtworkImports = (base: AuthorFolder): Promise<ArtworkImport[]> =>
  readAuthorFile(base, FILE);

/**
 * In folder `_packs/river-folk`, the file `_author/imports/x.webp` gets the world path
 * `_packs/river-folk/_author/imports/x.webp`. The disk is not asked whether the copy is there.
 */
export function importViews(base: AuthorFolder, imports: readonly ArtworkImport[]): ArtworkImportView[] {
  return imports.map((row) => {
    const world_path = pathBelow(base, row.file);
    return { ...row, world_path, abs_path: join(base.root, world_path) };
  });
}

/**
 * The copying happens inside the change of the list, so a second import waits and then sees the
 * hashes that the first one stored. A refused picture is noted and the loop goes on, but an error
 * while writing a copy ends the call before any row is stored.
 */
export async function addArtworkImports(
  base: AuthorFolder,
  requests: readonly unknown[],
  now: Date,
  convert: ConvertPictureToWebp,
): Promise<ArtworkImportResult<ArtworkImport>> {
  const skipped: ArtworkImportResult["skipped"] = [];
  const imports = await changeAuthorFile(base, FILE, async (earlier) => {
    const known = new Set(earlier.map(({ sha256 }) => sha256));
    const added: ArtworkImport[] = [];
    for (const { sourcePath, match, alts } of requests.map(mappingOrEmpty)) {
      const path = isText(sourcePath) ? sourcePath : "";
      const copy = await storeCopy(base, path, known, now, convert);
      if (isText(copy)) {
        skipped.push({ file: originalFileName(path), reason: copy });
        continue;
      }
      // Makes a twin later in the same run count as already imported.
      known.add(copy.sha256);
      added.push({
        ...copy,
        imported_at: now.toISOString(),
        status: "pending",
        match: readMatch(match) ?? null,
        alts: readAlts(alts),
        attached: null,
      });
    }
    // With nothing added, the same array goes back and the file is not written.
    return added.length > 0 ? [...earlier, ...added] : earlier;
  });
  // `imports` is the whole list, earlier rows included, while `added` counts this run: six
  // requests with four skipped give 2.
  return { imports, added: requests.length - skipped.length, skipped };
}

/** Answers the sentence when the picture is refused. */
async function storeCopy(
  base: AuthorFolder,
  path: string,
  known: ReadonlySet<string>,
  now: Date,
  convert: ConvertPictureToWebp,
) {
  const name = originalFileName(path);
  if (!isAbsolute(path)) return "Tavro could not find this file.";
  if (!isImportable(name)) return "Only PNG, JPG and WebP pictures can be imported.";
  const picked = await readFile(path).catch(() => null);
  if (!picked) return "Tavro could not read this file.";
  // Taken from the picked file, not from the converted copy, so the same file is recognised before
  // any conversion. The same picture saved in another format has other bytes and counts as new.
  const sha256 = sha256OfBytes(picked);
  if (known.has(sha256)) return "This picture is already in the importer.";
  const picture = await convert(picked, ARTWORK_MAX_EDGE, ARTWORK_WEBP_QUALITY).catch(() => null);
  if (!picture) return "Tavro could not read this picture.";

  // One run shares one `now`, so the eight random hex digits are what tells its copies apart. Time
  // in base 36 and hex digits both fit the pattern that readCopy asks of an id.
  const id = now.getTime().toString(36) + randomBytes(4).toString("hex");
  const file = `${ARTWORK_IMPORTS_DIR}/${id}-${stemOfCopy(name)}.webp`;
  // Written before its row is stored, so the list does not name a copy that failed to be written.
  await writeFileAtomically(await prepareAuthorFile(base, file), picture.bytes);
  return {
    id,
    original_filename: name,
    file,
    byte_size: picture.bytes.length,
    sha256,
    original_byte_size: picked.length,
    original_width: picture.originalWidth,
    original_height: picture.originalHeight,
    width: picture.width,
    height: picture.height,
  };
}

/**
 * Needs a name with an extension, which storeCopy has checked; without one, the first slice would
 * cut everything. `Café` becomes `Caf-` and then `Caf`, `wait...` becomes `wait.` and then `wait`,
 * and a name with no usable character becomes `image`.
 */
function stemOfCopy(name: string): string {
  const stem = name
    .slice(0, -extname(name).length)
    .replaceAll(/[^A-Za-z0-9._-]+/g, "-")
    .replaceAll(/^-+|-+$/g, "")
    .slice(0, 80);
  // A path with two full stops in a row would not be read back.
  return stem.replaceAll(/\.+/g, ".").replace(/\.$/, "") || "image";
}

/**
 * Only `status`, `match` and `attached` are taken from the patch; other keys are ignored.
 */
export function updateArtworkImport(
  base: AuthorFolder,
  id: string,
  patch: Record<string, unknown>,
): Promise<ArtworkImport[]> {
  function patched<Value>(
    key: string,
    read: (value: unknown) => Value | undefined,
    stored: Value,
    fault: string,
  ): Value {
    // An absent key keeps the stored value. Null is not absent: it goes to the reader, which lets
    // `match` and `attached` be cleared. A value that cannot be read throws, and nothing is
    // written.
    const value = patch[key] === undefined ? stored : read(patch[key]);
    if (value === undefined) throw new Error(`${key}: ${fault}`);
    return value;
  }
  return changeAuthorFile(base, FILE, (imports) => {
    const row = imports.find((one) => one.id === id);
    if (!row) throw new Error("id: this picture is not in the importer");
    const status = patched("status", readStatus, row.status, "must be pending, approved or rejected");
    const match = patched("match", nullOr(readMatch), row.match, "is not an entry of this pack");
    const attached = patched("attached", nullOr(readAttached), row.attached, "is not a picture in the world");
    // Tests the merged row, not the patch. Approving a picture that is already attached needs the
    // status alone, and clearing the attachment of an approved one is refused.
    if (status === "approved" && !attached)
      throw new Error("attached: an approved picture names where it went");
    return imports.with(imports.indexOf(row), { ...row, status, match, attached });
  });
}

/**
 * Splits at both kinds of slash whatever the platform, and skips empty parts, so `a/b/` gives `b`.
 */
const originalFileName = (path: string): string =>
  path.split(/[/\\]/).findLast((part) => part !== "") ?? path;
const isImportable = (name: string): boolean => isOneOf(ARTWORK_IMPORT_EXTS, extname(name).toLowerCase());

/** A folder stands for the pictures directly inside it; every other path for itself. */
export async function expandImportPaths(paths: readonly string[]): Promise<string[]> {
  const expand = async (path: string) => {
    // A path that cannot be looked up is passed on as it is, so that addArtworkImports can give
    // the reason for it.
    if (!(await stat(path).catch(() => null))?.isDirectory()) return [path];
    const pictures = (await readdir(path, { withFileTypes: true })).filter(
      (child) => child.isFile() && isImportable(child.name),
    );
    return sortedBy(pictures, ({ name }) => name).map(({ name }) => join(path, name));
  };
  // Folders are read at the same time, but the result keeps the order of the given paths.
  return (await Promise.all(paths.map(expand))).flat();
}
