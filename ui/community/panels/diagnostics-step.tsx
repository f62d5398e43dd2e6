/*
 * Leads somebody through adding diagnostics to a report: prepare them, show everything that would
 * go along, then attach them or leave them out. The feedback store holds the state, and the step
 * draws one view for the kind it finds there. Whether a submission uid is given decides if
 * attaching needs a button of its own. The rows are drawn by a separate exported component.
 */
import type { DiagnosticsPreview } from "../../../common/community/feedback.ts";
import { counted } from "../../../common/display-words.ts";
import { Button } from "../../widgets/button.tsx";
import { Facts } from "../../widgets/facts.tsx";
import { SeverityNotice } from "../../widgets/severity-notice.tsx";
import { Spinner } from "../../widgets/spinner.tsx";
import { useFeedbackStore } from "../model/feedback-store.ts";
import { diagnosticsRefusalMessage } from "../model/refusal-texts.ts";

/** In the form, and again under a report that was just sent (`submissionUid`). */
export function DiagnosticsStep({ submissionUid }: { submissionUid?: string }) {
  const { diagnostics, flash, prepareDiagnostics, discardDiagnostics, attachPreparedDiagnostics } =
    useFeedbackStore();
  // While the report is being sent, the buttons to add or discard diagnostics are disabled, so
  // that what goes with it is not changed halfway.
  const isSending = flash.kind === "sending";

  if (diagnostics.kind === "attaching") return <Spinner>Attaching the diagnostics…</Spinner>;
  if (diagnostics.kind === "attached")
    return (
      <p className="hvk-text" role="status">
        The diagnostics you saw are attached to it.
      </p>
    );

  if (diagnostics.kind === "failed") {
    // A failure that still has its preview came after preparing, so trying again attaches that
    // same preview to the submission named in the failed state. Without a preview there is nothing
    // to attach, and preparing starts over.
    const { preview, refusal } = diagnostics;
    const goOn = () =>
      void (preview ? attachPreparedDiagnostics(preview, diagnostics.submissionUid) : prepareDiagnostics());
    return (
      <SeverityNotice
        severity="warn"
        live
        actions={
          <Button size="small" onClick={goOn}>
            {preview ? "Try again" : "Prepare them again"}
          </Button>
        }
      >
        {diagnosticsRefusalMessage(refusal)}
      </SeverityNotice>
    );
  }

  if (diagnostics.kind === "previewed") {
    // Inside the form there is no attach button, since the preview goes along with the report.
    // Under a sent report nothing is attached until the button is pressed.
    const { preview } = diagnostics;
    return (
      <section className="community-card" aria-label="Diagnostics">
        <h3 className="community-name">
          {submissionUid
            ? "This is all that would be attached"
            : "This goes with your report, and nothing else"}
        </h3>
        <PreviewRows {...preview} />
        <div className="hvk-actions">
          {submissionUid && (
            <Button size="small" onClick={() => void attachPreparedDiagnostics(preview, submissionUid)}>
              Attach these diagnostics
            </Button>
          )}
          <Button size="small" look="quiet" disabled={isSending} onClick={discardDiagnostics}>
            Leave the diagnostics out
          </Button>
        </div>
      </section>
    );
  }

  // What remains is the offer to prepare, which also serves while preparing runs and after it
  // proved unavailable, so it can be tried again.
  return (
    <div className="hvk-actions">
      <Button
        size="small"
        icon="paperclip"
        disabled={isSending}
        busy={diagnostics.kind === "preparing"}
        busyLabel="Preparing…"
        onClick={() => void prepareDiagnostics()}
      >
        Add diagnostics…
      </Button>
      <p className="hvk-note" role="status">
        {diagnostics.kind === "unavailable"
          ? "Tavro could not prepare diagnostics on this computer. A report works without them."
          : "Versions and the app log. You see all of it first."}
      </p>
    </div>
  );
}

/**
 * The size and digest are stated for the whole, next to the label of the log.
 */
function PreviewRows({ rows, byteLength, digest }: DiagnosticsPreview) {
  return (
    <>
      <DiagnosticsRows rows={rows} />
      <p className="hvk-note">
        {rows.find(({ field }) => field === "appLog")?.label} · {counted(byteLength, "byte")} in all · SHA-256{" "}
        <span className="hvk-code">{digest}</span>
      </p>
    </>
  );
}

/** The console draws them in the same way, so that the staff see what the person saw. */
export function DiagnosticsRows({ rows }: Pick<DiagnosticsPreview, "rows">) {
  // The log is taken out by its field and shown in a scrolling box, as it can be long. The other
  // rows are told apart from it by object identity and keep their order.
  const log = rows.find(({ field }) => field === "appLog");
  return (
    <>
      <Facts facts={rows.filter((row) => row !== log).map(({ label, value }) => [label, value])} />
      <textarea
        className="hvk-input community-log"
        aria-label={log?.label}
        readOnly
        rows={7}
        value={log?.value}
      />
    </>
  );
}
