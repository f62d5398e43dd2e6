/*
 * Edits the words that stand before the first beat. They are read out of the entry's body, and
 * each change reads the controller's current body again, so that the beats' texts are written back
 * along with the new opening.
 */
import { useEditController, useEditState } from "../../editing/form/use-edit-controller.ts";
import { readPlannerBody } from "../../store/rules/graphs/planner-body.ts";
import { bodyWithOpening } from "./planner-edits.ts";
import { PlannerTextField } from "./planner-text-field.tsx";

/** The part of the body that belongs to no beat. */
export function PlannerOpening() {
  const controller = useEditController();
  const opening = useEditState(controller, ({ body }) => readPlannerBody(body).opening);
  return (
    <PlannerTextField
      label="Text before the first beat"
      optional
      rows={6}
      entryId={controller.id}
      value={opening}
      onChange={(text) => controller.setBody(bodyWithOpening(readPlannerBody(controller.body), text))}
    />
  );
}
