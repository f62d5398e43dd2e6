/*
 * Offers buttons that open one picture dialog, either to pick or to make a picture, and puts the
 * chosen link into the entry. The link goes to the schema's picture field, or to the images list
 * when the schema has none. From there the change is handed to the form through onPatch, or saved
 * to the store at once when no onPatch is given.
 */
import { useState } from "react";
import { withReason } from "../../../common/display-words.ts";
import { pictureFieldOf } from "../../../common/schemas.ts";
import { itemsOf } from "../../../common/unknown-values.ts";
import { findEntryById } from "../../store/entry-index.ts";
import type { LoadedEntry } from "../../store/loaded-entry.ts";
import { schemaOf, useSchemasStore } from "../../store/schemas-store.ts";
import { wikiLinkTarget } from "../../store/rules/wiki-links.ts";
import { useWorldStore } from "../../store/world-store.ts";
import { Button } from "../../widgets/button.tsx";
import { SeverityNotice } from "../../widgets/severity-notice.tsx";
import { addPicturesToImages } from "../rich-text/add-pictures.ts";
import { ImageAssetPickerDialog } from "./asset-picker.tsx";
import { useDrawPictureMaker } from "./picture-maker-slot.ts";

export interface AddPictureControlProps {
  entry: LoadedEntry;
  /** `hero` fills the place of the picture at the top. */
  variant?: "hero" | "plain" | undefined;
  /** A form takes the picture into its draft; without it the entry is saved at once. */
  onPatch?: ((key: string, value: unknown) => void) | undefined;
}

/** Offers an entry without a picture its first one. */
export function AddPictureControl({ entry: row, variant = "plain", onPatch }: AddPictureControlProps) {
  const schema = useSchemasStore(({ schemas }) => schemaOf(schemas, row.type));
  const canMake = useDrawPictureMaker() !== null;
  // One dialog serves both buttons; the value only decides whether it starts with making.
  const [open, setOpen] = useState<"picker" | "maker" | null>(null);
  const [problem, setProblem] = useState<string | null>(null);

  async function save(key: string, value: unknown): Promise<void> {
    setProblem(null);
    const { entries, updateEntry } = useWorldStore.getState();
    // The picker may have saved an asset entry meanwhile, and this one may have changed too.
    const now = findEntryById(entries, row.entry.id, row.type) ?? row;
    try {
      // Spreading the current entry changes this one key and keeps whatever else was saved while
      // the dialog was open.
      await updateEntry({ ...now, entry: { ...now.entry, [key]: value } });
    } catch (error) {
      // The caller does not wait for the promise, so a failure has to be caught and shown here.
      setProblem(withReason("The picture was not added.", error));
    }
  }
  // With onPatch nothing is written to the store, and no problem can show up here.
  const patch = onPatch ?? ((key: string, value: unknown) => void save(key, value));
  const take = (link: string) => {
    setOpen(null);
    const field = pictureFieldOf(schema);
    // The images list takes the id inside the link, whereas a picture field takes the link as it
    // is. Without a field or an id, nothing is changed.
    const id = wikiLinkTarget(link);
    if (field) patch(field, link);
    else if (id)
      addPicturesToImages(
        { images: itemsOf(row.entry["images"]), onImagesChange: (images) => patch("images", images) },
        [id],
      );
  };
  return (
    <div className={variant === "hero" ? "hvk-add-picture" : undefined}>
      <Button look="quiet" icon="image" onClick={() => setOpen("picker")}>
        Add a picture
      </Button>
      {canMake && (
        <Button look="quiet" icon="sparkles" onClick={() => setOpen("maker")}>
          Make a picture
        </Button>
      )}
      {problem && (
        <SeverityNotice severity="danger" live>
          {problem}
        </SeverityNotice>
      )}
      {open && (
        <ImageAssetPickerDialog
          ownPicturesOf={row.entry.id}
          ownerType={row.type}
          startsMaking={open === "maker"}
          onSelect={take}
          onDismiss={() => setOpen(null)}
        />
      )}
    </div>
  );
}
