// @vitest-environment happy-dom
import { expect, test } from "vitest";

import { pastedHtml } from "./pasted-html.ts";

/**
 * An item as Word writes it: a paragraph that names its level in the style, with the sign in a
 * span of its own, which must not end up among the words.
 */
const item = (level: number, sign: string, words: string) =>
  `<p class=MsoListParagraph style='text-indent:-18.0pt;mso-list:l0 level${level} lfo1'><!--[if !supportLists]--><span style='mso-list:Ignore'>${sign}<span>&nbsp;&nbsp; </span></span><!--[endif]-->${words}</p>`;

test("lists from Word are lists again, with those inside them", () => {
  // The step from "·" to "3." changes the kind of list, so a new one opens and starts at 3. The
  // sign "a)" counts as a number too, but does not parse as one, so that list starts at 1.
  const html = [
    "<p>Before</p>",
    item(1, "·", "one"),
    item(2, "o", "<b>inner</b>"),
    item(1, "·", "two"),
    item(1, "3.", "third"),
    "<p>Between</p>",
    item(1, "a)", "first"),
  ].join("");
  expect(pastedHtml(html).replaceAll(/<!--.*?-->/g, "")).toBe(
    '<p>Before</p><ul><li>one<ul><li><b>inner</b></li></ul></li><li>two</li></ul><ol start="3"><li>third</li></ol><p>Between</p><ol start="1"><li>first</li></ol>',
  );
});

test("what other programs write is taken as it comes", () => {
  // Only levels 1 to 9 are read; any other counts as 1.
  expect(pastedHtml(item(0, "·", "one"))).toContain("one</li></ul>");
  // Tags that never close must not make the patterns search on and on. None of the steps finds
  // anything to do here, so the text comes back without having been parsed, which would have
  // changed it.
  const unfinished = "<h1 ".repeat(100_000);
  expect(pastedHtml(unfinished)).toBe(unfinished);
});

test("words that a word processor hides stay hidden, and none are lost", () => {
  const hidden = (words: string) => `<span style='display:none;mso-hide:all'>${words}</span>`;
  // The class is hidden by a rule that spans several lines, the others by their own style. The
  // page number is hidden on screens only and is dropped, not kept as a secret.
  const html = [
    "<html><head><style>span.Secret\n\t{mso-style-name:Secret;\n\tdisplay:none;}</style></head><body>",
    `<p>She ${hidden("never ")}${hidden("<b>truly</b>")}smiled.${hidden("A lie.")}</p>`,
    `<h1 style="display: none">The end</h1>`,
    item(1, "·", `one${hidden("!")}`),
    item(1, "·", "two"),
    `<p><span class="Secret">He did it.</span></p>`,
    `<p><a>Tides<span style='display:none;mso-hide:screen'>. 7</span></a></p>`,
    "</body></html>",
  ].join("");
  const passage = (words: string) => `<blockquote><p>[spoiler:hidden] ${words}</p></blockquote>`;
  // "never " and "truly" stood side by side and get no space between them, while "A lie." came
  // after "smiled." and gets one. The "!" of the first item lands below the whole list, and the
  // paragraph that held only hidden words is gone.
  expect(pastedHtml(html).replaceAll(/<!--.*?-->/g, "")).toBe(
    [
      `<p>She smiled.</p>${passage("never <b>truly</b> A lie.")}`,
      passage("The end"),
      `<ul><li>one</li><li>two</li></ul>${passage("!")}`,
      passage("He did it."),
      "<p><a>Tides</a></p>",
    ].join(""),
  );
});

test("a heading is not bold on top of it, and emphasis stays", () => {
  // The heading loses its whole style attribute, colour included; the paragraph keeps its own.
  const page = `<h2 id="a" style="color: rgb(0, 0, 0); font-weight: 700;">Tides</h2><p style="font-weight: 400"><b>Low</b></p>`;
  expect(pastedHtml(page)).toBe(`<h2 id="a">Tides</h2><p style="font-weight: 400"><b>Low</b></p>`);
  // As LibreOffice has it.
  const sheet = (look: string) =>
    `<style>\n\th1.western ${look}\n\tb { font-weight: bold }</style><h1>Tides</h1>`;
  // Only the rule for the heading is emptied. The one for b stays, as it stands for real emphasis.
  expect(pastedHtml(sheet("{ font-weight: bold }"))).toBe(sheet("{}"));
});

test("a line of stars is a scene break, and a sum is not", () => {
  // Hard spaces and tags between the stars must not hide the break.
  const stars = '<p class="MsoNormal" align="center"><span>*&nbsp;* *</span></p>';
  // A line is a break only when it holds nothing but three or more of the same sign, which the
  // digits of the sum rule out.
  expect(pastedHtml(`<p>Dawn.</p>${stars}<p>2 * 3 * 4</p><div>---</div>`)).toBe(
    "<p>Dawn.</p><hr><p>2 * 3 * 4</p><hr>",
  );
});

test("a table keeps its links, the lines of a cell apart, and its pictures", () => {
  // The link's own bar has to be escaped in the table, or it would end the cell.
  const link = '<span data-wiki-link="true" data-slug="hesper" data-display="her">her</span>';
  const page = `<table><tr><td>Who</td><td>What</td></tr><tr><td>${link}</td><td><p>a key</p><p>a rope<br>a lamp<img></p></td></tr></table>`;
  const { textContent, lastElementChild } = new DOMParser().parseFromString(
    pastedHtml(page),
    "text/html",
  ).body;
  expect(textContent).toBe("| Who | What |\n| --- | --- |\n| [[hesper\\|her]] | a key a rope a lamp |");
  // Its picture stands below.
  expect(lastElementChild?.localName).toBe("img");
});

test("footnotes are footnotes, and other links into the page are words", () => {
  // The links _ftn1 and _ftnref1 lead to each other and so make a footnote. Nothing answers to
  // _Toc1, so that link leaves just its word.
  const word = [
    `<p>Salt water<a style='mso-footnote-id:ftn1' href="#_ftn1" name="_ftnref1" title=""><span><![if !supportFootnotes]><span>[1]</span><![endif]></span></a>, see <a href="#_Toc1">above</a>.</p>`,
    `<div style='mso-element:footnote-list'><![if !supportFootnotes]><br clear=all><hr size=1><![endif]>`,
    `<div style='mso-element:footnote' id=ftn1><p><a href="#_ftnref1" name="_ftn1"><span>[1]</span></a> From the bay.</p><p>Or not.</p></div></div>`,
  ].join("");
  // The text around has used 4, so this note is 5. Comments and div tags are stripped to keep the
  // expected text short.
  const shown = pastedHtml(word, "Old[^4]").replaceAll(/<!--.*?-->|<\/?div[^>]*>/g, "");
  // The second space after the colon is the one that the note began with. The rule above the notes
  // is gone, and the second paragraph has joined the first.
  expect(shown).toBe("<p>Salt water[^5], see above.</p><p>[^5]:  From the bay.<br>Or not.</p>");
  // Here the note's link stands directly before its words, and with no text around the numbers
  // begin at 1.
  const office = `<p>Salt<a class="sdfootnoteanc" name="sdfootnote1anc" href="#sdfootnote1sym"><sup>1</sup></a></p><div id="sdfootnote1"><p><a name="sdfootnote1sym" href="#sdfootnote1anc">1</a>Ibid.</p></div>`;
  expect(pastedHtml(office)).toBe('<p>Salt[^1]</p><div id="sdfootnote1"><p>[^1]: Ibid.</p></div>');
});
