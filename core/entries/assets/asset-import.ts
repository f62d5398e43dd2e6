/*
 * Brings a file of the computer into the world. The copy, its row in the register of assets and, when asked, the entry
 * that describes it land as one intent, or nothing does. Everything is decided inside the world's locks, from what the
 * disk holds there: whether the world has these bytes already, and which names are free.
 */
import { readdir, stat } from "node:fs/promises";
import path from "node:path";

import {
  type AssetEntryRequest,
  type AssetImportRequest,
  type AssetImportResult,
  type AssetLane,
  type AssetRecord,
  type ImportedFile,
  SUPPORTED_IMAGE_EXTS,
} from "../../../common/assets.ts";
import { ABSENT, type ByteToken, type PersistenceStatus } from "../../../common/persistence.ts";
import { codeOrMessage } from "../../../common/unknown-values.ts";
import { generateObjectUid } from "../../disk/object-uid.ts";
import { readPriorBytes } from "../../disk/prior-bytes.ts";
import { importedFileName, markOfContent, numberedFileNames, sanitiseSegment } from "./asset-file-names.ts";
import {
  type AssetManifestChange,
  assetManifestPath,
  assetManifestRelativePath,
  parseAssetManifestText,
} from "../../formats/asset-manifest.ts";
import { entryByteHash } from "../../disk/byte-token.ts";
import { tellSaveNotice } from "../../base/save-notices.ts";
import { persistBuiltCrossFamilyIntent } from "../cross-family/cross-family-landing.ts";
import type { CrossFamilyIntent, CrossFamilyMember, MemberOf } from "../../saving/cross-family-types.ts";
import { buildRelativePath, type FolderMap } from "../../formats/entry-file-format.ts";
import { type FileContentHash, hashFileContent } from "../../disk/file-content-hash.ts";
import type { BuiltIntentRefusal } from "../../saving/persistence-dispatcher.ts";
import { readImageDimensions } from "./picture-size.ts";
import { entryFileExists, PathEscapeError, resolveInsideRoot } from "../../disk/world-file-access.ts";

/**
 * What the decision found, kept for the answer: the landing gets `intent`, and the other fields
 * tell the caller what became of the file and its entry.
 */
interface AssetImportPlan {
  ok: true;
  /** Null when the world holds the file already and no entry is wanted. */
  intent: CrossFamilyIntent | null;
  /**
   * Filled even when `intent` is null; it then names the file that the world had before.
   */
  file: ImportedFile;
  dimensions?: string;
  entry?: { type: string; id: string };
  notice?: string;
}

/**
 * `ok` tells the two apart. A refusal carries a status and a sentence, and nothing is written for
 * it.
 */
export type AssetImportDecision = AssetImportPlan | BuiltIntentRefusal;

/**
 * The decision runs as a callback of the landing, and its plan is kept aside. Afterwards the two
 * are joined: the plan knows the file, its size and any notice, and the landing knows the token
 * and identity of the new entry.
 */
export async function persistAssetImport(
  root: string,
  request: AssetImportRequest,
  typeToFolder: FolderMap,
): Promise<AssetImportResult> {
  const decided: { plan?: AssetImportPlan } = {};
  const outcome = await persistBuiltCrossFamilyIntent(
    root,
    async () => {
      const decision = await decideAssetImportLocked(root, request, typeToFolder);
      // A refusal leaves `plan` unset. A plan beside a failed outcome therefore means that the
      // decision went well and the landing did not.
      if (decision.ok) decided.plan = decision;
      return decision;
    },
    typeToFolder,
  );
  const { plan } = decided;
  if (!outcome.ok) {
    const { status, error } = outcome;
    // Revision history takes no file without an identity, and its own words do not name what stands in the way.
    const isForTheRegister = status === "lineage-refused" && plan?.notice !== undefined;
    return {
      ok: false,
      status,
      error: isForTheRegister ? `Nothing was brought in: ${REGISTER_DAMAGED}` : error,
    };
  }
  // A landing that succeeded without a plan has no file to report, so it is answered as a refusal.
  if (!plan) return { ok: false, status: "invalid-intent", error: "the import was not decided" };

  const { file, dimensions, entry, notice } = plan;
  if (notice !== undefined) console.warn(`[devadidov] ${notice}`);
  const result = {
    ok: true,
    ...file,
    ...(dimensions !== undefined && { dimensions }),
    ...(notice !== undefined && { notice }),
  } as const;
  // Asks the plan, not the request: an entry that was wanted is left out when the page already
  // knows one for this file.
  if (!entry) return result;
  // The plan holds only the type and id of the entry. Its path, token and identity are taken from
  // what was landed.
  const landed = outcome.results.find(({ family }) => family === "entry");
  if (!landed?.identity) {
    return { ok: false, status: "write-failed", error: "the Entry this import created was not reported" };
  }
  const { relativePath, token, identity } = landed;
  return { ...result, entry: { ...entry, relativePath, token, identity } };
}

