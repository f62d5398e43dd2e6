/*
 * Holds the screenplay reader and writer to each other: text is parsed into elements, elements are
 * written as text, and text also goes through the editor document, through a change of format and
 * into the cast list. Expected values are mostly whole strings, so empty lines and line ends count
 * as much as words. Where a passage is hidden, the result is passed to stripSpoilerBlocks for
 * "public", because a change of layout could bring the passage out.
 */
import { describe, expect, test } from "vitest";

import { stripSpoilerBlocks } from "../../store/rules/spoilers.ts";
import { nameFromSpeakerKey, scriptCast } from "./cast.ts";
import { editorDocumentToScript, scriptToEditorDocument } from "./editor-document.ts";
import { SCRIPT_ELEMENT_TYPES } from "./elements.ts";
import { keepingUntouched } from "./kept-script.ts";
import { classifyScriptLines, parseScript } from "./read-script.ts";
import { bodyInFormat } from "./script-and-prose.ts";
import { awkwardElements, randomNumbers } from "./script-testing.ts";
import { titlePageFields } from "./title-page.ts";
import { elementsAsWritten, setTitlePageFields, writeScript } from "./write-script.ts";

const read = (text: string) => parseScript(text).elements.map(({ type, text: words }) => `${type}|${words}`);

// A sign in front forces a kind and is dropped once, so "!!bang" keeps one. "..." forces nothing,
// and "> THE END <" is centred text, an action that keeps its signs.
describe("reading", () => {
  test.each([
    [" \n\t\n", []],
    [
      "FADE IN:\n\nint. hall - day\n\nCUT TO:",
      ["action|FADE IN:", "scene_heading|int. hall - day", "transition|CUT TO:"],
    ],
    [
      ".THE FLATS\n\n...\n\n> out\n\n> THE END <\n\n@Mc Gee",
      ["scene_heading|THE FLATS", "action|...", "transition|out", "action|> THE END <", "character|Mc Gee"],
    ],
    ["> [spoiler:hidden] Odo did it.", ["action|> [spoiler:hidden] Odo did it."]],
    [
      "\uFEFFЖЕНЯ (cont'd)  \r\n(low)\r\n one\r (two)\r\n",
      ["character|ЖЕНЯ (cont'd)", "parenthetical|(low)", "dialogue|one\n(two)"],
    ],
    [
      "!SAM\nfalls\n\n!!bang\n\n.NO\nheading\n\n  Interior.",
      ["action|SAM\nfalls", "action|!bang", "action|.NO\nheading", "action|  Interior."],
    ],
  ])("%j", (text, elements) => expect(read(text)).toEqual(elements));

  test("a title page ends at the first blank line, and its values go on in indented lines", () => {
    // The line that ends the title page holds a space, so blank means empty after trimming.
    // "Water: again" is no new key, because a key must begin at the first character and a tab
    // stands there.
    const { titlePage, elements } = parseScript("title:\n\tLow\n\tWater: again\nAuthors: Nell\n \nDark.");
    expect(titlePageFields(titlePage)).toEqual([
      { key: "title", value: "Low\nWater: again" },
      { key: "Authors", value: "Nell" },
    ]);
    expect(elements).toEqual([{ type: "action", text: "Dark." }]);
  });

  test("each line has its kind, its place and the length of its forcing sign", () => {
    const classes = classifyScriptLines("Title: A\r\n\r\n  @sam\n(low)\nHi\n\n.X");
    // Offsets count a CRLF as one character: "Title: A" and its line end take 0 to 8, so the blank
    // line is at 9 and the cue at 10. Its mark is 3, two spaces and the "@".
    expect(classes.map(({ type, from, mark }) => `${type} ${from} ${mark}`)).toEqual([
      "title 0 0",
      "blank 9 0",
      "character 10 3",
      "parenthetical 17 0",
      "dialogue 23 0",
      "blank 26 0",
      "scene_heading 27 1",
    ]);
  });
});

