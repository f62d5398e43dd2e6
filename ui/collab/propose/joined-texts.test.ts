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
    "words stay away that were taken out of a hidden passage, though its mark still stands",
    "> [spoiler:hidden] The miller is a spy.\n",
    "> [spoiler:hidden]\n",
    "> [spoiler:hidden] The miller is a spy. His wife knows it.\n",
    "> [spoiler:hidden] His wife knows it.\n",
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
    "paragraphs are hidden together, with all that the other has written between them",
    "He mills.\n\nThe mill is old.\n\nThe king burned it in spring.\n\nIt rains.\n",
    "He mills.\n\n> [spoiler:hidden] The mill is old. It leaks.\n>\n> The king burned it in spring.\n\nIt rains.\n",
    "He grinds.\n\nThe mill is old.\n\nNobody saw it.\n\nThe king burned it in autumn.\n\nIt rains.\n",
    "He grinds.\n\n> [spoiler:hidden] The mill is old. It leaks.\n>\n> Nobody saw it.\n>\n> The king burned it in autumn.\n\nIt rains.\n",
  ],
  [
    "paragraphs are hidden together with one that was hidden before",
    "The mill is old.\n\n> [spoiler:hidden] The king burned it.\n\nIt rains.\n",
    "> [spoiler:hidden] The mill is old.\n>\n> > The king burned it.\n\nIt rains.\n",
    "The mill is old. It leaks.\n\n> [spoiler:hidden] The king burned it down.\n\nIt rains.\n",
    "> [spoiler:hidden] The mill is old. It leaks.\n>\n> > The king burned it down.\n\nIt rains.\n",
  ],
  [
    "a hidden paragraph is written anew above a short one that was written on",
    "It rains.\n\nThe king burned the mill.\n\nHe left.\n",
    "It rains.\n\n> [spoiler:hidden] The king burned the mill.\n\nHe left.\n",
    "It rains.\n\nHesper saw it. He paid her, and she left.\n\nHe left at dawn.\n",
    "It rains.\n\n> [spoiler:hidden] Hesper saw it. He paid her, and she left.\n\nHe left at dawn.\n",
  ],
  [
    "a hidden paragraph is parted, with a new one between its halves",
    "It rains.\n\nThe king burned the mill. Ada helped.\n\nHe left.\n",
    "It rains.\n\n> [spoiler:hidden] The king burned the mill. Ada helped.\n\nHe left.\n",
    "It rains.\n\nThe king burned the mill.\n\nNobody saw it.\n\nAda helped.\n\nHe left.\n",
    "It rains.\n\n> [spoiler:hidden] The king burned the mill.\n>\n> Nobody saw it.\n>\n> Ada helped.\n\nHe left.\n",
  ],
  [
    "a block of code is hidden, and the other writes on below",
    "```\nkey = 17\n```\n\nHe left early.\n",
    "> [spoiler:hidden]\n>\n> ```\n> key = 17\n> ```\n\nHe left early.\n",
    "```\nkey = 17\n```\n\nHe left early. It rained.\n",
    "> [spoiler:hidden]\n>\n> ```\n> key = 17\n> ```\n\nHe left early. It rained.\n",
  ],
  [
    "a short sentence below some that are hidden together with an earlier passage",
    "Ada polished a glass.\n\n> [spoiler:hidden] Nobody answered the old man.\n\nAda sighed.\n",
    "> [spoiler:hidden] Eda polished a glass.\n>\n> > Nobody answered the old man.\n\nEda sighed.\n",
    "Ada polished a glass.\n\n> [spoiler:hidden] Nobody answered the old man.\n\nAda never sighed.\n",
    "> [spoiler:hidden] Eda polished a glass.\n>\n> > Nobody answered the old man.\n\nEda never sighed.\n",
  ],
  [
    "a hidden paragraph is joined to the open one above",
    "It rains all night.\n\nThe king burned the mill.\n\nHe left.\n",
    "It rains all night.\n\n> [spoiler:hidden] The king burned the mill.\n\nHe left.\n",
    "It rains all night. The king burned the mill.\n\nHe left.\n",
    "> [spoiler:hidden] It rains all night. The king burned the mill.\n\nHe left.\n",
  ],
  [
    "one sentence of a paragraph is hidden, and the others stay open",
    "The mill is old. The king burned it. Nobody saw the fire.\n",
    "> [spoiler:hidden] The mill is old.\n\nThe king burned it. Nobody saw the fire.\n",
    "The mill is old. The king burned it. Nobody saw the big fire.\n",
    "> [spoiler:hidden] The mill is old.\n\nThe king burned it. Nobody saw the big fire.\n",
  ],
  [
    "one sentence of a paragraph is hidden, and its correction does not show it",
    "The mill is old. The king burned it in spring. It rains.\n",
    "The mill is old.\n\n> [spoiler:hidden] The king burned it in spring.\n\nIt rains.\n",
    "The mill is old. The king burned it in autumn. It rains.\n",
    "The mill is old.\n\n> [spoiler:hidden] The king burned it in spring.\n\nIt rains.\n",
  ],
  [
    "a paragraph is hidden that the other has moved and written on, and not the one in its place",
    "It rains.\n\nThe mill is old.\n\nThe end came soon.\n\nA dog barked all night.\n",
    "It rains.\n\n> [spoiler:hidden] The mill is old.\n\nThe end came soon.\n\nA dog barked all night.\n",
    "It rains.\n\nA dog barked all night.\n\nThe end came soon.\n\nThe mill is old. It leaks.\n",
    "It rains.\n\nA dog barked all night.\n\nThe end came soon.\n\n> [spoiler:hidden] The mill is old. It leaks.\n",
  ],
  [
    "what takes the place of a hidden paragraph is hidden, and what stands beside it is not",
    "He mills all day.\n\nThe mill is old.\n",
    "He mills all day.\n\n> [spoiler:hidden] The mill is old.\n",
    "He mills all night.\n\nA king burned it.\n",
    "He mills all night.\n\n> [spoiler:hidden] A king burned it.\n",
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
    "a new paragraph below a hidden one that was corrected stays open",
    "It rains.\n\nThe king sold the old key.\n\nThe end came soon.\n",
    "It rains.\n\n> [spoiler:hidden] The king sold the old key.\n\nThe end came soon.\n",
    "It rains.\n\nThe king gave the old key.\n\nThe gulls laughed all day.\n\nThe end came soon.\n",
    "It rains.\n\n> [spoiler:hidden] The king gave the old key.\n\nThe gulls laughed all day.\n\nThe end came soon.\n",
  ],
  [
    "the same new name on both sides",
    "## The Quay\n\nSalt.\n",
    "## The Docks\n\nSalt.\n",
    "## The Docks\n\nSalt. Tar.\n",
    "## The Docks\n\nSalt. Tar.\n",
  ],
  [
    "a new name, and more words in the same short sentence",
    "Marrec shrugged. He left.\n",
    "Marek shrugged. He left.\n",
    "Marrec shrugged and yawned. He left.\n",
    "Marek shrugged and yawned. He left.\n",
  ],
  [
    "a new name in a heading and below a new sentence, and more words in both",
    "## Marrec\n\nMarrec drank.\n",
    "## Marek\n\nThe fire cracked. Marek drank.\n",
    "## Marrec Tull\n\nMarrec drank his beer.\n",
    "## Marek Tull\n\nThe fire cracked. Marek drank his beer.\n",
  ],
  [
    "a new full name, and more words in the same short sentence",
    "Ada Pike sighed.\n",
    "Eda Holm sighed.\n",
    "Ada Pike sighed and coughed.\n",
    "Eda Holm sighed and coughed.\n",
  ],
  [
    "two corrections that would turn the meaning around",
    "The king is dead.\n",
    "The king is not dead.\n",
    "The king is alive.\n",
    "The king is alive.\n",
  ],
  [
    "a new name, and words in front of it",
    "He saw Marrec.\n",
    "He saw the tall old Marrec.\n",
    "He saw Marek.\n",
    "He saw the tall old Marek.\n",
  ],
  [
    "a new column, and a correction in one of its rows",
    "| Good | From |\n| --- | --- |\n| Rope | Harrow |\n",
    "| Good | From | Price |\n| --- | --- | --- |\n| Rope | Harrow | 2 |\n",
    "| Good | From |\n| --- | --- |\n| Rope | Odden |\n",
    "| Good | From | Price |\n| --- | --- | --- |\n| Rope | Odden | 2 |\n",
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
  [
    "both add a column",
    "| Good |\n| --- |\n| Rope |\n",
    "| Good | Price |\n| --- | --- |\n| Rope | 2 |\n",
    "| Good | From |\n| --- | --- |\n| Rope | Odden |\n",
    "| Good | Price |\n| --- | --- |\n| Rope | 2 |\n\n| Good | From |\n| --- | --- |\n| Rope | Odden |\n",
  ],
  [
    "both begin an empty text, and one hides something",
    "",
    `He mills.\n\n${SPY}\n`,
    "The mill is old.\n\nIt leaks.\n",
    `He mills.\n\n${SPY}\n\nThe mill is old.\n\nIt leaks.\n`,
  ],
  ["both begin an empty text", "", "One.\n", "Two.\n", "One.\n\nTwo.\n"],
])("joins: %s", (_what, base, mine, theirs, joined) => {
  expect(joinTexts(base, mine, theirs)).toBe(joined);
});

