/*
 * Takes a document's text from reading to review. It waits until the open world is ready, runs a
 * reading, shows how far it has come, and then hands the entities found to the review, beside
 * notes on what could not be read. The state from useDocumentReading decides what is on screen:
 * first "reading", then "read". Starting over mounts the reading component anew, so its state
 * begins from scratch.
 */
import { useState } from "react";

import type { CandidateType } from "../../../common/ai/proposals/extraction.ts";
import { SignInLink } from "../../account/account-links.tsx";
import { Button } from "../../widgets/button.tsx";
import { ProgressBar } from "../../widgets/progress-bar.tsx";
import { SeverityNotice } from "../../widgets/severity-notice.tsx";
import { Spinner } from "../../widgets/spinner.tsx";
import { AiStatusNotice, useAiStatus } from "../ai-status.tsx";
import { ExtractionReview } from "../import-review/extraction-review.tsx";
import { useImportWorld } from "../import-review/import-world.ts";
import { useLeaveQuestion } from "../import-review/use-leave-question.ts";
import { readingNotes } from "./reading-notes.ts";
import { StopReading } from "./stop-reading.tsx";
import { type DocumentReadingState, useDocumentReading } from "./use-document-reading.ts";

/** Has a document read, and then offers what was found for review. */
export function DocumentReading({ text }: { text: string }) {
  const { isReady, candidateTypes } = useImportWorld();
  // Stays true once set. If isReady turned false later, a reading or review under way would
  // otherwise be unmounted and lost.
  const [hasBegun, setBegun] = useState(false);
  // Serves as the key of OneReading: a new number drops the old reading and starts another.
  const [attempt, setAttempt] = useState(0);
  // Set during rendering, which React answers by rendering again at once. The check of hasBegun
  // keeps that from looping.
  if (isReady && !hasBegun) setBegun(true);
  return (
    <div className="read-offer__flow" data-testid="document-reading">
      {hasBegun ? (
        <OneReading
          key={attempt}
          text={text}
          types={candidateTypes}
          onAgain={() => setAttempt(attempt + 1)}
        />
      ) : (
        <Spinner>Opening…</Spinner>
      )}
    </div>
  );
}

interface OneReadingProps {
  text: string;
  types: readonly CandidateType[];
  onAgain: () => void;
}

function OneReading({ text, types, onAgain }: OneReadingProps) {
  const { state, stop } = useDocumentReading(text, types);
  if (state.kind === "reading") return <Progress state={state} onStop={stop} />;
  const { run, reached, entities } = state;
  // As many failures as passages reached means that nothing was read, hence "Try again". With 1
  // failure in 3 it says "Read it again".
  const again = (
    <Button onClick={onAgain}>{run.failures.length === reached ? "Try again" : "Read it again"}</Button>
  );
  if (entities.length > 0) {
    return (
      <>
        <Shortfalls state={state} />
        <ExtractionReview entities={entities} afterwards={again} />
      </>
    );
  }
  // Nothing to review. The sentence about finding nothing appears just when at least one passage
  // was read; after 3 failures in 3 it would be untrue.
  return (
    <>
      <Shortfalls state={state} />
      {run.failures.length < reached && (
        <p className="hvk-text">Tavro found nothing to suggest in what it read.</p>
      )}
      <div className="hvk-actions">{again}</div>
    </>
  );
}

type StateOf<Kind> = Extract<DocumentReadingState, { kind: Kind }>;

/**
 * The count shown is of the passage being read: with 2 of 4 done it says 3. The minimum keeps it
 * from saying 5 of 4 once the last is done.
 */
function Progress({
  state: { reached, total, isStopping },
  onStop,
}: {
  state: StateOf<"reading">;
  onStop: () => void;
}) {
  // Asks for as long as this component is mounted, which is while the reading goes on.
  useLeaveQuestion(true, "The document is still being read. If you leave, what was found so far is gone.");
  return (
    <>
      {total > 1 && <ProgressBar value={reached / total} label="Passages read" />}
      <div className="hvk-actions">
        <Spinner>
          {total > 1
            ? `Reading passage ${Math.min(reached + 1, total)} of ${total}…`
            : "Reading the document…"}
        </Spinner>
        <StopReading isStopping={isStopping} onStop={onStop} />
      </div>
    </>
  );
}

/**
 * Tells what was not read, or nothing when there are no notes. If no passage was read and the AI
 * cannot work here at all, the general notice replaces the notes, as another try would not help.
 */
function Shortfalls({ state: { run, reached } }: { state: StateOf<"read"> }) {
  const ai = useAiStatus();
  const kind = ai.status?.kind;
  // "Try again in a moment" would be untrue.
  const cannotWork = run.failures.length === reached && (kind === "not-configured" || kind === "ineligible");
  if (cannotWork) return <AiStatusNotice ai={ai} stillWorks="The document is still stored as it is." />;
  const notes = readingNotes(run, reached);
  if (notes.length === 0) return null;
  // One failure for want of a sign-in is enough to offer the link.
  const needsSignIn = run.failures.some((failure) => failure.kind === "no-key");
  return (
    <SeverityNotice
      severity="warn"
      live
      actions={needsSignIn && <SignInLink />}
      data-testid="reading-shortfalls"
    >
      {notes.map((note) => (
        <p key={note}>{note}</p>
      ))}
    </SeverityNotice>
  );
}
