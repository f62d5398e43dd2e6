/*
 * Joins the canvas of beats to the inspector beside it. usePlanner supplies the planner, the
 * selection and an edit function, and each change made here goes through that function as a step
 * from one planner to the next. What the canvas draws is a second form of the same planner, with
 * hidden passages and names taken out by useShownPlanner, while the inspectors and the edits work
 * on the planner itself. Whichever beat or line the selection finds decides the inspector; if it
 * finds none, the summary takes its place.
 */
import { useMemo, useRef, useState } from "react";

import { useEditController, useIsReadOnly } from "../../editing/form/use-edit-controller.ts";
import { confirmDialog } from "../../services/dialogs.tsx";
import { UndoButtons } from "../../services/undo-buttons.tsx";
import { useUndoKeys } from "../../services/undo-keys.ts";
import { findEntryById } from "../../store/entry-index.ts";
import { PLANNER_NODE_TYPE } from "../../store/rules/graphs/planner-graph.ts";
import { stripSpoilerBlocks } from "../../store/rules/spoilers.ts";
import { withHiddenUnnamed } from "../../store/rules/visible-entries.ts";
import { useReader } from "../../store/use-visible-entries.ts";
import { Button } from "../../widgets/button.tsx";
import { GraphCanvas, type GraphCanvasHandle, type GraphSelection } from "../canvas/graph-canvas.tsx";
import { WorkspaceHead } from "../canvas/workspace-head.tsx";
import { BeatCard } from "./beat-card.tsx";
import { BeatInspector } from "./beat-inspector.tsx";
import { BranchEdgeInspector } from "./branch-edge-inspector.tsx";
import { toPlannerCanvas } from "./planner-canvas.ts";
import {
  addBeat,
  BEAT_SIZE,
  connectBeats,
  deleteBeat,
  deleteLine,
  freeBeatId,
  freePlace,
  labelLine,
  moveBeats,
  type BeatPosition,
  type Planner,
} from "./planner-edits.ts";
import { PlannerSummary } from "./planner-summary.tsx";
import { usePlanner } from "./use-planner.ts";

/**
 * Kept outside the component so that the canvas gets the same object on every render.
 */
const NODE_TYPES = { [PLANNER_NODE_TYPE]: BeatCard };
/** Leaves room for a label on the line between two beats. */
const NEXT_BEAT_BELOW = BEAT_SIZE.height + 90;

