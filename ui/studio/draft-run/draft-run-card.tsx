/*
 * Shows the draft run of one pack, from listing to its end, with its cost and a button to stop or
 * dismiss it. The state belongs to the run store; the card reads it and calls the store's
 * functions. During the review, ListingReview lays the owner's renames and ticks over the proposed
 * rows, and both are kept outside the component. Confirming sends the ticked rows in their settled
 * form to the run, which is waiting for them.
 */
import { useMemo } from "react";

import { counted } from "../../../common/display-words.ts";
import { keptState } from "../../store/kept-state.ts";
import { useSchemasStore } from "../../store/schemas-store.ts";
import { useWorldStore } from "../../store/world-store.ts";
import { Button } from "../../widgets/button.tsx";
import { ProgressBar } from "../../widgets/progress-bar.tsx";
import { Spinner } from "../../widgets/spinner.tsx";
import { Table } from "../../widgets/table.tsx";
import { TextInput } from "../../widgets/text-input.tsx";
import { TickBox } from "../../widgets/tick.tsx";
import { applyReviewRenames, type DraftSelectionRow, worldEntryMatcher } from "../drafting/entity-listing.ts";
import { useCostText } from "../shared/ai-spend.ts";
import { keysInUse, typeNameOf } from "../shared/studio-entries.ts";
import {
  confirmDraftReview,
  dismissDraftRun,
  isRunning,
  type RunStage,
  stopDraftRun,
  useDraftRun,
} from "./draft-run-store.ts";

/** Changes whenever the run has left something in the pack's files. */
export const useDraftRunStep = (): string =>
  useDraftRun(
    ({ phase, stages }) =>
      `${phase} ${stages.filter((stage) => stage !== "waiting" && stage !== "drafting").length}`,
  );

export function DraftRunCard({ packId }: { packId: string }) {
  const run = useDraftRun();
  const costText = useCostText();
  // There is one run for the window, so the card of another pack stays empty. The return stands
  // after the hooks, which have to be called at each render.
  if (run.packId !== packId || run.phase === null) return null;
  // Counts the entries at the given stages. The bar uses it in reverse: of 10 entries with 3
  // waiting and 1 drafting, 1 - 4/10 gives 0.6. Failed and flagged entries therefore move the bar
  // on, although the text does not call them drafted.
  const count = (...stages: RunStage[]) => run.stages.filter((stage) => stages.includes(stage)).length;
  const [drafted, failed, total] = [count("written", "reused"), count("failed"), run.stages.length];
  const progress = `Drafting with AI: ${drafted} of ${total} drafted${failed > 0 ? `, ${failed} could not be drafted` : ""}. You can keep working; each entry appears as it is saved.`;
  return (
    <section className="studio-card" aria-label="Draft with AI" data-testid="cs-draft-run">
      <div className="studio-row">
        <p role={run.phase === "failed" ? "alert" : "status"} data-testid="cs-draft-run-text">
          {run.phase === "failed" && <strong>Draft with AI stopped. </strong>}
          {run.phase === "drafting" ? (
            progress
          ) : run.phase === "listing" ? (
            <Spinner>{run.note}</Spinner>
          ) : (
            run.note
          )}
        </p>
        <div className="hvk-actions">
          {run.cost.calls > 0 && (
            <span className="hvk-note" data-testid="cs-draft-run-cost">
              {costText(run.cost)}
            </span>
          )}
          {isRunning(run) ? (
            <Button size="small" disabled={run.stop} onClick={stopDraftRun} data-testid="cs-draft-run-stop">
              {run.stop ? "Stopping…" : "Stop"}
            </Button>
          ) : (
            <Button size="small" onClick={dismissDraftRun}>
              Dismiss
            </Button>
          )}
        </div>
      </div>
      {run.phase === "drafting" && (
        <ProgressBar label="Entries drafted" value={1 - count("waiting", "drafting") / (total || 1)} />
      )}
      {run.phase === "reviewing" && <ListingReview rows={run.review} />}
    </section>
  );
}

/**
 * The row object is the key, so two proposals with the same name keep separate texts and ticks.
 */
const useRenames = keptState<ReadonlyMap<DraftSelectionRow, string>>(new Map());
/** An entry of the world joins a pack, and so the Marketplace, only when the owner ticks it. */
const useTicks = keptState<ReadonlyMap<DraftSelectionRow, boolean>>(new Map());

/** The listing was paid for: a look at another screen loses nothing of the review. */
function ListingReview({ rows }: { rows: readonly DraftSelectionRow[] }) {
  const schemas = useSchemasStore((state) => state.schemas);
  const entries = useWorldStore((world) => world.entries);
  // Built again when the entries change and not at each key typed into a name field.
  const matcher = useMemo(() => worldEntryMatcher(entries), [entries]);
  const [renames, setRenames] = useRenames();
  const [ticks, setTicks] = useTicks();
  // Gives one settled row for each proposed row in the same order, which the lookups by place
  // below rely on. Names used in the world are judged against its present entries, not those from
  // when the list was made.
  const settled = applyReviewRenames(rows, renames, keysInUse(entries), matcher);
  // A tick the owner has set or removed wins. Without one, a row is ticked when its settled form
  // matches nothing in the world, so a matched row becomes ticked by itself once its new name
  // clears the match.
  const lines = rows.map((row, place) => ({
    row,
    place,
    now: settled[place]!,
    isTicked: ticks.get(row) ?? !settled[place]!.match,
  }));
  // The settled rows are sent and not the proposed ones, or the new names would be lost.
  const chosen = lines.filter(({ isTicked }) => isTicked).map(({ now }) => now);
  return (
    <>
      <Table
        label="Proposed entries"
        rows={lines}
        rowKey={({ place }) => String(place)}
        columns={[
          {
            key: "name",
            head: "Name",
            // The map is copied before it is changed, so that the state gets a new object and the
            // table is drawn again.
            cell: ({ row, now, isTicked }) => (
              <TickBox checked={isTicked} onChange={(on) => setTicks(new Map(ticks).set(row, on))}>
                {now.entity.name}
              </TickBox>
            ),
          },
          {
            key: "type",
            head: "Type",
            // For a match the type of the world's entry is shown, as that is the entry the run
            // will take.
            cell: ({ now }) => typeNameOf(schemas, now.match?.type ?? now.entity.entry_type),
          },
          {
            key: "why",
            head: "Why",
            width: "55%",
            // Tests the match of the proposed row, not of the settled one. Otherwise the name
            // field would vanish under the owner's hands as soon as the typed name was free.
            cell: ({ row }) =>
              row.match ? (
                <>
                  <p className="hvk-note">
                    Your world has {row.match.name} already. Tick it to add that entry as it is, or give a
                    name that nothing has yet.
                  </p>
                  <TextInput
                    aria-label={`New name for ${row.entity.name}`}
                    value={renames.get(row) ?? ""}
                    onChange={(name) => setRenames(new Map(renames).set(row, name))}
                  />
                </>
              ) : (
                row.entity.rationale
              ),
          },
        ]}
      />
      <div className="hvk-actions">
        <Button look="primary" disabled={chosen.length === 0} onClick={() => confirmDraftReview(chosen)}>
          Draft {counted(chosen.length, "entry", "entries")}
        </Button>
      </div>
    </>
  );
}
