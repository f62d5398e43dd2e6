// @vitest-environment happy-dom
import { Editor } from "@tiptap/core";
import { expect, onTestFinished, test } from "vitest";

import { MarkdownSession } from "../../editing/rich-text/markdown-session.ts";
import { doAtOnce } from "../../store/in-steps.ts";
import { documentFindings, fixing } from "./document-findings.ts";
import { maskNonProse } from "./mask.ts";
import { checkProse } from "./prose-checks.ts";

/**
 * The split leaves an empty piece before the first "two", and it stands in for "One" in the count:
 * `sentence(3)` is "One two three.", three words.
 */
const sentence = (words: number) => `One${" two three".repeat(words).split(" ").slice(0, words).join(" ")}.`;

// Each row pairs the phrase that a finding covers with what replaces it. Phrases reach back over
// the whole word, so those of neighbouring gaps share "two", and each fix closes only the first
// gap in its own phrase. Three dots are left as they are, while two and four are lapses.
test.each([
  ["The the wind.", [["The the", "The"]]],
  [
    "One  two  three.",
    [
      ["One  two", "One two"],
      ["two  three.", "two three."],
    ],
  ],
  [
    "it began. then? yes",
    [
      ["it began.", "It began."],
      [". then", ". Then"],
      ["? yes", "? Yes"],
    ],
  ],
  [
    "No!! Well.. So.... Hm...",
    [
      ["No!!", "No!"],
      ["Well..", "Well."],
      ["So....", "So..."],
    ],
  ],
])("%j is mended", (text, mended) =>
  expect(checkProse(text).map(({ phrase, fix }) => [phrase, fix])).toEqual(mended),
);

// These point at a place and offer no fix, hence the scope `block`. All faults of one paragraph
// are joined into a single finding. Forty-one words is the first length over the limit of 40.
test.each([
  [
    'A (b] "c',
    "This paragraph opens a bracket it never closes and closes a square bracket it never opened and has an odd number of quotation marks.",
  ],
  ["“Go on.\n\nShe went.", "This paragraph has an opening quotation mark without its closing one."],
  [sentence(41), "This sentence runs to 41 words. A full stop somewhere would help."],
])("%j is pointed at", (text, message) =>
  expect(checkProse(text)).toMatchObject([{ scope: "block", start: 0, message }]),
);

// Each row comes close to a check without tripping it: a word that may stand twice, half of a
// hyphenated word, a masked link between two equal words, an abbreviation, an initial, a speech
// that goes on in the next paragraph, and a sentence of exactly 40 words.
test.each([
  "She had had a merry-go go, and the [[odo]] the wind.",
  "Code `a  a` and [[a|b  b]] and {{x  x}} at https://a.b/c!!d stay.",
  "Tools, e.g. rope, for J. doe... and so on.",
  "“It goes on.\n\n“And ends.”",
  "See [the gate](#/entries/gate) and ![a (b](c.png).",
  "# low water\n\n- an item.\n- another\n\n| a  a | b |\n\n```\nthe the (\n\nend\n```",
  sentence(40),
])("%j has no lapse", (text) => expect(checkProse(text)).toEqual([]));

test("one long unbroken text does not stall the checks", () => {
  const letters = "iVBORw0KGgo".repeat(100_000);
  expect(
    checkProse(`A ![x](data:${letters}) and ${letters} and ${"a".repeat(300_000)} end!!`).map(
      ({ rule }) => rule,
    ),
  ).toEqual(["repeated-punctuation"]);
});

// Openings that never close are the costly case for the patterns. The length must come out
// unchanged, since offsets in the masked text are used on the original.
test.each(["[", "{", "<", "![a]("])("a stranger's long row of %j does not stall them either", (sign) => {
  expect(maskNonProse(sign.repeat(100_000))).toHaveLength(100_000 * sign.length);
});

// Runs the whole way from markdown to document, findings, transactions and back to markdown.
test("in the editor a finding stands at its words, and its fix leaves links and emphasis alone", () => {
  let stored =
    "# a title\n\n[[odo]]  saw the *the* **wind**.\n\n- an item!!\n\n- Stop!!\n\n> he ran.\n\n“It goes on.\n\n“And ends.” He left. then `a  a`\n";
  const session = new MarkdownSession(stored, {});
  const editor = new Editor(session.editorOptions);
  onTestFinished(() => editor.destroy());
  const nothing = {
    onFiles: async () => {},
    onTyping: () => {},
    onKey: () => false,
    entryId: undefined,
    checks: [],
    attributes: {},
  };
  // Every change writes the markdown back to `stored`, which is what the test compares after the
  // fixes.
  session.connect({ ...nothing, onChange: (text) => (stored = text) });

  const findings = doAtOnce(documentFindings(editor.state.doc));
  // The double space follows a link, which belongs to the finding but adds no text here, so only "
  // saw" is left. The lower-case quotation and the spaces inside the code are not reported.
  expect(findings.map(({ place }) => editor.state.doc.textBetween(place.from, place.to))).toEqual([
    "  saw",
    "the the",
    "item!!",
    "Stop!!",
    ". then",
  ]);
  // Nothing looked for lapses again since.
  editor.commands.insertContentAt(1, "Ah, ");
  // The places are now four positions behind, because "Ah, " went in before all of them. `fixing`
  // looks each lapse up again by rule and phrase and takes the nearest.
  for (const finding of findings.toReversed()) editor.view.dispatch(fixing(editor.state, finding)!);
  expect(stored).toBe(
    "# Ah, a title\n\n[[odo]] saw the **wind**.\n\n- an item!\n\n- Stop!\n\n> he ran.\n\n“It goes on.\n\n“And ends.” He left. Then `a  a`\n",
  );
  expect(fixing(editor.state, findings[0]!)).toBeNull();
});
