/*
 * Tests the search for unlinked names and the linking of them against four fixed entries. The
 * search runs as a generator, which doAtOnce drives to its result. The cases cover plain prose, a
 * tally kept over several texts, the masking of a screenplay, and the exact body after linking.
 */
import { expect, test } from "vitest";

import { doAtOnce } from "../../store/in-steps.ts";
import { rowOf } from "../testing.ts";
import { NameTally, notEntriesYetCandidates, searchedText, withNameLinked } from "./name-candidates.ts";

const marl = rowOf("iven-marl", { type: "character", name: "Iven Marl", aliases: ["Iven"] });
const wall = rowOf("the-long-wall", { type: "place", name: "The Long Wall" });
/**
 * Has a straight apostrophe where the text below has a curly one, so a match needs both brought to
 * one form.
 */
const thuzz = rowOf("kel-thuzz", { type: "character", name: "Kel'Thuzz" });
/**
 * Shares its names with the character and alone has the alias "Odo". That "Odo" is offered without
 * " link" shows that assets are passed over.
 */
const portrait = rowOf("iven-portrait", { type: "asset", name: "Iven Marl", aliases: ["Iven", "Odo"] });
const entries = [marl, wall, thuzz, portrait];
const offered = (text: string, tally?: NameTally) =>
  doAtOnce(notEntriesYetCandidates(text, entries, tally)).map(
    ({ text: name, count, match }) => `${name} ${count}${match ? " link" : ""}`,
  );

// In the first row "poor" also occurs in small letters, so "Poor Odo" counts as "Odo" and makes 2
// with the later one. In the last row "Mm" and "Ll" are too short, and of the 13 names left the
// limit of 12 cuts "Yyy".
test.each([
  ["Poor Odo was poor. He saw Odo and Iven.", ["Odo 2", "Iven 1 link"]],
  ["They went along the Long Wall. The Long Wall was wet.", ["Long Wall 2 link"]],
  ["We saw Kel’Thuzz.", ["Kel’Thuzz 1 link"]],
  ["There Old [[mara]] met Odo.", ["Odo 1"]],
  ["[[mara-vey|Mara Vey]] came. Then Mara left.", []],
  ['Mind the wall. "Listen," he said.\n\n> Ice!\n\n> [spoiler:hidden] Fog.\n\nOdo sat. Odo ate.', ["Odo 2"]],
  ["Rain fell, and more rain. I'm sure. Don't go.", []],
  ["# Chalk Office\n\nIn [[merrow]] and Merrow, `Code` and\n\n```\nBlock\n\nMore\n```", []],
  [
    "Mm, Ll, Kkk, Jjj, Iii, Hhh, Ggg, Fff, Eee, Ddd, Ccc, Bbb, Aaa, Zzz, Yyy, Zzz",
    ["Zzz 2", ..."ABCDEFGHIJK".split("").map((letter) => `${letter}${letter.toLowerCase().repeat(2)} 1`)],
  ],
])("%j offers %j", (text, names) => expect(offered(text)).toEqual(names));

test("a tally that follows the edits says what a fresh one says", () => {
  const tally = new NameTally();
  for (const text of [
    "Odo came.\n\nRain fell.",
    "Odo came.\n\nIn the rain, Odo.\n\nRain fell.",
    "Odo came.\n\nOdo came.\n\nRain fell.",
    "Odo came.\n\n",
    "",
  ]) {
    // Somebody typed on before all of it was read.
    tally.follow(`Odo.\n\n${text}`).next();
    // The pass begun above was dropped after one step, so the tally clears itself before counting
    // this text. The right side counts with a new tally.
    expect(offered(text, tally)).toEqual(offered(text));
  }
});

// The title, heading, transition and cue are masked. In the dialogue the small "ask" marks the
// first "Ask" as a common word, which leaves "Odo".
test("a screenplay is searched in its action and dialogue only", () => {
  expect(
    offered(
      searchedText("Title: Low Water\r\n\r\nINT. HALL\r\n\r\nFADE IN:\r\n\r\nSAM\r\nAsk Odo, ask.", true),
    ),
  ).toEqual(["Odo 1"]);
});

test("linking takes the places that were counted, and the text reads as before", () => {
  // Just two places count: after "Poor" and before "'s hat". "Iven Marl" is a longer name with an
  // entry of its own, and the rest is heading, link, code or another word.
  const body =
    "# Iven\n\nPoor Iven, poor Iven Marl, [[iven-marl|Iven]], `Iven`, [Iven](x), Ivenson.\n\nIven's hat.";
  expect(withNameLinked(body, false, "Iven", marl, entries)).toBe(
    "# Iven\n\nPoor [[iven-marl|Iven]], poor Iven Marl, [[iven-marl|Iven]], `Iven`, [Iven](x), Ivenson.\n\n[[iven-marl|Iven]]'s hat.",
  );
});
