// @vitest-environment happy-dom
import { Editor } from "@tiptap/core";
import { closeHistory } from "@tiptap/pm/history";
import { TextSelection } from "@tiptap/pm/state";
import { expect, test } from "vitest";

import { toggleDualDialogue } from "../../documents/screenplay/editor/script-commands.ts";
import { ScriptSession } from "../../documents/screenplay/editor/script-session.ts";
import { randomNumbers } from "../../documents/screenplay/script-testing.ts";
import { stripSpoilerBlocks } from "../../store/rules/spoilers.ts";
import { MarkdownSession } from "./markdown-session.ts";
import { linkSelection } from "./wiki-link-suggestion.ts";

/** A quick run by default. After a change of the editors or of their undo, take thousands of walks from several seeds. */
const SEED = Number(process.env.TAVRO_UNDO_SEED ?? 1);
/**
 * The time limit of the test grows with this number, by half a second for each walk.
 */
const WALKS = Number(process.env.TAVRO_UNDO_WALKS ?? 30);
const STEPS = 12;

type Act = (editor: Editor) => unknown;

/**
 * Asks the key handlers of the editor directly, without an event in the page. What comes back
 * tells whether one of them took the key.
 */
const press =
  (key: string, held: KeyboardEventInit = {}): Act =>
  ({ view }) =>
    view.someProp("handleKeyDown", (handle) => handle(view, new KeyboardEvent("keydown", { key, ...held })));
/**
 * Unlike `typeLetter`, this goes past `handleTextInput`, so no sign among the words is turned into
 * a form. The first letter replaces what is selected.
 */
const type = (editor: Editor, words: string) => {
  for (const letter of words) editor.view.dispatch(editor.state.tr.insertText(letter));
};

// "|" is where they write, and each key of the row is pressed there.
test.each([
  [
    "behind a space of one's own",
    "The sea.|",
    [" It ", "Enter"],
    "The sea. It was out.",
    "The sea. was out.",
  ],
  ["in a new paragraph", "The sea.|", ["Enter"], "The sea.\n\nIt was out.", "The sea.\n\nIt was out."],
  [
    "between one's own paragraphs",
    "The sea.|",
    ["Enter", "Odo.", "Enter", "Sam"],
    "The sea.\n\nOdo.\n\nIt was out.\n\nSam ran.",
    "The sea.\n\nIt was out.\n\n ran.",
  ],
])("what arrives %s stays when all is taken back", (_where, text, keys, arrived, left) => {
  const session = new MarkdownSession(text.replace("|", ""), {});
  const editor = new Editor(session.editorOptions);
  // The paragraph itself opens at 0, so its first letter stands at 1. In "The sea.|" the mark has
  // index 8, and the caret goes to 9.
  editor.commands.setTextSelection(text.indexOf("|") + 1);
  for (const key of keys) {
    if (key === "Enter") press(key)(editor);
    else type(editor, key);
  }
  // `arrived` already has one's own words in it, as if others had written on after reading them,
  // so these are handed on first.
  session.flush();
  session.receive(editor, arrived, true);
  // Only what one typed may go. Of "The sea. It was out." the " It" is one's own, and "The sea.
  // was out." is left. Empty paragraphs show up as longer runs of line breaks, which are made even
  // before comparing.
  while (editor.can().undo()) editor.commands.undo();
  expect(
    editor
      .getText()
      .replaceAll(/\n{2,}/g, "\n\n")
      .trim(),
  ).toBe(left);
  editor.destroy();
});

test.each([
  ["a text", new MarkdownSession("One.\n\nTwo.", {})],
  ["a screenplay", new ScriptSession("One.\n\nTwo.")],
])("who has begun a new paragraph of %s writes on there, whatever arrives", (_what, session) => {
  const editor = new Editor(session.editorOptions);
  // "One." ends at 5, so the new paragraph lies between the two that are there. It is still empty,
  // and the text that arrives knows nothing of it.
  editor.chain().setTextSelection(5).splitBlock().run();
  session.flush();
  session.receive(editor, "One!\n\nTwo.\n\nThree.", true);
  type(editor, "Mine.");
  expect(editor.getText()).toBe("One!\n\nMine.\n\nTwo.\n\nThree.");
  while (editor.can().undo()) editor.commands.undo();
  expect(editor.getText()).toBe("One!\n\nTwo.\n\nThree.");
  editor.destroy();
});

