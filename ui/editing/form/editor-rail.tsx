import type { Schema } from "../../../common/schemas.ts";
import { listOrNone } from "../../store/rules/stored-values.ts";
import { HistoryButton } from "../../entries/history-button.tsx";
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
}

/** Beside the form: what belongs to the entry but is not written in it. */
export function EditorRail({ controller, schema, showActions }: EditorRailProps) {
  const draft = useEditState(controller, (state) => state.draft);
  const isReadOnly = useIsReadOnly(controller);
  return (
    <>
      {showActions && (
        <EntryPageActions mode="edit">
          <HistoryButton id={controller.id} type={controller.type} />
        </EntryPageActions>
      )}
      <CanonIssuesPanel entryId={controller.id} entryType={controller.type} />
      <div inert={isReadOnly}>
        <PictureListField
          label="Pictures"
          values={listOrNone(draft["images"])}
          onChange={(images) => controller.patch("images", images.length === 0 ? undefined : images)}
          entryId={controller.id}
        />
      </div>
      {schema.supports_relationships && (
        <RelationshipsPanel entryId={controller.id} draft={draft} isReadOnly={isReadOnly} />
      )}
      <section>
        <h2 className="hvk-eyebrow">File name</h2>
        <p>
          <code className="hvk-code">{`${schema.folder}/${controller.id}.md`}</code>
        </p>
        <p className="hvk-note">Links to this entry use its file name.</p>
        <FileNamePanel id={controller.id} type={controller.type} />
      </section>
    </>
  );
}