const REGISTER_DAMAGED = `${assetManifestRelativePath}, where this world notes its pictures and other files, is damaged, or a newer version of Tavro wrote it. Open this world again, and Tavro offers to begin the file anew.`;

// ---- Without an entry --------------------------------------------------------------------------------------

type DirectImport = (
  root: string,
  sourcePath: string,
  destSubfolder: string,
  preferredFilename?: string,
) => Promise<ImportedFile>;

/** Throws the sentence of a refusal. */
export const importImageIntoWorld: DirectImport = directImport("image");

/** Throws the sentence of a refusal. */
export const importAttachmentIntoWorld: DirectImport = directImport("attachment");

/**
 * Makes one function for each lane, for callers that want no entry and prefer an exception to a
 * result they must inspect.
 */
function directImport(lane: AssetLane): DirectImport {
  return async (root, sourcePath, destSubfolder, preferredFilename) => {
    // An empty preferred name is dropped here. `importedFileName` falls back to the name of the
    // source only for null or undefined, and would make a marked stand-by name such as
    // `image-6f1e08b2.png` out of an empty text.
    const request = { lane, sourcePath, destSubfolder, ...(preferredFilename && { preferredFilename }) };
    // The decision looks into the folder map only to place an entry, and this request has none, so
    // an empty map is enough.
    const result = await persistAssetImport(root, request, {});
    if (!result.ok) throw new Error(result.error);
    const { relativePath, bytesCopied, sourceFilename, deduplicated, assetUid, notice } = result;
    // The value returned below has no field for the notice, so it is told from here. The file has
    // landed by then, and this is no reason to throw.
    if (notice !== undefined) {
      tellSaveNotice(`${relativePath} is in your world, but could not be noted: ${REGISTER_DAMAGED}`);
    }
    return {
      relativePath,
      bytesCopied,
      sourceFilename,
      ...(deduplicated && { deduplicated }),
      ...(assetUid !== undefined && { assetUid }),
    };
  };
}

// ---- The decision ------------------------------------------------------------------------------------------

