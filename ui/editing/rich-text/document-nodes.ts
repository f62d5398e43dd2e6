/** What an edited text can hold, beyond the usual paragraphs, lists and emphasis. */
import { Extension, Mark, markInputRule, Node, type Extensions } from "@tiptap/core";
import { closeHistory } from "@tiptap/pm/history";
import { Plugin } from "@tiptap/pm/state";
import { StarterKit } from "@tiptap/starter-kit";
import { WikiLinkNode } from "./wiki-link-node.ts";

function fromData(name: string, fallback: string | null) {
  return {
    default: fallback,
    parseHTML: (element: HTMLElement) => element.getAttribute(`data-${name}`) ?? fallback,
    renderHTML: (attributes: Record<string, unknown>) => {
      const value = attributes[name.replace("style-", "")];
      return value === fallback ? {} : { [`data-${name}`]: value };
    },
  };
}

/** How a thing was written, so that what is added to it is written likewise. */
const WritingStyle = Extension.create({
  name: "writingStyle",
  addGlobalAttributes() {
    return [
      {
        types: ["bulletList"],
        attributes: { sign: fromData("style-sign", "-"), loose: fromData("style-loose", null) },
      },
      {
        types: ["orderedList"],
        attributes: {
          sign: fromData("style-sign", "."),
          step: fromData("style-step", "1"),
          loose: fromData("style-loose", null),
        },
      },
      {
        types: ["codeBlock"],
        attributes: { fence: fromData("style-fence", "```"), language: fromData("language", "") },
      },
      { types: ["hardBreak"], attributes: { soft: fromData("soft", null) } },
    ];
  },
});

/** Code can be bold, or part of a link; the usual mark would end those. */
const InlineCode = Mark.create({
  name: "code",
  excludes: "",
  code: true,
  exitable: true,
  parseHTML: () => [{ tag: "code" }],
  renderHTML: () => ["code", { class: "hvk-code", spellcheck: "false" }, 0],
  addInputRules() {
    return [markInputRule({ find: /(?:^|[^`])(`([^`]+)`)$/, type: this.type })];
  },
});

/** A link to an address. It has no live `href`: a click in a text being written places the caret. */
const AddressLink = Mark.create({
  name: "link",
  inclusive: false,
  addAttributes: () => ({ href: { default: "" }, title: { default: null } }),
  parseHTML: () => [
    { tag: "a[data-href]", getAttrs: (link) => ({ href: link.getAttribute("data-href") }) },
    { tag: "a[href]" },
  ],
  renderHTML: ({ mark }) => [
    "a",
    {
      class: "hvk-editor__link",
      "data-href": String(mark.attrs["href"]),
      title: String(mark.attrs["title"] ?? mark.attrs["href"]),
    },
    0,
  ],
});

/** Text that is markdown itself, such as an HTML tag: shown and written letter by letter. */
const MarkdownText = Mark.create({
  name: "markdownText",
  inclusive: false,
  excludes: "",
  parseHTML: () => [{ tag: 'span[data-markdown="inline"]' }],
  renderHTML: () => [
    "span",
    { "data-markdown": "inline", class: "hvk-editor__source", spellcheck: "false" },
    0,
  ],
});

/** A whole block that the editor has no form for, such as a table. */
const MarkdownBlock = Node.create({
  name: "markdownBlock",
  group: "block",
  content: "text*",
  marks: "",
  code: true,
  defining: true,
  parseHTML: () => [{ tag: 'pre[data-markdown="block"]', preserveWhitespace: "full", priority: 100 }],
  renderHTML: () => [
    "pre",
    { "data-markdown": "block", class: "hvk-editor__source", spellcheck: "false" },
    ["code", 0],
  ],
});

/** An hour of writing has some thousand steps. The library keeps about a hundred. */
export const LONG_WAY_BACK = { depth: 10_000 };

/** The library takes back what was typed since the last pause, which can be whole pages. */
export const undoByParagraph = Extension.create({
  name: "undoByParagraph",
  // Other keymaps use the key up.
  priority: 2000,
  addProseMirrorPlugins: () => [
    new Plugin({
      props: {
        handleKeyDown(view, { key }) {
          if (key === "Enter") view.dispatch(closeHistory(view.state.tr));
          return false;
        },
      },
    }),
  ],
});

export const documentNodes: Extensions = [
  StarterKit.configure({
    trailingNode: false,
    underline: false,
    link: false,
    code: false,
    undoRedo: LONG_WAY_BACK,
  }),
  undoByParagraph,
  WritingStyle,
  InlineCode,
  AddressLink,
  MarkdownText,
  MarkdownBlock,
  WikiLinkNode,
];