describe("writing", () => {
  test("random screenplays read back as they were written, and lose no letter", () => {
    // Writing may change case, spacing, parentheses and the ">" of centred text, so these are
    // taken out before the letters are compared.
    const letters = (elements: readonly { text: string }[]) =>
      elements.map(({ text }) => text.toUpperCase().replace(/[\s()>]/g, "")).join("");
    // Three seeds in four have no title page, which lets a first element such as "Title:" or
    // "Note: so" try to pass for one.
    for (let seed = 0; seed < 3000; seed += 1) {
      const elements = awkwardElements(randomNumbers(seed), 6);
      const titlePage = seed % 4 === 0 ? "Title: Low Water" : null;
      const text = writeScript({ titlePage, elements });
      const back = parseScript(text);
      // The text stands on both sides only so that a failure prints it. The elements are compared
      // with elementsAsWritten, since tidying drops empty ones, splits some and joins neighbouring
      // dialogue.
      expect({ text, ...back }).toEqual({
        text,
        titlePage,
        elements: elementsAsWritten(elements).map(({ element }) => element),
      });
      expect(letters(back.elements)).toBe(letters(elements));
    }
  });

  test.each(SCRIPT_ELEMENT_TYPES)(
    "a hidden passage stays hidden when it becomes a %s, or joins one",
    (type) => {
      // With "Rain. " in front, the quote sign is in the middle of a line and would hide nothing,
      // so the writer must break the line there. The cue above gives the spoken types a speaker.
      for (const before of ["", "Rain. "]) {
        const passage = { type, text: `${before}> [spoiler:hidden]\n> Odo did it.` };
        const text = writeScript({
          titlePage: null,
          elements: [{ type: "character", text: "SAM" }, passage],
        });
        // Without this check, a writer that lost the passage altogether would pass the next one.
        expect(text).toContain("Odo did it.");
        expect(stripSpoilerBlocks(text, "public")).not.toContain("Odo");
        // Headings, cues and transitions are put in capitals, so "Rain" may come back as "RAIN".
        expect(text).toMatch(before === "" ? /SAM/ : /Rain/i);
      }
    },
  );

  test("a hidden passage in a parenthetical stays behind the words in front of it", () => {
    const elements = [
      { type: "character", text: "SAM" },
      { type: "dialogue", text: "One" },
      { type: "parenthetical", text: "(low) > [spoiler:hidden] Two" },
    ] as const;
    expect(writeScript({ titlePage: null, elements })).toBe("SAM\nOne\n(low)\n> [spoiler:hidden] Two\n");
  });

  test("an empty line neither ends a speech nor spills a title page into the script", () => {
    const elements = [
      { type: "character", text: "sam" },
      { type: "dialogue", text: "One\n\nTWO\nthree" },
      { type: "action", text: "Dark.\n\nSAM\nfalls" },
    ] as const;
    // "Author" finds the field "authors", which keeps its spelling but takes the new value. Known
    // keys are sorted into their fixed order and "Notes", an unknown one, goes last. The second
    // part of the action gets a "!", or SAM would read as a cue.
    const text = setTitlePageFields(
      writeScript({ titlePage: "Notes: n\nauthors: X", elements }),
      new Map([
        ["Author", "Nell\n\nAshdown"],
        ["Title", "Low"],
      ]),
    );
    expect(text).toBe(
      "Title: Low\nauthors:\n    Nell\n    Ashdown\nNotes: n\n\nSAM\nOne\nTWO\nthree\n\nDark.\n\n!SAM\nfalls\n",
    );
  });
});