/** Reads only. The caller holds the world's lock and then the asset manifest's. */
export async function decideAssetImportLocked(
  root: string,
  request: AssetImportRequest,
  typeToFolder: FolderMap,
): Promise<AssetImportDecision> {
  // Goes from the cheap checks to the costly ones: extension, content of the source, register,
  // place of the file, entry. The first refusal ends it. Since nothing is written on the way,
  // there is nothing to undo.
  const { lane, sourcePath } = request;
  const extension = path.extname(sourcePath).toLowerCase();
  // Judged by the extension alone, in lower case, before the source is opened: `map.PNG` passes,
  // and `song.mp3` is refused unread. Attachments may have any extension.
  if (lane === "image" && !SUPPORTED_IMAGE_EXTS.includes(extension)) {
    return refuse(
      "invalid-intent",
      `unsupported image extension "${extension}", supported: ${SUPPORTED_IMAGE_EXTS.join(", ")}`,
    );
  }
  const source = await contentOfSource(sourcePath);
  if (source.state !== "present") {
    const why = source.state === "absent" ? "it is not there" : source.detail;
    return refuse("unreadable-target", `the file to import could not be read (${why})`);
  }
  // The hash has to be known first, because a name may carry a mark made from it.
  const name = importedFileName(request, source.hash);
  const register = await readRegister(root);
  // A `Register` has no `status`, so the key tells a refusal. Only a failed read ends the import
  // here; a register whose text makes no sense comes back with a notice, and the import goes on.
  if ("status" in register) return register;

  const placed = await placeFile(root, request, { name, source, register });
  if ("status" in placed) return placed;
  const { entry, isNameOurs } = request;
  // Compared with the path that was settled just now, which for known bytes is that of the older
  // file and not one made from the request.
  const isDescribed = entry?.describedFiles?.includes(placed.file.relativePath) === true;
  // The id needs the mark as much as the file name does: two pasted pictures that both start from
  // `pasted-picture` would otherwise get one id on two computers.
  const mark = isNameOurs ? markOfContent(source.hash) : "";
  const described =
    entry && !isDescribed
      ? await describeFile(root, { ...entry, idBase: entry.idBase + mark }, placed, request, typeToFolder)
      : undefined;
  if (described && "status" in described) return described;

  const members: CrossFamilyMember[] = [...placed.members];
  if (described) {
    // A file that was there already brings no members. The entry is then the first in the list and
    // has no cause to point to, so it counts as authored. Otherwise the copy at index 0 is its
    // cause.
    const cause = members.length === 0 ? AUTHORED : CAUSED_BY_FILE;
    members.push({ family: "entry", ...described.member, expected: ABSENT, ...cause });
  }
  // The intent is null only when the file is known and no entry is to be made. The facts about the
  // file are returned either way.
  return {
    ok: true,
    intent:
      members.length === 0 ? null : { intent: `import ${lane} ${name}`, subsystem: "asset-import", members },
    file: placed.file,
    ...(described?.dimensions && { dimensions: described.dimensions }),
    ...(described && { entry: { type: described.member.type, id: described.member.id } }),
    ...(register.notice !== undefined && { notice: register.notice }),
  };
}

const AUTHORED = { derivation: "authored" } as const;
/**
 * The index counts within the members of the intent. The copy must stay first in the list, or the
 * row and the entry would name a wrong cause.
 */
const CAUSED_BY_FILE = { derivation: "generated", causedByIndex: 0 } as const;

type Content = Extract<FileContentHash, { state: "present" }>;

/**
 * A `stat` that fails answers false, so a missing file goes on to `hashFileContent`, which reports
 * it as absent. Folders are stopped here as well as pipes.
 */
async function contentOfSource(sourcePath: string): Promise<FileContentHash> {
  // A pipe or a device may never end, and the whole world would wait for it.
  const isEndless = await stat(sourcePath).then(
    (facts) => !facts.isFile(),
    () => false,
  );
  return isEndless ? { state: "unreadable", detail: "it is not a file" } : hashFileContent(sourcePath);
}

/**
 * Rows and token come from one reading, so that a change can be bound to the very text it was
 * decided from.
 */
interface Register {
  rows: readonly AssetRecord[];
  token: ByteToken;
  /** Why it can take no rows. The file is brought in nevertheless. */
  notice?: string;
}

/**
 * Three outcomes: rows with a token, a refusal when the file cannot be read from the disk, and no
 * rows but a notice when its text cannot be understood.
 */
export async function readRegister(root: string): Promise<Register | BuiltIntentRefusal> {
  let text: string | null;
  try {
    text = await readPriorBytes(assetManifestPath(root));
  } catch (error) {
    return refuse("unreadable-target", `the asset manifest could not be read (${codeOrMessage(error)})`);
  }
  // No register yet. With `ABSENT` as the expected state, the first row can create the file.
  if (text === null) return { rows: [], token: ABSENT };
  const token = entryByteHash(text);
  const read = parseAssetManifestText(text);
  if (read.state === "valid") return { rows: read.assets, token };
  const notice = `the list of assets cannot be read (${read.reason}); this file was imported path-only and NOT registered, and the manifest was left exactly as it was`;
  return { rows: [], token, notice };
}

// ---- Where the file lies -----------------------------------------------------------------------------------

interface PlacedFile {
  /**
   * `members` is empty for a file that the world holds already, and has the copy alone when the
   * register can take no rows.
   */
  file: ImportedFile;
  members: readonly (MemberOf<"opaque"> | MemberOf<"asset-manifest">)[];
}

