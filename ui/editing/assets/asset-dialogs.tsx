/*
 * Two dialogs that confirm a change to several assets at once: one overwrites the licence, the
 * other adds tags. Each keeps the pending choice in its own state and hands it to the caller's
 * onConfirm when the form is acted on. Nothing is saved or closed here, so the caller must do
 * both. The count serves only the wording of the title.
 */
import { useState } from "react";

import { ChipListField } from "../../widgets/chip-list-field.tsx";
import { FormDialog } from "../../widgets/form-dialog.tsx";
import { SelectField } from "../../widgets/select-field.tsx";
import { assetCount } from "../../entries/asset-changes.ts";
import { ASSET_LICENCES } from "./asset-licences.ts";

interface BulkDialogProps<Value> {
  count: number;
  onDismiss: () => void;
  /** The dialog waits for it; closing is the caller's. */
  onConfirm: (value: Value) => Promise<void>;
}

export function BulkSetAssetLicenceDialog({ count, onDismiss, onConfirm }: BulkDialogProps<string>) {
  // Starts at the first licence, CC0, so confirming without touching the select sets CC0 on the
  // whole selection.
  const [licence, setLicence] = useState<string>(ASSET_LICENCES[0]);
  return (
    <FormDialog
      title={`Set license on ${assetCount(count)}`}
      text="Overwrites the existing license value on every selected asset. The change is saved as one version in your world’s history."
      actLabel={`Set license to ${licence}`}
      busyLabel="Saving…"
      refuseLabel="Cancel"
      onAct={() => onConfirm(licence)}
      onDismiss={onDismiss}
      testId="bulk-set-license"
    >
      {(isBusy) => (
        <SelectField
          label="License"
          value={licence}
          onChange={(chosen) => chosen && setLicence(chosen)}
          options={ASSET_LICENCES}
          allowEmpty={false}
          disabled={isBusy}
          data-testid="bulk-set-license-select"
        />
      )}
    </FormDialog>
  );
}

export function BulkAddTagsDialog({ count, onDismiss, onConfirm }: BulkDialogProps<readonly string[]>) {
  // Starts empty, and canAct stays false until one tag is in the list, so an empty list is not
  // offered for saving.
  const [tags, setTags] = useState<readonly string[]>([]);
  return (
    <FormDialog
      title={`Add tags to ${assetCount(count)}`}
      actLabel="Add tags"
      busyLabel="Saving…"
      canAct={tags.length > 0}
      onAct={() => onConfirm(tags)}
      onDismiss={onDismiss}
      testId="bulk-add-tags"
    >
      <ChipListField
        label="Tags"
        hint="Press Enter after each. The tags they have already stay."
        values={[...tags]}
        onChange={setTags}
        placeholder="places/north"
      />
    </FormDialog>
  );
}
