/*
 * Draws the AI runs that it is given: a section for each, headed by a sentence on how the run
 * went, with a row for each suggestion that is not dismissed. It keeps no state. Its buttons hand
 * the suggestion's key to the caller, and what they change comes back in through the runs.
 */
import { counted } from "../../../common/display-words.ts";
import { Button } from "../../widgets/button.tsx";
import { Chip } from "../../widgets/chip.tsx";
import { Row, WorldBuilderSection } from "../screen/parts.tsx";
import type { AiSuggestionRun } from "../session/session.ts";

interface AiSuggestionsProps {
  runs: readonly AiSuggestionRun[];
  isBusy: boolean;
  onAnswer: (key: string) => void;
  onDismiss: (key: string) => void;
}

function runSentence({ read, leftOut, trimmed, unreadable, dropped, suggestions }: AiSuggestionRun): string {
  // A condition that fails leaves false or an empty text in the list, which the filter takes out
  // before joining. With 3 read, 1 trimmed and 2 left out it says: “It read 3 entries, 1 of them
  // only in part. 2 more went unread.”
  return [
    `It read ${counted(read, "entry", "entries")}${trimmed.length > 0 ? `, ${trimmed.length} of them only in part` : ""}.`,
    leftOut.length > 0 && `${leftOut.length} more went unread.`,
    unreadable > 0 && `${counted(unreadable, "reply", "replies")} could not be understood.`,
    dropped > 0 && `${counted(dropped, "suggestion")} could not be used.`,
    suggestions.length === 0 && "There is nothing to answer.",
  ]
    .filter(Boolean)
    .join(" ");
}

/** The newest run first. A model's words are drawn as plain text. */
export function AiSuggestions({ runs, isBusy, onAnswer, onDismiss }: AiSuggestionsProps) {
  // The list is copied before it is turned round, as the caller's own must keep its order. Whether
  // a suggestion counts as answered hangs on `undefined` alone: once it has an answer it can be
  // changed, but no longer dismissed.
  return runs.toReversed().map((run) => (
    <WorldBuilderSection key={run.at} title={`From Tavro AI: ${run.scope}`} hint={runSentence(run)}>
      <ul>
        {run.suggestions
          .filter(({ status }) => status !== "dismissed")
          .map(({ key, status, question, why, entries, followUps, answer }) => (
            <Row
              key={key}
              title={question}
              actions={
                <>
                  {answer === undefined && (
                    <Button look="quiet" size="small" disabled={isBusy} onClick={() => onDismiss(key)}>
                      Dismiss
                    </Button>
                  )}
                  <Button size="small" disabled={isBusy} onClick={() => onAnswer(key)}>
                    {answer === undefined ? "Answer" : "Change"}
                  </Button>
                </>
              }
            >
              <p className="hvk-note">
                {entries.map(({ name }) => name).join(", ")}: {why}
              </p>
              {followUps.length > 0 && <p className="hvk-note">Then perhaps: {followUps.join(" ")}</p>}
              {answer && <p className="wb-answer">{answer}</p>}
              {status === "saved" && <Chip tone="ok">Saved to your world</Chip>}
            </Row>
          ))}
      </ul>
    </WorldBuilderSection>
  ));
}
