/*
 * Shows what a run has done so far: how much of the host graph it reached, which variables differ
 * from the baseline, the relationships, the path taken and the raw replay records. Everything is
 * derived from the run at render time, and nothing here changes it. The exported component works
 * out the coverage and hands each section its part of the run; the comparing of variables is done
 * apart from the drawing, in a plain function that returns rows.
 */
import { Fragment } from "react";

import { VARIABLE_SCOPES, type VariableScope } from "../../../common/world-settings.ts";
import type { EntryGraph } from "../../store/rules/graphs/entry-graph.ts";
import { ProgressBar } from "../../widgets/progress-bar.tsx";
import { useEntryWords } from "../editor/entry-words.ts";
import { valueText } from "../expressions/expression-words.ts";
import { Fold, NodeRow } from "./sim-rows.tsx";
import { computeCoverage, trailOf, type SimRun } from "./sim-run.ts";
import { isEqualValue, SUBJECT_SCOPES, type EvalContext, type SimState } from "./sim-state.ts";
import { ownValue } from "../../../common/unknown-values.ts";

export interface SimStateInspectorProps {
  run: SimRun;
  /**
   * Declared variables by name. They supply the defaults for values that neither state holds.
   */
  variables: EvalContext["variables"];
  host: EntryGraph;
  /**
   * Compared with the graph id of each path entry, to tell the host's own nodes from those of
   * referenced graphs.
   */
  hostId: string;
  onSelect: (nodeId: string) => void;
}

/**
 * Typed as a full record, so a scope added to VariableScope fails to compile until it has a label
 * here.
 */
const SCOPE_LABELS: Readonly<Record<VariableScope, string>> = {
  global: "World-wide",
  "per-character": "Per character",
  "per-faction": "Per faction",
  "per-place": "Per place",
};

/**
 * Gives each key once, in the order first met, and treats an undefined record as empty: { gold: 1
 * } with { gold: 6, trust: 0 } gives gold, trust.
 */
const keysOf = (...records: (object | undefined)[]) => [
  ...new Set(records.flatMap((record) => Object.keys(record ?? {}))),
];

/**
 * Builds one row per variable, holding its value now and at the baseline. The global scope also
 * lists declared variables that nobody has set; the other scopes list only what is stored for some
 * subject in either state.
 */
function variableRows(
  scope: VariableScope,
  { state, baseline }: SimRun,
  variables: EvalContext["variables"],
) {
  type Values = Readonly<Record<string, unknown>> | undefined;
  // "held" is the pair of records to read from, the present one first. The default fills in on
  // both sides: if the run stores gold as 1, the baseline stores nothing and the default is 6, the
  // row shows 6 → 1. Because of "??", a stored 0 or false counts as a value, while null gives way
  // to the default.
  function row(key: string, name: string, ...held: [Values, Values]) {
    const [value, before] = held.map((values) => ownValue(values, name) ?? variables.get(name)?.default);
    return { key, value, before, isChanged: !isEqualValue(value, before) };
  }
  if (scope === "global") {
    const declared = [...variables.values()]
      .filter((variable) => variable.scope === scope)
      .map(({ name }) => name);
    const [now, before] = [state.values.global, baseline.values.global];
    // Declared names come first, in their order of declaration, followed by stored names that have
    // no declaration in this scope. The Set keeps a name that is both from getting two rows.
    return [...new Set([...declared, ...keysOf(now, before)])].map((name) => row(name, name, now, before));
  }
  // SUBJECT_SCOPES turns the scope into the name of its field in the values, such as perFaction,
  // where records lie by subject id and then by variable name.
  const [now, before] = [state, baseline].map(({ values }) => values[SUBJECT_SCOPES[scope].values]);
  // Sorting keeps the rows in place from step to step, whichever subject the run touches first.
  return keysOf(now, before)
    .toSorted()
    .flatMap((id) => {
      // One side can be missing when the run is the first to touch a subject. With trust at -2 for
      // guild, no baseline record and a default of 0, the row is "guild.trust", from 0 to -2.
      const held = [ownValue(now, id), ownValue(before, id)] as const;
      return keysOf(...held)
        .toSorted()
        .map((name) => row(`${id}.${name}`, name, ...held));
    });
}

function ScopeSection({ title, rows }: { title: string; rows: ReturnType<typeof variableRows> }) {
  // Only the two ends are compared, so a value that was changed and then came back to its baseline
  // is listed as unchanged.
  const changed = rows.filter(({ isChanged }) => isChanged);
  const unchanged = rows.filter(({ isChanged }) => !isChanged);
  return (
    <Fold title={`${title} (${rows.length})`} opensAtFirst>
      {rows.length === 0 ? (
        <p className="hvk-note">No variables declared in this scope.</p>
      ) : (
        <>
          <p className="hvk-note">
            {changed.length > 0 ? `Changed (${changed.length})` : "No changes from baseline."}
          </p>
          {changed.map(({ key, value, before }) => (
            <p key={key} className="hvk-sim__row">
              <span className="hvk-code">{key}</span>=<s>{valueText(before)}</s>→<b>{valueText(value)}</b>
            </p>
          ))}
          <Fold title={`Unchanged (${unchanged.length})`}>
            {unchanged.map(({ key, value }) => (
              <p key={key} className="hvk-sim__row">
                <span className="hvk-code">{key}</span>= {valueText(value)}
              </p>
            ))}
          </Fold>
        </>
      )}
    </Fold>
  );
}

