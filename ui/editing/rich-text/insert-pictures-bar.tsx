/*
 * Offers a quiet button that opens a picture picker and passes the chosen asset ids to the text
 * editor. Its one piece of state is whether the picker is open. Choosing one link or several ids
 * ends in the same `insert`, which closes the picker first.
 */
import { useState } from "react";
import { wikiLinkTarget } from "../../store/rules/wiki-links.ts";
import { Button } from "../../widgets/button.tsx";
import { Tooltip } from "../../widgets/tooltip.tsx";
import { ImageAssetPickerDialog } from "../assets/asset-picker.tsx";
import type { WikiLinkEditorHandle } from "./wiki-link-editor.tsx";

export interface InsertPicturesBarProps {
  editor: WikiLinkEditorHandle | null;
  entryId?: string | undefined;
}

/** Puts some of the world's pictures into a text. */
export function InsertPicturesBar({ editor, entryId }: InsertPicturesBarProps) {
  const [isPicking, setPicking] = useState(false);
  // A single choice comes as a link. If `wikiLinkTarget` answers null for it, the list is empty,
  // and the dialog closes all the same.
  const insert = (assetIds: readonly string[]) => {
    setPicking(false);
    editor?.insertPictures(assetIds);
  };
  return (
    <>
      <Tooltip text="Put one or more of your pictures into the text, each on its own line">
        <Button
          look="quiet"
          size="small"
          icon="image"
          className="hvk-button--icon"
          aria-label="Insert image"
          onClick={() => setPicking(true)}
        />
      </Tooltip>
      {isPicking && (
        <ImageAssetPickerDialog
          multiple
          forText
          ownPicturesOf={entryId}
          onSelect={(link) => insert([wikiLinkTarget(link)].filter((id) => id !== null))}
          onSelectMany={insert}
          onDismiss={() => setPicking(false)}
        />
      )}
    </>
  );
}
