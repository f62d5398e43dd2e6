/** Brings pictures to their entries and approves them. Each action answers the line that says what it did. */
import { counted } from "../../../common/display-words.ts";
import type { FrontMatter } from "../../../common/entries.ts";
import {
  approvalKey,
  type ArtworkApproval,
  type ArtworkAttachment,
  type ArtworkImportRequest,
  type ArtworkImportResult,
  type ArtworkImportStatus,
  type ArtworkImportView,
  type ArtworkPair,
  waitsForApproval,
} from "../../../common/studio/artwork.ts";
import { pictureFieldOf } from "../../../common/schemas.ts";
import { isMapping, listOrNone, textsOf } from "../../../common/unknown-values.ts";
import { bridge } from "../../bridge/devadidov.ts";
import { takeInNewPicture } from "../../store/asset-manifest-store.ts";
import {
  assetEntryOfFile,
  ensureAssetEntryForFile,
  nameFromStem,
  slashedPath,
} from "../../editing/assets/asset-entries.ts";
import { persistAssetImport } from "../../editing/assets/asset-import.ts";
import { fileExtension, fileNameOf } from "../../editing/assets/asset-kinds.ts";
import { findEntryById } from "../../store/entry-index.ts";
import type { EntryRecord, LoadedEntry } from "../../store/loaded-entry.ts";
import { wikiLink, wikiLinkTarget } from "../../store/rules/wiki-links.ts";
import { schemaOf, useSchemasStore } from "../../store/schemas-store.ts";
import { useWorldStore } from "../../store/world-store.ts";
import { ENTRY_LEFT_PACK, entryNow, worldEntries } from "../shared/pack-saves.ts";
import { idFromName, nameOfRow } from "../shared/studio-entries.ts";
import { artworkMatcher, type MatchCandidate } from "./artwork-match.ts";

/**
 * Brings picture files into a pack, ties each to an entry of the world and records its approval.
 * Imports and the pairs that the pack carries are merged into rows, which the approving and
 * leaving-out actions take. A pair needs its approval alone, while an import is first copied into
 * the world and put on its entry, then looked up among the pack's pairs. Entries change through
 * the world store, imports and approvals through the bridge, and an approval key tells which pair
 * an import became.
 */
export type ArtworkRow =
  | { kind: "import"; key: string; file: string; path: string; picture: ArtworkImportView }
  | {
      kind: "pair";
      key: string;
      file: string;
      path: string;
      pair: ArtworkPair;
      /**
       * Undefined when no import is known to have become this pair.
       */
      picture: ArtworkImportView | undefined;
    };

/**
 * An approved picture is shown as the pair that it became, and waits again once its entry no longer shows it. While the
 * `pairs` are not known (null), nobody can tell.
 */
export function artworkRows(
  all: readonly ArtworkImportView[],
  pairs: readonly ArtworkPair[] | null,
): ArtworkRow[] {
  // Without pairs this set is empty, so the test below has to ask for pairs first; otherwise every
  // approved import with an attachment would fall back to pending while the list is unknown.
  const carried = new Set(pairs?.map(approvalKey));
  const imports = all.map((one) => {
    const isGone =
      pairs && one.status === "approved" && one.attached && !carried.has(approvalKey(one.attached));
    // The change is made in a copy for display. The status that the core keeps stays approved.
    return isGone ? { ...one, status: "pending" as const } : one;
  });
  // Holds each import with an attachment, whatever its status, so that a pair can show where it
  // came from. Should two share a key, the later one stands.
  const became = new Map(
    imports.flatMap((one) => (one.attached ? [[approvalKey(one.attached), one] as const] : [])),
  );
  const waiting = (status: ArtworkImportStatus) =>
    imports
      .filter((picture) => picture.status === status)
      .map((picture) => ({
        kind: "import" as const,
        key: picture.id,
        file: picture.original_filename,
        path: picture.world_path,
        picture,
      }));
  const attached = (pairs ?? []).map((pair) => {
    const key = approvalKey(pair);
    return {
      kind: "pair" as const,
      key,
      file: fileNameOf(pair.image_path),
      path: pair.image_path,
      pair,
      picture: became.get(key),
    };
  });
  // Approved imports get no row of their own, since they are represented by their pair.
  return [...waiting("pending"), ...attached, ...waiting("rejected")];
}

