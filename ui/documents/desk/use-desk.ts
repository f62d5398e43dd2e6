import type { Editor } from "@tiptap/core";
import { useEffect, useMemo, useState, type MouseEvent } from "react";

import type { EntryEditController } from "../../editing/form/edit-controller.ts";
import {
  useEditState,
  useEntryEditController,
  useIsReadOnly,
} from "../../editing/form/use-edit-controller.ts";
import { opensInSteps } from "../../editing/rich-text/markdown-session.ts";
import { HeldLetters, typeHeldLetters } from "../../editing/rich-text/typed-ahead.ts";
import type { WikiLinkEditorHandle } from "../../editing/rich-text/wiki-link-editor.tsx";
import { classifyAddress } from "../../entries/entry-body-links.ts";
import { useUndoKeys } from "../../services/undo-keys.ts";
import { useEditingLockStore } from "../../store/editing-stores.ts";
import { findEntryById } from "../../store/entry-index.ts";
import type { LoadedEntry } from "../../store/loaded-entry.ts";
import { isEntryHidden } from "../../store/rules/visible-entries.ts";
import { useSpoilerThreshold, useShownEntries } from "../../store/use-visible-entries.ts";
import { useWorldStore } from "../../store/world-store.ts";
import { afterPause } from "../after-pause.ts";
import { isScreenplay } from "../books.ts";
import { withNameLinked } from "../panels/name-candidates.ts";
import { keepCaret } from "./caret-places.ts";
import { useProseChecks } from "../prose/use-prose-checks.ts";
import { hidesPassages, shownBody } from "../shown-body.ts";

const WRITTEN_IN = "input, textarea, [contenteditable=true]";
/** The keyboard has come to the screen, and to nothing on it. */
const isNowhere = ({ target }: Event) => target instanceof Element && target.matches("body, #main");

export type DeskState = ReturnType<typeof useDesk>;

export function useDesk(saved: LoadedEntry) {
  const controller = useEntryEditController(saved);
  const threshold = useSpoilerThreshold();
  const entries = useShownEntries();
  const draft = useEditState(controller, (state) => state.draft);
  const isScript = isScreenplay({ entry: draft });
  const body = useSettledBody(controller);
  // The editor shows everything. Who chose not to see something gets the page to read, until they ask to write.
  const [isReading, setReading] = useState(() => hidesPassages(saved, threshold));
  const [prose, setProse] = useState<WikiLinkEditorHandle | null>(null);
  const [script, setScript] = useState<Editor | null>(null);
  const [beside, setBeside] = useState<{ id: string; type?: string | undefined } | null>(null);
  const editor = prose?.editor ?? script;
  const isReadOnly = useIsReadOnly(controller);

  // A button beside the text may have changed it, and keeps the focus.
  useUndoKeys(
    editor && {
      undo: () => editor.isEditable && editor.chain().focus().undo().run(),
      redo: () => editor.isEditable && editor.chain().focus().redo().run(),
    },
  );

  // Whoever opens a long text to write in it has begun before it is there, and before kept changes were looked for.
  const isLocked = useEditingLockStore((state) => state.locked);
  const isOpening = !editor && !isScript && !isReading && !isLocked && opensInSteps(controller.body);
  const [early] = useState(() => new HeldLetters(isNowhere));
  useEffect(() => {
    if (!isOpening) return undefined;
    early.start();
    return () => early.stop();
  }, [isOpening, early]);

  useEffect(() => {
    if (!editor || isReadOnly) return;
    // By then they may write elsewhere.
    const isElsewhere = window.document.activeElement?.matches(WRITTEN_IN);
    if (!isElsewhere || !opensInSteps(controller.body)) editor.view.focus();
    if (controller.body.trim() === "") typeHeldLetters(editor);
    const stop = keepCaret(editor, `${useWorldStore.getState().path}/${controller.id}`);
    early.typeInto(editor);
    return stop;
  }, [editor, isReadOnly, controller, early]);

  const document = useMemo(
    // What is known of the saved row, such as its words, need not be worked out again.
    () => (draft === saved.entry && body === saved.body ? saved : { ...saved, entry: draft, body }),
    [saved, draft, body],
  );
  const shownText = useMemo(
    () => (isReading ? shownBody(document, threshold) : body),
    [isReading, document, threshold, body],
  );
  const openBeside = (id: string, type?: string) => setBeside({ id, type });

  return {
    controller,
    saved,
    /** With its fields as they are now, and its text as it was at the last pause. */
    document,
    /** What the panels may speak of. */
    shownText,
    isScript,
    isReadOnly,
    isReading,
    setReading,
    editor,
    prose,
    setProse,
    setScript,
    checks: useProseChecks(prose?.editor ?? null),
    beside: beside && (findEntryById(entries, beside.id, beside.type) ?? findEntryById(entries, beside.id)),
    openBeside,
    closeBeside: () => setBeside(null),

    /** A link on the desk opens its entry beside the page, and the text stays. Answers whether it was such a link. */
    followLink(event: MouseEvent): boolean {
      const link = (event.target as Element).closest<HTMLElement>(
        "[data-wiki-link], [data-entry-id], a[href]",
      );
      const address = classifyAddress(link?.getAttribute("href") ?? "");
      const id =
        link?.dataset["slug"] ?? link?.dataset["entryId"] ?? (address.kind === "entry" ? address.id : "");
      const row = findEntryById(useWorldStore.getState().entries, id, link?.dataset["entryType"]);
      if (!row || isEntryHidden(row, threshold)) return false;
      event.preventDefault();
      openBeside(id, row.type);
      return true;
    },

    linkName(name: string, id: string): void {
      const target = findEntryById(useWorldStore.getState().entries, id);
      if (target) controller.setBody(withNameLinked(controller.body, isScript, name, target, entries));
    },
  };
}

/** The text for the panels, which read all of it: it follows the typing at each pause, and all else at once. */
function useSettledBody(controller: EntryEditController): string {
  const [body, setBody] = useState(controller.body);
  useEffect(() => {
    const settle = () => setBody(controller.body);
    const later = afterPause(settle);
    settle();
    const stop = controller.state.subscribe((now, before) => {
      const isTyped =
        now.dirty &&
        now.save.kind === "idle" &&
        window.document.activeElement?.closest("[contenteditable=true]");
      if (!isTyped) settle();
      else if (now.body !== before.body) later.ask();
    });
    return () => {
      stop();
      later.cancel();
    };
  }, [controller]);
  return body;
}
