/*
 * Asks what to change on many selected assets at once: one dialog picks a licence for all of them,
 * the other collects tags to add. Each keeps the choice in its own state and hands it to
 * `onConfirm` when its main button is pressed; the saving itself is the caller's. `useBusy` spans
 * the promise that comes back, and while it is pending the dialog offers no way to dismiss it.
 */
import { useState } from "react";

import { AppDialog, DialogText } from "../../widgets/app-dialog.tsx";
import { Button } from "../../widgets/button.tsx";
import { ChipListField } from "../../widgets/chip-list-field.tsx";
import { SelectField } from "../../widgets/select-field.tsx";
import { assetCount } from "./asset-changes.ts";
import { ASSET_LICENCES } from "./asset-licences.ts";

/**
 * `Value` is what the dialog collects: one licence, or the list of tags. `count` only fills the
 * title.
 */
interface BulkDialogProps<Value> {
  count: number;
  onDismiss: () => void;
  /** The dialog waits for it; closing is the caller's. */
  onConfirm: (value: Value) => Promise<void>;
}

/** Runs one confirmation at a time, and is free again however it ends. */
function useBusy(): [boolean, (work: () => Promise<void>) => Promise<void>] {
  const [isBusy, setBusy] = useState(false);
  const run = async (work: () => Promise<void>) => {
    setBusy(true);
    try {
      // Without the `await` the flag would drop as soon as the work had begun, and Cancel would be
      // free in the middle of a save.
      await work();
    } finally {
      // Also reached when the work fails: the dialog is still there with its choice, and can be
      // confirmed again. The failure itself is passed on, not swallowed.
      setBusy(false);
    }
  };
  return [isBusy, run];
}

export function BulkSetAssetLicenceDialog({ count, onDismiss, onConfirm }: BulkDialogProps<string>) {
  // Begins with the first licence of the list, and an empty choice is ignored below, so there is a
  // value to confirm at any time.
  const [licence, setLicence] = useState<string>(ASSET_LICENCES[0]);
  const [isBusy, run] = useBusy();
  return (
    <AppDialog
      title={`Set license on ${assetCount(count)}`}
      onClose={isBusy ? undefined : onDismiss}
      data-testid="bulk-set-license-dialog"
      actions={
        <>
          <Button look="quiet" disabled={isBusy} onClick={onDismiss} data-testid="bulk-set-license-cancel">
            Cancel
          </Button>
          <Button
            look="primary"
            disabled={isBusy}
            onClick={() => void run(() => onConfirm(licence))}
            data-testid="bulk-set-license-confirm"
          >
            {isBusy ? "Saving…" : `Set license to ${licence}`}
          </Button>
        </>
      }
    >
      <DialogText>
        Overwrites the existing license value on every selected asset. The change is saved as one version in
        your world’s history.
      </DialogText>
      <div className="hvk-dialog__form">
        <SelectField
          label="License"
          value={licence}
          onChange={(chosen) => chosen && setLicence(chosen)}
          options={ASSET_LICENCES}
          allowEmpty={false}
          disabled={isBusy}
          data-testid="bulk-set-license-select"
        />
      </div>
    </AppDialog>
  );
}

/**
 * Shares the waiting of the licence dialog, but has no sensible first value, so it starts empty.
 */
export function BulkAddTagsDialog({ count, onDismiss, onConfirm }: BulkDialogProps<readonly string[]>) {
  // Confirming stays disabled until there is at least one tag, so `onConfirm` never gets an empty
  // list from here.
  const [tags, setTags] = useState<readonly string[]>([]);
  const [isBusy, run] = useBusy();
  return (
    <AppDialog
      title={`Add tags to ${assetCount(count)}`}
      onClose={isBusy ? undefined : onDismiss}
      data-testid="bulk-add-tags-dialog"
      actions={
        <>
          <Button look="quiet" disabled={isBusy} onClick={onDismiss}>
            Cancel
          </Button>
          <Button
            look="primary"
            disabled={tags.length === 0}
            busy={isBusy}
            busyLabel="Saving…"
            onClick={() => void run(() => onConfirm(tags))}
            data-testid="bulk-add-tags-confirm"
          >
            Add tags
          </Button>
        </>
      }
    >
      <div className="hvk-dialog__form">
        <ChipListField
          label="Tags"
          hint="Press Enter after each. The tags they have already stay."
          values={[...tags]}
          onChange={setTags}
          placeholder="places/north"
        />
      </div>
    </AppDialog>
  );
}