test("who has begun a line between two items writes on there, and gets none of them twice", () => {
  const session = new MarkdownSession("- One\n- Two", {});
  const editor = new Editor(session.editorOptions);
  // The end of "One": list, item and paragraph open before it, and its letters fill 3 to 6. The
  // first Enter begins an item, and the second, in that empty item, leaves the list.
  editor.commands.setTextSelection(6);
  press("Enter")(editor);
  press("Enter")(editor);
  session.flush();
  session.receive(editor, "- One\n\nNew.\n\n- Two", true);
  type(editor, "Mine.");
  const shown = () => editor.getText().trim().split(/\n+/);
  expect(shown()).toEqual(["One", "New.", "Mine.", "Two"]);
  while (editor.can().undo()) editor.commands.undo();
  expect(shown()).toEqual(["One", "New.", "Two"]);
  editor.destroy();
});

test("words that come back into a hidden passage, divided since and written in by others, stay hidden", () => {
  const session = new ScriptSession("One.\n\n> [spoiler:hidden] Odo lies.\n");
  const editor = new Editor(session.editorOptions);
  let text = "";
  session.connect({
    onChange: (now) => (text = now),
    onTyping: () => {},
    onKey: () => false,
    onOfferKey: () => false,
  });
  // Each x stands for the opening or closing of a paragraph, which takes up one position. The
  // marker is part of the paragraph's text here, so its letters count too, and "Odo" begins at 26.
  const start = "xOne.xx> [spoiler:hidden] ".length;
  editor.commands.setTextSelection({ from: start, to: start + "Odo".length });
  type(editor, " Sam");
  editor.commands.setTextSelection(start);
  // Makes the Enter a step of its own for Undo, apart from the typing. The passage is then whole
  // again before "Odo" comes back, or comes back in parts, and each state between is looked at.
  editor.view.dispatch(closeHistory(editor.state.tr));
  press("Enter")(editor);
  session.flush();
  const blocks = text.split("\n\n");
  // Block 0 is "One." and block 1 the first half of the divided passage, so the new one lands
  // right between the halves.
  session.receive(editor, blocks.toSpliced(2, 0, "New.").join("\n\n"), true);
  while (editor.can().undo()) {
    editor.commands.undo();
    session.flush();
    expect(stripSpoilerBlocks(text, "public")).not.toContain("Odo");
  }
  // Without this, the loop would also pass if Undo had never brought the word back.
  expect(text).toContain("Odo");
  editor.destroy();
});

test("Undo of a link that was thought better of takes no letters elsewhere", () => {
  const stored = "See the [[harbour today. The bell rang.";
  const editor = new Editor(new MarkdownSession(stored, {}).editorOptions);
  // Behind the last letter, far from the link. These words are an earlier step of Undo, and taking
  // back the link must not shift where they are removed.
  editor.commands.setTextSelection(stored.length + 1);
  type(editor, " Odo ran.");
  const start = stored.indexOf("[[") + 1;
  editor.commands.setTextSelection({ from: start, to: start + "[[harbour".length });
  linkSelection(editor);
  while (editor.can().undo()) editor.commands.undo();
  expect(editor.getText()).toBe(stored);
  editor.destroy();
});

