/*
 * Shows the side column of an entry's form, reading values from the controller's draft and sending
 * changes back through `controller.patch`, so they wait for the same save as the form's own
 * fields. The file path comes from the world store instead. A locked entry keeps its history and
 * file name sections, while its pictures become inert and the button that ends the placeholder
 * state goes away.
 */
import { useState } from "react";

import type { Schema } from "../../../common/schemas.ts";
import { itemsOf } from "../../../common/unknown-values.ts";
import { HistoryButton } from "../../entries/history-button.tsx";
import { useEntry } from "../../store/world-store.ts";
import { Button } from "../../widgets/button.tsx";
import { EntryPageActions } from "../entry-page-actions.tsx";
import { FileNamePanel } from "../rename/file-name-panel.tsx";
import { CanonIssuesPanel } from "../warnings/canon-issues-panel.tsx";
import type { EntryEditController } from "./edit-controller.ts";
import { PictureListField } from "./picture-list-field.tsx";
import { RelationshipsPanel } from "./relationships-panel.tsx";
import { useEditState, useIsReadOnly } from "./use-edit-controller.ts";

export interface EditorRailProps {
  controller: EntryEditController;
  schema: Schema;
  showActions: boolean;
  /** False where the form itself has a place for it. */
  showFileName?: boolean;
}

/** Beside the form: what belongs to the entry but is not written in it. */
export function EditorRail({ controller, schema, showActions, showFileName = true }: EditorRailProps) {
  // Of unknown shape in the draft, so `itemsOf` makes the list. Taking out the last picture
  // patches `undefined`, which removes the field instead of leaving an empty list.
  const images = useEditState(controller, (state) => state.draft["images"]);
  const relationships = useEditState(controller, (state) => state.draft["relationships"]);
  // Only a literal `true` counts. "Mark complete" removes the key, it does not write `false`.
  const isPlaceholder = useEditState(controller, (state) => state.draft["needs_followup"] === true);
  // Undefined while the store has no such entry; the rail then shows the schema's folder and the
  // id, as in `places/abc.md`.
  const path = useEntry(controller.id, controller.type)?.relativePath;
  const isReadOnly = useIsReadOnly(controller);
  const isSaved = useEditState(controller, ({ save }) => save.kind === "saved");
  // Stays true after the first save seen here, though `save.kind` moves on with later edits, so
  // `isBegun` never turns back to true while the rail is mounted.
  const [wasSaved, setWasSaved] = useState(isSaved);
  // Set during render, so React renders again before it shows the children; without the
  // `!wasSaved` check this would loop.
  if (isSaved && !wasSaved) setWasSaved(true);
  return (
    <>
      {showActions && (
        <EntryPageActions mode="edit">
          <HistoryButton id={controller.id} type={controller.type} />
        </EntryPageActions>
      )}
      <CanonIssuesPanel entryId={controller.id} entryType={controller.type} isBegun={!wasSaved} />
      {isPlaceholder && !isReadOnly && (
        <div>
          <Button size="small" onClick={() => controller.patch("needs_followup", undefined)}>
            Mark complete
          </Button>
        </div>
      )}
      <div inert={isReadOnly}>
        <PictureListField
          label="Pictures"
          values={itemsOf(images)}
          onChange={(next) => controller.patch("images", next.length === 0 ? undefined : next)}
          entryId={controller.id}
        />
      </div>
      {schema.supports_relationships && (
        <RelationshipsPanel entryId={controller.id} relationships={relationships} isReadOnly={isReadOnly} />
      )}
      {showFileName && (
        <section>
          <h2 className="hvk-eyebrow">File name</h2>
          <p>
            <code className="hvk-code">{path ?? `${schema.folder}/${controller.id}.md`}</code>
          </p>
          <p className="hvk-note">Links to this entry use its file name.</p>
          <FileNamePanel id={controller.id} type={controller.type} />
        </section>
      )}
    </>
  );
}
