import { Extension, markInputRule, wrappingInputRule } from "@tiptap/core";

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
