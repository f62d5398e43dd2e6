import { withReason } from "../../../common/display-words.ts";
import { itemsOf } from "../../../common/unknown-values.ts";
import { useEditingLockStore } from "../../store/editing-stores.ts";
import { entryIndexOf } from "../../store/entry-index.ts";
import { rowKey, type LoadedEntry } from "../../store/loaded-entry.ts";
import { useWorldStore } from "../../store/world-store.ts";
import { addPicturesToImages } from "../rich-text/add-pictures.ts";
import { bringInFiles, onlyPictures, tell } from "./file-drop.ts";
import { PageFileDrop } from "./page-file-drop.tsx";

export interface EntryPictureDropProps {
  entry: LoadedEntry;
  /** A form takes the picture into its draft; without one the entry is saved at once. */
  form?: { readonly draft: Readonly<Record<string, unknown>>; patch(key: string, value: unknown): void };
}

/**
 * Gives an entry the pictures that are dropped anywhere on its page, unless a field there takes them. Draws nothing but a
 * hint while files are held over the window, so it can stand anywhere in the page.
 */
export function EntryPictureDrop({ entry: row, form }: EntryPictureDropProps) {
  const isLocked = useEditingLockStore((state) => state.locked);
  if (isLocked || row.type === "asset") return null;
  return (
    <PageFileDrop onFiles={(paths) => void takePictures(row, form, paths)}>
      Drop the picture to add it to {row.entry.name}
    </PageFileDrop>
  );
}

async function takePictures(
  row: LoadedEntry,
  form: EntryPictureDropProps["form"],
  paths: readonly string[],
): Promise<void> {
  const assets = await bringInFiles(onlyPictures(paths));
  if (assets.length === 0) return;

  // The entry may have been changed while the files were copied.
  const { entries, updateEntry } = useWorldStore.getState();
  const now = entryIndexOf(entries).byKey.get(rowKey(row)) ?? row;
  let images: unknown[] | null = null;
  addPicturesToImages(
    {
      images: itemsOf((form?.draft ?? now.entry)["images"]),
      onImagesChange: (next) => (images = next),
    },
    assets.map(({ assetId }) => assetId),
  );
  if (images === null) return;
  if (form) return form.patch("images", images);
  try {
    await updateEntry({ ...now, entry: { ...now.entry, images } });
  } catch (error) {
    tell(withReason("The picture is among the world’s assets, but not in this entry:", error));
  }
}
