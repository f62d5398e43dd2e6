/*
 * Lets the person tick proposed changes and writes the ticked ones to the world. The ticks live in
 * a local copy of the review, from which the save is built twice: first to report problems before
 * anything is attempted, then again inside `saveOnNewest` just before `landSave` writes it. Only
 * after the write does `onSaved` tell the session which answers are in the world and which entries
 * are new.
 */
import { useState } from "react";

import { saveOnNewest } from "../../store/newest-rows.ts";
import { useWorldStore } from "../../store/world-store.ts";
import { Button } from "../../widgets/button.tsx";
import { Page } from "../../widgets/page.tsx";
import { RouteHero } from "../../widgets/route-hero.tsx";
import { TickBox } from "../../widgets/tick.tsx";
import { useAttempt } from "../../widgets/use-attempt.ts";
import { landSave } from "../answers/land-save.ts";
import type { AnswerSource } from "../answers/proposed-changes.ts";
import { buildWorldBuilderSave, changeRowText, setChangeTicked, type Review } from "../answers/review.ts";
import type { NamedEntry } from "../session/session.ts";
import type { WorldBuilderSnapshot } from "../snapshot.ts";
import { Problem, Row } from "./parts.tsx";

interface ReviewViewProps {
  /** As they are when the review opens; the list does not shift under the person's ticks. */
  changes: Review;
  snapshot: WorldBuilderSnapshot;
  onBack: () => void;
  onSaved: (answers: readonly AnswerSource[], created: readonly NamedEntry[]) => Promise<void>;
}

export function ReviewView({ changes, snapshot, onBack, onSaved }: ReviewViewProps) {
  // `changes` is read on mounting only, and later values of the prop are ignored. The ticks last
  // as long as this view stays mounted.
  const [review, setReview] = useState(changes);
  const { isBusy, problem, setProblem, attempt } = useAttempt();
  async function save(): Promise<void> {
    // Reads the store when called and not when rendered, so the second call sees entries that have
    // changed since the first.
    const build = () => buildWorldBuilderSave(review, useWorldStore.getState().entries);
    const built = build();
    // Problems found here end the save before `attempt` starts, so nothing has been written when
    // they are shown.
    if (!built.ok) return setProblem(built.problems.join(" "));
    await attempt(async () => {
      await saveOnNewest(async () => {
        const onNewest = build();
        // The newest entries can raise a problem that the first build did not have. Throwing stops
        // the callback before `landSave`, so a save that no longer fits is not written.
        if (!onNewest.ok) throw new Error(onNewest.problems.join(" "));
        await landSave(onNewest.save, snapshot);
      });
      // The created entries are picked out and unwrapped in one pass, an empty array standing for
      // "leave out": one approved creation, one unticked creation and one change of another kind
      // yield a single entry.
      await onSaved(
        built.save.answers,
        review.flatMap((change) => (change.kind === "create-entry" && change.approved ? change.entry : [])),
      );
    }, "Nothing was saved.");
  }
  const foot = (
    <>
      <Button look="primary" busy={isBusy} busyLabel="Saving…" onClick={() => void save()}>
        Save to your world
      </Button>
      <Button look="quiet" disabled={isBusy} onClick={onBack}>
        Back to the questions
      </Button>
    </>
  );
  return (
    <Page narrow foot={foot}>
      <RouteHero
        title="Review your changes"
        subtitle="Only what is ticked is saved. The rest of your answers stay in the session."
      />
      <Problem>{problem}</Problem>
      <ul className="wb-review">
        {review.map((change) => {
          // Worded from the current review, ticks included, and not from the `changes` prop, so
          // each render describes the list as it now stands.
          const { title, detail, replaces } = changeRowText(change, review, snapshot);
          return (
            <Row
              key={change.key}
              title={
                <TickBox
                  checked={change.approved}
                  disabled={isBusy}
                  onChange={(ticked) => setReview(setChangeTicked(review, change.key, ticked))}
                >
                  {title}
                </TickBox>
              }
            >
              <p className="wb-answer">{detail}</p>
              {replaces && (
                <p className="hvk-note" data-tone="warn">
                  {replaces}
                </p>
              )}
            </Row>
          );
        })}
      </ul>
    </Page>
  );
}