/** "o" and "s" become words of two letters that stand nowhere else; those of an "s" are hidden. */
const KINDS = {
  prose: {
    plain: ["o", "o o o o", "- o o\n- o", "## o o", "> o o\n>\n> o"],
    other: [],
    hidden: ["> [spoiler:hidden] s s s\n>\n> s s", "> [spoiler:hidden] s s"],
    formats: [
      ({ commands }) => commands.toggleBold(),
      ({ commands }) => commands.toggleBulletList(),
      ({ commands }) => commands.toggleHeading({ level: 2 }),
    ] satisfies Act[],
    begin: (text: string, onChange: (text: string) => void) => {
      const session = new MarkdownSession(text, {});
      const nobody = { onTyping: () => {}, onKey: () => false, onFiles: async () => {} };
      session.connect({ ...nobody, onChange, entryId: undefined, checks: [], attributes: {} });
      return session;
    },
  },
  "a screenplay": {
    plain: ["o", "o o o o"],
    other: ["INT. o o", "SAM\no o\n(o)\no o"],
    hidden: ["> [spoiler:hidden] s s\n> s s", "SAM\n> [spoiler:hidden] s s s"],
    formats: [
      press("2", { altKey: true }),
      ({ state, view }) => toggleDualDialogue(state, view.dispatch),
    ] satisfies Act[],
    begin: (text: string, onChange: (text: string) => void) => {
      const session = new ScriptSession(text);
      session.connect({ onChange, onTyping: () => {}, onKey: () => false, onOfferKey: () => false });
      return session;
    },
  },
};
/**
 * The words are made of these signs, which occur in no marker, speaker or heading, so a match is a
 * word of the walk. Words that were written together match as one longer run.
 */
const WORD = /[\u4e00-\u9fff]+/g;

/** Where a word begins or ends, and never in the marker of a passage. */
function wordEdge({ state: { doc } }: Editor, near: number): number {
  // `near` may lie between two blocks or, after a deletion, behind the end. It is brought to the
  // closest place that can hold a caret.
  const { parent, parentOffset, pos } = TextSelection.near(
    doc.resolve(Math.min(near, doc.content.size)),
  ).$head;
  // A leaf such as a line break counts as one sign, so that an index in this string is also an
  // offset in the paragraph.
  const text = parent.textBetween(0, parent.content.size, "", " ");
  const marker = /^[^\]]*\]\s?/.exec(text)?.[0].length ?? 0;
  const inside = [...text.matchAll(WORD)].find(
    ({ 0: word, index }) => index < parentOffset && parentOffset < index + word.length,
  );
  // Inside a word, its beginning is taken: for a word at offset 4 to 6, offset 5 becomes 4.
  // Whatever lies in the marker moves to right behind it.
  return pos - parentOffset + Math.max(marker, inside?.index ?? parentOffset);
}

