/*
 * Keeps the findings of one editor up to date and offers the two things to do with them. Updates
 * of the editor ask for a check after a pause, which runs in steps and is dropped when the
 * document changes meanwhile. `show` and `fix` look the lapse up again in the present document,
 * act on it, and then check at once. All of them store their result through `tell`, together with
 * the caret, from which `marks` picks what to draw.
 */
import type { Editor } from "@tiptap/core";
import { useEffect, useMemo, useState } from "react";

import { typedLink } from "../../editing/rich-text/wiki-link-suggestion.ts";
import { MOST_CHECKS, type WritingCheck } from "../../editing/rich-text/writing-check-decorations.ts";
import { doAtOnce, doInSteps } from "../../store/in-steps.ts";
import { afterPause } from "../after-pause.ts";
import { documentFindings, fixing, foundAgain, type PlacedFinding } from "./document-findings.ts";

export interface ProseChecks {
  findings: readonly PlacedFinding[];
  /** For the editor to draw. */
  marks: readonly WritingCheck[];
  show: (finding: PlacedFinding) => void;
  fix: (finding: PlacedFinding) => void;
}

const NONE: readonly PlacedFinding[] = [];

/** Checks the editor's text whenever the person pauses. */
export function useProseChecks(editor: Editor | null): ProseChecks {
  const [found, setFound] = useState<{
    editor: Editor;
    findings: PlacedFinding[];
    caret: number;
    /**
     * The id of the finding that was just shown, which makes its mark flash. The next check
     * without an id clears it.
     */
    shown?: string;
  } | null>(null);
  const tell = (current: Editor, findings: PlacedFinding[], shown?: string) =>
    setFound({ editor: current, findings, caret: current.state.selection.from, ...(shown && { shown }) });
  const check = (current: Editor, shown?: string) =>
    tell(current, doAtOnce(documentFindings(current.state.doc)), shown);

  useEffect(() => {
    if (!editor) return undefined;
    // Half a link is no lapse: who picks an entry is left in peace until it stands.
    const later = afterPause(() => {
      // The earlier findings stay until another update asks again.
      if (typedLink(editor.state)) return;
      const { doc } = editor.state;
      // Documents are never changed in place, so the same object means the same text, and the
      // places found in it still hold.
      const isWanted = () => !editor.isDestroyed && editor.state.doc === doc;
      void doInSteps(documentFindings(doc), isWanted).then((findings) => {
        if (findings && isWanted()) tell(editor, findings);
      });
    });
    later.ask();
    editor.on("update", later.ask);
    return () => {
      later.cancel();
      editor.off("update", later.ask);
    };
  }, [editor]);

  // Findings of an earlier editor have places in another document, so they are ignored until this
  // one was checked.
  const current = found?.editor === editor ? found : null;
  const marks = useMemo(() => {
    if (!current) return NONE;
    const { findings, caret, shown } = current;
    // Only so many are drawn: those around the place where the person is.
    const next = findings.findIndex(({ place }) => place.from >= caret);
    // Half of the marks lie before the caret. When no finding follows it, `next` is -1 and the
    // window begins half its size before the end of the list.
    const first = Math.max(0, (next < 0 ? findings.length : next) - MOST_CHECKS / 2);
    return findings
      .slice(first, first + MOST_CHECKS)
      .map((finding) => ({ ...finding, flash: finding.id === shown }));
  }, [current]);

  return {
    findings: current?.findings ?? NONE,
    marks,
    show(finding) {
      if (!editor) return;
      // When the lapse is gone, the old place is still the best guess at where to go.
      const { id, place } = foundAgain(editor.state.doc, finding) ?? finding;
      editor.chain().setTextSelection(place.from).focus(null, { scrollIntoView: false }).run();
      const { node } = editor.view.domAtPos(editor.state.selection.from);
      (node instanceof Element ? node : node.parentElement)?.scrollIntoView({ block: "center" });
      check(editor, id);
    },
    fix(finding) {
      if (!editor) return;
      const change = editor.isEditable && fixing(editor.state, finding);
      if (change) editor.view.dispatch(change);
      // Runs even when nothing was changed, so that a lapse which no longer exists leaves the
      // list.
      check(editor);
    },
  };
}
