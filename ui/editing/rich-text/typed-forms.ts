import { Extension, InputRule, markInputRule, wrappingInputRule } from "@tiptap/core";
import { TextSelection } from "@tiptap/pm/state";

const EMPHASIS = [
  ["**", "bold"],
  ["__", "bold"],
  ["*", "italic"],
  ["_", "italic"],
  ["~~", "strike"],
] as const;

/** A sign that touches a space inside means itself, as in the stored text: "2 * 3 * 4" is a sum. */
function emphasised(sign: string): RegExp {
  const [letter] = sign;
  const inner = `[^\\s${letter}](?:[^${letter}]*[^\\s${letter}])?`;
  const written = sign.replaceAll("*", "\\*");
  return new RegExp(`(?:^|\\s)(${written}(${inner})${written})$`);
}

/** `[words](address)`. A picture's begins with another sign, and stays as it is written. */
const ADDRESS_LINK = new InputRule({
  find: /(?<!!)\[([^[\]]+)\]\(((?:https?:\/\/|mailto:)[^\s()]+)\)$/,
  handler({ state: { schema, tr }, range: { from, to }, match: [, words = "", href = ""] }) {
    tr.replaceWith(from, to, schema.text(words, [schema.mark("link", { href })]));
    tr.removeStoredMark(schema.marks["link"]!);
  },
});

/** A list writes the sign of its next item itself. Whoever types it all the same means no second one. */
const SIGN_OF_ITEM = new InputRule({
  find: /^([-+*]|\d{1,2}\.) ([^-+*\s])$/,
  handler: ({ state: { doc, tr }, range: { from, to }, match: [, sign = "", letter = ""] }) => {
    const $from = doc.resolve(from);
    if ($from.depth < 3 || $from.node(-1).type.name !== "listItem" || $from.index(-1) > 0) return null;
    const [list, index] = [$from.node(-2), $from.index(-2)];
    // "3. August" stays a date wherever it is not the third item.
    const isOwnSign =
      list.type.name === "orderedList"
        ? sign === `${Number(list.attrs["start"]) + index}.`
        : !sign.endsWith(".");
    if (index === 0 || !isOwnSign) return null;
    tr.insertText(letter, from, to);
    return undefined;
  },
});

/** `* * *`, the first sign of which began a list, or went on with the one above, or `---` in an item of its own. */
const SCENE_BREAK = new InputRule({
  find: /^(?:([-*]) \1|---|(?:___|\*\*\*)\s)$/,
  handler: ({ state: { doc, schema, tr }, range: { from, to }, match: [typed, sign] }) => {
    const $from = doc.resolve(from);
    if ($from.depth < 3 || $from.node(-1).type.name !== "listItem" || $from.index(-1) > 0) return null;
    const list = $from.node(-2);
    if (sign && list.type.name !== "bulletList") return null;
    const isAllOfLastItem = list.lastChild === $from.node(-1) && $from.end(-1) === to + 1;
    if (!isAllOfLastItem) {
      if (sign) return null;
      // Unless something is done here, the library puts a line into the item, which no stored text can hold.
      tr.insertText(typed.at(-1)!, to - 1, to);
      return undefined;
    }
    const depth = list.childCount > 1 ? -1 : -2;
    tr.delete($from.before(depth), $from.after(depth));
    const place = tr.mapping.map($from.after(-2));
    tr.insert(place, [schema.node("horizontalRule"), schema.node("paragraph")]);
    tr.setSelection(TextSelection.create(tr.doc, place + 2));
    return undefined;
  },
});

/** Signs that take effect as they are typed, in place of the usual rules for them. */
export const typedForms = Extension.create({
  name: "typedForms",
  addInputRules() {
    const { marks, nodes } = this.editor.schema;
    return [
      ...EMPHASIS.map(([sign, mark]) => markInputRule({ find: emphasised(sign), type: marks[mark]! })),
      wrappingInputRule({
        // "1204. The wall was closed." begins with a year.
        find: /^(\d{1,2})\.\s$/,
        type: nodes["orderedList"]!,
        getAttributes: ([, number]) => ({ start: Number(number) }),
        joinPredicate: ([, number], list) => list.childCount + Number(list.attrs["start"]) === Number(number),
      }),
      ADDRESS_LINK,
      SIGN_OF_ITEM,
      SCENE_BREAK,
    ];
  },
});

/** The extensions whose rules for typing are wanted. */
export const TYPING_RULES = [
  "typedForms",
  "wikiLink",
  "code",
  "heading",
  "bulletList",
  "blockquote",
  "codeBlock",
  "horizontalRule",
];
