import { useCallback, useMemo, useState } from "react";

import { useEditController, useEditState } from "../../editing/form/use-edit-controller.ts";
import type { GraphSelection } from "../canvas/graph-canvas.tsx";
import { openPlanner, storePlanner, type Planner } from "./planner-edits.ts";

export type EditPlanner = (change: (planner: Planner) => Planner) => void;

/** The planner lives in the entry's draft and nowhere else, so Cancel, recovery and conflicts need nothing of it. */
export function usePlanner() {
  const controller = useEditController();
  const storedGraph = useEditState(controller, ({ draft }) => draft["graph"]);
  const storedBody = useEditState(controller, ({ body }) => body);
  const planner = useMemo(() => openPlanner(storedGraph, storedBody), [storedGraph, storedBody]);
  const [selection, select] = useState<GraphSelection | null>(null);

  const edit: EditPlanner = useCallback(
    (change) => {
      const before = openPlanner(controller.draft["graph"], controller.body);
      const after = change(before);
      if (after === before) return;
      const { graph, body, beatIds } = storePlanner(before, after);
      controller.patch("graph", graph);
      controller.setBody(body);
      // A beat with an id that the body cannot hold has another one now.
      select((chosen) => {
        if (chosen?.kind !== "node") return chosen;
        const id = beatIds[after.graph.nodes.findIndex((beat) => beat.id === chosen.id)];
        return id === undefined || id === chosen.id ? chosen : { kind: "node", id };
      });
    },
    [controller],
  );
  return { planner, edit, selection, select };
}