test.each(Object.entries(KINDS))(
  `in %s, Undo and Redo take no words of others, and show nothing hidden (seed ${SEED})`,
  { timeout: 60_000 + WALKS * 500 },
  (_kind, { plain, other, hidden, formats, begin }) => {
    for (let walk = 0; walk < WALKS; walk += 1) {
      // The same seed and number give the same walk again. Seeds share no walks as long as each
      // takes fewer than 10,000.
      const random = randomNumbers((SEED * 10_000 + walk) * 7919);
      const any = <Item>(items: readonly Item[]): Item => items[random(items.length)]!;
      // In every second walk, words are only written, so that all of one's own can be taken back.
      const isGentle = walk % 2 === 0;
      const texts = isGentle ? plain : [...plain, ...other];
      let letter = 0x4e00;
      // Two signs in a row that no other word has. Where two words touch, the pair across their
      // border is no word either, so searching the text for one cannot find it by chance.
      const newWord = () => String.fromCharCode((letter += 1), (letter += 1));
      const [theirs, own, secrets] = [new Set<string>(), new Set<string>(), new Set<string>()];
      /** Comes and goes with Undo and Redo. */
      const deleted = new Set<string>();
      let text = [any(texts), any([...hidden, ...texts]), any(texts)]
        .join("\n\n")
        .replaceAll(/\b[os]\b/g, (sign) => {
          const word = newWord();
          theirs.add(word);
          if (sign === "s") secrets.add(word);
          return word;
        });
      // `text` is what is stored, shared by both sides: the session writes one's own changes into
      // it, and `arrive` those of others.
      const session = begin(text, (now) => (text = now));
      const editor = new Editor(session.editorOptions);

      // Both ends move to the edges of words, so a deletion takes whole words and none is left as
      // half of itself. Tells whether both ends are in the same paragraph.
      const select = (from: number, to = from) => {
        const { doc, tr } = editor.state;
        const places = [wordEdge(editor, from), wordEdge(editor, to)].map((place) => doc.resolve(place));
        editor.view.dispatch(tr.setSelection(TextSelection.between(places[0]!, places[1]!)));
        return places[0]!.sameParent(places[1]!);
      };
      const write = () => {
        const { size } = editor.state.doc.content;
        if (random(3) === 0) select(random(size));
        // Somebody pauses.
        if (random(3) === 0) editor.view.dispatch(closeHistory(editor.state.tr));
        // Below 5 a word is written, below 8 comes Enter, below 10 a deletion. Pasting and formats
        // need 10 and 11, which a gentle walk never throws.
        const dice = random(isGentle ? 10 : 12);
        if (dice < 5) {
          const word = newWord();
          own.add(word);
          type(editor, any([` ${word}`, `${word} `, ` ${word} `]));
        } else if (dice < 8) press("Enter")(editor);
        else if (dice < 10) {
          const from = random(size);
          // A gentle walk deletes within one paragraph only; a longer selection is given up for a
          // mere caret.
          if (select(from, from + random(12)) || !isGentle) editor.commands.deleteSelection();
          else select(from);
        } else if (dice === 10) editor.view.pasteText(`${newWord()} ${newWord()}\n\n${newWord()}`);
        else {
          select(editor.state.selection.from, editor.state.selection.from + random(10));
          any<Act>(formats)(editor);
        }
        session.flush();
        // Whoever deletes a word of others on purpose has not lost it, so `judge` must know of it.
        // This needs the flush before it, or `text` would still have the word.
        for (const word of theirs) if (!text.includes(word)) deleted.add(word);
      };
      const arrive = () => {
        for (let edits = 1 + random(2); edits > 0; edits -= 1) {
          // Runs longer than two signs are words grown together, and are not chosen as a place to
          // write.
          const [word, known] = [newWord(), text.match(WORD)?.filter(({ length }) => length === 2) ?? []];
          const dice = random(isGentle ? 8 : 10);
          theirs.add(word);
          if (dice < 5 || known.length === 0) {
            // A blank line before an indented line belongs to the block above, which stays in one
            // piece.
            const blocks = text.split(/\n\n(?! )/);
            text = blocks.toSpliced(random(blocks.length + 1), 0, word).join("\n\n");
          } else {
            const place = any(known);
            text = text.replace(place, dice < 8 ? any([`${place} ${word}`, `${word} ${place}`]) : word);
            // From 8 on, the new word takes the place of the old one. Others removed that, so no
            // check may ask for it any more.
            if (dice >= 8) for (const words of [theirs, own, secrets, deleted]) words.delete(place);
          }
        }
        session.receive(editor, text, true);
      };

      const steps = [`Walk ${walk}: ${text}`];
      const judge = (step: string) => {
        session.flush();
        session.receive(editor, text);
        steps.push(`${step}: ${text}`);
        const shown = stripSpoilerBlocks(text, "public");
        const faults = {
          lost: [...theirs].filter((word) => !text.includes(word) && !deleted.has(word)),
          doubled: [...theirs, ...own].filter((word) => text.split(word).length > 2),
          shown: [...secrets].filter((word) => shown.includes(word)),
        };
        expect(faults, steps.join("\n")).toEqual({ lost: [], doubled: [], shown: [] });
      };
      for (let step = 0; step < STEPS; step += 1) {
        // Of ten throws, five write, two bring something from others, two undo and one redoes.
        const [name, act] = any<[string, () => unknown]>([
          ...Array<[string, () => unknown]>(5).fill(["write", write]),
          ...Array<[string, () => unknown]>(2).fill(["arrive", arrive]),
          ...Array<[string, () => unknown]>(2).fill(["undo", () => editor.commands.undo()]),
          ["redo", () => editor.commands.redo()],
        ]);
        act();
        judge(name);
      }
      while (editor.can().undo()) {
        editor.commands.undo();
        judge("undo");
      }
      // `deleted` does not count here: with everything taken back, words of others that one had
      // deleted must be there again too. For a walk that is not gentle, both lists stay empty.
      const left = [...own].filter((word) => isGentle && text.includes(word));
      const gone = [...theirs].filter((word) => isGentle && !text.includes(word));
      expect({ left, gone }, steps.join("\n")).toEqual({ left: [], gone: [] });
      editor.destroy();
    }
  },
);
