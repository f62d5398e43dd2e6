/*
 * Shows one line between two beats: where it runs, its label and a button that deletes it. It
 * keeps no state of its own, so a typed label appears only once the caller passes in an `edge`
 * that has it.
 */
import type { PlannerEdge } from "../../store/rules/graphs/planner-graph.ts";
import { Button } from "../../widgets/button.tsx";
import { TextField } from "../../widgets/text-field.tsx";

export interface BranchEdgeInspectorProps {
  edge: PlannerEdge;
  /**
   * An empty title gives way to the id that the edge holds for that end.
   */
  sourceTitle: string;
  targetTitle: string;
  onLabelChange: (label: string) => void;
  onDelete: () => void;
}

export function BranchEdgeInspector(props: BranchEdgeInspectorProps) {
  const { edge, sourceTitle, targetTitle, onLabelChange, onDelete } = props;
  return (
    <>
      <div>
        <p className="hvk-eyebrow">Narrative · Branch</p>
        <h2 className="hvk-heading">Line</h2>
        <p className="hvk-note">{`From ${sourceTitle || edge.source} to ${targetTitle || edge.target}`}</p>
      </div>
      <TextField
        label="Label"
        placeholder="e.g. if she accepts"
        hint="Free text. Used to mark branching conditions on the flowchart."
        value={edge.label ?? ""}
        onChange={onLabelChange}
      />
      <div className="planner-last">
        <Button size="small" look="danger" icon="trash-2" onClick={onDelete}>
          Delete edge
        </Button>
      </div>
    </>
  );
}