function Relationships({ relationships }: Pick<SimState, "relationships">) {
  const { nameOf } = useEntryWords();
  // Strongest feelings first, whatever their sign: -8 stands before +3. Equal strengths keep the
  // order of the record.
  const rows = Object.entries(relationships).toSorted(
    ([, one], [, other]) => Math.abs(other.score) - Math.abs(one.score),
  );
  return (
    <section>
      <h3 className="hvk-field__label">Relationships ({rows.length})</h3>
      {rows.length === 0 && <p className="hvk-note">No relationship overrides; sim uses defaults.</p>}
      {rows.map(([key, { type, score, notes }]) => {
        // Only the first "::" parts the two ids; the rest is joined again, so "ann::bo::x" reads
        // as "ann" and "bo::x".
        const [from = "", ...to] = key.split("::");
        return (
          <Fragment key={key}>
            <p className="hvk-sim__row">
              {nameOf(from)} → {nameOf(to.join("::"))}
              <span className="hvk-note hvk-end">{type}</span>
              <b data-tone={score < 0 ? "danger" : "ok"}>{score > 0 ? `+${score}` : score}</b>
            </p>
            {notes && <p className="hvk-note">{notes}</p>}
          </Fragment>
        );
      })}
    </section>
  );
}

/**
 * Lists the steps in order and puts a note wherever the graph differs from that of the step
 * before. The first step is compared with the host, so a run that starts there opens without a
 * note. Rows outside the host get no onSelect.
 */
function PathLog({ run, hostId, onSelect }: SimStateInspectorProps) {
  const { nameOf } = useEntryWords();
  const trail = trailOf(run);
  return (
    <section>
      <h3 className="hvk-field__label">Path ({trail.length})</h3>
      {trail.length === 0 && <p className="hvk-note">No steps yet.</p>}
      {trail.map(({ step, source_graph_id: graphId, source_node_id: id, source_node_type: type }, place) => (
        <Fragment key={step}>
          {graphId !== (trail[place - 1]?.source_graph_id ?? hostId) && (
            <p className="hvk-note">
              {graphId === hostId ? "← Exited graph" : "→ Entered graph"} {nameOf(graphId)}
            </p>
          )}
          <NodeRow
            number={place + 1}
            id={id}
            type={type}
            onSelect={graphId === hostId ? onSelect : undefined}
          />
        </Fragment>
      ))}
    </section>
  );
}

function ReplayRecords({ replay }: Pick<SimRun, "replay">) {
  // One JSON object to a line, in step order, so that single records can be copied or compared.
  const text = replay.map((step) => JSON.stringify(step)).join("\n");
  return (
    <textarea
      className="hvk-input hvk-code"
      aria-label="Replay records"
      readOnly
      rows={8}
      wrap="off"
      value={text}
    />
  );
}

export function SimStateInspector(props: SimStateInspectorProps) {
  const { run, variables, host, hostId, onSelect } = props;
  // Counts the host's nodes only; steps inside referenced graphs show in the path but do not raise
  // the number.
  const { totalNodes, reachedCount, unreachedNodes } = computeCoverage(run, host, hostId);
  const summary = `${reachedCount} of ${totalNodes} nodes reached${run.last?.kind === "terminal" ? "" : " so far"}`;
  // The progress value is guarded by totalNodes, so a graph without nodes gives 0 instead of 0 /
  // 0, which is NaN.
  return (
    <>
      <section className="hvk-stack">
        <h3 className="hvk-field__label">{summary}</h3>
        <ProgressBar label="Nodes reached" value={totalNodes && reachedCount / totalNodes} />
        <Fold title={`Not reached (${unreachedNodes.length})`}>
          {unreachedNodes.map(({ id, type }) => (
            <NodeRow key={id} id={id} type={type} onSelect={onSelect} />
          ))}
        </Fold>
      </section>
      <section>
        {VARIABLE_SCOPES.map((scope) => (
          <ScopeSection key={scope} title={SCOPE_LABELS[scope]} rows={variableRows(scope, run, variables)} />
        ))}
      </section>
      <Relationships relationships={run.state.relationships} />
      <PathLog {...props} />
      <Fold title="Replay records">
        <ReplayRecords replay={run.replay} />
      </Fold>
    </>
  );
}
