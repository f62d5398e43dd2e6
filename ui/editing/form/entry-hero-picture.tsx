import { useState } from "react";

import { worldAssetUrlFor } from "../../../common/asset-url.ts";
import { pictureFieldOf } from "../../../common/schemas.ts";
import { ownValue } from "../../../common/unknown-values.ts";
import { useAssetManifestStore } from "../../store/asset-manifest-store.ts";
import type { LoadedEntry } from "../../store/loaded-entry.ts";
import { shownEntry, type Reader } from "../../store/rules/visible-entries.ts";
import { schemaOf, useSchemasStore } from "../../store/schemas-store.ts";
import { useSpoilerThreshold } from "../../store/use-visible-entries.ts";
import { useLoaded } from "../../store/world-data.ts";
import { useWorldStore } from "../../store/world-store.ts";
import { AddPictureControl } from "../assets/add-picture-control.tsx";
import { pagePictures } from "../read-view/read-pictures.ts";
import { useEditController, useEditState } from "./use-edit-controller.ts";

export interface EntryHeroPictureProps {
  entry: LoadedEntry;
  /** Offers a first picture to an entry that has none. */
  offerAdd?: boolean | undefined;
}

/** The picture at the top of an entry's form. It follows the draft, so it is there before the save. */
export function EntryHeroPicture({ entry: row, offerAdd = false }: EntryHeroPictureProps) {
  useLoaded(useAssetManifestStore);
  const controller = useEditController();
  const schema = useSchemasStore(({ schemas }) => schemaOf(schemas, row.type));
  const assets = useAssetManifestStore((state) => state.assets);
  const entries = useWorldStore((world) => world.entries);
  const key = pictureFieldOf(schema) ?? "images";
  const threshold = useSpoilerThreshold();
  const chosen = useEditState(controller, ({ draft }) => ownValue(draft, key));
  const images = useEditState(controller, ({ draft }) => draft["images"]);
  const body = useEditState(controller, (state) => state.body);
  const [missing, setMissing] = useState<string | null>(null);
  const [tall, setTall] = useState<string | null>(null);

  const drafted = { ...row, entry: { ...row.entry, [key]: chosen, images } };
  // As on the entry's page, a picture that stands in the text is not its cover as well.
  const heroFor = (reader: Reader) =>
    pagePictures(shownEntry({ ...drafted, body }, reader), { schema, reader, assets }).hero;
  const hero = heroFor({ entries, threshold: "all" });
  // Its words may name entries that stay hidden in a form as well.
  const shown = heroFor({ entries, threshold });
  if (hero === null) {
    // An asset's picture is its own file.
    if (!offerAdd || row.type === "asset") return null;
    return (
      <AddPictureControl
        entry={drafted}
        variant="hero"
        onPatch={(field, value) => controller.patch(field, value)}
      />
    );
  }
  const src = worldAssetUrlFor(hero.path);
  if (src === missing) return null;
  return (
    <img
      className="editing-hero"
      data-tall={tall === src || undefined}
      src={src}
      alt={shown?.path === hero.path ? shown.alt : ""}
      onLoad={({ currentTarget: { naturalWidth, naturalHeight } }) =>
        setTall(naturalHeight > naturalWidth ? src : null)
      }
      onError={() => setMissing(src)}
    />
  );
}
