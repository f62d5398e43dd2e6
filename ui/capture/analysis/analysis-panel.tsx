/*
 * Offers to analyse a session transcript and shows how that goes. The hook useTranscriptAnalysis
 * holds the state, and TranscriptAnalysis draws it as idle, running or finished. A finished run
 * goes to Failure or to Findings, which shows the summary and hands the suggested entries to
 * ExtractionReview. Both get the button that starts another run, and speakers and times are looked
 * up in the transcript as they are drawn.
 */
import { type ReactNode, useCallback } from "react";

import type { SessionTranscript, TranscriptSegment } from "../../../common/capture/transcript.ts";
import { SignInLink } from "../../account/account-links.tsx";
import { AiStatusNotice, useAiStatus } from "../../ai/ai-status.tsx";
import type { Excerpt } from "../../ai/extraction/extraction-run.ts";
import { StopReading } from "../../ai/extraction/stop-reading.tsx";
import { ExtractionReview } from "../../ai/import-review/extraction-review.tsx";
import { Button } from "../../widgets/button.tsx";
import { ProgressBar } from "../../widgets/progress-bar.tsx";
import { SeverityNotice } from "../../widgets/severity-notice.tsx";
import { Spinner } from "../../widgets/spinner.tsx";
import { wordingOf } from "../capture-wording.ts";
import { speakerName, timeOffset } from "../transcripts/transcript-rows.ts";
import type { AnalysisOutcome, SummaryPoint } from "./transcript-analysis.ts";
import type { QuoteMatch } from "./transcript-rendering.ts";
import { useTranscriptAnalysis } from "./use-transcript-analysis.ts";

export function TranscriptAnalysis({ transcript }: { transcript: SessionTranscript }) {
  const { analysis, isReady, start, stop } = useTranscriptAnalysis(transcript);
  // The same start button serves for the first run, a repeat and a retry; only its label differs.
  // It stays disabled until the hook says it is ready.
  const button = (label: string) => (
    <Button icon="sparkles" disabled={!isReady} onClick={start}>
      {label}
    </Button>
  );
  if (analysis.kind === "idle") {
    return (
      <div className="hvk-actions">
        {button("Analyse")}
        <span className="hvk-note">
          Sends this text to Tavro AI, for a summary and for entries to suggest. Nothing is saved until you
          say so.
        </span>
      </div>
    );
  }
  if (analysis.kind === "running") {
    // done counts finished passages, so the one being read is the next: with 0 of 3 done it says
    // passage 1 of 3. Once done reaches total the general sentence takes over, and a single
    // passage gets no progress bar.
    const { done, total, isStopping } = analysis;
    return (
      <>
        {total > 1 && <ProgressBar value={done / total} label="Passages read" />}
        <div className="hvk-actions">
          <Spinner>
            {done < total ? `Reading passage ${done + 1} of ${total}…` : "Reading the transcript…"}
          </Spinner>
          <StopReading isStopping={isStopping} onStop={stop} />
        </div>
      </>
    );
  }
  // Idle and running have returned above, so an outcome is there from here on.
  const { outcome } = analysis;
  // Besides choosing the view, this test narrows failure to null, which the type of Findings
  // demands.
  if (!outcome.failure)
    return <Findings transcript={transcript} outcome={outcome} again={button("Analyse again")} />;
  return <Failure {...outcome.failure} again={button("Try again")} />;
}

type FailureProps = NonNullable<AnalysisOutcome["failure"]> & { again: ReactNode };

/**
 * Picks the way out that suits the failure. A sign-in failure offers the link to sign in, one of
 * kind not-available offers no button, and others offer another try. The account's own status is
 * looked at first and replaces all of this if it is ineligible.
 */