const hidden = (text: string) =>
  `[spoiler:hidden]\n\n${text}`.replaceAll(/^.*$/gm, (line) => `> ${line}`.trimEnd());

test("every sentence stands once that is new or was left by both, and none is opened", () => {
  for (let seed = 1; seed <= 600; seed += 1) {
    const random = randomNumbers(seed * 7919);
    const hides = seed % 2 === 0;
    let written = 0;
    const sentence = () => `The gulls n${(written += 1)} nest m${written} on the k${written}.`;
    const paragraph = () => (random(3) === 0 ? `> [spoiler:hidden] ${sentence()}` : sentence());
    const base = Array.from({ length: random(6) }, () => `${paragraph()} ${sentence()}`);
    const edited = ({ hides }: { hides: boolean }) => {
      const text = [...base];
      for (let change = random(3); change >= 0; change -= 1) {
        const place = random(text.length + 1);
        const kind = random(4);
        if (kind === 0 || place === text.length) text.splice(place, 0, paragraph());
        else if (kind === 1) text[place] += ` ${sentence()}`;
        else if (kind === 2) text.splice(place, 1);
        else if (hides) text.splice(place, 0, hidden(text.splice(place, 1 + random(3)).join("\n\n")));
        else text.splice(random(text.length), 0, ...text.splice(place, 1));
      }
      return text.join("\n\n");
    };
    const [before, mine, theirs] = [base.join("\n\n"), edited({ hides }), edited({ hides: false })];
    const joined = joinTexts(before, mine, theirs);
    const sentencesIn = (text: string): string[] => text.match(/The [^.]*\./g) ?? [];
    const isKept = (one: string) =>
      before.includes(one) ? mine.includes(one) && theirs.includes(one) : true;
    const expected = new Set([...sentencesIn(mine), ...sentencesIn(theirs)].filter(isKept));
    const openIn = (text: string) => sentencesIn(stripSpoilerBlocks(text, "public"));
    const isSecret = (one: string) =>
      [mine, theirs].some((text) => text.includes(one) && !openIn(text).includes(one));
    const story = JSON.stringify({ seed, before, mine, theirs, joined }, null, 1);
    // What one has hidden may stay there, though the other has taken it out.
    const certain = sentencesIn(joined).filter((one) => !hides || isKept(one));
    expect(certain.toSorted(), story).toEqual([...expected].toSorted());
    expect(openIn(joined).filter(isSecret), story).toEqual([]);
  }
});
