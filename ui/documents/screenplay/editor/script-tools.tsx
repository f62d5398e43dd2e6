/*
 * Shows the element type at the cursor and whether its block is dual dialogue, and lets both be
 * changed. A selector derives the two values from the editor's state, so nothing is kept here that
 * could disagree with the script. Each control hands a command to `run`, which applies it and
 * returns the focus to the text.
 */
import type { Editor } from "@tiptap/core";
import type { Command } from "@tiptap/pm/state";
import { useEditorState } from "@tiptap/react";

import { IconButton } from "../../../widgets/icon-button.tsx";
import { humanizeLabel } from "../../../widgets/labels.ts";
import { Select } from "../../../widgets/select.tsx";
import { DUAL_NODE } from "../editor-document.ts";
import { SCRIPT_ELEMENT_TYPES, type ScriptElementType } from "../elements.ts";
import { setElementType, toggleDualDialogue, typeAtCursor } from "./script-commands.ts";

const TYPE_CHOICES = SCRIPT_ELEMENT_TYPES.map((value) => ({ value, label: humanizeLabel(value) }));

export function ScriptTools({ editor }: { editor: Editor }) {
  const { type, isDual } = useEditorState({
    editor,
    // `index(0)` counts top-level blocks, so a cursor in either column of a dual block finds that
    // block. A selection after the last block finds none, and `isDual` is then false.
    selector: ({ editor: { state } }) => ({
      type: typeAtCursor(state) ?? "action",
      isDual: state.doc.maybeChild(state.selection.$from.index(0))?.type.name === DUAL_NODE,
    }),
  });
  const run = (command: Command) => {
    command(editor.state, editor.view.dispatch);
    editor.view.focus();
  };
  return (
    <>
      <Select
        className="desk-element-choice"
        aria-label="Element"
        title={`Tab gives the next element, Alt 1 to Alt ${SCRIPT_ELEMENT_TYPES.length} each its own`}
        value={type}
        options={TYPE_CHOICES}
        onChange={(chosen) => run(setElementType(chosen as ScriptElementType))}
      />
      <IconButton
        small
        icon="columns-2"
        label="Dual dialogue: this speech beside its neighbour"
        pressed={isDual}
        onMouseDown={(event) => event.preventDefault()}
        onClick={() => run(toggleDualDialogue)}
      />
    </>
  );
}