function Failure({ kind, sentence, again }: FailureProps) {
  const ai = useAiStatus();
  // An account that may not use Tavro AI fails as nobody's does.
  if (ai.status?.kind === "ineligible")
    return <AiStatusNotice ai={ai} stillWorks="The transcript is still here to read." />;
  return (
    <SeverityNotice
      severity="warn"
      live
      actions={kind === "sign-in" ? <SignInLink /> : kind !== "not-available" && again}
    >
      {sentence}
    </SeverityNotice>
  );
}

function Findings({
  transcript,
  outcome,
  again,
}: {
  transcript: SessionTranscript;
  outcome: AnalysisOutcome & { failure: null };
  again: ReactNode;
}) {
  const { notes, summary, entities, locate } = outcome;
  // Keeps the same function between renders as long as locate and the transcript stay the same, so
  // ExtractionReview is not handed a new prop each time Findings is drawn.
  const attribution = useCallback(
    (excerpt: Excerpt) => <CaptureEvidence match={locate(excerpt)} transcript={transcript} />,
    [locate, transcript],
  );
  return (
    <>
      {notes.map((note) => (
        <SeverityNotice key={note} severity="warn">
          {note}
        </SeverityNotice>
      ))}
      <CaptureAnalysisSummary points={summary} transcript={transcript} />
      {entities.length > 0 ? (
        <ExtractionReview entities={entities} attribution={attribution} afterwards={again} />
      ) : (
        <div className="hvk-actions">
          <span className="hvk-note">Tavro found no entries to suggest.</span>
          {again}
        </div>
      )}
    </>
  );
}

/**
 * Keyed by the kind of match. The wording must fit what follows it: none stands without a list,
 * while the other two lead into the names and times.
 */
const EVIDENCE_HEADINGS = {
  none: "Tavro could not find these exact words in the transcript, so it cannot say who said them.",
  exact: "Said in the transcript by",
  ambiguous:
    "These words were said more than once. Tavro can’t tell which time it meant, so here is every one:",
};

/**
 * Shows who said a quoted excerpt. Each reading is one place where the words were found and gets
 * its own list; a reading can cover several segments, which become the lines of that list.
 * Readings carry no id, so their position serves as the key.
 */
function CaptureEvidence({
  match: { kind, readings },
  transcript,
}: {
  match: QuoteMatch;
  transcript: SessionTranscript;
}) {
  return (
    <div className="capture-evidence" data-kind={kind}>
      {EVIDENCE_HEADINGS[kind]}
      {readings.map((reading, at) => (
        <ul key={at}>
          {reading.map(({ segment }) => (
            <li
              key={segment.segmentId}
            >{`${speakerName(transcript, segment.speakerKey)}, at ${timeOffset(segment.startedAtMs)}`}</li>
          ))}
        </ul>
      ))}
    </div>
  );
}

function CaptureAnalysisSummary({
  points,
  transcript,
}: {
  points: readonly SummaryPoint[];
  transcript: SessionTranscript;
}) {
  // Without points the whole section is left out, so no heading stands over an empty list.
  if (points.length === 0) return null;
  const saidBy = (segments: readonly TranscriptSegment[]) => {
    const names = segments.map(
      ({ speakerKey, startedAtMs }) => `${speakerName(transcript, speakerKey)} at ${timeOffset(startedAtMs)}`,
    );
    // The Set works on the finished labels, so two segments by one speaker with the same shown
    // time are named once. Different times stay apart, as in "Ada at 0:05; Ada at 1:10".
    return [...new Set(names)].join("; ");
  };
  return (
    <section className="capture-summary hvk-stack">
      <h3 className="hvk-heading hvk-heading--small">
        What happened this {wordingOf(transcript.product).noun}
      </h3>
      <p className="hvk-note">For reading only. The summary is not saved to your world.</p>
      <ul>
        {points.map(({ key, text, warning, saidIn }) => (
          <li key={key}>
            {text}
            {warning && <p className="hvk-field__warning">{warning}</p>}
            {saidIn.length > 0 && <p className="hvk-note">Said by {saidBy(saidIn)}</p>}
          </li>
        ))}
      </ul>
    </section>
  );
}
