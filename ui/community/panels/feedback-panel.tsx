/*
 * Draws the feedback tab: a form for a new report on one side, the reader's earlier reports on the
 * other. The form holds no state of its own; the draft, the diagnostics and the progress of
 * sending live in the feedback store. That store's flash decides what stands on the left: while
 * its kind is "sent", a receipt takes the form's place, and its button calls startAnother. The
 * list on the right comes from a separate reading, so it can load or fail while the form stays
 * usable.
 */
import {
  COMMUNITY_FEEDBACK_AREA_MAX,
  COMMUNITY_FEEDBACK_DETAIL_MAX,
  COMMUNITY_FEEDBACK_SUMMARY_MAX,
  FEEDBACK_CATEGORIES,
  type FeedbackSubmission,
  feedbackToSend,
} from "../../../common/community/feedback.ts";
import { Button } from "../../widgets/button.tsx";
import { Chip } from "../../widgets/chip.tsx";
import { Segments } from "../../widgets/segments.tsx";
import { SeverityNotice } from "../../widgets/severity-notice.tsx";
import { TextAreaField } from "../../widgets/text-area-field.tsx";
import { TextField } from "../../widgets/text-field.tsx";
import { useFeedbackStore } from "../model/feedback-store.ts";
import { useMyFeedbackStore, useReading } from "../model/readings.ts";
import { feedbackRefusalMessage } from "../model/refusal-texts.ts";
import { CATEGORY_TAGS, reportSteps, STATUS_LABELS } from "../model/report-steps.ts";
import { useIsSignedIn } from "../model/session-reset.ts";
import { longDate } from "../../widgets/written-dates.ts";
import { DiagnosticsStep } from "./diagnostics-step.tsx";
import { Absence, overLimit, PanelHead, Refusal } from "./parts.tsx";

/**
 * Built once, when the module loads. Every category needs an entry in CATEGORY_TAGS, because
 * reading label from a missing one would throw here, before any panel is drawn.
 */
const CATEGORIES = FEEDBACK_CATEGORIES.map((value) => ({ value, label: CATEGORY_TAGS[value].label }));

export function FeedbackPanel() {
  const reports = useReading(useMyFeedbackStore);
  const flash = useFeedbackStore((state) => state.flash);
  // While the reports load there is no spinner, so the form stands undisturbed. An empty list is
  // still truthy, so its section appears with the note that nothing was sent yet; a null value
  // leaves the whole section out.
  return (
    <>
      {reports.availability !== "loading" && (
        <Absence of={reports} what="your reports" signIn={feedbackRefusalMessage("signed-out")} />
      )}
      <div className="community-halves">
        <section className="community-stack">
          <PanelHead title="Tell us" />
          {flash.kind === "sent" ? (
            <SentReport outcome={flash.outcome} submissionUid={flash.submissionUid} />
          ) : (
            <FeedbackForm />
          )}
        </section>
        {reports.value && (
          <section className="community-stack" aria-label="Your reports">
            <PanelHead title="Your reports" />
            <div>
              {reports.availability === "empty" && (
                <p className="hvk-note">Nothing yet. What you send stands here, with what became of it.</p>
              )}
              {reports.value.map((report) => (
                <SubmissionRow key={report.submissionUid} report={report} />
              ))}
            </div>
          </section>
        )}
      </div>
    </>
  );
}

