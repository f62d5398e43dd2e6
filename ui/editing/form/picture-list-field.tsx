/*
 * Shows an entry's stored pictures as rows in which the caption and spoiler level can be changed
 * or the picture removed, and adds more through a picker. The list belongs to the caller: each
 * change builds a new list from the values and hands it to onChange. A row finds its file by way
 * of the asset manifest, then takes the name and the file's own spoiler level from the matching
 * asset entry. It warns when that level is stricter than the one set in the row.
 */
import { useId, useMemo, useState } from "react";

import { cardPictureAddress, worldAssetUrlFor } from "../../../common/asset-url.ts";
import { resolveImageRefPath } from "../../../common/assets.ts";
import { rankOf } from "../../../common/spoiler-levels.ts";
import { isFilledText, isMapping } from "../../../common/unknown-values.ts";
import { useAssetManifestStore } from "../../store/asset-manifest-store.ts";
import { SPOILER_LEVELS } from "../../store/rules/spoilers.ts";
import { HIDDEN_ENTRY, isEntryHidden } from "../../store/rules/visible-entries.ts";
import { useSpoilerThreshold } from "../../store/use-visible-entries.ts";
import { useLoaded } from "../../store/world-data.ts";
import { useWorldStore } from "../../store/world-store.ts";
import { Button } from "../../widgets/button.tsx";
import { Select } from "../../widgets/select.tsx";
import { TextInput } from "../../widgets/text-input.tsx";
import { assetEntryOfFile } from "../assets/asset-entries.ts";
import { fileNameOf } from "../assets/asset-kinds.ts";
import { ImageAssetPickerDialog } from "../assets/asset-picker.tsx";
import { addPicturesToImages } from "../rich-text/add-pictures.ts";
import { textOf } from "../../store/rules/stored-shapes.ts";
import { StoredText } from "./fields/kept-value.tsx";

export interface PictureListFieldProps {
  label: string;
  /** The entry's `images` as they are stored. */
  values: readonly unknown[];
  /**
   * Gets the whole list each time, never a single picture. Changing the second of [a, b, c] gives
   * a copy with only b replaced, and removing it gives [a, c]; the other items are passed on
   * untouched, in whatever form they were stored.
   */
  onChange: (pictures: readonly unknown[]) => void;
  /** Whose pictures are offered first. */
  entryId?: string | undefined;
}

/** The pictures of an entry, each with what is said about it there. */
export function PictureListField({ label, values, onChange, entryId }: PictureListFieldProps) {
  const id = useId();
  // The picker is mounted only while this is true, so each opening starts with a new one.
  const [isPicking, setPicking] = useState(false);
  return (
    <section aria-labelledby={id}>
      <h2 id={id} className="hvk-eyebrow">
        {label}
      </h2>
      <ul className="editing-pictures">
        {values.map((picture, index) => (
          <PictureRow
            key={index}
            picture={picture}
            onChange={(next) => onChange(values.with(index, next))}
            onRemove={() => onChange(values.filter((_, at) => at !== index))}
          />
        ))}
      </ul>
      <Button
        look="quiet"
        size="small"
        icon="plus"
        className="editing-rail-button"
        onClick={() => setPicking(true)}
      >
        Add a picture
      </Button>
      {isPicking && (
        <ImageAssetPickerDialog
          multiple
          ownPicturesOf={entryId}
          onSelect={() => undefined}
          onSelectMany={(assetIds) => {
            setPicking(false);
            // The new pictures are added to the values of this render, and the result goes out by
            // the same onChange that the rows use.
            addPicturesToImages({ images: values, onImagesChange: onChange }, assetIds);
          }}
          onDismiss={() => setPicking(false)}
        />
      )}
    </section>
  );
}

/** As its asset is called; the name of a file may tell of somebody who is hidden. And who may see it anywhere. */
function useAssetOf(path: string): { name: string; ownLevel: unknown } {
  const entries = useWorldStore((world) => world.entries);
  const threshold = useSpoilerThreshold();
  return useMemo(() => {
    // The lookup goes by the file's path, and a file may have no asset entry. Then there is no
    // name to hide, the file name is shown, and its level counts as "public".
    const asset = assetEntryOfFile(entries, path);
    const name = asset && isEntryHidden(asset, threshold) ? HIDDEN_ENTRY : asset?.entry.name;
    // The || also lets an asset with an empty name fall back to its file name. The level is passed
    // on as stored, which is why its type is unknown.
    return { name: name || fileNameOf(path), ownLevel: asset?.entry["spoiler_level"] ?? "public" };
  }, [entries, path, threshold]);
}

interface PictureRowProps {
  picture: unknown;
  /**
   * Always gets a mapping. A picture stored as the bare text "images/twist.png" becomes { path:
   * "images/twist.png", caption: "…" } with the first caption typed, and other keys of a mapping
   * are carried along by the spread.
   */
  onChange: (picture: Record<string, unknown>) => void;
  onRemove: () => void;
}

/**
 * Accepts a picture in any stored shape and writes nothing by itself: defaults and the resolved
 * path serve for display, and only an action of the user calls onChange.
 */
function PictureRow({ picture, onChange, onRemove }: PictureRowProps) {
  useLoaded(useAssetManifestStore);
  const assets = useAssetManifestStore((state) => state.assets);
  // By hand, a picture is often written as nothing but its path.
  const record: Record<string, unknown> = isMapping(picture) ? picture : { path: picture };
  const written = textOf(record["path"]) ?? "";
  const uid = record["asset_uid"];
  // The asset_uid is passed on only when it is filled text; otherwise the key is absent
  // altogether. The resolved path is used for the image, the name and the asset's level, while
  // edits keep the path as it was written.
  const path = resolveImageRefPath(assets, { path: written, ...(isFilledText(uid) && { asset_uid: uid }) });
  const { name, ownLevel } = useAssetOf(path);
  // A missing or empty level reads as "public" here. It is also what the asset's own level is
  // measured against below: own "hidden" with "public" here brings up the note, two equal levels
  // do not.
  const level = textOf(record["spoiler_level"]) || "public";
  return (
    <li className="editing-picture">
      <img
        src={cardPictureAddress(worldAssetUrlFor(path))}
        alt={textOf(record["caption"]) || name}
        loading="lazy"
      />
      <div className="editing-picture__file">
        <span className="hvk-clip" title={name}>
          {name}
        </span>
        <Button look="quiet" size="small" aria-label={`Remove ${name}`} onClick={onRemove}>
          Remove
        </Button>
      </div>
      <StoredText
        label={`Caption of ${name}`}
        value={record["caption"]}
        onClear={() => onChange({ ...record, caption: "" })}
      >
        {(text) => (
          <TextInput
            aria-label={`Caption of ${name}`}
            placeholder="Caption"
            value={text}
            onChange={(caption) => onChange({ ...record, caption })}
          />
        )}
      </StoredText>
      <label className="editing-picture__level">
        <span className="hvk-note">Image spoiler level</span>
        <Select
          value={level}
          onChange={(next) => onChange({ ...record, spoiler_level: next })}
          options={SPOILER_LEVELS}
        />
      </label>
      {rankOf(ownLevel) > rankOf(level) && (
        <p className="hvk-note">
          Its own page, under Assets, says “{textOf(ownLevel)}”. That holds until you change it there.
        </p>
      )}
    </li>
  );
}
