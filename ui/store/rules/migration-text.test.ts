/*
 * Pins down the text handling of an import: writing and reading tokens, splitting off front
 * matter, rewriting links, collecting tags and parting file names. Many inputs only resemble what
 * is looked for, and those must come through unchanged or be left out. One test guards running
 * time rather than a result.
 */
import { expect, test } from "vitest";

import {
  collectTags,
  extensionOf,
  migrationAssetToken,
  migrationItemToken,
  migrationNameToken,
  parseMigrationTokens,
  replaceMigrationTokens,
  rewriteLinks,
  splitFrontMatter,
  stripExtension,
} from "./migration-text.ts";

// Brackets and bars become spaces and runs of spaces shrink to one, so no name or display can end
// its token early. A display that is blank, or equal to the cleaned name, is left out with its
// bar.
test.each([
  [migrationItemToken(12, "the [Old] | Keep"), "[[mig:12|the Old Keep]]"],
  [migrationAssetToken(3, " "), "[[mig-asset:3]]"],
  [migrationNameToken("Old [Fort] | Keep", "Old Fort Keep"), "[[mig-name:Old Fort Keep]]"],
  [migrationNameToken("Keep", "home"), "[[mig-name:Keep|home]]"],
])("writes %s", (token, text) => {
  expect(token).toBe(text);
});

test("reads the tokens of a text and leaves what only looks like one", () => {
  // An index must be digits only, which rules out "x" and "-1"; "mighty" lacks the colon. The
  // blank display of the asset is read as none.
  const text = "[[mig:12|the Old Keep]] [[mig:x]] [[mig:-1]] [[mig-asset:3| ]] [[mig-name:Keep]] [[mighty]]";
  expect(parseMigrationTokens(text)).toEqual([
    { kind: "item", index: 12, display: "the Old Keep" },
    { kind: "asset", index: 3 },
    { kind: "name", name: "Keep" },
  ]);
  expect(replaceMigrationTokens(text, ({ kind }) => kind)).toBe(
    "item [[mig:x]] [[mig:-1]] asset name [[mighty]]",
  );
});

// A null `yaml` means no front matter. That includes two fences with nothing between them, and a
// line of four hyphens, which closes nothing.
test.each([
  ["\uFEFF---\nname: Keep\n---\nBody", "name: Keep", "Body"],
  ["--- \r\nname: Keep\r\nrank: 2\r\n---\r\nBody\r\n", "name: Keep\r\nrank: 2", "Body\r\n"],
  ["---\nname: Keep\n---", "name: Keep", ""],
  ["---\n---\nBody\n---\n", null, "---\n---\nBody\n---\n"],
  ["---\nname: Keep\n----\n", null, "---\nname: Keep\n----\n"],
  ["Text\n---\na\n---\n", null, "Text\n---\na\n---\n"],
])("splits %j", (text, yaml, body) => {
  expect(splitFrontMatter(text)).toEqual({ yaml, body });
});

test("offers links in prose only", () => {
  const text = [
    "See [[Keep|the keep]] and ![[map.png]], but `[[code]]`.",
    "````",
    "[[code]]",
    "```",
    "[[code]]",
    "````",
    '[a](<old keep.md>) ![b](notes/Old%20Keep.md "Title") [c](ftp:x) [d](#section)\r',
  ].join("\n");
  const offered: unknown[] = [];
  const rewritten = rewriteLinks(text, {
    wiki(link) {
      offered.push(link);
      // Null leaves the link as written, which is why "Keep" stays in the expected text.
      return link.embed ? "PICTURE" : null;
    },
    markdown(link) {
      offered.push(link);
      return "LINK";
    },
  });
  expect(offered).toEqual([
    { target: "Keep", display: "the keep", embed: false },
    { target: "map.png", embed: true },
    { destination: "old keep.md", text: "a", embed: false },
    { destination: "notes/Old%20Keep.md", text: "b", embed: true },
  ]);
  expect(rewritten).toBe(
    text
      .replace("![[map.png]]", "PICTURE")
      .replace("[a](<old keep.md>)", "LINK")
      .replace('![b](notes/Old%20Keep.md "Title")', "LINK"),
  );
});

test.each(["[", "`", "![]("])(
  "a long row of %j is read at once",
  (mark) => {
    // About 200,000 characters for each mark: "![](" is repeated 50,000 times. The rewriters
    // answer an empty text, so any link found would change the result.
    const text = `x${mark.repeat(200_000 / mark.length)}`;
    expect(rewriteLinks(text, { wiki: () => "", markdown: () => "" })).toBe(text);
  },
  // It took minutes when each was compared with all that follow.
  10_000,
);

test("collects tags outside code", () => {
  // "123" is left out for having digits only, and "a#b" because a letter stands before the mark.
  const text = "#1st and #123, a#b (#lore/cities `#code`\n```\n#code\n~~~\n#höhle,#höhle";
  expect(collectTags(text)).toEqual(["1st", "lore/cities", "höhle", "höhle"]);
});

// A dot in first place starts no extension; otherwise the last dot divides the name.
test.each([
  [".hidden", ".hidden", ""],
  ["Map.old.PNG", "Map.old", ".png"],
  ["plain", "plain", ""],
])("%s is %s with the extension %j", (fileName, stem, extension) => {
  expect([stripExtension(fileName), extensionOf(fileName)]).toEqual([stem, extension]);
});
