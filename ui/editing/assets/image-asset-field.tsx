/*
 * Edits one stored link to a picture, with three ways to change it: the picker, a file dropped on
 * the field, and removal. Each ends in onChange, and the field keeps no copy of the link, so the
 * picture changes only once the owner passes the new value back in.
 */
import { useId, useState } from "react";
import { worldAssetUrlFor } from "../../../common/asset-url.ts";
import { useEntry } from "../../store/world-store.ts";
import { wikiLink, wikiLinkTarget } from "../../store/rules/wiki-links.ts";
import { Button } from "../../widgets/button.tsx";
import { Field, fieldAttributes, type FieldWords } from "../../widgets/field.tsx";
import { useLinkTargets } from "../../widgets/link-targets.ts";
import { slashedPath } from "./asset-entries.ts";
import { bringInFiles, onlyPictures, useFileDrop } from "./file-drop.ts";
import { ImageAssetPickerDialog } from "./asset-picker.tsx";

export interface ImageAssetFieldProps extends FieldWords {
  /** A wiki link to an asset entry, as it is stored. */
  value: string | null | undefined;
  /**
   * Gets undefined when the picture is removed.
   */
  onChange: (link: string | undefined) => void;
  /** The entry whose own pictures are offered first. */
  entryId?: string | undefined;
  disabled?: boolean | undefined;
  "data-testid"?: string | undefined;
}

/** A picture of an entry, chosen among those of the world. */
export function ImageAssetField(props: ImageAssetFieldProps) {
  const { label, optional, hint, error, help, fieldKey, wide, value, onChange, entryId, disabled } = props;
  const id = useId();
  const [isPicking, setPicking] = useState(false);
  // A value that yields no link target is taken as a bare id, trimmed. Null, undefined or mere
  // blanks end as an empty id, which means that no picture is set.
  const assetId = wikiLinkTarget(value) ?? value?.trim() ?? "";
  const asset = useEntry(assetId, "asset");
  const targets = useLinkTargets();
  const path = slashedPath(asset?.entry["file_path"]);
  // Also true for an asset that is found but has no file path. A warning from the owner goes
  // before this one.
  const isMissing = assetId !== "" && path === "";
  const warning = props.warning ?? (isMissing ? `No picture is called “${assetId}” any more.` : undefined);
  const take = async (paths: readonly string[]) => {
    // Sorted out first and cut to one afterwards: of notes.txt, a.png and b.png, a.png is brought
    // in.
    const [picture] = await bringInFiles(onlyPictures(paths).slice(0, 1));
    // Nothing comes back when the import failed, and the old link then stays.
    if (picture) onChange(wikiLink(picture.assetId));
  };
  // While disabled, the drop is not claimed here and travels on to the elements around the field.
  const dropTarget = useFileDrop((paths) => void take(paths), disabled);
  const words = { label, optional, hint, warning, error, help, fieldKey, wide };
  return (
    <Field {...words} htmlFor={id}>
      <div className="hvk-picture-field" {...dropTarget}>
        {path !== "" && (
          <img
            className="hvk-picture-field__picture"
            src={worldAssetUrlFor(path)}
            alt={targets.get(assetId, ["asset"])?.name ?? ""}
          />
        )}
        <div className="hvk-actions">
          <Button
            {...fieldAttributes(id, words)}
            icon="image"
            disabled={disabled}
            onClick={() => setPicking(true)}
            data-testid={props["data-testid"]}
          >
            {assetId === "" ? "Choose a picture" : "Change"}
          </Button>
          {assetId !== "" && (
            <Button look="quiet" disabled={disabled} onClick={() => onChange(undefined)}>
              Remove
            </Button>
          )}
        </div>
      </div>
      {isPicking && (
        <ImageAssetPickerDialog
          ownPicturesOf={entryId}
          onSelect={(link) => {
            setPicking(false);
            onChange(link);
          }}
          onDismiss={() => setPicking(false)}
        />
      )}
    </Field>
  );
}
