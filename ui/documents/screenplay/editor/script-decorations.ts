/** What the editor draws into a script without writing it there: where pages end, and the way to a speaker's entry. */
import type { Node } from "@tiptap/pm/model";
import { Plugin, PluginKey } from "@tiptap/pm/state";
import { Decoration, DecorationSet } from "@tiptap/pm/view";

import type { NameOf } from "../../link-names.ts";
import type { PageSize } from "../../page-sizes.ts";
import { speakerKey } from "../cast.ts";
import { speechEnd } from "../elements.ts";
import { paginateScript } from "../layout.ts";
import { printedElement } from "../script-links.ts";
import { elementsAsWritten } from "../write-script.ts";
import { positionedScriptElements } from "./script-nodes.ts";

export function pageBreakMarkers(doc: Node, size: PageSize, nameOf: NameOf): Decoration[] {
  const positioned = positionedScriptElements(doc);
  // The PDF is made of the text, where empty blocks are gone and links are names.
  const written = elementsAsWritten(positioned);
  const { breaks } = paginateScript(
    written.map(({ element }) => printedElement(element, nameOf)),
    size,
  );

  return breaks.map(({ element, page, split }) => {
    const { index } = written[element]!;
    // An action with empty lines is one block here and several on paper.
    const isInside = split || written[element - 1]?.index === index;
    const isSpeech = positioned[index]!.type === "character";
    const {
      pos,
      size: length,
      dual,
    } = positioned[isInside && isSpeech ? speechEnd(positioned, index) - 1 : index]!;
    const at = isInside ? (dual?.blockTo ?? pos + length) : (dual?.blockFrom ?? pos);
    const label = `Page ${page}${isInside ? ", which starts inside the lines above" : ""}`;
    return Decoration.widget(at, () => pageMarker(page, label), {
      side: -1,
      ignoreSelection: true,
      key: label,
    });
  });
}

function pageMarker(page: number, label: string): HTMLElement {
  const marker = document.createElement("div");
  marker.className = "script-page-break";
  marker.contentEditable = "false";
  marker.role = "separator";
  marker.title = marker.ariaLabel = label;
  marker.textContent = `${page}.`;
  return marker;
}

export function cueButtons(doc: Node, idsByKey: ReadonlyMap<string, string>): Decoration[] {
  if (idsByKey.size === 0) return [];
  return positionedScriptElements(doc).flatMap(({ type, text, pos, size }) => {
    const key = type === "character" ? speakerKey(text) : "";
    const id = key && idsByKey.get(key);
    if (!id) return [];
    return Decoration.widget(pos + size - 1, () => cueButton(key, id), {
      side: 1,
      ignoreSelection: true,
      key: `${key}|${id}`,
    });
  });
}

/** The desk opens the entry of whatever is clicked that carries an id. */
function cueButton(key: string, id: string): HTMLElement {
  const button = document.createElement("button");
  button.type = "button";
  button.className = "script-cue-button";
  button.contentEditable = "false";
  button.tabIndex = -1;
  button.title = button.ariaLabel = `Open ${key} beside the page`;
  button.dataset["entryId"] = id;
  button.dataset["entryType"] = "character";
  // The cursor stays where the person is writing.
  button.addEventListener("mousedown", (event) => event.preventDefault());
  return button;
}

/** A transaction that carries decorations under one of these keys puts them in the place of the earlier ones. */
export const PAGE_BREAKS = new PluginKey<DecorationSet>("pageBreaks");
export const CUE_BUTTONS = new PluginKey<DecorationSet>("cueButtons");

/** Laying out a whole script is too much for every key press, so the marks move with the text until new ones come. */
export function scriptMarks(key: PluginKey<DecorationSet>): Plugin<DecorationSet> {
  return new Plugin({
    key,
    state: {
      init: () => DecorationSet.empty,
      apply(tr, before) {
        const fresh = tr.getMeta(key) as Decoration[] | undefined;
        const marks = fresh ? DecorationSet.create(tr.doc, fresh) : before.map(tr.mapping, tr.doc);
        // Page breaks stand between the blocks. The editor would look through all of them for each block, at every key.
        if (key === PAGE_BREAKS && marks !== DecorationSet.empty) marks.forChild = () => DecorationSet.empty;
        return marks;
      },
    },
    props: { decorations: (state) => key.getState(state) },
  });
}
