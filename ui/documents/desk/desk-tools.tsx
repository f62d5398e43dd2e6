/*
 * Draws the row of tools above the text and holds the two dialogs that open from it, export and
 * title page. The desk's state decides which tools appear: formatting and pictures for prose,
 * script tools and the title page for a screenplay, and neither where the document is read-only or
 * no editor exists. Which side pane is open belongs to the caller, which is told of each press.
 */
import { lazy, Suspense, useRef, useState } from "react";
import { useNavigate } from "react-router";

import { EntryLockToggle } from "../../editing/form/entry-lock-toggle.tsx";

import { FormatTools } from "../../editing/rich-text/format-tools.tsx";
import { InsertPicturesBar } from "../../editing/rich-text/insert-pictures-bar.tsx";
import { insertSpoken } from "../../editing/rich-text/insert-spoken.ts";
import { historyRoute } from "../../entries/history-route.ts";
import { useRoomForToolbar } from "../../entries/home-grid-window.ts";
import { useEditingLockStore } from "../../store/editing-stores.ts";
import { useWorldStore } from "../../store/world-store.ts";
import { Button } from "../../widgets/button.tsx";
import { useDictation } from "../../widgets/field-frame.ts";
import { IconButton } from "../../widgets/icon-button.tsx";
import type { ExportSource } from "../manuscript/export-plan.ts";
import { ScriptTools } from "../screenplay/editor/script-tools.tsx";
import { TitlePageDialog } from "../screenplay/title-page-dialog.tsx";
import type { DeskState } from "./use-desk.ts";

/**
 * Loaded on the first export, so the desk opens without waiting for the export code. React's lazy
 * expects a default export, hence the mapping of the named one.
 */
const ExportPanel = lazy(() =>
  import("../manuscript/export-panel.tsx").then((panel) => ({ default: panel.ExportPanel })),
);

/** In a narrow window a pane is there only while it is open. */
export type DeskPane = "document" | "world";

/**
 * The owner of openPane decides what a press means; the buttons here report their own pane even
 * when it is already open, and closing it is left to onTogglePane.
 */
interface DeskToolsProps {
  desk: DeskState;
  openPane: DeskPane | null;
  onTogglePane: (pane: DeskPane) => void;
}

export function DeskTools({ desk, openPane, onTogglePane }: DeskToolsProps) {
  // Two editors are at hand: editor is the one in use whatever the format, while prose is set only
  // for prose and so also decides which set of tools is shown.
  const { controller, editor, prose, isReading, isReadOnly } = desk;
  const navigate = useNavigate();
  const tools = useRef<HTMLDivElement>(null);
  useRoomForToolbar(tools);
  // May yield nothing, in which case no dictation button appears. Its value is passed as empty
  // because the words go straight into the editor and do not extend a field's text.
  const dictate = useDictation();
  const isLocked = useEditingLockStore((state) => state.locked);
  // Doubles as the open state of the export panel: null means closed.
  const [exported, setExported] = useState<ExportSource | null>(null);
  const [isTitlePageOpen, setTitlePageOpen] = useState(false);
  // Gathers the source at the moment of the press. The saved row supplies the rest of the
  // document, but entry and body come from the controller, so that an export contains changes not
  // saved yet. The entries are read with getState instead of a subscription, which spares the
  // toolbar a render on every change in the world.
  const beginExport = () =>
    setExported({
      document: { ...desk.saved, entry: controller.draft, body: controller.body },
      entries: useWorldStore.getState().entries,
    });

  return (
    <div ref={tools} className="hvk-desk__tools" role="group" aria-label="Writing">
      <IconButton
        small
        icon="panel-left"
        label="Outline and details"
        className="desk-pane-button"
        pressed={openPane === "document"}
        onClick={() => onTogglePane("document")}
      />
      {isLocked && <EntryLockToggle />}
      {editor && !isReadOnly && (
        <>
          {prose ? (
            <>
              <FormatTools editor={editor} />
              <InsertPicturesBar editor={prose} entryId={controller.id} />
            </>
          ) : (
            <>
              <ScriptTools editor={editor} />
              <IconButton small icon="book-text" label="Title page…" onClick={() => setTitlePageOpen(true)} />
            </>
          )}
          {/* Spoken words belong at the cursor, not at the end of a whole book. */}
          {dictate?.({ value: "", onChange: (words) => insertSpoken(editor, words), label: "Dictate" })}
        </>
      )}
      <div className="hvk-end desk-tools-end">
        <Button
          look="quiet"
          size="small"
          icon={isReading ? "pencil" : "book-open"}
          onClick={() => desk.setReading(!isReading)}
        >
          {isReading ? "Write" : "Read"}
        </Button>
        <Button
          look="quiet"
          size="small"
          icon="history"
          onClick={() => void navigate(historyRoute(controller.id, controller.type))}
        >
          Drafts
        </Button>
        <Button look="quiet" size="small" icon="file-down" onClick={beginExport}>
          Export…
        </Button>
        <IconButton
          small
          icon="panel-right"
          label="Links and checks"
          className="desk-world-button"
          pressed={openPane === "world"}
          onClick={() => onTogglePane("world")}
        />
      </div>
      <Suspense>{exported && <ExportPanel source={exported} onClose={() => setExported(null)} />}</Suspense>
      {isTitlePageOpen && <TitlePageDialog controller={controller} onClose={() => setTitlePageOpen(false)} />}
    </div>
  );
}
