/*
 * A script and a small book go through the export functions, and outside readers take the results
 * apart: XPath queries for the Final Draft XML, fountain-js for Fountain, unzip and mammoth for
 * Word. The two script tests share SCRIPT and nameOf, so a change to either moves the expectations
 * of both. Where the outside readers are lacking, the Final Draft and Word tests are skipped and
 * the Fountain one still runs.
 */
import { writeFile } from "node:fs/promises";
import { join } from "node:path";

import { Fountain } from "fountain-js";
import mammoth from "mammoth";
import { expect, test } from "vitest";

import { wordDocumentBytes } from "../ui/documents/manuscript/word-document.ts";
import { scriptFinalDraftXml } from "../ui/documents/screenplay/final-draft.ts";
import { scriptFountainText } from "../ui/documents/screenplay/script-export.ts";
import { LACKS_READERS, readWith, xpathIn } from "./outside-readers.ts";
import { worldOnDisk } from "./world-on-disk.ts";

/**
 * XML 1.0 allows neither U+000B nor U+0001, so the export has to turn the first into a space and
 * drop the second. The lower-case headings and the fade are there to come out in capitals.
 */
const SCRIPT = `Author: [[odo]]
Contact: Chalk & Sons
    <by the stair>

int. bell house - night

[[odo]] counts\u000Bthe <bells>\u0001.

@[[odo]] (V.O.)
(low)
Eight.
 (beat)

HESPER ^
Nine.

.the flats

> THE END <

> fade out
`;
const nameOf = () => "Odo Pell";

test.skipIf(LACKS_READERS)("a Final Draft file is well-formed and has every element", () => {
  const xml = scriptFinalDraftXml(SCRIPT, { title: "Low Water", nameOf, titlePage: true, pageSize: "a4" });
  const texts = (path: string) => xpathIn(xml, `${path}/Text/text()`).split("\n");
  expect(texts('//Paragraph[@Type="Scene Heading"]')).toEqual(["INT. BELL HOUSE - NIGHT", "THE FLATS"]);
  // Starting from the root leaves out the title page and whatever is nested in a dual dialogue. A
  // centred line counts as action here.
  expect(texts('/FinalDraft/Content/Paragraph[@Type="Action"]')).toEqual([
    "Odo Pell counts the &lt;bells&gt;.",
    "THE END",
  ]);
  expect(texts("//DualDialogue/Paragraph")).toEqual([
    "ODO PELL (V.O.)",
    "(low)",
    "Eight.",
    "(beat)",
    "HESPER",
    "Nine.",
  ]);
  expect(texts('//Paragraph[@Type="Parenthetical"]')).toEqual(["(low)", "(beat)"]);
  expect(texts('//Paragraph[@Alignment="Center"]')).toEqual([
    "THE END",
    "Low Water",
    "Written by",
    "Odo Pell",
  ]);
  expect(texts('//TitlePage//Paragraph[@Alignment="Left"]')).toEqual([
    "Chalk &amp; Sons",
    "&lt;by the stair&gt;",
  ]);
});

test("another reader finds the same scenes and cues in a Fountain file", () => {
  const { title, tokens } = new Fountain().parse(scriptFountainText(SCRIPT, "Low Water", nameOf), true);
  const texts = (type: string) => tokens.filter((token) => token.type === type).map(({ text }) => text);
  expect(title).toBe("Low Water");
  expect(texts("scene_heading")).toEqual(["INT. BELL HOUSE - NIGHT", "THE FLATS"]);
  expect(texts("character")).toEqual(["ODO PELL (V.O.)", "HESPER"]);
  expect(texts("dual_dialogue_begin")).toHaveLength(1);
  expect(texts("transition")).toEqual(["FADE OUT"]);
  expect(texts("action")[0]).toMatch(/^Odo Pell counts/);
});

test.skipIf(LACKS_READERS)("a Word document is well-formed and reads as the text did", async () => {
  const markdown =
    "## Low\u000Bwater\u0001\n\nA **bold *deep*** \\* `a<b` &amp; [gate](x)\nline\n\n> Said.\n\n1. one\n\n---\n\n1. again\n\n- dot\n\n  > Aye.\n\n  ```\n  x = 1\n  ```\n- dash\n\n[Guard]: Halt![^n]\n\n[^n]: Ibid.[^o]\n[^m]: Loose.\n[^o]: Op. cit.\n\n<div>\nThe end\n</div>\n\n| head |\n|-|\n| cell |\n";
  const chapters = [
    { title: "Chalk", markdown },
    { title: "Ж & <b>", markdown: "Last." },
  ];
  const bytes = await wordDocumentBytes(
    { title: "The Sea", byline: "Nell", titlePage: true, chapters },
    "letter",
  );
  await using home = await worldOnDisk({});
  const path = join(home.folder, "sea.docx");
  await writeFile(path, bytes);

  const xml = readWith("unzip", ["-p", path, "word/document.xml"]);
  expect(xpathIn(xml, 'count(//*[local-name()="ind"][@*[local-name()="left"]="720"])')).toBe("1");
  // Each list has a numbering of its own, and so counts from one.
  expect(new Set(xpathIn(xml, '//*[local-name()="numId"]/@*').split("\n")).size).toBe(3);
  // Mammoth has to be told what to make of the Chapter Title style; "fresh" starts a new heading
  // for each such paragraph.
  const { value } = await mammoth.convertToHtml(
    { path },
    { styleMap: ["p[style-name='Chapter Title'] => h1:fresh"] },
  );
  // Links and the ids of list items are stripped first, as only the text and its structure are
  // compared. Ibid. is a real footnote. Op. cit. is cited only from inside that note, and so
  // stands as a paragraph numbered 2 at the end of the chapter. Loose., cited nowhere, follows
  // without a number.
  expect(value.replace(/<\/?a\b[^>]*>|(?<=<li) id="[^"]*"/g, "")).toBe(
    "<p>The Sea</p><p>Nell</p><h1>Chalk</h1><h2>Low water</h2>" +
      "<p>A <strong>bold <em>deep</em></strong> * a&lt;b &amp; gate<br />line</p><p>Said.</p>" +
      "<ol><li>one</li></ol><p>* * *</p><ol><li>again</li></ol><ul><li>dot</li></ul><p>Aye.</p><p>x = 1</p><ul><li>dash</li></ul>" +
      "<p>[Guard]: Halt!<sup>[1]</sup></p><p>The end</p><p><strong>head</strong></p><p>cell</p><p><sup>2 </sup>Op. cit.</p><p>Loose.</p>" +
      "<h1>Ж &amp; &lt;b&gt;</h1><p>Last.</p><ol><li><p>Ibid.<sup>2</sup> ↑</p></li></ol>",
  );
});
