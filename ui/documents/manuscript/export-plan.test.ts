/*
 * Checks what an export keeps back, says about it and prints. Most tests go through one helper,
 * which plans the export of a small world of entries, builds the manuscript from that plan and
 * turns it into Markdown, so text, refusal and list of omissions come from the same run. The
 * picture test stops at the resolved links, and the footnote test starts from a finished
 * manuscript.
 */
import { expect, test } from "vitest";

import type { SpoilerThreshold } from "../../store/rules/spoilers.ts";
import { rowOf } from "../testing.ts";
import { planExport } from "./export-plan.ts";
import { buildManuscript, manuscriptMarkdown, resolveExportLinks } from "./manuscript.ts";

/**
 * The body mixes line endings, a comment, a paragraph that is just a picture, and links with and
 * without words of their own. Nothing here is called lost_bell, so that link stands for a missing
 * entry.
 */
const first = rowOf(
  "first",
  { name: "Chalk", part_of: "[[book]]", chapter_order: 1 },
  "[[odo]]\n\n[[odo]], [[odo|he]], [[lost_bell]] and [[the-aunt]].\r\n\r\n\r\n[[map]]\n\nSee [[map]].<!-- mend this -->\n\n> [spoiler:teased] A hint.\n\n> [spoiler:hidden] Odo did it.\n",
);
/**
 * Two rows share the id odo, and the expected texts hold that a link to it gives the character's
 * name although the picture comes first. The scene is part of the second chapter, not of the book
 * itself.
 */
const entries = [
  rowOf("book", { name: "The Sea" }, "> [audience:dm] Odo did it."),
  first,
  rowOf("second", { name: "The Confession", part_of: "[[book]]", chapter_order: 2, spoiler_level: "hidden" }),
  rowOf(
    "scene",
    { name: "A Scene", part_of: "[[second]]", format: "screenplay" },
    "ODO\nI did it.\n\n<!-- Why? -->",
  ),
  rowOf("odo", { type: "asset", name: "his portrait", file_path: "images/odo.png" }),
  rowOf("odo", { type: "character", name: "Odo Pell" }),
  rowOf("the-aunt", { type: "character", name: "The Drowned Queen", spoiler_level: "hidden" }),
  rowOf("map", { type: "asset", name: "the map", file_path: "images/map.png" }),
];

function exported(
  scope: "document" | "book",
  threshold: SpoilerThreshold,
  document = first,
  world = entries,
) {
  // The manuscript is built from the plan's cleared rows, not from the ones passed in. The spaces
  // around the byline must be gone in the result.
  const plan = planExport({ document, entries: world }, scope, threshold);
  const manuscript = buildManuscript(plan.document, plan.book, plan.chapters, {
    ...plan,
    scope,
    byline: " Nell ",
    titlePage: scope === "book",
  });
  return { ...plan, text: manuscriptMarkdown(manuscript) };
}

test("a book holds nothing above the chosen level, and says what it left out", () => {
  const { text, leftOut } = exported("book", "teased");
  expect(text).toBe(
    "# The Sea\n\nNell\n\n# Chalk\n\nOdo Pell\n\nOdo Pell, he, lost bell and Hidden entry.\n\nSee the map.\n\nA hint.\n",
  );
  // The second chapter is hidden and takes its scene with it, which makes two. Links are counted
  // by entry, and one with words of its own, as in [[odo|he]], is not counted.
  expect(leftOut).toEqual([
    "2 chapters are left out.",
    "Hidden passages are left out.",
    "Pictures are left out.",
    "Links to 1 hidden entry read “Hidden entry”.",
    "Links to 1 missing entry print the file name in place of the name.",
  ]);
});

test("a copy that a cloud drive left of a chapter is not printed, and is named", () => {
  const copy = rowOf("first (1)", { ...first.entry, id: "first (1)" }, first.body);
  const { text, leftOut } = exported("book", "teased", first, [...entries, copy]);
  expect(text.match(/^# Chalk$/gm)).toHaveLength(1);
  expect(leftOut[0]).toBe("1 copy of a chapter is left out (first (1)).");
});

// The Confession has an empty body, so its heading is followed at once by that of its scene.
test("with everything asked for, the chapters of a part follow it and hidden passages read as prose", () => {
  expect(exported("book", "all").text).toContain(
    "The Drowned Queen.\n\nSee the map.\n\nA hint.\n\nOdo did it.\n\n# The Confession\n\n# A Scene\n\nODO: I did it.\n",
  );
});

test("one document has no heading of its own, and is refused when it is hidden itself", () => {
  expect(exported("document", "public")).toMatchObject({
    isRefused: false,
    text: expect.stringMatching(/^Odo Pell/) as unknown,
  });
  expect(exported("document", "revealed", entries[2]).isRefused).toBe(true);
});

test("pictures that nobody has named leave no file's name in the story, also beside words", () => {
  const words =
    "[[img-4212]]\n\n[[img-4211]]Then the light went out. See [[img-4211|the wreck]] and [[map]].";
  const photo = (id: string, name: string, filename: string, file_path: string) =>
    rowOf(id, { type: "asset", name, filename, file_path });
  const photos = [
    photo("img-4211", "IMG 4211", "IMG_4211.jpeg", "images/assets/IMG_4211-2.jpeg"),
    photo("img-4212", "IMG 4212", "IMG_4212.HEIC", "attachments/assets/IMG_4212.HEIC"),
  ];
  const source = { document: rowOf("night", {}, words), entries: [...entries, ...photos] };
  const { document, nameOf, isPicture, leftOut } = planExport(source, "document", "public");
  expect(resolveExportLinks(document.body, nameOf, isPicture)).toBe(
    "Then the light went out. See the wreck and the map.",
  );
  // A picture without a usable name counts neither as hidden nor as missing.
  expect(leftOut).toEqual(["Pictures are left out."]);
});

test.each(["!> [spoiler:hidden] Odo did it.", "!> [audience:dm] Odo did it.", "> [audience:dm] Odo did it."])(
  "of a screenplay, %j stays behind",
  (line) => {
    const script = rowOf("script", { format: "screenplay" }, `Dark.\n\n${line}\n`);
    // The body is compared before the Markdown step, which would trim the blank line at its end.
    expect(exported("document", "public", script).document.body).toBe("Dark.\n\n");
  },
);

test("each chapter of a book keeps its own footnotes", () => {
  const chapter = (markdown: string) => ({ title: "", markdown });
  const chapters = ["Salt[^1].\n\n[^1]: Of the bay.", "Iron[^1], `[^1]`.\n\n[^1]: Of the hills."].map(
    chapter,
  );
  // The second chapter's label becomes 1-2 in both mark and note, while the same signs inside code
  // stay as they are.
  expect(manuscriptMarkdown({ title: "The Sea", byline: "", titlePage: false, chapters })).toContain(
    "Salt[^1].\n\n[^1]: Of the bay.\n\n# \n\nIron[^1-2], `[^1]`.\n\n[^1-2]: Of the hills.\n",
  );
});
