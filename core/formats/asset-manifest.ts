/**
 * `_world/asset-manifest.yaml`: the register that gives every picture and attachment of a world an identity which
 * survives a move. One uid, one path and one source has at most one row. A file that breaks this was edited by hand or
 * damaged: it is reported, and never rewritten, until a person repairs it. The file is only written together with the
 * files that its rows name, in one landing.
 */
import path from "node:path";

import { readPlainText } from "../base/plain-files.ts";
import { ASSET_MANIFEST_PATH, type AssetManifestState, type AssetRecord } from "../../common/assets.ts";
import type { FrontMatter } from "../../common/entries.ts";
import { isMapping, isFilledText } from "../../common/unknown-values.ts";
import { isContentToken } from "../disk/byte-token.ts";
import { isValidObjectUid } from "../disk/object-uid.ts";
import { yamlCompat } from "../../common/yaml.ts";

export const assetManifestRelativePath = ASSET_MANIFEST_PATH;

export type AssetManifestChange =
  | { op: "add"; record: AssetRecord }
  | { op: "relocate"; assetUid: string; fromPath: string; toPath: string }
  | ({ op: "update"; assetUid: string } & Pick<AssetRecord, "sha256" | "path" | "kind" | "retouched">)
  | { op: "remove"; assetUid: string; path: string };

export type PreparedAssetManifest =
  | { ok: true; /** The new file text. */ bytes: string; assets: AssetRecord[] }
  | { ok: false; reason: string };

type Mapping = Record<string, unknown>;
type Rows = Mapping[];

export function assetManifestPath(root: string): string {
  return path.join(root, assetManifestRelativePath);
}

export async function loadAssetManifest(root: string): Promise<AssetManifestState> {
  let text: string;
  try {
    text = await readPlainText(assetManifestPath(root));
  } catch (error) {
    const { code, message } = error as NodeJS.ErrnoException;
    return code === "ENOENT"
      ? { state: "absent" }
      : { state: "invalid", reason: `could not read: ${message}` };
  }
  return parseAssetManifestText(text);
}

export function parseAssetManifestText(text: string): Exclude<AssetManifestState, { state: "absent" }> {
  const read = readDocument(text);
  return typeof read === "string"
    ? { state: "invalid", reason: read }
    : { state: "valid", assets: read.rows.map(toRecord) };
}

/** The whole document with all its keys, or the first problem in it. */
function readDocument(text: string): { document: Mapping; rows: Rows } | string {
  let document: unknown;
  try {
    document = yamlCompat.load(text);
  } catch (error) {
    return `YAML parse error: ${(error as Error).message}`;
  }
  if (!isMapping(document)) return "not a YAML mapping";
  const rows = document["assets"];
  if (!Array.isArray(rows)) return "`assets` is not a list";
  return problemInRows(rows) ?? { document, rows: rows as Rows };
}

/** No two rows share one of these. */
const UNIQUE_KEYS = ["asset_uid", "path", "source"] as const;

function problemInRows(rows: readonly unknown[]): string | null {
  const seen = { asset_uid: new Set<unknown>(), path: new Set<unknown>(), source: new Set<unknown>() };
  for (const [index, row] of rows.entries()) {
    const place = `assets[${index}]`;
    if (!isMapping(row)) return `${place} is not a mapping`;
    if (!isValidObjectUid(row["asset_uid"])) return `${place}.asset_uid is malformed`;
    if (!isContentToken(row["sha256"])) return `${place}.sha256 is malformed`;
    if (!isFilledText(row["path"])) return `${place}.path is missing`;
    if (row["kind"] !== "image" && row["kind"] !== "attachment") {
      return `${place}.kind is not image|attachment`;
    }
    for (const key of UNIQUE_KEYS) {
      const value = row[key];
      if (!isFilledText(value)) continue;
      if (seen[key].has(value)) return `duplicate ${key} ${value} (${place})`;
      seen[key].add(value);
    }
  }
  return null;
}

function toRecord(row: Mapping): AssetRecord {
  const {
    asset_uid,
    sha256,
    path: place,
    kind,
    imported_at,
    source,
    retouched,
  } = row as unknown as AssetRecord;
  return {
    asset_uid,
    sha256,
    path: place,
    kind,
    imported_at: typeof imported_at === "string" ? imported_at : "",
    ...(isFilledText(source) && { source }),
    ...(retouched === true && { retouched }),
  };
}

/**
 * The new text after `changes`, each of which sees the result of those before it. `current` is null when there is no
 * file. Keys that this build does not know survive; the file's comments and layout do not.
 */
export function prepareAssetManifestBytes(
  current: string | null,
  changes: readonly AssetManifestChange[],
): PreparedAssetManifest {
  const read = current === null ? { document: { assets: [] }, rows: [] } : readDocument(current);
  if (typeof read === "string") {
    return refused(`the asset manifest is not valid (${read}), and an invalid manifest is never rewritten`);
  }
  const rows = [...read.rows];
  for (const change of changes) {
    const problem = applyChange(rows, change);
    if (problem !== null) return refused(problem);
  }
  const bytes = textOf(read.document, rows);
  // Judged as a reader will, so that nothing is written which that reader would refuse.
  const written = parseAssetManifestText(bytes);
  if (written.state === "invalid") {
    return refused(`the change would leave the asset manifest invalid (${written.reason})`);
  }
  return { ok: true, bytes, assets: written.assets };
}

