/*
 * Ties the graph in an entry's draft to the graph editor. The held value first gets distinct
 * edges, and is then salvaged into the graph that can be drawn, plus warnings. Changes work on the
 * stored form and not on the salvaged one; each is written to the controller and then recorded as
 * a step in the history.
 */
import { useMemo, useState } from "react";

import { useEditController, useEditState, useIsReadOnly } from "../../editing/form/use-edit-controller.ts";
import { useEditHistory } from "../../services/edit-history.ts";
import { salvageEntryGraph } from "../../store/rules/graphs/entry-graph.ts";
import { connect, isEditableGraph, withDistinctEdges } from "./graph-edits.ts";

export type GraphDraft = ReturnType<typeof useGraphDraft>;

/** The graph in the draft of the entry that is being edited. */
export function useGraphDraft() {
  const controller = useEditController();
  const held = useEditState(controller, (state) => state.draft["graph"]);
  const stored = useMemo(() => withDistinctEdges(held), [held]);
  const { graph, warnings } = useMemo(() => salvageEntryGraph(stored), [stored]);
  const isReadOnly = useIsReadOnly(controller) || !isEditableGraph(stored);
  const history = useEditHistory({ graph: held }, ({ graph: other }) => controller.patch("graph", other));
  const [refusal, setRefusal] = useState<string | null>(null);

  function edit(change: (stored: unknown) => object, name?: string): void {
    if (isReadOnly) return;
    // Read from the controller and not from this render, so that two edits in a row build on each
    // other.
    const before = controller.draft["graph"];
    const after = change(withDistinctEdges(before));
    controller.patch("graph", after);
    setRefusal(null);
    history.record({ graph: before }, { graph: after }, name);
  }

  return {
    entryId: controller.id,
    entryType: controller.type,
    stored,
    graph,
    /** About what is in the file and cannot be shown. */
    warnings,
    isReadOnly,
    refusal,
    edit,
    history,
    connect(source: string, handle: string | null, target: string): void {
      const result = connect(withDistinctEdges(controller.draft["graph"]), source, handle, target);
      // A refused connection leaves the draft alone; its reason stays until the next edit goes
      // through.
      if ("reason" in result) setRefusal(result.reason);
      else edit(() => result.stored);
    },
  };
}