/** Asked before each step of long work, which ends when it answers no. */
type GoesOn = (done: number, of: number) => boolean;

/** What was brought in stays when the rest is stopped, or Tavro is closed. */
const PICTURES_AT_ONCE = 8;

export async function importPictures(
  packId: string,
  paths: readonly string[],
  candidates: readonly MatchCandidate[],
  goesOn: GoesOn,
): Promise<string> {
  const match = artworkMatcher(candidates);
  let [added, matched, done] = [0, 0, 0];
  const skipped: ArtworkImportResult["skipped"] = [];
  // goesOn is asked once for each batch: 20 paths ask at 0, 8 and 16 and send 8, 8 and 4. When it
  // answers no, done stays below the number of paths, which is how the ending knows that the run
  // was stopped.
  while (done < paths.length && goesOn(done, paths.length)) {
    const requests: ArtworkImportRequest[] = [];
    for (const path of paths.slice(done, done + PICTURES_AT_ONCE)) {
      requests.push(match(path));
      // Against a large pack each name takes a moment, and the window must draw in between.
      await new Promise((resolve) => setTimeout(resolve));
    }
    const result = await bridge().artworkImportsAdd(requests, packId);
    // Counts on the core listing the new imports last: with 30 imports and 5 added, it takes those
    // from index 25. The start is reckoned from the length because slice(-0) would return the
    // whole list when nothing was added.
    const latest = result.imports.slice(result.imports.length - result.added);
    matched += latest.filter((picture) => picture.match).length;
    added += result.added;
    skipped.push(...result.skipped);
    // Moves on by what was sent, not by what was added, so skipped files count as done and are not
    // sent again.
    done += requests.length;
  }
  // With 5 added and 3 matched it reads "3 of them", with 4 of 4 "each", and with 1 of 1 "it".
  const who = matched < added ? `${matched} of them` : added === 1 ? "it" : "each";
  const stopped = done < paths.length ? "Stopped. " : "";
  const ending =
    added === 0
      ? `${stopped}No images were imported.`
      : `${stopped}${counted(added, "image")} imported. Tavro suggested a match for ${who}.`;
  return skipped.length === 0
    ? ending
    : `${ending} Skipped: ${skipped.map(({ file, reason }) => `${file} (${reason})`).join("; ")}`;
}

async function importAsAsset(
  sourcePath: string,
  fileName: string,
  name?: string,
): Promise<{ id: string; path: string }> {
  // Takes off the last extension alone: "ann-art.png" gives "ann-art" and "a.b.png" gives "a.b".
  // The stem then serves as the base of the asset's id, and as its name when none is given.
  const stem = fileName.replace(/\.[^.]+$/, "");
  const fields = {
    id: null,
    name: name ?? nameFromStem(stem),
    spoiler_level: "public",
    file_path: null,
    filename: null,
    dimensions: null,
  };
  const landed = await persistAssetImport({
    lane: "image",
    sourcePath,
    destSubfolder: "assets",
    preferredFilename: fileName,
    entry: { type: "asset", idBase: idFromName(stem) || "asset", fields },
  });
  // A picture that the world holds already keeps the asset it has.
  const id = landed.entry?.id ?? assetEntryOfFile(worldEntries(), landed.relativePath)?.entry.id;
  // The file is already in the world at this point, but without an id there is nothing for an
  // entry to link to.
  if (id === undefined) throw new Error("The picture was imported but its asset entry was not made.");
  return { id, path: landed.relativePath };
}

