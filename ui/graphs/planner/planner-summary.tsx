/*
 * Draws what the inspector shows while neither a beat nor a line is chosen: a status chip, four
 * counts, a warning about parts that cannot be drawn, the linked entries and a hint. The counts
 * and links come from plannerStats, which gets the graph, the texts handed down by the workspace,
 * and the entries and threshold of the reader. Nothing here changes the draft.
 */
import { counted } from "../../../common/display-words.ts";
import { textOf } from "../../store/rules/stored-shapes.ts";
import { useEditController, useEditState } from "../../editing/form/use-edit-controller.ts";
import { LinkToEntry } from "../../editing/read-view/field-value.tsx";
import type { PlannerGraph } from "../../store/rules/graphs/planner-graph.ts";
import { useReader } from "../../store/use-visible-entries.ts";
import { SeverityNotice } from "../../widgets/severity-notice.tsx";
import { NarrativeStatusChip } from "./narrative-status-chip.tsx";
import { plannerStats } from "./planner-stats.ts";

export interface PlannerSummaryProps {
  graph: PlannerGraph;
  /** Without the passages that the reader chose not to see. */
  texts: ReadonlyMap<string, string>;
  /** How many parts of the stored graph cannot be drawn. */
  strayCount: number;
}

/** The whole sketch at a glance, while nothing is chosen. */
export function PlannerSummary({ graph, texts, strayCount }: PlannerSummaryProps) {
  const controller = useEditController();
  // Read from the draft, so an unsaved change of status shows at once. An empty status draws no
  // chip.
  const status = useEditState(controller, ({ draft }) => textOf(draft["status"]));
  const { entries, threshold } = useReader();
  // The planner's own id goes along so that a beat titled like the planner does not count as
  // committed: with beats "The Fall" and "Plan" in the planner "plan", and entries for both, the
  // count is 1.
  const { beats, branches, linked, committed } = plannerStats(
    graph,
    texts,
    entries,
    controller.id,
    threshold,
  );
  return (
    <>
      <div className="hvk-pane__head">
        <h2 className="hvk-heading hvk-heading--small">This planner</h2>
        {status && <NarrativeStatusChip status={status} />}
      </div>
      <dl className="planner-stats" data-testid="planner-stats">
        <PlannerStatCard label="Beats" value={beats} />
        <PlannerStatCard label="Branches" value={branches} />
        <PlannerStatCard label="Linked entries" value={linked.length} />
        <PlannerStatCard label="Committed" value={committed} />
      </dl>
      {strayCount > 0 && (
        <SeverityNotice severity="warn">
          {`${counted(strayCount, "part")} of this planner cannot be drawn, such as a line to a beat that is gone. Saving keeps what the file holds.`}
        </SeverityNotice>
      )}
      {linked.length > 0 && (
        <section className="planner-stack planner-stack--close">
          <h3 className="hvk-heading hvk-heading--small">Linked entries</h3>
          <ul className="planner-linked">
            {linked.map(({ id, label, exists }) => (
              <li key={id}>
                {exists ? <LinkToEntry id={id} /> : label}
                {!exists && <span className="hvk-note">no entry yet</span>}
              </li>
            ))}
          </ul>
        </section>
      )}
      <p className="hvk-note">
        {beats === 0
          ? "Add a beat for each thing that happens, and join them with lines."
          : "Select a beat or a line to edit it. Drag from the dot under a beat to join it to another."}
      </p>
    </>
  );
}

/**
 * The div keeps a term and its value together. HTML allows such a group only as a direct child of
 * the dl, so the card must stay directly inside it.
 */
function PlannerStatCard({ label, value }: { label: string; value: number }) {
  return (
    <div>
      <dt className="hvk-note">{label}</dt>
      <dd>{value}</dd>
    </div>
  );
}
