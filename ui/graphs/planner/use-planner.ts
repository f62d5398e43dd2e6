import { useMemo, useState } from "react";

import { useEditController, useEditState } from "../../editing/form/use-edit-controller.ts";
import { useEditHistory } from "../../services/edit-history.ts";
import type { GraphSelection } from "../canvas/graph-canvas.tsx";
import { openPlanner, storePlanner, type Planner } from "./planner-edits.ts";

/** Edits of one name that follow each other, as typing does, are taken back together. */
export type EditPlanner = (change: (planner: Planner) => Planner, name?: string) => void;

/** The planner lives in the entry's draft and nowhere else, so Cancel, recovery and conflicts need nothing of it. */
export function usePlanner() {
  const controller = useEditController();
  const storedGraph = useEditState(controller, ({ draft }) => draft["graph"]);
  const storedBody = useEditState(controller, ({ body }) => body);
  const planner = useMemo(() => openPlanner(storedGraph, storedBody), [storedGraph, storedBody]);
  const [selection, select] = useState<GraphSelection | null>(null);

  const work = useMemo(() => ({ graph: storedGraph, body: storedBody }), [storedGraph, storedBody]);
  const put = ({ graph, body }: typeof work) => {
    controller.patch("graph", graph);
    controller.setBody(body);
  };
  const history = useEditHistory(work, put);

  const edit: EditPlanner = (change, name) => {
    const before = openPlanner(controller.draft["graph"], controller.body);
    const after = change(before);
    if (after === before) return;
    const { graph, body, beatIds } = storePlanner(before, after);
    history.record({ graph: controller.draft["graph"], body: controller.body }, { graph, body }, name);
    put({ graph, body });
    // A beat with an id that the body cannot hold has another one now.
    select((chosen) => {
      if (chosen?.kind !== "node") return chosen;
      const id = beatIds[after.graph.nodes.findIndex((beat) => beat.id === chosen.id)];
      return id === undefined || id === chosen.id ? chosen : { kind: "node", id };
    });
  };
  return { planner, edit, history, selection, select };
}
