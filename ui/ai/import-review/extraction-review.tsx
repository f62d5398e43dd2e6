/*
 * Shows a review from the first suggestion to the last saved entry, with its state held by
 * `useReview` and only counts and texts worked out here. Each section hands a changed proposal
 * back through `review.replace`, and the next render counts anew, so the foot always tells what a
 * save would write now. Landed entries and open proposals can stand side by side, as when some
 * writes failed. Once no proposal is left, the buttons for afterwards take the place of the list
 * and its foot.
 */
import type { ReactNode } from "react";

import { counted } from "../../../common/display-words.ts";
import { entryRoute } from "../../store/entry-route.ts";
import { Button } from "../../widgets/button.tsx";
import { SeverityNotice } from "../../widgets/severity-notice.tsx";
import { Tag } from "../../widgets/tag.tsx";
import { useDrawnRows } from "../../widgets/use-drawn-rows.ts";
import type { ConsolidatedEntity } from "../extraction/consolidation.ts";
import { uniqueBy } from "../extraction/name-keys.ts";
import type { LandedOutcome } from "./apply-review.ts";
import { existingKey, type MappingContext } from "./field-values.ts";
import { ProposalSection } from "./proposal-section.tsx";
import { countReview, type ReviewCounts } from "./review-proposals.ts";
import type { Attribution } from "./source-evidence.tsx";
import { askToDiscard, useLeaveQuestion } from "./use-leave-question.ts";
import { useReview } from "./use-review.ts";

export interface ExtractionReviewProps {
  /** Read once. Give the review a new `key` for others. */
  entities: readonly ConsolidatedEntity[];
  attribution?: Attribution | undefined;
  /** Buttons for when the review is over. */
  afterwards?: ReactNode;
}

/**
 * Sections are heavy, so they are drawn in steps. The counts and the save still cover all
 * proposals, drawn or not.
 */
const PROPOSALS_AT_A_TIME = 20;
const UNSAVED =
  "None of these suggestions is in your world yet. To see them again, Tavro would have to read everything anew.";

/** The person decides about every suggested entry and value. Nothing is written before they say so. */
export function ExtractionReview({ entities, attribution, afterwards }: ExtractionReviewProps) {
  const review = useReview(entities);
  const { proposals, landed, problems, context, matcher, saving } = review;
  // `edge` sits below the last drawn section and is rendered only while some are still to be
  // drawn.
  const [drawn, edge] = useDrawnRows(proposals.length, PROPOSALS_AT_A_TIME);
  // While a save runs the sections are inert, so that no proposal changes under it. Stop is
  // offered only if there are updates: `applyWritePlan` reads its signal before each update, and
  // new entries go in one call that it does not interrupt.
  const isApplying = saving !== null;
  const counts = countReview(proposals);
  // Asks only while something would be written. With every proposal ignored, or with updates that
  // change nothing, the person may leave unasked.
  useLeaveQuestion(counts.create + counts.update > 0, UNSAVED);
  // The question comes first, and a refusal leaves the review as it was.
  const discard = async () => (await askToDiscard(UNSAVED)) && review.discard();

  return (
    <div className="import-review" data-testid="import-review">
      {landed.length > 0 && <Landed outcomes={landed} context={context} />}
      {proposals.length === 0 ? (
        <>
          {landed.length === 0 && <p className="hvk-text">Nothing was added to your world.</p>}
          {afterwards && <div className="hvk-actions">{afterwards}</div>}
        </>
      ) : (
        <>
          <p className="hvk-text" role="status">
            {problems.size > 0
              ? `${counted(proposals.length, "suggestion")} could not be saved. Put it right and save again.`
              : `Tavro has ${counted(proposals.length, "suggestion")}. Only what is ticked is saved.`}
          </p>
          <div inert={isApplying}>
            {proposals.slice(0, drawn).map((proposal) => (
              <ProposalSection
                key={proposal.key}
                {...{ proposal, context, matcher, attribution }}
                problem={problems.get(proposal.key)}
                onChange={review.replace}
              />
            ))}
            {drawn < proposals.length && <div ref={edge} />}
          </div>
          <footer className="import-review__foot">
            <p className="hvk-note">
              {saving ? `${saving.done} of ${entries(saving.total)} saved` : summaryOf(counts)}
            </p>
            {saving && counts.update > 0 ? (
              <Button key="stop" look="quiet" onClick={saving.stop}>
                Stop
              </Button>
            ) : (
              <Button look="quiet" disabled={isApplying} onClick={() => void discard()}>
                Discard…
              </Button>
            )}
            <Button
              look="primary"
              disabled={counts.create + counts.update === 0}
              busy={isApplying}
              busyLabel="Saving…"
              onClick={review.apply}
            >
              Save to my world
            </Button>
          </footer>
        </>
      )}
    </div>
  );
}

const entries = (count: number): string => counted(count, "entry", "entries");

/**
 * A count of zero turns into `false` and is filtered out, so the line names only what will happen.
 * With 2 to create, 3 ignored and the rest zero, it has two parts, the last being "3 ignored".
 * Conflicts count values, while the other parts count entries.
 */
function summaryOf({ create, update, ignore, emptyUpdate, conflicts }: ReviewCounts): string {
  return [
    create > 0 && counted(create, "new entry", "new entries"),
    update > 0 && `${entries(update)} updated`,
    conflicts > 0 && `${counted(conflicts, "value")} replaced`,
    emptyUpdate > 0 && `${emptyUpdate} unchanged`,
    ignore > 0 && `${ignore} ignored`,
  ]
    .filter(Boolean)
    .join(" · ");
}

function Landed({ outcomes, context }: { outcomes: readonly LandedOutcome[]; context: MappingContext }) {
  // Two proposals may have updated the same entry, which is then to be counted and linked once.
  // Three outcomes of which two share type and id leave two. The type is part of the key because
  // an id alone need not tell entries of different types apart.
  const written = uniqueBy(outcomes, ({ entryType, entryId }) => existingKey(entryType, entryId));
  const made = written.filter(({ status }) => status === "created").length;
  // A landed outcome is either created or updated, so what was not made was updated.
  const updated = written.length - made;
  return (
    <>
      <SeverityNotice severity="ok" live>
        {[made > 0 && `${entries(made)} made.`, updated > 0 && `${entries(updated)} updated.`]
          .filter(Boolean)
          .join(" ")}
      </SeverityNotice>
      <div className="import-value__line">
        {written.map(({ key, entryId, entryType }) => (
          <Tag key={key} href={`#${entryRoute(entryId, entryType)}`}>
            {context.nameOf(entryId, entryType) ?? entryId}
          </Tag>
        ))}
      </div>
    </>
  );
}
