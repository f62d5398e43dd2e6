import { useId } from "react";
import { useSearchParams } from "react-router";

import { HiddenEntry } from "../../editing/read-view/field-value.tsx";
import { useEditController, useEditState } from "../../editing/form/use-edit-controller.ts";
import { confirmLeave } from "../../services/close-guard.ts";
import { useEntryModeStore } from "../../store/editing-stores.ts";
import { Button } from "../../widgets/button.tsx";
import { Field } from "../../widgets/field.tsx";
import { Tag } from "../../widgets/tag.tsx";
import { draftClassActions } from "./class-actions.ts";
import { SheetStats } from "./sheet-stats.tsx";
import { useClassContext, useShownSheet } from "./use-class-context.ts";

/** A character's classes in their editor. The stats are part of the draft; classes and levels are changed on the page. */
export function CharacterClassSection() {
  const controller = useEditController();
  const draft = useEditState(controller, (state) => state.draft);
  const context = useClassContext();
  const { sheet, hiddenCount } = useShownSheet(draft, context);
  const turnToPage = useTurnToPage();
  const labelled = useId();
  if (sheet.assignments.length + hiddenCount === 0)
    return <NoClassRow onAdd={() => void turnToPage({ class: "add" })} />;
  return (
    <div className="class-panel">
      <Field label="Classes and levels" htmlFor={labelled} fieldKey="classes">
        <div className="editors-chips">
          <output id={labelled} className="editors-chips">
            {sheet.assignments.map(({ assignment, className, level }) => (
              <Tag key={assignment.id}>{`${className} ${level}`}</Tag>
            ))}
            {hiddenCount > 0 && <HiddenEntry />}
          </output>
          <Button size="small" look="quiet" onClick={() => void turnToPage({ class: "show" })}>
            Change them on the page
          </Button>
        </div>
      </Field>
      <SheetStats
        character={draft}
        sheet={sheet}
        // As on the page, a value that leaves out what a hidden class adds is not the one to change.
        actions={hiddenCount === 0 ? draftClassActions(controller, context) : null}
      />
    </div>
  );
}

function NoClassRow({ onAdd }: { onAdd: () => void }) {
  return (
    <div className="editors-line">
      <p className="hvk-note">
        This character has no class. A class is a reference; the character keeps its own numbers.
      </p>
      <Button size="small" className="hvk-end" onClick={onAdd}>
        + Add a class
      </Button>
    </div>
  );
}

function useTurnToPage() {
  const [search, setSearch] = useSearchParams();
  return async (asked: { class: "add" | "show" }) => {
    if (!(await confirmLeave())) return;
    // The question about unsaved work goes with the next drawing; before that, the new address would ask it again.
    await new Promise((drawn) => setTimeout(drawn));
    setSearch({ ...Object.fromEntries(search), ...asked }, { replace: true });
    useEntryModeStore.getState().setMode("read");
  };
}
