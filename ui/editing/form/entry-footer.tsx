/*
 * Draws the bar of actions under an entry's form and, above it, the notice of a failed save. Both
 * follow the controller's state: `dirty` and `save` decide which buttons can be pressed and what
 * the status says, and each press goes back to a controller method. The outcome of a save returns
 * as a new `save` state, not as a result handled here.
 */
import type { ReactNode } from "react";

import { NewEntryMenu } from "../../entries/new-entry-menu.tsx";
import { Button } from "../../widgets/button.tsx";
import { SeverityNotice } from "../../widgets/severity-notice.tsx";
import { keepCaret } from "../../widgets/typing-target.ts";
import { useAttempt } from "../../widgets/use-attempt.ts";
import type { EntryEditController, SaveRemedy, SaveState } from "./edit-controller.ts";
import { useEditState } from "./use-edit-controller.ts";

export interface EntryFooterProps {
  controller: EntryEditController;
  /**
   * Begins each test id: with none given, the Save button has `entry-footer-save`.
   */
  testIdPrefix?: string | undefined;
  end?: ReactNode;
}

/** What acts on the whole entry, always in view under its form. */
export function EntryFooter({ controller, testIdPrefix = "entry-footer", end }: EntryFooterProps) {
  // An entry whose file is gone counts as changed even without edits, since Save must stay usable
  // to write it again. Cancel shows then too.
  const dirty = useEditState(controller, (state) => state.dirty || state.isGone);
  // The status line puts "saved" first and says "Unsaved changes" only when idle and dirty; it is
  // empty while saving and after an error, which has its own notice.
  const save = useEditState(controller, (state) => state.save);
  // Holds back Duplicate, Cancel and the Bin during a save. Save itself is not disabled then but
  // shown as busy.
  const isSaving = save.kind === "saving";
  // Tracks a running duplication, so that a second press cannot start another copy before the
  // first is done.
  const copying = useAttempt();
  return (
    <>
      {save.kind === "error" && (
        <SaveProblem save={save} controller={controller} testIdPrefix={testIdPrefix} />
      )}
      <footer className="hvk-footbar editing-foot" onMouseDown={keepCaret}>
        <Button
          look="primary"
          busy={isSaving}
          busyLabel="Saving…"
          disabled={!dirty && !isSaving}
          onClick={() => void controller.handleSave()}
          data-testid={`${testIdPrefix}-save`}
        >
          Save
        </Button>
        <Button
          look="quiet"
          disabled={isSaving || copying.isBusy}
          onClick={() => void copying.attempt(() => controller.handleDuplicate())}
          data-testid={`${testIdPrefix}-duplicate`}
        >
          Duplicate
        </Button>
        {dirty && (
          <Button
            look="quiet"
            disabled={isSaving}
            onClick={() => void controller.handleCancel()}
            data-testid={`${testIdPrefix}-cancel`}
          >
            Cancel
          </Button>
        )}
        <Button
          look="danger"
          disabled={isSaving}
          onClick={() => void controller.handleDelete()}
          data-testid={`${testIdPrefix}-delete`}
        >
          Move to Bin
        </Button>
        <span className="hvk-note hvk-end" role="status" data-testid={`${testIdPrefix}-status`}>
          {save.kind === "saved" ? "Saved ✓" : save.kind === "idle" && dirty ? "Unsaved changes" : ""}
        </span>
        <NewEntryMenu beforeOpen={() => controller.beforeNewEntry()} openUp look="quiet" />
        {end}
      </footer>
    </>
  );
}

interface SaveProblemProps extends EntryFooterProps {
  /**
   * Narrowed to the failed state, the one whose `message` and `remedy` are read below.
   */
  save: Extract<SaveState, { kind: "error" }>;
}

/**
 * Only the wording differs: whichever remedy is named, the button calls `controller.readAgain()`.
 * The `Record` type makes a new remedy without a label a type error.
 */
const REMEDY_LABELS: Record<SaveRemedy, string> = {
  "read-newer": "Read the newer version",
  "open-again": "Read the world again",
  "mend-file": "Mend the file",
};

/**
 * An error without a remedy shows its message and no button.
 */
export function SaveProblem({ save, controller, testIdPrefix }: SaveProblemProps) {
  return (
    <SeverityNotice
      severity="danger"
      variant="banner"
      live
      data-testid={`${testIdPrefix}-problem`}
      actions={
        save.remedy && (
          <Button onClick={() => void controller.readAgain()}>{REMEDY_LABELS[save.remedy]}</Button>
        )
      }
    >
      {`Save failed: ${save.message}`}
    </SeverityNotice>
  );
}
