/** How a link to an entry looks in the text being written: the entry's name in its type's colour, or its picture. */
import type { Node } from "@tiptap/pm/model";
import type { NodeView } from "@tiptap/pm/view";
import { worldAssetUrlFor } from "../../../common/asset-url.ts";
import { textOrEmpty } from "../../../common/unknown-values.ts";
import { findEntryById } from "../../store/entry-index.ts";
import type { LoadedEntry } from "../../store/loaded-entry.ts";
import type { SpoilerThreshold } from "../../store/rules/spoilers.ts";
import {
  HIDDEN_ENTRY,
  leadsToHidden,
  shownEntry,
  type ShownEntry,
} from "../../store/rules/visible-entries.ts";
import { useSettingsStore } from "../../store/settings-store.ts";
import { useWorldStore } from "../../store/world-store.ts";
import { assetKindOf, isImageKind } from "../assets/asset-kinds.ts";
import { isStandIn, NO_FILE } from "./stand-in-links.ts";
import type { WikiLinkAttributes } from "./wiki-link-node.ts";

export type LinkedEntry = { kind: "broken" } | { kind: "hidden" } | { kind: "shown"; row: ShownEntry };

/** What a person who chose to see this much may know of a link's target. */
export function linkedEntry(
  entries: readonly LoadedEntry[],
  slug: string,
  threshold: SpoilerThreshold,
): LinkedEntry {
  if (leadsToHidden({ entries, threshold })(slug)) return { kind: "hidden" };
  const row = findEntryById(entries, slug);
  if (!row) return { kind: "broken" };
  return { kind: "shown", row: shownEntry(row, { entries, threshold }) };
}

/** Its own words are the text's, and stay. A file name would tell what the entry is. */
export function wordsOfLink({ slug, display }: WikiLinkAttributes, linked = linkedNow(slug)): string {
  if (display !== null) return display;
  if (isStandIn(slug)) return "";
  return linked.kind === "hidden" ? HIDDEN_ENTRY : (linked.kind === "shown" && linked.row.entry.name) || slug;
}

const linkedNow = (slug: string): LinkedEntry =>
  linkedEntry(useWorldStore.getState().entries, slug, useSettingsStore.getState().view.spoilerThreshold);

export class WikiLinkChip implements NodeView {
  readonly dom = document.createElement("span");
  readonly #stopListening: () => void;
  #node: Node;
  #entries: readonly LoadedEntry[] | null = null;
  #drawn = "";

  constructor(node: Node) {
    this.#node = node;
    this.dom.setAttribute("data-wiki-link", "true");
    this.#draw();
    this.#stopListening = useWorldStore.subscribe((world) => {
      if (world.entries !== this.#entries) this.#draw();
    });
  }

  update(node: Node): boolean {
    if (node.type !== this.#node.type) return false;
    this.#node = node;
    this.#draw();
    return true;
  }

  ignoreMutation(): boolean {
    return true;
  }

  destroy(): void {
    this.#stopListening();
  }

  #draw(): void {
    const link = this.#node.attrs as WikiLinkAttributes;
    const { slug } = link;
    this.#entries = useWorldStore.getState().entries;
    const linked = linkedNow(slug);
    const row = linked.kind === "shown" ? linked.row : null;
    const isComing = isStandIn(slug) && slug !== NO_FILE;
    const name = isComing ? "Adding…" : wordsOfLink(link, linked);
    const picture = row && pictureOf(row);
    // Each save changes the world, and a long text has thousands of links, nearly all of which look as before.
    const looks = JSON.stringify([slug, linked.kind, row?.type, name, picture]);
    if (looks === this.#drawn) return;
    this.#drawn = looks;
    // Quicker than `dataset`, which is an object of its own for each link.
    this.dom.setAttribute("data-slug", slug);
    this.dom.className = isStandIn(slug)
      ? "hvk-note"
      : `hvk-entry-link${linked.kind === "broken" ? " hvk-entry-link--broken" : ""}`;
    if (row) this.dom.setAttribute("data-entry-type", row.type);
    else this.dom.removeAttribute("data-entry-type");

    if (!picture) {
      this.dom.textContent = name;
      return;
    }
    const image = document.createElement("img");
    image.src = picture;
    image.alt = name;
    image.draggable = false;
    this.dom.classList.add("hvk-editor__picture");
    this.dom.replaceChildren(image);
  }
}

function pictureOf({ type, entry }: ShownEntry): string | null {
  const path = textOrEmpty(entry["file_path"]);
  const isPicture = type === "asset" && path !== "" && isImageKind(assetKindOf(entry["kind"], path));
  return isPicture ? worldAssetUrlFor(path) : null;
}
