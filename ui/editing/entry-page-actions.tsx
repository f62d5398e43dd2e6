import type { ReactNode } from "react";

import { confirmLeave } from "../services/close-guard.ts";
import { keysText } from "../services/shortcuts-keys.ts";
import { useEntryModeStore, type EntryMode } from "../store/editing-stores.ts";
import { Button } from "../widgets/button.tsx";
import { EntryLockToggle } from "./form/entry-lock-toggle.tsx";
import { startEditing } from "./start-editing.ts";

export interface EntryPageActionsProps {
  mode: EntryMode;
  /** Further buttons of the page. */
  children?: ReactNode;
}

/** The row at the top of an entry's rail. The button that turns the page is at the same place in both modes. */
export function EntryPageActions({ mode, children }: EntryPageActionsProps) {
  const setMode = useEntryModeStore((state) => state.setMode);
  return (
    <div className="hvk-actions">
      {mode === "edit" ? (
        <Button
          icon="book-open"
          onClick={() => void confirmLeave().then((mayLeave) => mayLeave && setMode("read"))}
          data-testid="entry-mode-read"
        >
          Read
        </Button>
      ) : (
        <Button icon="pencil" title={keysText("E")} onClick={startEditing} data-testid="entry-mode-edit">
          Edit
        </Button>
      )}
      {mode === "edit" && <EntryLockToggle testId="entry-lock" />}
      {children}
    </div>
  );
}
