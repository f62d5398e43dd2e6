/**
 * A map's drawing holds more than its picture shows: layers that are switched off, and the names of its regions. In a
 * bundle that is not for every eye, it is written anew with what a reader sees; any other is copied as it is.
 */
import type { BundleFile } from "../../../common/documents/export-bundle.ts";
import {
  isMapPaintPath,
  mapFilesOf,
  mapRenderPathFor,
  paintFolderFor,
} from "../../../common/maps/map-paths.ts";
import { isFilledText } from "../../../common/unknown-values.ts";
import { emptyLayer, type MapDrawing, type MapItem, PICTURE_STAMP } from "../../maps/drawing/drawing.ts";
import { hrefFromDrawing, serialiseMapDrawing } from "../../maps/files/drawing-file.ts";
import { openDrawing } from "../../maps/files/map-files.ts";
import { backingPictureOf, isPictureHidden } from "../../maps/files/world-pictures.ts";
import { linksOf } from "../../maps/pins/shown-pins.ts";
import type { EntryRecord } from "../../store/loaded-entry.ts";
import type { Bundle } from "./build-bundle.ts";

export async function mapsForReaders({ entries, includedEntries, hiddenIds, ...bundle }: Bundle) {
  const { threshold } = bundle.manifest;
  const drawings: BundleFile[] = [];
  const errors: string[] = [];
  const imagesToCopy = new Set(bundle.imagesToCopy);
  for (const [index, { frontmatter }] of entries.entries()) {
    const { drawing: path } = frontmatter;
    if (!isFilledText(path)) continue;
    const { entry } = includedEntries[index]!;
    const opened = await openDrawing(entry).catch(() => null);
    const isMissing = opened?.text === null;
    if (threshold !== "all" && (!opened || isMissing || opened.warnings.length > 0)) {
      // Of what was not understood, and of the map's picture, nobody can tell what is hidden.
      for (const file of mapFilesOf(path)) imagesToCopy.delete(file);
      // A drawing that is missing is told of when it is copied.
      if (isMissing) imagesToCopy.add(path);
      else errors.push(leftOut(entry));
      continue;
    }
    if (!opened || isMissing) continue;
    const { drawing } = opened;
    const isSecretStamp = (item: MapItem) =>
      item.kind === "stamp" &&
      item.stamp.startsWith(PICTURE_STAMP) &&
      isPictureHidden(item.stamp.slice(PICTURE_STAMP.length), threshold);
    const open = threshold === "all" ? drawing : asReadersSeeIt(drawing, hiddenIds, isSecretStamp);
    // Most maps have no painted ground, and its folder would be told as missing.
    if (!open.layers.some(({ paint }) => paint)) imagesToCopy.delete(paintFolderFor(path) ?? "");
    const backing = backingPictureOf(entry, threshold);
    const hidesBacking = !backing && backingPictureOf(entry, "all") !== undefined;
    if (open === drawing && !hidesBacking) continue;

    const imageHref = hrefFromDrawing(path, backing?.path);
    drawings.push({
      relativePath: path,
      content: serialiseMapDrawing(open, { drawingPath: path, imageHref }),
    });
    imagesToCopy.delete(path);
    imagesToCopy.delete(paintFolderFor(path) ?? "");
    for (const { paint } of open.layers) {
      // A stranger's map may name any file.
      if (paint && isMapPaintPath(paint.file)) imagesToCopy.add(paint.file);
    }
    // The render has the backing picture and the stamps in it.
    if (hidesBacking || drawing.layers.some(({ items }) => items.some(isSecretStamp)))
      imagesToCopy.delete(mapRenderPathFor(path) ?? "");
  }
  return { drawings, imagesToCopy: [...imagesToCopy], errors };
}

const leftOut = ({ name, id }: EntryRecord): string =>
  `the drawing of “${name || id}” was left out: Tavro could not read all of it, so it may hold secrets. Open the map, save it, and export again.`;

/** The same drawing when a reader sees all of it. */
function asReadersSeeIt(
  drawing: MapDrawing,
  hiddenIds: ReadonlySet<string>,
  isSecretStamp: (item: MapItem) => boolean,
): MapDrawing {
  const tellsSecret = (item: MapItem) =>
    item.kind === "region" && linksOf(item).some((id) => hiddenIds.has(id));
  const isOpen = drawing.layers.every(
    ({ visible, items }) => visible && !items.some((item) => tellsSecret(item) || isSecretStamp(item)),
  );
  if (isOpen) return drawing;
  const layers = drawing.layers
    .filter(({ visible }) => visible)
    .map((layer) => ({
      ...layer,
      items: layer.items
        .filter((item) => !isSecretStamp(item))
        .map((item) =>
          item.kind === "region" && tellsSecret(item)
            ? { ...item, name: undefined, label: "", linked_entry: "", linked_entries: undefined }
            : item,
        ),
    }));
  // A drawing has at least one.
  return { ...drawing, layers: layers.length > 0 ? layers : [emptyLayer("layer-1", "Layer 1")] };
}
