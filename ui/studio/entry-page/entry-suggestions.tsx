import type { PackEntryRef } from "../../../common/studio/registry.ts";
import { MarkdownPreview } from "../../ai/wiki-linked-text.tsx";
import { Button } from "../../widgets/button.tsx";
import { Spinner } from "../../widgets/spinner.tsx";
import { citationText, entrySourceCitations } from "../drafting/grounding.ts";
import { useCostText } from "../shared/ai-spend.ts";
import { StudioSection } from "../shared/studio-parts.tsx";
import { cellTextOf } from "../shared/typed-values.ts";
import type { StudioEntry } from "./use-studio-entry.ts";

export function Suggestions({
  entry,
  member,
  nameOf,
}: {
  entry: StudioEntry;
  member: PackEntryRef;
  nameOf: (field: string) => string;
}) {
  const { proposals, waitingFields, work, decide, cost, writing } = entry;
  const costText = useCostText();
  const sources = writing.value ? entrySourceCitations(writing.value, member.type, member.id) : [];
  const newestFirst = proposals.toReversed();
  return (
    <>
      <StudioSection
        title="Suggestions"
        about={cost ? `The last request cost ${costText(cost)}.` : proposals.length === 0 ? "None yet." : ""}
      >
        {waitingFields[0] !== undefined && (
          <div className="studio-row">
            <Spinner>Writing {nameOf(waitingFields[0]).toLowerCase()}…</Spinner>
            {waitingFields.length > 1 && (
              <Button size="small" onClick={entry.stop}>
                Stop
              </Button>
            )}
          </div>
        )}
        {newestFirst
          .filter(({ status }) => status === "pending")
          .map((proposal) => (
            <article
              key={proposal.id}
              className="studio-card"
              aria-label={`Suggestion for ${nameOf(proposal.field)}`}
            >
              <p className="hvk-eyebrow">{nameOf(proposal.field)}</p>
              <div className="studio-value">
                <MarkdownPreview compact value={cellTextOf(proposal.proposed) || "Empty"} />
              </div>
              <div className="hvk-actions">
                <Button
                  size="small"
                  icon="check"
                  disabled={work.isBusy}
                  onClick={() => decide(proposal, "accepted")}
                >
                  Accept
                </Button>
                <Button
                  size="small"
                  look="quiet"
                  disabled={work.isBusy}
                  onClick={() => decide(proposal, "rejected")}
                >
                  Reject
                </Button>
              </div>
            </article>
          ))}
        {newestFirst
          .filter(({ status }) => status !== "pending")
          .map((proposal) => (
            <div key={proposal.id} className="studio-row hvk-note">
              {nameOf(proposal.field)}: {proposal.status}
              <Button
                size="small"
                look="link"
                disabled={work.isBusy}
                onClick={() => decide(proposal, "pending")}
              >
                Undo
              </Button>
            </div>
          ))}
      </StudioSection>
      <StudioSection title="Sources" about={sources.length === 0 ? "This entry cites none." : ""}>
        {sources.map(({ source, fields, drafted }) => (
          <div key={source.id}>
            <p>{citationText(source)}</p>
            <p className="hvk-note">
              {[drafted && "First draft", ...fields.map(nameOf)].filter(Boolean).join(", ")} ·{" "}
              {source.licence || "No licence yet"}
            </p>
          </div>
        ))}
      </StudioSection>
    </>
  );
}
