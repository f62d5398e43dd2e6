import { expect, test } from "vitest";

import { stripSpoilerBlocks } from "../../../common/spoilers.ts";
import { randomNumbers } from "../../documents/screenplay/script-testing.ts";
import { joinTexts } from "./joined-texts.ts";

const SPY = "> [spoiler:hidden] The miller is a spy.";

test.each([
  [
    "a sentence stays hidden whose passage was taken out",
    `He mills.\n\n${SPY}\n`,
    "He mills.\n",
    `He mills.\n\n${SPY} His wife knows it.\n`,
    "He mills.\n\n> [spoiler:hidden] His wife knows it.\n",
  ],
  [
    "both write in one hidden passage",
    `${SPY}\n`,
    `${SPY} He is old.\n`,
    `${SPY} His wife knows it.\n`,
    "> [spoiler:hidden] The miller is a spy. He is old. His wife knows it.\n",
  ],
  [
    "what one hides stays so, with the other's correction",
    "The miller is a spy of the king.\n",
    "> [spoiler:hidden] The miller is a spy of the king.\n",
    "The miller is a spy of the queen.\n",
    "> [spoiler:hidden] The miller is a spy of the queen.\n",
  ],
  [
    "what one hides stays so, with all that the other has written into it",
    "He mills.\n\nThe mill is old.\n",
    "He mills.\n\n> [spoiler:hidden] The mill is old.\n",
    "He mills.\n\nThe mill is old because the king burned it. It leaks.\n",
    "He mills.\n\n> [spoiler:hidden] The mill is old because the king burned it. It leaks.\n",
  ],
  [
    "both hide a paragraph, and one writes on in it",
    "He mills.\n\nThe mill is old.\n",
    "He mills.\n\n> [spoiler:hidden] The mill is old.\n",
    "He mills.\n\n> [spoiler:hidden] The mill is old. It leaks.\n",
    "He mills.\n\n> [spoiler:hidden] The mill is old. It leaks.\n",
  ],
  [
    "a new paragraph above one that is deleted, with the same first word",
    "A ford.\n\nThe mill stands.\n",
    "A ford.\n\nThe miller came.\n\nThe mill stands.\n",
    "A ford.\n",
    "A ford.\n\nThe miller came.\n",
  ],
  [
    "new sentences that share some words",
    "The gulls nest on the wall. The old lamps are lit by young widows.\n",
    "The gulls nest on the old lamps.\n",
    "The gulls nest on the wall. The old lamps on the wall are lit by young widows.\n",
    "The gulls nest on the old lamps. The old lamps on the wall are lit by young widows.\n",
  ],
  [
    "what was taken already stands once, wherever it is by now",
    "She sails.\n\nThe end.\n",
    "She sails.\n\nThe end. She often sings at sea.\n",
    "She sails. She often sings at sea. She rows.\n\nThe end.\n",
    "She sails. She often sings at sea. She rows.\n\nThe end.\n",
  ],
  [
    "two corrections of one sentence",
    "The old ferry leaves at dawn from the north quay.\n",
    "The old ferry leaves at noon from the north quay.\n",
    "The new ferry leaves at dawn from the north quay.\n",
    "The new ferry leaves at noon from the north quay.\n",
  ],
  [
    "a list and a table grow on both sides",
    "- One\n- Two\n\n| A |\n| - |\n",
    "- One\n- Two\n- Three\n\n| A |\n| - |\n| b |\n",
    "- One\n- Two\n\nA line.\n\n| A |\n| - |\n| c |\n",
    "- One\n- Two\n- Three\n\nA line.\n\n| A |\n| - |\n| b |\n| c |\n",
  ],
  [
    "line ends are those of the file",
    "One.\n",
    "One.\r\n\r\nTwo.\r\n",
    "Zero. One.\n",
    "Zero. One.\r\n\r\nTwo.\r\n",
  ],
  ["both begin an empty text", "", "One.\n", "Two.\n", "One.\n\nTwo.\n"],
])("joins: %s", (_what, base, mine, theirs, joined) => {
  expect(joinTexts(base, mine, theirs)).toBe(joined);
});

test("every sentence stands once that is new or was left by both, and none is opened", () => {
  for (let seed = 1; seed <= 300; seed += 1) {
    const random = randomNumbers(seed * 7919);
    let written = 0;
    const sentence = () => `The gulls n${(written += 1)} nest m${written} on the k${written}.`;
    const paragraph = () => (random(3) === 0 ? `> [spoiler:hidden] ${sentence()}` : sentence());
    const base = Array.from({ length: random(6) }, () => `${paragraph()} ${sentence()}`);
    const edited = () => {
      const text = [...base];
      for (let change = random(3); change >= 0; change -= 1) {
        const place = random(text.length + 1);
        const kind = random(4);
        if (kind === 0 || place === text.length) text.splice(place, 0, paragraph());
        else if (kind === 1) text[place] += ` ${sentence()}`;
        else if (kind === 2) text.splice(place, 1);
        else text.splice(random(text.length), 0, ...text.splice(place, 1));
      }
      return text.join("\n\n");
    };
    const [before, mine, theirs] = [base.join("\n\n"), edited(), edited()];
    const joined = joinTexts(before, mine, theirs);
    const sentencesIn = (text: string) => text.match(/The [^.]*\./g) ?? [];
    const isKept = (one: string) =>
      before.includes(one) ? mine.includes(one) && theirs.includes(one) : true;
    const expected = new Set([...sentencesIn(mine), ...sentencesIn(theirs)].filter(isKept));
    const openIn = (text: string) => sentencesIn(stripSpoilerBlocks(text, "public"));
    const open = new Set([...openIn(mine), ...openIn(theirs)]);
    const story = JSON.stringify({ seed, before, mine, theirs, joined }, null, 1);
    expect(sentencesIn(joined).toSorted(), story).toEqual([...expected].toSorted());
    expect(
      openIn(joined).filter((one) => !open.has(one)),
      story,
    ).toEqual([]);
  }
});
