/*
 * Renders the bar below the desk: save and cancel, the state of the last save, the length of the
 * text and the words written today. All of it follows the edit controller, while the daily target
 * and the words already saved today come from the writing record. The two word counts compare the
 * draft with the saved row to add what is still unsaved.
 */
import { counted } from "../../../common/display-words.ts";
import { SaveProblem } from "../../editing/form/entry-footer.tsx";
import { useEditState } from "../../editing/form/use-edit-controller.ts";
import { Button } from "../../widgets/button.tsx";
import { ProgressBar } from "../../widgets/progress-bar.tsx";
import { keepCaret } from "../../widgets/typing-target.ts";
import { wordCountText, wordsOfDocument } from "../word-count.ts";
import type { DeskState } from "./use-desk.ts";
import { useWritingRecord } from "./use-writing-record.ts";

/** `pages` is 0 where the document has none to count. */
export function DeskFooter({
  desk: { controller, document, saved },
  pages,
}: {
  desk: DeskState;
  pages: number;
}) {
  // A document whose file is gone counts as unsaved even without a change, so Save and Cancel stay
  // within reach.
  const isDirty = useEditState(controller, (state) => state.dirty || state.isGone);
  const saveKind = useEditState(controller, (state) => state.save.kind);
  const problem = useEditState(controller, ({ save }) => (save.kind === "error" ? save : null));
  const { target, savedToday, changeTarget } = useWritingRecord(controller);
  const words = wordsOfDocument(document);
  // With 100 words saved today, a saved text of 500 words and a draft of 520 this gives 120. A
  // draft cut to 480 still gives 100, since unsaved deletions never lower the day's count.
  const today = savedToday + (isDirty ? Math.max(0, words - wordsOfDocument(saved)) : 0);
  // While a save runs the Save button shows itself busy instead of disabled, and Cancel is held
  // back.
  const isSaving = saveKind === "saving";
  return (
    <>
      {problem && <SaveProblem save={problem} controller={controller} testIdPrefix="desk" />}
      <footer className="hvk-footbar" onMouseDown={keepCaret}>
        <Button
          look="primary"
          busy={isSaving}
          busyLabel="Saving…"
          disabled={!isDirty && !isSaving}
          onClick={() => void controller.handleSave()}
        >
          Save
        </Button>
        {isDirty && (
          <Button look="quiet" disabled={isSaving} onClick={() => void controller.handleCancel()}>
            Cancel
          </Button>
        )}
        <span className="hvk-note" role="status" data-testid="desk-status">
          {saveKind === "saved" ? "Saved ✓" : saveKind === "idle" && isDirty ? "Unsaved changes" : ""}
        </span>
        <span className="hvk-note hvk-end">
          {pages > 0 ? `${counted(pages, "page")}, ${wordCountText(words)}` : wordCountText(words)}
        </span>
        <span className="hvk-divider" />
        <Button look="quiet" size="small" title="Change the daily target" onClick={() => void changeTarget()}>
          {`Today ${today.toLocaleString("en-GB")}${target === null ? "" : ` of ${target.toLocaleString("en-GB")}`}`}
        </Button>
        {target !== null && (
          <div className="hvk-target">
            <ProgressBar value={today / target} label="Today’s words" />
          </div>
        )}
      </footer>
    </>
  );
}