function textOf(document: Mapping, rows: Rows): string {
  return yamlCompat.dump({ ...document, assets: rows }, { lineWidth: 120, noRefs: true });
}

/**
 * One text of two copies that went on separately. A row that only one of them has stays. Where they disagree about a
 * picture or its place, that row counts which tells the truth of the file, then one that says where the picture came
 * from, and else theirs. A row goes with its file, unless both still have it. Null when either copy is not valid.
 */
export function mergeAssetManifests(
  ours: string,
  theirs: string,
  isTrue: (row: AssetRecord) => boolean,
  isRemoved: (path: string) => boolean = () => false,
): string | null {
  const [own, other] = [readDocument(ours), readDocument(theirs)];
  if (typeof own === "string" || typeof other === "string") return null;
  const areBothNaming = (place: unknown) =>
    [own, other].every(({ rows }) => rows.some((row) => row["path"] === place));
  const stays = ({ path: place }: Mapping) => !isRemoved(String(place)) || areBothNaming(place);
  const worthOf = (row: Mapping) => (isTrue(toRecord(row)) ? 2 : 0) + (isFilledText(row["source"]) ? 1 : 0);
  const marksOf = (row: Mapping) =>
    UNIQUE_KEYS.flatMap((key) => (isFilledText(row[key]) ? `${key} ${row[key]}` : []));

  const merged = new Set(other.rows.filter(stays));
  const holders = new Map<string, Mapping>();
  for (const row of merged) for (const mark of marksOf(row)) holders.set(mark, row);
  let isChanged = merged.size < other.rows.length;
  // The surest first: a row that gives way to a rival would be lost where that one has to go in its turn.
  for (const row of own.rows.filter(stays).toSorted((one, next) => worthOf(next) - worthOf(one))) {
    const rivals = new Set(marksOf(row).flatMap<Mapping>((mark) => holders.get(mark) ?? []));
    if ([...rivals].some((rival) => worthOf(rival) >= worthOf(row))) continue;
    for (const rival of rivals) {
      merged.delete(rival);
      for (const mark of marksOf(rival)) holders.delete(mark);
    }
    merged.add(row);
    for (const mark of marksOf(row)) holders.set(mark, row);
    isChanged = true;
  }
  return isChanged ? textOf({ ...own.document, ...other.document }, [...merged]) : theirs;
}

/** Changes the rows in place; answers why it could not. */
function applyChange(rows: Rows, change: AssetManifestChange): string | null {
  if (change.op === "add") {
    const { asset_uid, sha256, path: place, kind, imported_at, source, retouched } = change.record;
    const origin = { ...(source && { source }), ...(retouched && { retouched }) };
    rows.push({ asset_uid, sha256, path: place, kind, imported_at, ...origin });
    return null;
  }
  const index = rows.findIndex((row) => row["asset_uid"] === change.assetUid);
  const row = rows[index];
  switch (change.op) {
    case "update": {
      if (!row) return `asset ${change.assetUid} is not recorded any more`;
      const { retouched: _before, ...kept } = row;
      const { sha256, path: place, kind, retouched } = change;
      rows[index] = { ...kept, sha256, path: place, kind, ...(retouched && { retouched }) };
      return null;
    }
    case "relocate":
      if (row?.["path"] !== change.fromPath) return notRecordedAt(change.assetUid, change.fromPath);
      rows[index] = { ...row, path: change.toPath };
      return null;
    case "remove":
      if (row?.["path"] !== change.path) return notRecordedAt(change.assetUid, change.path);
      rows.splice(index, 1);
      return null;
    default:
      return change satisfies never;
  }
}

function notRecordedAt(assetUid: string, place: string): string {
  return `asset ${assetUid} is not recorded at ${place} any more`;
}

function refused(reason: string): PreparedAssetManifest {
  return { ok: false, reason };
}

/** The `source` of a picture that a pack brought. By it the pack knows its picture again, wherever that was moved. */
export function packAssetSource(packId: string, archivePath: string): string {
  return `pack:${packId}:${archivePath}`;
}

/** Front matter that leaves this world: an `asset_uid` means nothing in another one. */
export function stripImageRefAssetUids(frontMatter: FrontMatter): FrontMatter {
  return withImages(frontMatter, ({ asset_uid: _own, ...image }) => image);
}

/** Front matter that came from outside, pointed at the uids that its pictures got in this world, by their paths. */
export function attachImageRefAssetUids(
  frontMatter: FrontMatter,
  uidsByPath: ReadonlyMap<string, string>,
): FrontMatter {
  if (uidsByPath.size === 0) return frontMatter;
  return withImages(frontMatter, (image) => {
    const uid = typeof image["path"] === "string" ? uidsByPath.get(image["path"]) : undefined;
    return uid === undefined ? image : { ...image, asset_uid: uid };
  });
}

/** Older entries name a picture by its path alone; those stay as they are. */
function withImages(frontMatter: FrontMatter, change: (image: Mapping) => Mapping): FrontMatter {
  const images = frontMatter["images"];
  if (!Array.isArray(images)) return frontMatter;
  return {
    ...frontMatter,
    images: images.map((image: unknown) => (isMapping(image) ? change(image) : image)),
  };
}
