/*
 * Shows a batch of pronunciations from running to finished: first a progress bar that can be
 * stopped, then a notice with the number of words that succeeded and the failures grouped by their
 * message. In any other state it shows nothing. It keeps no state, and trying again hands the
 * failed words back to the same function that runs a batch.
 */
import { counted } from "../../../common/display-words.ts";
import { AiErrorActions } from "../../ai/ai-error-actions.tsx";
import { Button } from "../../widgets/button.tsx";
import { IconButton } from "../../widgets/icon-button.tsx";
import { ProgressBar } from "../../widgets/progress-bar.tsx";
import { SeverityNotice } from "../../widgets/severity-notice.tsx";
import type { useVoicing, VoicingFailure } from "./use-voicing.ts";

/**
 * With 11 words failing for one reason, eight are named, followed by “and 3 more”.
 */
const MOST_NAMED = 8;

/** How far a batch of pronunciations has come, and afterwards what came of it. */
export function VoicingReport({ voicing, voice, stop, dismiss }: ReturnType<typeof useVoicing>) {
  if (voicing.kind === "running") return <VoicingProgress {...voicing} onStop={stop} />;
  if (voicing.kind !== "finished") return null;
  const { voiced, total, failures } = voicing;
  // Only the failed words are sent again, so the next report counts those alone: after “2 of 3”
  // with one failure it can read “1 of 1”.
  const actions = (
    <>
      {failures.length > 0 && (
        <Button size="small" onClick={() => void voice(failures.map(({ word }) => word))}>
          Try {failures.length === 1 ? "it" : "them"} again
        </Button>
      )}
      <IconButton small icon="x" label="Dismiss" onClick={dismiss} />
    </>
  );
  return (
    <SeverityNotice
      severity={failures.length > 0 ? "warn" : "ok"}
      live
      actions={actions}
      data-testid="voicing-report"
    >
      <p>
        {voiced.toLocaleString("en-GB")} of {counted(total, "word")} got a pronunciation.
      </p>
      {byReason(failures).map((group) => {
        // A group is never empty, as its message was taken from one of the failures. The first
        // one's kind stands for the whole group when the actions are chosen.
        const { kind, message } = group[0]!;
        const named = group.slice(0, MOST_NAMED).map(({ word }) => word.headword);
        const more = group.length > named.length ? ` and ${group.length - named.length} more` : "";
        return (
          <div key={message}>
            <p>
              {named.join(", ")}
              {more}: {message}
            </p>
            <AiErrorActions kind={kind} message={message} testId="voicing-failure" where="Vocabulary" />
          </div>
        );
      })}
    </SeverityNotice>
  );
}

/** Signed out or offline, every word fails with the same sentence. It is said once. */
function byReason(failures: readonly VoicingFailure[]): VoicingFailure[][] {
  // A Set keeps the order in which messages first came up, so the groups follow the order of the
  // failures, and so do the words within each group.
  const messages = new Set(failures.map(({ message }) => message));
  return [...messages].map((message) => failures.filter((failure) => failure.message === message));
}

export function VoicingProgress({
  done,
  total,
  onStop,
}: {
  done: number;
  total: number;
  onStop: () => void;
}) {
  // The bar takes a fraction and the note the plain numbers: 1 of 4 words done gives 0.25.
  return (
    <div className="voicing-progress">
      <ProgressBar value={done / total} label="Asking for pronunciations" />
      <span className="hvk-note">
        {done} of {counted(total, "word")}
      </span>
      <Button size="small" onClick={onStop}>
        Stop
      </Button>
    </div>
  );
}
