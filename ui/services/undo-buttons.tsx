/*
 * Draws the undo and redo buttons and holds no state: the caller supplies the actions, in the
 * shape that useUndoKeys takes, and says when each can act. The shortcuts are only shown here, not
 * listened for.
 */
import { IconButton } from "../widgets/icon-button.tsx";
import { keysText } from "./shortcuts-keys.ts";
import type { UndoActions } from "./undo-keys.ts";

export function UndoButtons(props: UndoActions & { canUndo: boolean; canRedo: boolean }) {
  return (
    <>
      <IconButton
        small
        icon="undo-2"
        label="Undo"
        shortcut={keysText("Z")}
        disabled={!props.canUndo}
        onClick={() => props.undo()}
      />
      <IconButton
        small
        icon="redo-2"
        label="Redo"
        shortcut={keysText("Shift+Z")}
        disabled={!props.canRedo}
        onClick={() => props.redo()}
      />
    </>
  );
}
