/*
 * Edits one cell's value in a popover and writes it through `saveCell`. `useCellEdit` holds the
 * draft and the basis it is compared with; the handle, the close guard, the keys, the button and a
 * press beside the panel share its one `save`. A save first blurs the focused control so that its
 * text is taken up, then stops at an invalid control, and then writes. Saved or unchanged, the
 * editor closes; otherwise it stays open and shows the obstacle.
 */
import { useImperativeHandle, useRef, useState, type KeyboardEvent, type Ref } from "react";

import { withReason } from "../../../common/display-words.ts";
import { isLinkField } from "../../../common/schemas.ts";
import { ownValue } from "../../../common/unknown-values.ts";
import { confirmDialog } from "../../services/dialogs.tsx";
import { useWindowCloseGuard } from "../../services/close-guard.ts";
import type { LoadedEntry } from "../../store/loaded-entry.ts";
import { asText } from "../../store/rules/stored-values.ts";
import { useWorldStore } from "../../store/world-store.ts";
import { Button } from "../../widgets/button.tsx";
import { SeverityNotice } from "../../widgets/severity-notice.tsx";
import { AnchoredPopover } from "./anchored-popover.tsx";
import { editableValue, saveCell, type CellChange } from "./cell-saves.ts";
import { LinkCellEditor } from "./link-cell-editor.tsx";
import type { Anchor } from "./popover-placement.ts";
import { fieldColumnLabel, type TableField } from "./table-fields.ts";
import { ValueField } from "./value-field.tsx";

export interface CellEditorHandle {
  /** Saves what was typed; answers whether the editor has closed. */
  finish(): Promise<boolean>;
}

export interface CellEditorProps {
  row: LoadedEntry;
  field: TableField;
  anchor: Anchor;
  /** Gets the change when something was saved. */
  onClose: (change?: CellChange) => void;
  ref?: Ref<CellEditorHandle>;
}

/** Why the value is not saved yet. */
type Obstacle =
  | { kind: "refused"; message: string; isStale: boolean }
  | { kind: "changed-elsewhere"; value: unknown };

/** One cell's value, edited beside its cell. It stays open, with all that was typed, until the value is saved or given up. */
export function CellEditor({ row, field, anchor, onClose, ref }: CellEditorProps) {
  const editor = useCellEdit(row, field, onClose);
  const { value, isChanged, isBusy, obstacle, change, save, cancel, readNewer, within } = editor;
  // Renewed on each render, for `save` closes over the basis of its render.
  useImperativeHandle(ref, () => ({ finish: save }));
  useWindowCloseGuard(isChanged, { canSave: true, save, discard: () => onClose() });
  const label = fieldColumnLabel(field);

  // Stopping the event matters in the capture phase: the text below would otherwise still get the
  // key and break the line.
  const saveOn = (event: KeyboardEvent) => {
    event.preventDefault();
    event.stopPropagation();
    void save();
  };
  const onKeyDown = (event: KeyboardEvent) => {
    // Tags and lists take Enter for themselves while there is something to add.
    if (event.key !== "Enter" || event.defaultPrevented || event.nativeEvent.isComposing) return;
    const { target } = event;
    // Enter saves from single-line fields and selects. A text needs it for new lines, and on a
    // focused button it has to press that button.
    if (target instanceof HTMLInputElement || target instanceof HTMLSelectElement) saveOn(event);
  };
  /** Before a text makes a new line of it. */
  const onKeyDownFirst = (event: KeyboardEvent) => {
    if (event.key === "Enter" && (event.ctrlKey || event.metaKey)) saveOn(event);
  };

  return (
    <AnchoredPopover
      anchor={anchor}
      label={`${label} of ${row.entry.name || row.entry.id}`}
      // In a table one clicks on to the next cell and expects to find the last one filled.
      onClose={(way) => void (way === "press" ? save() : cancel())}
      className={
        field.type === "long_text" ? "data-table-editor data-table-editor--wide" : "data-table-editor"
      }
      data-testid="cell-editor"
    >
      <div
        ref={within}
        onKeyDownCapture={onKeyDownFirst}
        onKeyDown={onKeyDown}
        className="data-table-editor__form"
      >
        {isLinkField(field) ? (
          <LinkCellEditor field={field} label={label} value={value} onChange={change} />
        ) : (
          <ValueField
            entryType={row.type}
            field={field}
            value={value}
            onChange={change}
            entryId={row.entry.id}
          />
        )}
        {obstacle && <ObstacleNotice obstacle={obstacle} onReadNewer={() => void readNewer()} />}
        <div className="hvk-actions data-table-editor__foot">
          <Button size="small" look="quiet" onClick={() => void cancel()}>
            Cancel
          </Button>
          <Button
            size="small"
            look="primary"
            busy={isBusy}
            busyLabel="Saving…"
            onClick={() => void save()}
            data-testid="cell-editor-save"
          >
            {obstacle?.kind === "changed-elsewhere" ? "Keep mine" : "Save"}
          </Button>
        </div>
      </div>
    </AnchoredPopover>
  );
}

