/*
 * Reviews an update or a roll-back entry by entry and sends the result to the store. Items that
 * need a decision are kept apart from optional ones, and applying stays disabled until each
 * decision has an answer. Answers about entries and about support files are separate local states,
 * joined into one request when the person applies. The plan is shown through a copy with hidden
 * names, while the counts and the request use the plan itself.
 */
import { useState } from "react";

import { counted } from "../../../common/display-words.ts";
import type { EntryDisposition, PackUpdatePlan } from "../../../common/packs/update.ts";
import { AppDialog, DialogText } from "../../widgets/app-dialog.tsx";
import { Button } from "../../widgets/button.tsx";
import { CollapsibleSection } from "../../widgets/section.tsx";
import { Segments } from "../../widgets/segments.tsx";
import { BarChart } from "../bar-chart.tsx";
import type { UpdateReviewCounts } from "../model/marketplace-model.ts";
import { useMarketplaceStore } from "../model/marketplace-store.ts";
import { useHiddenNames } from "../use-hidden-names.ts";
import { KEEP_EVERYTHING, supportChoicesOf } from "./support-answers.ts";
import { ChoiceRow, SupportChoices } from "./support-choices.tsx";
import {
  decisionItems,
  dispositionsOf,
  optionalItems,
  reviewCounts,
  type UpdateAnswers,
  type UpdateDecisionItem,
} from "./update-review.ts";

/** A longer list of changes that need no answer begins folded. */
const FEW_CHANGES = 6;

/**
 * Draws the four review counts as bars. It takes finished counts and no plan, so it holds no rules
 * on how entries are sorted into them.
 */
export function UpdateCounts({ counts }: { counts: UpdateReviewCounts }) {
  return (
    <BarChart
      label="Entries and pictures"
      rows={[
        { label: "Unchanged", count: counts.unchanged, tone: "neutral" },
        { label: "Safe to change", count: counts.safelyUpdated, tone: "ok" },
        { label: "Changed by you", count: counts.userModified, tone: "info" },
        { label: "For you to decide", count: counts.needsDecision, tone: "warn" },
      ]}
    />
  );
}

interface UpdateDialogProps {
  plan: PackUpdatePlan;
  packName: string;
  isBusy: boolean;
}

/** For an update and for a roll-back. Give it a key: its answers belong to one plan. */
export function UpdateDialog({ plan, packName, isBusy }: UpdateDialogProps) {
  const { applyUpdate, closeUpdateReview } = useMarketplaceStore.getState();
  // Keyed by item id and empty at first. An id is present only after the person has picked
  // something for it.
  const [answers, setAnswers] = useState<UpdateAnswers>(new Map());
  const [supportAnswers, setSupportAnswers] = useState(KEEP_EVERYTHING);
  // The hook is called once, as the argument of map, and gives the function that is applied to
  // each entry. Only this copy is altered, so hiding a name can't change what is applied.
  const shown = { ...plan, entries: plan.entries.map(useHiddenNames()) };
  const [decisions, others] = [decisionItems(shown), optionalItems(shown)];
  // Looks only at the answers given, so a preselected usual value doesn't count as one. With three
  // decisions and one answered this is 2, and the button stays disabled until it is 0. Optional
  // items never hold it back.
  const open = decisions.filter(({ id }) => !answers.has(id)).length;
  const isRollback = plan.direction === "rollback";
  // Starts from the original plan, not the shown copy. The support key is left out altogether when
  // the plan has no support part.
  const apply = () =>
    void applyUpdate({
      ...dispositionsOf(plan, answers),
      ...(plan.support && { support: supportChoicesOf(plan.support, supportAnswers) }),
    });
  // Used for decisions and optional items alike. The value is the person's answer, then the usual
  // one, then an empty string for nothing selected. The handler ignores that empty string: storing
  // it would make the id count as answered and lower the number of open decisions. A new Map is
  // made because React compares state by reference and would skip a mutated one.
  const row = ({ id, entryName, explanation, options, usual }: UpdateDecisionItem) => (
    <ChoiceRow key={id} name={entryName} note={explanation}>
      <Segments<EntryDisposition | "">
        label={entryName}
        options={options}
        value={answers.get(id) ?? usual ?? ""}
        onChange={(answer) => answer && setAnswers(new Map(answers).set(id, answer))}
      />
    </ChoiceRow>
  );
  // While the plan is being applied, the body is inert and closing is off, so the answers can't
  // drift from those already sent. The number of open decisions sits in a status role, which lets
  // screen readers announce it as it falls. Optional changes start unfolded up to six items; a
  // seventh folds them.
  return (
    <AppDialog
      wide
      eyebrow={isRollback ? "Roll back pack" : "Update pack"}
      title={packName}
      onClose={isBusy ? undefined : closeUpdateReview}
      data-testid="pack-update-review"
      actions={
        <>
          <p className="hvk-note packs-foot-note" role="status">
            {open > 0 && `${counted(open, "decision")} to make`}
          </p>
          <Button look="quiet" disabled={isBusy} onClick={closeUpdateReview} data-autofocus>
            Not now
          </Button>
          <Button
            look="primary"
            disabled={open > 0}
            busy={isBusy}
            busyLabel={isRollback ? "Rolling back…" : "Updating…"}
            onClick={apply}
            data-testid="pack-update-apply"
          >
            {`${isRollback ? "Roll back" : "Update"} to v${plan.to_version}`}
          </Button>
        </>
      }
    >
      <DialogText>
        {`From version ${plan.from_version} to ${plan.to_version}. Nothing that you have edited is replaced unless you choose it.`}
        {plan.relationships.to_add > 0 && ` It adds ${counted(plan.relationships.to_add, "relationship")}.`}
      </DialogText>
      <div className="hvk-dialog__form packs-review" inert={isBusy}>
        <UpdateCounts counts={reviewCounts(plan)} />
        {decisions.length > 0 && (
          <section>
            <h3 className="hvk-eyebrow">For you to decide</h3>
            {decisions.map(row)}
          </section>
        )}
        {others.length > 0 && (
          <CollapsibleSection
            title="Other changes"
            defaultOpen={others.length <= FEW_CHANGES}
            aside={<span className="hvk-count">{others.length}</span>}
          >
            {others.map(row)}
          </CollapsibleSection>
        )}
        {plan.support && (
          <SupportChoices plan={plan.support} answers={supportAnswers} onChange={setSupportAnswers} />
        )}
      </div>
    </AppDialog>
  );
}