function FeedbackForm() {
  const { draft, flash, diagnostics, edit, submit } = useFeedbackStore();
  const isSignedIn = useIsSignedIn();
  // One flag freezes the text fields and marks the button busy, so their text cannot change while
  // submit is under way.
  const isSending = flash.kind === "sending";
  // Makes the props that the three text fields share. The limit is held against the trimmed text,
  // so "  abc  " counts as 3, though the draft keeps the spaces. Going over the limit shows an
  // error and leaves the typing alone.
  const field = (name: "summary" | "detail" | "area", most: number) => ({
    value: draft[name],
    // The store gets a patch with a single property, such as { area: text }, not a whole draft.
    onChange: (text: string) => edit({ [name]: text }),
    error: overLimit(draft[name].trim().length, most),
    readOnly: isSending,
  });
  // Sending needs a signed-in reader, a draft from which feedbackToSend makes something, and
  // diagnostics that are not still being prepared. A refusal appears with the form still in place,
  // so the reader can change the draft and send again.
  return (
    <>
      <div>
        <Segments<string>
          label="Kind of report"
          options={CATEGORIES}
          value={draft.category}
          onChange={(category) => edit({ category })}
        />
      </div>
      <TextField
        label="Summary"
        placeholder="The timeline loses my place when I zoom"
        {...field("summary", COMMUNITY_FEEDBACK_SUMMARY_MAX)}
      />
      <TextAreaField
        label="Detail"
        optional
        rows={5}
        placeholder="What you did, what happened, and what you expected."
        {...field("detail", COMMUNITY_FEEDBACK_DETAIL_MAX)}
      />
      <TextField
        label="Where in Tavro"
        optional
        placeholder="Timeline"
        {...field("area", COMMUNITY_FEEDBACK_AREA_MAX)}
      />
      <DiagnosticsStep />
      {flash.kind === "refused" && <Refusal>{feedbackRefusalMessage(flash.refusal)}</Refusal>}
      <div className="hvk-actions">
        <Button
          look="primary"
          disabled={!isSignedIn || !feedbackToSend(draft) || diagnostics.kind === "preparing"}
          busy={isSending}
          busyLabel="Sending…"
          onClick={() => void submit()}
        >
          {diagnostics.kind === "previewed" ? "Send with diagnostics" : "Send the report"}
        </Button>
      </div>
    </>
  );
}

/**
 * Both outcomes carry a submissionUid and differ here only in their sentence: a duplicate is
 * confirmed like a new report, not shown as an error.
 */
function SentReport({ outcome, submissionUid }: { outcome: "created" | "duplicate"; submissionUid: string }) {
  const { diagnostics, startAnother } = useFeedbackStore();
  // Here DiagnosticsStep is given the uid, which the one in the form has to do without, so it can
  // refer to a report already sent. The button waits while diagnostics are being prepared or
  // attached, so the reader does not move on in the middle of either.
  return (
    <>
      <SeverityNotice severity="ok" live>
        {outcome === "created"
          ? "Thank you. Your report has arrived"
          : "We already have this report from you"}
        , as {submissionUid}.
      </SeverityNotice>
      <DiagnosticsStep submissionUid={submissionUid} />
      <div className="hvk-actions">
        <Button
          disabled={diagnostics.kind === "attaching" || diagnostics.kind === "preparing"}
          onClick={startAnother}
        >
          Write another report
        </Button>
      </div>
    </>
  );
}

function SubmissionRow({ report }: { report: FeedbackSubmission }) {
  const { label, tone } = CATEGORY_TAGS[report.category];
  // Takes the last update that has a note, passing over later ones without any. With the notes
  // "Looking into it" and then an empty one, the row still shows "Looking into it". When no update
  // has a note, the date of sending stands there instead.
  const note = report.updates.findLast((update) => update.note)?.note;
  // The status is the React key of each step, so reportSteps must not give the same status twice
  // for one report.
  return (
    <article className="community-row">
      <h3 className="community-name">{report.summary}</h3>
      <p className="hvk-actions">
        <Chip tone={tone}>{label}</Chip>
        <span className="hvk-code">{report.submissionUid}</span>
      </p>
      <ol className="community-steps" aria-label="Status">
        {reportSteps(report).map(({ status, state, isClosing }) => (
          <li
            key={status}
            data-state={state}
            data-closed={isClosing}
            aria-current={state === "now" ? "step" : undefined}
          >
            {state === "done" && "✓ "}
            {STATUS_LABELS[status]}
          </li>
        ))}
      </ol>
      <p className="hvk-note community-lines">
        {note ? `Fernhollow Games: ${note}` : `Sent ${longDate(report.createdAt)}`}
      </p>
    </article>
  );
}
