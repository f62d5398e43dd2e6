/*
 * Follows the editor while a cue or scene heading is typed, and keeps the matching suggestions
 * with the one chosen by arrow key. Every transaction that changes the text or the selection works
 * the offer out anew or clears it, and losing the focus clears it too. `onKey` has to see a key
 * before the editor does, and its answer says whether the key is used up. Taking a suggestion is
 * itself a transaction, so it leads straight to the next offer or to none.
 */
import type { Editor, EditorEvents } from "@tiptap/core";
import { useEffect, useState } from "react";

import { entryIndexOf } from "../../../store/entry-index.ts";
import { visibleEntries } from "../../../store/rules/visible-entries.ts";
import { useSettingsStore } from "../../../store/settings-store.ts";
import { useWorldStore } from "../../../store/world-store.ts";
import { speakerKey } from "../cast.ts";
import { typeAtCursor } from "./script-commands.ts";
import {
  placeOfHeading,
  scriptSuggestions,
  type ScriptNames,
  type ScriptSuggestion,
} from "./script-suggestions.ts";
import type { LoadedEntry } from "../../../store/loaded-entry.ts";
import { ELEMENT_NODES } from "../editor-document.ts";

export interface ScriptOffer {
  suggestions: readonly ScriptSuggestion[];
  /** Null until an arrow key chose one: Enter then still means the next element. */
  chosen: number | null;
}

/**
 * Keyed by the list object: the capitals are made again only when `visibleEntries` answers another
 * array, and they go when that array does.
 */
const capitals = new WeakMap<readonly LoadedEntry[], string[]>();

function namesInWorld(type: string): readonly string[] {
  const rows = entryIndexOf(useWorldStore.getState().entries).byType.get(type) ?? [];
  const visible = visibleEntries(rows, useSettingsStore.getState().view.spoilerThreshold);
  let names = capitals.get(visible);
  if (!names) capitals.set(visible, (names = visible.map(({ entry }) => entry.name.toUpperCase())));
  return names;
}

/** Those that the script has used, the latest first, and then those of the world. */
function namesFor({ state: { doc, selection } }: Editor): ScriptNames {
  // The block being typed is left out below. Otherwise a half-typed name could count as a known
  // whole one, for which `matching` offers nothing.
  const current = selection.$from.parent;
  const isCue = current.type.name === ELEMENT_NODES.character;
  // A set keeps the first of equal texts, so reversing comes before it: SAM, ANNA, SAM gives SAM,
  // ANNA.
  const texts = new Set(
    doc.children
      .filter((block) => block.type === current.type && block !== current)
      .map((block) => block.textContent)
      .toReversed(),
  );
  const used = [...texts].map(isCue ? speakerKey : placeOfHeading).filter((name) => name !== "");
  return isCue
    ? { characters: [...used, ...namesInWorld("character")], places: [] }
    : { characters: [], places: [...used, ...namesInWorld("place")] };
}

/** The names and headings on offer while a cue or a scene heading is typed. */
export function useScriptOffer(editor: Editor) {
  const [offer, setOffer] = useState<ScriptOffer | null>(null);

  useEffect(() => {
    const follow = ({ transaction }: EditorEvents["transaction"]) => {
      // A transaction that touches neither text nor selection leaves the offer and its chosen row
      // alone.
      if (!transaction.docChanged && !transaction.selectionSet) return;
      const { $from, empty } = editor.state.selection;
      const type = typeAtCursor(editor.state);
      const isTyping =
        transaction.docChanged && !transaction.getMeta("loaded") && empty && $from.pos === $from.end();
      // Taking a suggestion replaces the whole block, and must not take a link with it.
      const isPlain = $from.parent.childCount === 1 && $from.parent.firstChild!.isText;
      const suggestions =
        isTyping && isPlain && (type === "character" || type === "scene_heading")
          ? scriptSuggestions(type, $from.parent.textContent, namesFor(editor))
          : [];
      setOffer(suggestions.length > 0 ? { suggestions, chosen: null } : null);
    };
    const close = () => setOffer(null);
    editor.on("transaction", follow).on("blur", close);
    return () => void editor.off("transaction", follow).off("blur", close);
  }, [editor]);

  function take({ text }: ScriptSuggestion): void {
    const { tr, selection } = editor.state;
    // The cursor ends up behind the new text, so `follow` runs as if it had been typed: after
    // "INT. " it can offer places.
    editor.view.dispatch(tr.insertText(text, selection.$from.start(), selection.$from.end()));
  }

  function onKey({ key, shiftKey }: KeyboardEvent): boolean {
    if (!offer || shiftKey) return false;
    if (key === "Escape") {
      setOffer(null);
      return true;
    }
    const { suggestions, chosen } = offer;
    // Both arrows wrap. With three suggestions, down goes from null to 0 and from 2 to 0; up goes
    // from null or 0 to 2.
    if (key === "ArrowDown") setOffer({ suggestions, chosen: ((chosen ?? -1) + 1) % suggestions.length });
    else if (key === "ArrowUp") setOffer({ suggestions, chosen: (chosen || suggestions.length) - 1 });
    else if (key === "Tab" || (key === "Enter" && chosen !== null)) take(suggestions[chosen ?? 0]!);
    else return false;
    // The editor must not act on a used key: an arrow that also moved the cursor would make
    // `follow` drop the choice.
    return true;
  }

  return { offer, take, onKey };
}