/**
 * Tries three things in turn: use the file that a row names for these bytes, bring a missing one
 * back under its old identity, or add a new file with a new row.
 */
async function placeFile(
  root: string,
  { lane, sourcePath, destSubfolder }: AssetImportRequest,
  { name, source, register }: { name: string; source: Content; register: Register },
): Promise<PlacedFile | BuiltIntentRefusal> {
  // The lane counts too: a picture that comes in as an attachment is another asset, with its own
  // file and row, although the bytes are the same.
  const known = register.rows.find(({ sha256, kind }) => sha256 === source.hash && kind === lane);
  const knownFile = known && (await contentAt(root, known.path));
  // The row alone proves nothing, as the file may be gone or painted over since. Its bytes are
  // hashed again, and only then is the copy saved.
  if (known && knownFile?.state === "present" && knownFile.hash === source.hash) {
    const file = { relativePath: known.path, bytesCopied: 0, sourceFilename: name } as const;
    return { file: { ...file, deduplicated: true, assetUid: known.asset_uid }, members: [] };
  }

  // A folder that is cleaned to nothing drops out. For an image, `Old Maps/Region 1` gives
  // `images/Old-Maps-Region-1`, and `..` gives plain `images`.
  const folder = [lane === "image" ? "images" : "attachments", sanitiseSegment(destSubfolder)]
    .filter(Boolean)
    .join("/");
  const relativePath = await freeDestination(root, folder, name, register.rows);
  if (relativePath === null) {
    return refuse("target-exists", `no free file name could be found for ${name}`);
  }
  // `sourceFilename` is the cleaned name without a number, so it can differ both from the name on
  // the computer and from the end of `relativePath`.
  const file = { relativePath, bytesCopied: source.size, sourceFilename: name };
  const copy: MemberOf<"opaque"> = {
    family: "opaque",
    relativePath,
    sourcePath,
    contentHash: source.hash,
    size: source.size,
    media: lane,
    expected: ABSENT,
    ...AUTHORED,
  };
  // The copy goes alone and the result has no `assetUid`: without a row, a new identity would be
  // written down nowhere in the register.
  if (register.notice !== undefined) return { file, members: [copy] };

  // A registered file that went missing is back with these bytes: whatever refers to it finds it again.
  const lost = knownFile?.state === "absent" ? known : undefined;
  const assetUid = lost?.asset_uid ?? generateObjectUid();
  // Moving the row keeps one row for one identity. The two paths always differ, because the old
  // one still counts as taken: `map.png` that returns to `images/assets` becomes `map-2.png`.
  const change: AssetManifestChange = lost
    ? { op: "relocate", assetUid, fromPath: lost.path, toPath: relativePath }
    : {
        op: "add",
        record: {
          asset_uid: assetUid,
          sha256: source.hash,
          path: relativePath,
          kind: lane,
          imported_at: new Date().toISOString(),
        },
      };
  // The copy comes before the row, since the row names index 0 as its cause.
  return {
    file: { ...file, assetUid },
    members: [
      copy,
      { family: "asset-manifest", changes: [change], expected: register.token, ...CAUSED_BY_FILE },
    ],
  };
}

/** Null for a path that leads out of the world: such a row is left alone. */
export async function contentAt(root: string, relativePath: string): Promise<FileContentHash | null> {
  try {
    return await hashFileContent(resolveInsideRoot(root, relativePath));
  } catch (error) {
    if (error instanceof PathEscapeError) return null;
    // Other errors go on to the caller. As null they would pass for a row that leads out of the
    // world, and the file would get a second identity.
    throw error;
  }
}

/**
 * A name that is registered stays taken while its file is missing: the file may come back. Names that differ only in
 * their case are one file on most computers.
 */
