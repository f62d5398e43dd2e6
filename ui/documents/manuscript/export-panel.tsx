/*
 * Draws the export dialog for a document or its whole book and reports how the export went. The
 * choices, the plan and the running export live in useExportPanel; a change here goes back through
 * choose as a patch of one field, and the controls are drawn from what the hook then returns. The
 * state moves the dialog between choosing, working with a progress bar, and a notice of the
 * result, which Outcome words.
 */
import { withReason } from "../../../common/display-words.ts";
import { MANUSCRIPT_FORMATS, type ManuscriptSaveOutcome } from "../../../common/documents/manuscripts.ts";
import type { SpoilerThreshold } from "../../store/rules/spoilers.ts";
import { AppDialog } from "../../widgets/app-dialog.tsx";
import { Button } from "../../widgets/button.tsx";
import { ProgressBar } from "../../widgets/progress-bar.tsx";
import { Segments } from "../../widgets/segments.tsx";
import { SavedFileNotice } from "../../widgets/saved-file-notice.tsx";
import { SelectField } from "../../widgets/select-field.tsx";
import { SeverityNotice } from "../../widgets/severity-notice.tsx";
import { TextField } from "../../widgets/text-field.tsx";
import { TickBox } from "../../widgets/tick.tsx";
import { nameOfDocument } from "../books.ts";
import { EXPORT_LEVELS } from "../export-levels.ts";
import { PAGE_SIZE_CHOICES, PAGE_SIZES } from "../page-sizes.ts";
import type { ExportSource } from "./export-plan.ts";
import { useExportPanel } from "./use-export-panel.ts";

/**
 * The plan says what the chosen spoiler level does. A refused plan disables Export and explains
 * itself at the level field, while parts that are left out only give a warning there and the
 * export can go on.
 */
export function ExportPanel({ source, onClose }: { source: ExportSource; onClose: () => void }) {
  const panel = useExportPanel(source);
  const { isScript, formats, book, choices, plan, state } = panel;
  // While this holds, the dialog gets no close handler and its quiet button stops the export
  // instead of closing, so that a running export is not left without a window that shows it.
  const isBusy = state.kind === "working";
  // Null until an export has ended, so the notice and the “Done” label wait for a result. A
  // stopped export is a state of its own and has no outcome here.
  const outcome = state.kind === "ended" ? state.outcome : null;
  const { format, scope, titlePage, byline, pageSize, threshold } = choices;
  // Markdown and Fountain are plain text without pages. For the other formats prose gets a choice
  // of page size, while a screenplay only gets a note of the size it already has.
  const hasPages = format !== "md" && format !== "fountain";
  return (
    <AppDialog
      title={`Export “${nameOfDocument(plan.document)}”`}
      onClose={isBusy ? undefined : onClose}
      // An export remembers its author line.
      quick={outcome?.ok}
      data-testid="manuscript-export"
      actions={
        <>
          <Button look="quiet" onClick={isBusy ? panel.stop : onClose}>
            {isBusy ? "Stop" : outcome?.ok ? "Done" : "Not now"}
          </Button>
          <Button
            look="primary"
            disabled={plan.isRefused}
            busy={isBusy}
            busyLabel="Exporting…"
            onClick={() => void panel.run()}
          >
            Export…
          </Button>
        </>
      }
    >
      <div className="hvk-dialog__form desk-export">
        <Segments
          label="Format"
          value={format}
          onChange={(chosen) => panel.choose({ format: chosen })}
          options={formats.map((value) => ({ value, label: MANUSCRIPT_FORMATS[value].label }))}
        />
        {book && (
          <Segments
            label="What to export"
            value={scope}
            onChange={(chosen) => panel.choose({ scope: chosen })}
            options={[
              { value: "document", label: "This document" },
              { value: "book", label: "The whole book" },
            ]}
          />
        )}
        {hasPages && !isScript && (
          <Segments
            label="Page size"
            value={pageSize}
            onChange={(chosen) => panel.choose({ pageSize: chosen })}
            options={PAGE_SIZE_CHOICES}
          />
        )}
        {hasPages && isScript && (
          <p className="hvk-note">{`On ${PAGE_SIZES[pageSize].label} pages, the size that this screenplay has on the desk.`}</p>
        )}
        {!isScript && (
          <TextField
            label="Author line"
            optional
            value={byline}
            onChange={(text) => panel.choose({ byline: text })}
            placeholder="Nell Ashdown"
          />
        )}
        {format !== "fountain" && (
          <TickBox checked={titlePage} onChange={(checked) => panel.choose({ titlePage: checked })}>
            Begin with a title page
          </TickBox>
        )}
        <SelectField
          label="Spoiler level"
          value={threshold}
          allowEmpty={false}
          options={EXPORT_LEVELS}
          onChange={(chosen) => panel.choose({ threshold: chosen as SpoilerThreshold })}
          error={
            plan.isRefused
              ? `This ${plan.book ? "book" : "document"} is itself above that level. Choose a higher one to export it.`
              : undefined
          }
          warning={plan.leftOut.join(" ") || undefined}
        />
        {isBusy && (
          <div className="hvk-stack">
            <ProgressBar value={state.step.done} label="Exporting" />
            <p className="hvk-note">{state.step.words}</p>
          </div>
        )}
        {state.kind === "stopped" && (
          <SeverityNotice severity="info" live>
            The export was stopped, and nothing was written.
          </SeverityNotice>
        )}
        {outcome && <Outcome outcome={outcome} />}
      </div>
    </AppDialog>
  );
}

/**
 * The three endings are a saved file with its path, a save that the person called off, and a
 * failure with its message.
 */
function Outcome({ outcome }: { outcome: ManuscriptSaveOutcome }) {
  if (outcome.ok) return <SavedFileNotice path={outcome.path} />;
  // Calling off the choice of a place is no error, so it gets the calm notice. The words speak of
  // the place alone, as a press of Stop is told by the “stopped” notice in the panel.
  if (outcome.reason === "cancelled")
    return (
      <SeverityNotice severity="info" live>
        No place was chosen, so nothing was written.
      </SeverityNotice>
    );
  // The message of a refused destination is shown as it stands. Other failures carry a bare
  // reason, such as the text of a caught error, and need the opening words to say that nothing
  // came of the export.
  return (
    <SeverityNotice severity="danger" live>
      {outcome.reason === "destination-refused"
        ? outcome.message
        : withReason("Nothing was exported.", outcome.message)}
    </SeverityNotice>
  );
}