/** The beats on the canvas, and beside it what is chosen. */
export function PlannerWorkspace() {
  const isReadOnly = useIsReadOnly(useEditController());
  const { planner, edit, history, selection, select } = usePlanner();
  // Read-only hands over null instead of leaving the call out, because hooks must run in the same
  // order on every render.
  useUndoKeys(isReadOnly ? null : history);
  const { graph, stored } = planner;
  const { texts, nodes, edges } = useShownPlanner(planner);
  const canvas = useRef<GraphCanvasHandle>(null);
  const [newBeatId, setNewBeatId] = useState<string | null>(null);
  // Looks in the planner itself, not in the nodes for the canvas, whose titles and notes may have
  // been altered for the reader. A selected id that is no longer in the graph gives undefined, and
  // the inspector then falls back to the summary.
  const beatOf = (id: string) => graph.nodes.find((one) => one.id === id);
  const beat = selection?.kind === "node" ? beatOf(selection.id) : undefined;
  const line = selection?.kind === "edge" ? graph.edges.find(({ id }) => id === selection.id) : undefined;

  // Every choice made by hand ends the "new" state of a beat, so isNew is true only from adding a
  // beat until the next choice.
  function choose(chosen: GraphSelection | null): void {
    setNewBeatId(null);
    select(chosen);
  }

  // Puts a beat at a free place near the wanted one, selects it and marks it as new. The id is
  // settled before the edit because the selection needs it afterwards. With a beat to follow, the
  // new beat and its line are made in one edit and so form one step in the history.
  function add(wanted: BeatPosition, after?: string): void {
    const id = freeBeatId(planner);
    edit((now) => {
      const added = addBeat(now, id, freePlace(now.graph, wanted));
      return after === undefined ? added : connectBeats(added, after, id);
    });
    select({ kind: "node", id });
    setNewBeatId(id);
    // The new beat reaches the canvas only with the next render, so showing it waits for a frame.
    requestAnimationFrame(() => canvas.current?.show(id));
  }

  // A position is the upper left corner of a card, so half the card's size is taken off to put its
  // middle at the centre of the view.
  function addInMiddle(): void {
    const { x, y } = canvas.current?.centre() ?? { x: 0, y: 0 };
    add({ x: x - BEAT_SIZE.width / 2, y: y - BEAT_SIZE.height / 2 });
  }

  // Asks first only for a beat that has a note or a text. Lines, and beats with no more than a
  // title, go at once.
  async function remove({ kind, id }: GraphSelection): Promise<void> {
    const data = kind === "node" ? beatOf(id)?.data : undefined;
    // Looks at the stored texts, not the shown ones, so a beat whose only words are hidden from
    // the reader still asks.
    if (data && (data.note || planner.body.texts.has(id))) {
      const message = `Delete ${data.title.trim() ? `“${data.title.trim()}”` : "this beat"}? What you wrote in it and its lines go with it.`;
      if (!(await confirmDialog(message, { title: "Delete beat", okLabel: "Delete beat", danger: true })))
        return;
    }
    // The dialog may have been open for a while; the edit starts from the draft as it is now, not
    // as it was when asked.
    edit((now) => (kind === "node" ? deleteBeat(now, id) : deleteLine(now, id)));
    choose(null);
  }

  return (
    <>
      <WorkspaceHead />
      <div className="hvk-room">
        <GraphCanvas
          ref={canvas}
          label="Beats of this planner"
          nodes={nodes}
          edges={edges}
          nodeTypes={NODE_TYPES}
          selection={selection}
          readOnly={isReadOnly}
          onSelect={choose}
          onMove={(positions) => edit((now) => moveBeats(now, positions))}
          onConnect={({ source, target }) => edit((now) => connectBeats(now, source, target))}
          onDelete={(chosen) => void remove(chosen)}
          tools={
            <>
              <Button look="quiet" size="small" disabled={isReadOnly} onClick={addInMiddle}>
                + Add beat
              </Button>
              {beat && (
                <Button
                  look="quiet"
                  size="small"
                  disabled={isReadOnly}
                  title="Add a beat that follows the selected one."
                  onClick={() => add({ x: beat.position.x, y: beat.position.y + NEXT_BEAT_BELOW }, beat.id)}
                >
                  + Add next beat
                </Button>
              )}
              {!isReadOnly && <UndoButtons {...history} />}
            </>
          }
        />
        <aside className="hvk-pane hvk-inspector planner-pane" aria-label="Inspector">
          <div className="planner-pane__parts" inert={isReadOnly && Boolean(beat ?? line)}>
            {beat ? (
              <BeatInspector
                key={beat.id}
                planner={planner}
                beat={beat}
                isNew={beat.id === newBeatId}
                edit={edit}
                onSelectLine={(id) => choose({ kind: "edge", id })}
                onDelete={() => void remove({ kind: "node", id: beat.id })}
              />
            ) : line ? (
              <BranchEdgeInspector
                edge={line}
                sourceTitle={beatOf(line.source)?.data.title.trim() ?? ""}
                targetTitle={beatOf(line.target)?.data.title.trim() ?? ""}
                onLabelChange={(label) =>
                  edit((now) => labelLine(now, line.id, label), `label of ${line.id}`)
                }
                onDelete={() => void remove({ kind: "edge", id: line.id })}
              />
            ) : (
              <PlannerSummary
                graph={graph}
                texts={texts}
                strayCount={stored.strayNodes.length + stored.strayEdges.length}
              />
            )}
          </div>
        </aside>
      </div>
    </>
  );
}

/** Cards and counts leave out what the reader chose not to see. */
function useShownPlanner({ graph, body }: Planner) {
  const reader = useReader();
  return useMemo(() => {
    const texts = new Map(
      [...body.texts].map(([id, text]) => [id, stripSpoilerBlocks(text, reader.threshold)]),
    );
    // Used for titles, notes and the texts on cards, but not for the texts handed back, which the
    // summary counts from.
    const unnamed = (text: string) => withHiddenUnnamed(text, reader);
    const onCards = new Map([...texts].map(([id, text]) => [id, unnamed(text)]));
    const nodes = graph.nodes.map(({ data, ...node }) => {
      const { title, note } = data;
      // An empty or absent note spreads nothing, so no note key is added to a beat that had none.
      return { ...node, data: { ...data, title: unnamed(title), ...(note && { note: unnamed(note) }) } };
    });
    const nameOf = (id: string) => findEntryById(reader.entries, id)?.entry.name || id;
    // A link is named by its own display text first, then by the entry's name, and by the bare id
    // if there is no entry or its name is empty.
    const drawn = toPlannerCanvas({ ...graph, nodes }, onCards, ({ id, display }) => display ?? nameOf(id));
    return { texts, ...drawn };
  }, [graph, body, reader]);
}