export async function freeDestination(
  root: string,
  folder: string,
  name: string,
  rows: readonly Pick<AssetRecord, "path">[],
): Promise<string | null> {
  // A folder that cannot be listed, most often because it is not there yet, counts as empty. A
  // folder outside of the world is not forgiven in this way: the path is resolved before the
  // `catch` is attached, so that error goes through.
  const namesThere = await readdir(resolveInsideRoot(root, folder)).catch(() => []);
  // Whole paths are compared, not bare names, so a row takes a name only in its own folder. With
  // `images/assets/map.png` registered, `Map.png` is refused there and free in `images/maps`.
  const taken = new Set(
    [...rows.map((row) => row.path), ...namesThere.map((there) => `${folder}/${there}`)].map((place) =>
      place.toLowerCase(),
    ),
  );
  for (const candidate of numberedFileNames(name)) {
    const relativePath = `${folder}/${candidate}`;
    // The disk is asked once more for each name that looks free, because a listing that failed
    // looks the same as an empty folder.
    if (!taken.has(relativePath.toLowerCase()) && !(await entryFileExists(root, relativePath)))
      return relativePath;
  }
  // Reached when the plain name and all numbers up to 9999 are taken.
  return null;
}

// ---- The entry that describes it ---------------------------------------------------------------------------

interface DescribedFile {
  /**
   * Path and expected state are not settled here; the caller adds what the landing needs besides.
   */
  member: Pick<MemberOf<"entry">, "type" | "id" | "frontmatter" | "body">;
  dimensions?: string;
}

/**
 * Fills the frontmatter that the page sent with what only the import knows: the free id, the path
 * of the file and the size of the picture.
 */
async function describeFile(
  root: string,
  wanted: AssetEntryRequest,
  { file }: PlacedFile,
  { sourcePath, preferredFilename }: AssetImportRequest,
  typeToFolder: FolderMap,
): Promise<DescribedFile | BuiltIntentRefusal> {
  const { type, idBase, body } = wanted;
  // Asks for an own key, so that a type called `constructor` is not found on the prototype of the
  // map.
  if (!Object.hasOwn(typeToFolder, type)) {
    return refuse(
      "invalid-intent",
      `'${type}' is not an Entry type in this world, so its Entry cannot be created`,
    );
  }
  const id = await freeEntryId(root, wanted, typeToFolder);
  if (id === null) {
    return refuse(
      "target-exists",
      `could not find a free ${type} file name starting from "${idBase}": too many entries already use it`,
    );
  }
  // The decided values are spread last and win over the placeholders. A key that was there as null
  // keeps its position in the object, so the page can set the order of the fields.
  const frontmatter: Record<string, unknown> = {
    ...wanted.frontmatter,
    id,
    file_path: file.relativePath,
    // What was pasted or unpacked lies in a file of ours, whose name means nothing.
    filename: preferredFilename ?? path.basename(sourcePath),
  };
  // Null is how the page asks for the size. If the key is missing or has a value, it stays as it
  // is and the picture is not opened for measuring.
  if (frontmatter["dimensions"] !== null) return { member: { type, id, frontmatter, body } };

  // Measured at the source, because the copy in the world does not exist yet while this is
  // decided.
  const dimensions = await readImageDimensions(sourcePath);
  if (dimensions === null) {
    // The key goes away altogether, so that the entry does not show an empty size.
    delete frontmatter["dimensions"];
    return { member: { type, id, frontmatter, body } };
  }
  return { member: { type, id, frontmatter: { ...frontmatter, dimensions }, body }, dimensions };
}

const MOST_IDS_TRIED = 999;

async function freeEntryId(
  root: string,
  { type, idBase, avoidIds }: AssetEntryRequest,
  typeToFolder: FolderMap,
): Promise<string | null> {
  // Ids that the page wants left alone are skipped without a look at the disk. They are compared
  // exactly, capitals included.
  const avoided = new Set(avoidIds);
  for (let number = 1; number <= MOST_IDS_TRIED; number += 1) {
    // The first try is the bare id and the next has a 2: with `map` taken, the entry becomes
    // `map-2`. The last try ends in -999, and then the answer is null.
    const id = number === 1 ? idBase : `${idBase}-${number}`;
    if (avoided.has(id)) continue;
    if (!(await entryFileExists(root, buildRelativePath(type, id, typeToFolder)))) return id;
  }
  return null;
}

function refuse(status: PersistenceStatus, error: string): BuiltIntentRefusal {
  return { ok: false, status, error };
}
