/** Files of the computer that are dropped on the page. */
import { useState, type DragEvent } from "react";
import { withReason } from "../../../common/display-words.ts";
import { bridge } from "../../bridge/devadidov.ts";
import { useNotificationStore } from "../../services/notifications.ts";
import type { SpoilerLevel } from "../../store/rules/spoilers.ts";
import { importFile, type ImportedAsset } from "./asset-import.ts";
import { assetKindOfPath, fileNameOf, isImageKind, isUnseenPhoto } from "./asset-kinds.ts";

export function carriesFiles({ dataTransfer }: { dataTransfer: DataTransfer | null }): boolean {
  return dataTransfer?.types.includes("Files") === true;
}

/** Their paths, readable only while the drop is being heard. What has no place on the disk is left out, and told. */
export function droppedPaths({ dataTransfer }: { dataTransfer: DataTransfer | null }): string[] {
  const paths: string[] = [];
  for (const file of dataTransfer?.files ?? []) {
    const path = bridge().getPathForDroppedFile(file);
    if (path !== "") paths.push(path);
    // A folder, a picture out of a browser, or a file that has just been removed.
    else tell(`“${file.name}” was not added: it is not a file on this computer.`);
  }
  return paths;
}

/** For places that show pictures alone; what is none is told. */
export function onlyPictures(paths: readonly string[]): string[] {
  const pictures = paths.filter((path) => isImageKind(assetKindOfPath(path)));
  const other = paths.find((path) => !pictures.includes(path));
  if (other !== undefined) {
    tell(
      isUnseenPhoto(other)
        ? `“${fileNameOf(other)}” was not added: Tavro cannot show photos of this kind. Save it as a JPEG first.`
        : `“${fileNameOf(other)}” is no picture. Drop it into a text to link it there.`,
    );
  }
  return pictures;
}

interface BringInOptions {
  /** Who may see each file; everybody when nothing is said. */
  levels?: readonly SpoilerLevel[];
  /** Hears of each as soon as it is in the world, or could not come. */
  onEach?: (asset: ImportedAsset | null, index: number) => void;
}

/** By their paths, or as they were pasted. One after another: each takes a name that is free only then. What cannot come in is told, and the others do. */
export async function bringInFiles(
  files: readonly (string | File)[],
  { levels = [], onEach }: BringInOptions = {},
): Promise<ImportedAsset[]> {
  const assets: ImportedAsset[] = [];
  const problems: string[] = [];
  for (const [index, file] of files.entries()) {
    const isPath = typeof file === "string";
    let asset: ImportedAsset | null = null;
    try {
      asset = await importFile(file, levels[index]);
      if (asset) assets.push(asset);
    } catch (error) {
      const name = isPath ? fileNameOf(file) : file.name;
      problems.push(withReason(`“${name}” was not added:`, error));
    }
    onEach?.(asset, index);
  }
  const unseen = assets.find(({ filename }) => isUnseenPhoto(filename));
  if (unseen) {
    tell(
      `“${unseen.filename}” was added as a file, for Tavro cannot show photos of this kind. Save it as a JPEG to see it here.`,
    );
  }
  const [first, ...others] = problems;
  if (first !== undefined) {
    tell(others.length === 0 ? first : `${problems.length} files were not added. ${first}`);
  }
  return assets;
}

export function tell(message: string): void {
  useNotificationStore.getState().push({ kind: "problem", message });
}

/** What an element needs that takes dropped files. It has `data-file-over` while files are held over it. */
export function useFileDrop(onFiles: (paths: readonly string[]) => void, isOff = false) {
  const [isOver, setOver] = useState(false);
  const hear = (over: boolean) => (event: DragEvent) => {
    if (isOff || !carriesFiles(event)) return;
    // Whatever lies around this element must not take them too.
    event.preventDefault();
    event.stopPropagation();
    setOver(over);
    if (event.type !== "drop") return;
    const paths = droppedPaths(event);
    if (paths.length > 0) onFiles(paths);
  };
  return {
    onDragEnter: hear(true),
    onDragOver: hear(true),
    onDragLeave: hear(false),
    onDrop: hear(false),
    "data-file-over": isOver || undefined,
  };
}