describe("through the editor", () => {
  const through = (text: string) => {
    const { doc, titlePage } = scriptToEditorDocument(text);
    return editorDocumentToScript(doc, titlePage);
  };

  // Only a caret that joins two speeches survives. In the second case both are dropped, B's as
  // well, though a speech stands before it.
  test.each([
    ["two speeches side by side", "A\nHi [[odo|him]]\n\nB ^\nHo\n", "A\nHi [[odo|him]]\n\nB ^\nHo\n"],
    ["carets that pair with nothing", "A ^\nHi\n\nB ^\nHo\n", "A\nHi\n\nB\nHo\n"],
    ["brackets that are no link", "See [[ ]] and [[a\nnote]].\n", "See [[ ]] and [[a\nnote]].\n"],
  ])("%s", (_, text, written) => expect(through(text)).toBe(written));

  test("an edit changes its own block, and the others stay as they were typed", () => {
    const source =
      "title: x\r\n\r\n\r\nint. hall\r\n\r\n@McGee  \r\n   Hello.\r\n\r\n\r\n\r\nDark.\r\n\r\n>cut\r\n";
    const stored = keepingUntouched(source);
    expect(stored(through(source))).toBe(source);
    // The changed block loses the extra empty lines above it: four line ends before "Dark." become
    // two before "Light.", while every other block keeps its own line ends and signs.
    expect(stored(through(source).replace("Dark.", "Light."))).toBe(
      source.replace("\r\n\r\nDark.", "Light."),
    );

    // The empty first line keeps "Note:" from opening a title page, so it has to outlast an edit
    // further down.
    const note = "\nNote: the tide.\n\nDark.\n";
    expect(keepingUntouched(note)(through(note).replace("Dark", "Light"))).toBe(
      note.replace("Dark", "Light"),
    );

    // The title page and the first action have the same text, and each must still be matched to
    // its own place, with both empty lines between them.
    const repeated = "Title: Low\n\n\nTitle: Low\n\nDark.\n";
    expect(keepingUntouched(repeated)(through(repeated).replace("Dark", "Light"))).toBe(
      repeated.replace("Dark", "Light"),
    );
  });
});

describe("changing the format", () => {
  test("every paragraph becomes an action, whatever it looks like", () => {
    // Unforced, these would read as a title page, a heading, a cue with its speech, a transition
    // and another cue.
    const paragraphs = ["She said: no", "INT. HALL", "SAM\nfalls", "> quoted", "@home"];
    expect(read(bodyInFormat(paragraphs.join("\n\n\n"), "screenplay"))).toEqual(
      paragraphs.map((text) => `action|${text}`),
    );
  });

  test("prose keeps the title page", () => {
    expect(bodyInFormat("Title: Low\n\nINT. HALL\n\nSAM\n(low)\nOne\ntwo\n", "prose")).toBe(
      "Title: Low\n\n## INT. HALL\n\nSAM: (low) One two\n",
    );
  });

  test.each([
    ["screenplay", "[spoiler:hidden]"],
    ["prose", "[spoiler:hidden]"],
    ["prose", "\\[spoiler:hidden\\]"],
    ["screenplay", "[spoiler:hidden]", "  "],
    ["prose", "[spoiler:hidden]", "  "],
    ["screenplay", "[spoiler:hidden]", "- Rain.\n\n  "],
    ["screenplay", "[spoiler:hidden]", "> "],
    ["prose", "[spoiler:hidden]", "SAM\nHi.\n"],
    ["prose", "[spoiler:hidden]", "SAM\nHi.\n!"],
    ["screenplay", "[spoiler:hidden]", "!"],
  ] as const)("in %s, a passage behind %s stays hidden", (format, tag, before: string = "") => {
    // What stands before the passage, be it spaces, a list item, a speech or a forcing sign, must
    // not leave its quote sign where it no longer hides anything.
    const changed = bodyInFormat(`Dark.\n\n${before}> ${tag} Odo did it.\n`, format);
    expect(changed).toContain("Odo did it.");
    expect(stripSpoilerBlocks(changed, "public")).not.toContain("Odo");
  });
});

test("the cast counts a speaker under one name, however the cue is written", () => {
  const text =
    "BO\nHi\n\nODO PELL (V.O.)\nOne\n(beat)\nTwo\nThree\n\n@[[odo-pell]] ^\nFour\n\n@(nobody)\nLost\n\nAL\nHi";
  // ODO PELL has One, Two and Three, then Four from the cue written as a link, which makes 4 lines
  // in 2 speeches; "(beat)" is not counted. A cue with nothing but parentheses names nobody. AL
  // comes before BO on equal counts, though BO speaks first.
  expect(scriptCast(text)).toEqual([
    { name: "ODO PELL", speeches: 2, lines: 4 },
    { name: "AL", speeches: 1, lines: 1 },
    { name: "BO", speeches: 1, lines: 1 },
  ]);
  expect(nameFromSpeakerKey("MARY-ÉLISE O'NEIL'S DOG")).toBe("Mary-Élise O'Neil's Dog");
});