/**
 * Rows on the screen can outlive their entry, so it is looked up again and its absence stops the
 * action before anything is written for it.
 */
function existingEntry(type: string, id: string): LoadedEntry {
  const row = entryNow(type, id);
  if (!row) throw new Error(ENTRY_LEFT_PACK);
  return row;
}

/** Reads the entry at the last moment: copying a picture takes long enough for it to change. */
async function changeEntry(
  type: string,
  id: string,
  change: (entry: EntryRecord) => FrontMatter,
): Promise<void> {
  // The fields that change returns replace those of the current entry and the others stay. A list
  // must therefore be returned whole, built from the entry that is passed in.
  const row = existingEntry(type, id);
  await useWorldStore.getState().updateEntry({ ...row, entry: { ...row.entry, ...change(row.entry) } });
}

const schemaNow = (type: string) => schemaOf(useSchemasStore.getState().schemas, type);

const primaryFieldOf = (type: string) => pictureFieldOf(schemaNow(type));

/**
 * Follows the link in the type's picture field to an asset entry. It is undefined when the type
 * has no such field or the link leads to no asset.
 */
function primaryAssetOf({ type, entry }: LoadedEntry): EntryRecord | undefined {
  const link = wikiLinkTarget(entry[primaryFieldOf(type) ?? ""]);
  return findEntryById(worldEntries(), link ?? "", "asset")?.entry;
}

/**
 * Given with forward slashes so that it can be compared with the paths in galleries and pairs.
 * Callers read an empty text as no primary picture.
 */
const primaryPictureOf = (row: LoadedEntry): string => slashedPath(primaryAssetOf(row)?.["file_path"]);

const spoilerLevelOf = (picture: unknown): string =>
  textsOf(picture, "spoiler_level").spoiler_level || "public";

const galleryItem = (path: string) => ({ path, caption: "", spoiler_level: "public" });

/**
 * A gallery may hold mappings with a path or bare paths, and both have to compare alike.
 */
const pathOfItem = (item: unknown): unknown => (isMapping(item) ? item["path"] : item);

/** An entry's first picture becomes its primary image, if its type has one. */
async function attachPicture(packId: string, picture: ArtworkImportView): Promise<ArtworkAttachment> {
  const { match, file, abs_path: source, attached: earlier } = picture;
  if (!match) throw new Error("Choose an entry for this picture first.");
  const { entry_type, entry_id } = match;
  const row = existingEntry(entry_type, entry_id);
  const shown = [primaryPictureOf(row), ...listOrNone(row.entry["images"]).map(pathOfItem)];
  const isSameEntry = earlier?.entry_type === entry_type && earlier.entry_id === entry_id;
  // Makes a second try harmless: when an earlier run noted this entry and the entry still shows
  // the picture, nothing is copied again. Another entry chosen since, or a picture taken off,
  // leads to a new attachment.
  if (isSameEntry && shown.includes(earlier.image_path)) return earlier;

  /** Before the entry is saved: a run that is cut off there must not add the picture twice when it is tried again. */
  async function note(image_path: string, role: ArtworkAttachment["role"]): Promise<ArtworkAttachment> {
    const attached = { entry_type, entry_id, image_path, role };
    await bridge().artworkImportsUpdate(picture.id, { attached }, packId);
    return attached;
  }
  // A link names an id alone, so the picture's own entry must not take that of the entry it shows.
  const fileName = `${entry_id}-art${fileExtension(file)}`;
  const primary = primaryFieldOf(entry_type);
  // The picture becomes primary when the type has a field for it and no file is shown there. A
  // link that leads to no asset counts as free, and is replaced.
  if (primary && primaryPictureOf(row) === "") {
    const asset = await importAsAsset(source, fileName, nameOfRow(row));
    const attached = await note(asset.path, "hero");
    await changeEntry(entry_type, entry_id, () => ({ [primary]: wikiLink(asset.id) }));
    return attached;
  }
  // A type without a known schema falls back to its own name as the folder.
  const folder = schemaNow(entry_type)?.folder ?? entry_type;
  const copy = textsOf(
    await bridge().importImageFromPath(source, folder, fileName),
    "relativePath",
    "assetUid",
    "error",
  );
  // The core reports a failed copy in its answer and not by throwing, so an empty path is the
  // sign. Stopping here keeps the entry from naming a file that does not exist.
  if (copy.relativePath === "")
    throw new Error(copy.error || "The picture could not be copied into your world.");
  await takeInNewPicture();
  // The asset uid is added only when the core gave one, so the item never carries an empty one.
  const item = { ...galleryItem(copy.relativePath), ...(copy.assetUid && { asset_uid: copy.assetUid }) };
  const attached = await note(copy.relativePath, "gallery");
  // Appends to the gallery as it is at the time of the save, which keeps pictures that were added
  // while this one was being copied.
  await changeEntry(entry_type, entry_id, ({ images }) => ({ images: [...listOrNone(images), item] }));
  return attached;
}