/**
 * The state of one edit. The row is read for the draft on the first render and not again, so a
 * reload of the store leaves what was typed alone.
 */
function useCellEdit(row: LoadedEntry, field: TableField, onClose: CellEditorProps["onClose"]) {
  const [value, setValue] = useState(() => editableValue(ownValue(row.entry, field.id)));
  const [isBusy, setBusy] = useState(false);
  const [obstacle, setObstacle] = useState<Obstacle | null>(null);
  // What the person is known to have seen. Opened on 3 with 5 typed while the file came to say 4,
  // the first save answers `changed-elsewhere` and the basis becomes 4; the second finds 4 in the
  // file as expected and writes 5. The comparison for `isChanged` is by identity, so a list built
  // anew with the same items counts as changed.
  const [basis, setBasis] = useState(value);
  // The draft outside of rendering. The blur in `trySave` can change it while that call still sees
  // the `value` of an older render.
  const latest = useRef(value);
  const within = useRef<HTMLDivElement>(null);
  const pending = useRef<Promise<boolean> | null>(null);

  const change = (next: unknown) => {
    latest.current = next;
    setValue(next);
  };

  async function trySave(): Promise<boolean> {
    // Has to come before both the check and the reading of `latest`, for the blur can change
    // either.
    await takeUpWhatIsTyped(within.current);
    const wrong = within.current?.querySelector<HTMLElement>('[aria-invalid="true"]');
    if (wrong) {
      // Saving now would clear the field: what is no value was never taken up.
      wrong.focus();
      return false;
    }
    setBusy(true);
    // A failed update comes back as `refused` and is not thrown, so the lines below also run then.
    const result = await saveCell({
      type: row.type,
      id: row.entry.id,
      fieldId: field.id,
      fieldLabel: fieldColumnLabel(field),
      basis,
      value: latest.current,
    });
    setBusy(false);
    if (result.kind === "saved" || result.kind === "unchanged") {
      onClose(result.kind === "saved" ? result.change : undefined);
      return true;
    }
    // Whoever saves again has seen the other value.
    if (result.kind === "changed-elsewhere") setBasis(result.value);
    // What is left of the answers has the very form of an `Obstacle`.
    setObstacle(result);
    return false;
  }

  return {
    value,
    isChanged: value !== basis,
    isBusy,
    obstacle,
    within,
    change,
    // Whoever calls during a save gets the promise of that save, so Enter and a press beside the
    // panel right after it write once. It is cleared at the end, or a refused save could not be
    // tried again.
    save: () => (pending.current ??= trySave().finally(() => void (pending.current = null))),
    /** Takes the file as it is now; what was typed can then be saved into it. */
    async readNewer() {
      // Draft and basis both stay. If the newer file has another value in this very cell, the next
      // save answers `changed-elsewhere` instead of writing over it.
      setBusy(true);
      await useWorldStore.getState().reload();
      setBusy(false);
      setObstacle(null);
    },
    async cancel() {
      // A long text is the one kind worth a question; other fields close at once and lose their
      // draft.
      const isMuch = field.type === "long_text" && latest.current !== basis;
      const question = "What you wrote here is not saved yet.";
      const words = {
        title: "Leave this text?",
        okLabel: "Discard it",
        cancelLabel: "Keep writing",
        danger: true,
      };
      if (!isMuch || (await confirmDialog(question, words))) onClose();
    },
  };
}

/** Tags, dates and the like take up what is typed when the focus leaves them. */
async function takeUpWhatIsTyped(within: HTMLElement | null): Promise<void> {
  const { activeElement } = document;
  if (activeElement instanceof HTMLElement && within?.contains(activeElement)) activeElement.blur();
  // A timer fires after React has rendered what the blur changed, so that the search for
  // `aria-invalid` sees the present state.
  await new Promise((resolve) => setTimeout(resolve));
}

/**
 * The ways out differ. After a change elsewhere the save button reads "Keep mine" and writes over
 * the other value; a stale refusal offers to read the file again; any other leaves saving once
 * more or cancelling.
 */
function ObstacleNotice({ obstacle, onReadNewer }: { obstacle: Obstacle; onReadNewer: () => void }) {
  if (obstacle.kind === "changed-elsewhere") {
    const { value } = obstacle;
    return (
      <SeverityNotice severity="warn" live data-testid="cell-editor-obstacle">
        {`Nothing was saved: this cell was changed elsewhere meanwhile. It says ${
          value === undefined || value === null ? "nothing" : `“${asText(value)}”`
        } now.`}
      </SeverityNotice>
    );
  }
  return (
    <SeverityNotice
      severity="danger"
      live
      data-testid="cell-editor-obstacle"
      actions={
        obstacle.isStale && (
          <Button size="small" onClick={onReadNewer}>
            Read the newer version
          </Button>
        )
      }
    >
      {withReason("Nothing was saved:", obstacle.message)}
    </SeverityNotice>
  );
}
