import { useMemo, useState } from "react";

import { useEditController, useEditState, useIsReadOnly } from "../../editing/form/use-edit-controller.ts";
import { salvageEntryGraph } from "../../store/rules/graphs/entry-graph.ts";
import { connect, isEditableGraph, withDistinctEdges } from "./graph-edits.ts";

export type GraphDraft = ReturnType<typeof useGraphDraft>;

interface UndoStep {
  before: unknown;
  after: unknown;
  /** Edits of one name that follow each other, as typing does, are taken back together. */
  name: string | undefined;
}

const MOST_UNDONE = 100;
const isSame = (one: unknown, other: unknown) =>
  one === other || JSON.stringify(one) === JSON.stringify(other);

/** The graph in the draft of the entry that is being edited. */
export function useGraphDraft() {
  const controller = useEditController();
  const held = useEditState(controller, (state) => state.draft["graph"]);
  const stored = useMemo(() => withDistinctEdges(held), [held]);
  const { graph, warnings } = useMemo(() => salvageEntryGraph(stored), [stored]);
  const isReadOnly = useIsReadOnly(controller) || !isEditableGraph(stored);
  const [steps, setSteps] = useState<readonly UndoStep[]>([]);
  const [refusal, setRefusal] = useState<string | null>(null);
  const last = steps.at(-1);

  function edit(change: (stored: unknown) => object, name?: string): void {
    if (isReadOnly) return;
    const before = controller.draft["graph"];
    const after = change(withDistinctEdges(before));
    controller.patch("graph", after);
    setRefusal(null);
    setSteps((now) => {
      const previous = now.at(-1);
      return name !== undefined && previous?.name === name && previous.after === before
        ? now.with(-1, { ...previous, after })
        : [...now.slice(-MOST_UNDONE), { before, after, name }];
    });
  }

  // What came from elsewhere since, such as a change of the file, is not this editor's to take back.
  const canUndo = !isReadOnly && last !== undefined && isSame(last.after, stored);
  return {
    entryId: controller.id,
    stored,
    graph,
    /** About what is in the file and cannot be shown. */
    warnings,
    isReadOnly,
    refusal,
    edit,
    canUndo,
    undo(): void {
      if (!canUndo) return;
      controller.patch("graph", last.before);
      setSteps(steps.slice(0, -1));
    },
    connect(source: string, handle: string | null, target: string): void {
      const result = connect(withDistinctEdges(controller.draft["graph"]), source, handle, target);
      if ("reason" in result) setRefusal(result.reason);
      else edit(() => result.stored);
    },
  };
}