/** The former primary picture joins the gallery, so that nothing is lost. What was hidden stays hidden in its new place. */
export async function makePrimary({
  entry_type: type,
  entry_id: id,
  image_path: path,
}: ArtworkPair): Promise<string> {
  const row = existingEntry(type, id);
  // The former picture and its level are read now, because the link to them is overwritten below.
  const former = primaryPictureOf(row);
  const formerLevel = spoilerLevelOf(primaryAssetOf(row));
  // The level comes from the gallery item. A picture that is not in the gallery has no item and
  // counts as public.
  const level = spoilerLevelOf(listOrNone(row.entry["images"]).find((item) => pathOfItem(item) === path));
  // Checked before the asset entry and the entry itself are touched, so a path outside the world
  // changes nothing.
  if ((await bridge().artworkImportsWorldFile(path)) === null)
    throw new Error("That picture is not inside your world.");
  const primary = primaryFieldOf(type);
  // The new asset entry is given the level of the gallery item. Types without a primary field need
  // no asset, and link stays unused for them.
  const link = primary && wikiLink(await ensureAssetEntryForFile(path, level));
  await changeEntry(type, id, ({ images }) => {
    const isChosen = (item: unknown) => pathOfItem(item) === path;
    const others = listOrNone(images).filter((item) => !isChosen(item));
    // Without a primary field, the first gallery picture takes that part: choosing b from a, b, c
    // gives b, a, c.
    if (!primary) return { images: [...listOrNone(images).filter(isChosen), ...others] };
    const joining = former ? [{ ...galleryItem(former), spoiler_level: formerLevel }] : [];
    // With a primary field, the chosen picture leaves the gallery and the former one goes to its
    // end: choosing b from a, b while f was primary leaves a, f.
    return { [primary]: link, images: [...others, ...joining] };
  });
  return `${fileNameOf(path)} is the primary image now.`;
}

export function manualArtworkApproval(pair: ArtworkPair | undefined, now: Date): ArtworkApproval | undefined {
  // An approval holds for a picture with a known hash, so a pair without one cannot get an
  // approval.
  if (!pair?.image_sha256) return undefined;
  const { image_path, image_sha256, entry_type, entry_id, entry_identity, role } = pair;
  const how = {
    match_method: "manual" as const,
    match_score: null,
    original_filename: fileNameOf(image_path),
    approved_at: now.toISOString(),
  };
  // Picks the fields one by one, so the pair's other fields, such as its status, stay out of the
  // stored approval.
  return { image_path, image_sha256, entry_type, entry_id, entry_identity, role, ...how };
}

/**
 * An import can be approved while it is pending and has an entry; for a pair, the shared rule
 * waitsForApproval decides.
 */
