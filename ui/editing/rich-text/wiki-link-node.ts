/** A link to another entry, as one piece of the text. */
import { InputRule, mergeAttributes, Node, type Editor } from "@tiptap/core";
import { NodeSelection, Plugin, TextSelection } from "@tiptap/pm/state";
import { findEntryById } from "../../store/entry-index.ts";
import { useWorldStore } from "../../store/world-store.ts";
import { bringInFilesOf } from "./coming-files.ts";
import { linkByName } from "./link-suggestions.ts";
import { isStandIn } from "./stand-in-links.ts";
import { WikiLinkChip, wordsOfLink } from "./wiki-link-chip.ts";

export interface WikiLinkAttributes {
  /** The id of the entry. */
  slug: string;
  /** The text to show instead of the entry's name. */
  display: string | null;
}

/** What a stored link cannot hold, and would be broken by. */
export function cleanDisplay(text: string): string | null {
  return (
    text
      .replace(/[[\]\r\n]+/g, " ")
      .replace(/ {2,}/g, " ")
      .trim() || null
  );
}

/** Once the entry is made that a link was written for, the link shows its name, and follows when that changes. */
export function followName(editor: Editor | undefined, slug: string): void {
  const name = findEntryById(useWorldStore.getState().entries, slug)?.entry.name;
  editor?.commands.command(({ tr }) => {
    tr.doc.descendants(({ type, attrs }, at) => {
      if (type.name === "wikiLink" && attrs["slug"] === slug && attrs["display"] === name)
        tr.setNodeAttribute(at, "display", null);
    });
    return tr.docChanged;
  });
}

export const WikiLinkNode = Node.create({
  name: "wikiLink",
  group: "inline",
  inline: true,
  atom: true,
  addAttributes: () => ({
    slug: {
      default: "",
      parseHTML: (element) => element.getAttribute("data-slug") ?? "",
      renderHTML: ({ slug }) => ({ "data-slug": slug }),
    },
    display: {
      default: null,
      parseHTML: (element) => element.getAttribute("data-display") || null,
      renderHTML: ({ display }) => ({ "data-display": display ?? "" }),
    },
  }),
  // Asked first, because a long text has thousands of links.
  parseHTML: () => [{ tag: 'span[data-wiki-link="true"]', priority: 100 }],
  renderHTML: ({ node, HTMLAttributes }) => [
    "span",
    mergeAttributes({ "data-wiki-link": "true" }, HTMLAttributes),
    // What other programs get when it is copied.
    wordsOfLink(node.attrs as WikiLinkAttributes),
  ],
  renderText: ({ node }) => wikiLinkMarkdown(node.attrs as WikiLinkAttributes),
  // The library's `addNodeView` also works out the HTML of each link, which nobody reads.
  addProseMirrorPlugins: () => [
    new Plugin({
      props: {
        nodeViews: {
          wikiLink: (node, view) => {
            if (isStandIn(node.attrs["slug"])) bringInFilesOf(view);
            return new WikiLinkChip(node);
          },
        },
      },
      // Whoever drops a link or a hidden passage writes on behind it. The library leaves it selected, for the next letter to replace.
      appendTransaction(changes, _before, { doc, selection, tr }) {
        if (!changes.some((change) => change.getMeta("uiEvent") === "drop")) return null;
        const { from, to } = selection;
        const isLink = doc.nodeAt(from)?.type.name === "wikiLink" && to === from + 1;
        const isWhole = isLink || selection instanceof NodeSelection;
        return isWhole ? tr.setSelection(TextSelection.near(doc.resolve(to), -1)) : null;
      },
    }),
  ],
  addInputRules() {
    // Who types a whole link by hand means a link.
    return [
      new InputRule({
        find: /\[\[([^[\]|\n]+)(?:\|([^[\]\n]+))?\]\]$/,
        handler: ({ state, range, match }) => {
          const typed = match[1]?.trim();
          if (!typed) return;
          const link = linkByName(useWorldStore.getState().entries, typed);
          const display = cleanDisplay(match[2] ?? "") ?? link.display;
          state.tr.replaceWith(range.from, range.to, this.type.create({ ...link, display }));
        },
      }),
    ];
  },
});

export function wikiLinkMarkdown({ slug, display }: WikiLinkAttributes): string {
  if (isStandIn(slug)) return "";
  return display?.trim() ? `[[${slug}|${display}]]` : `[[${slug}]]`;
}