export const mayBeApproved = (row: ArtworkRow): boolean =>
  row.kind === "pair"
    ? waitsForApproval(row.pair)
    : row.picture.status === "pending" && row.picture.match !== null;

async function approvePicture(packId: string, picture: ArtworkImportView): Promise<string> {
  const attached = await attachPicture(packId, picture);
  // The status is saved before the approval is attempted. If the pack's report gives no pair
  // below, the import still counts as approved and goes on as the pair it became.
  await bridge().artworkImportsUpdate(picture.id, { status: "approved", attached }, packId);
  const name = nameOfRow(existingEntry(attached.entry_type, attached.entry_id));
  // Read after the attachment, because the hash and the entry's identity come from the new pair,
  // which an earlier report could not hold.
  const report = await bridge().artworkReport(packId);
  const pair =
    report.kind === "ok" ? report.pairs.find((one) => approvalKey(one) === approvalKey(attached)) : undefined;
  const approval = manualArtworkApproval(pair, new Date());
  const { original_filename, match } = picture;
  if (!approval) {
    // While the pack does not pass, there is no list.
    const remedy =
      report.kind === "ok"
        ? "Approve it in the list."
        : "Approve it here once the pack passes its validation.";
    // Thrown although the picture stays attached: the caller's run ends here, and the message
    // tells where the approval can still be given.
    throw new Error(`${original_filename} was attached to ${name} but is not approved yet. ${remedy}`);
  }
  // The file name and the match of the import replace the manual values, so the approval records
  // how the entry was really found.
  await bridge().artworkApprovalsApprove(
    {
      ...approval,
      original_filename,
      match_method: match?.method ?? "manual",
      match_score: match?.score ?? null,
    },
    packId,
  );
  return `${name} as ${attached.role === "hero" ? "its primary image" : "an additional image"}`;
}

export async function approveRows(
  packId: string,
  rows: readonly ArtworkRow[],
  goesOn: GoesOn,
): Promise<string> {
  // The pairs first: attaching a picture may change what the pack carries.
  const open = rows
    .filter(mayBeApproved)
    .toSorted((one, other) => Number(one.kind === "import") - Number(other.kind === "import"));
  const done: string[] = [];
  // One at a time, each awaited. An error from one picture ends the run, and the approvals made
  // before it stay.
  for (const row of open) {
    if (!goesOn(done.length, open.length)) return `Stopped. ${counted(done.length, "image")} approved.`;
    const approval = row.kind === "pair" ? manualArtworkApproval(row.pair, new Date()) : undefined;
    if (approval) await bridge().artworkApprovalsApprove(approval, packId);
    done.push(row.kind === "pair" ? row.pair.entry_name : await approvePicture(packId, row.picture));
  }
  const skipped = rows.length - open.length;
  // The collected texts are used for a single picture alone, as in "Approved for Ann as its
  // primary image."; for more, their number is enough.
  if (done.length === 1) return `Approved for ${done[0]}.`;
  return `${done.length} images approved.${skipped > 0 ? ` ${skipped} skipped: no entry chosen or already approved.` : ""}`;
}

export async function setLeftOut(
  packId: string,
  rows: readonly ArtworkRow[],
  { leftOut }: { leftOut: boolean },
): Promise<string> {
  // Takes the pairs whose state differs from the wanted one, so a repeated call sends nothing for
  // them. Imports are passed over, because leaving out is recorded for a pair.
  const pairs = rows.flatMap((row) =>
    row.kind === "pair" && (row.pair.status === "left-out") !== leftOut ? row.pair : [],
  );
  for (const { image_path, entry_type, entry_id } of pairs)
    await bridge().artworkSetLeftOut({ image_path, entry_type, entry_id }, leftOut, packId);
  if (!leftOut) return "Set to ship. Each still needs approval.";
  return pairs.length === 1
    ? `${fileNameOf(pairs[0]!.image_path)} left out of this release. It stays attached in your world.`
    : `${pairs.length} images left out of this release.`;
}
