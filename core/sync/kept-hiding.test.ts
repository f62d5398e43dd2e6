/*
 * Checks how withHidingOf joins two versions of an entry: the text and fields come from theirs,
 * and whatever ours hides is hidden in them as well. Two tables give both versions and the exact
 * file expected, first for front matter, then for bare text, and each result is joined a second
 * time to show that it stays put. The last test works on whole computers instead: both edit and
 * hide in one entry at random, sync, and must then hold the same file with no hidden sentence in
 * the open. Its sets of secrets grow over all rounds, so a later sync must not undo an earlier
 * hiding.
 */
import { expect, test } from "vitest";

import { hideSelected } from "../../common/kept-passages.ts";
import { parseMarkdownUncached } from "../../common/markdown-text.ts";
import { stripSpoilerBlocks } from "../../common/spoilers.ts";
import { mappingOrEmpty } from "../../common/unknown-values.ts";
import { placeFile, twoComputers } from "../../test/synced-computers.ts";
import { withHidingOf } from "./kept-hiding.ts";

/**
 * The odd spacing and the comment after the name are there to show that the fields keep their
 * formatting when they are joined. The given fields must end with a line break, as the closing
 * dashes follow them directly.
 */
const page = (fields: string, body = "") => `---\nname:   Odo # the miller\n${fields}---\n${body}`;

// In the first row, theirs says teased and ours hidden, so the level becomes hidden, while age and
// "New." stay as theirs has them. In the second, theirs is stricter already and comes back
// unchanged.
test.each<[what: string, theirs: string, ours: string, joined: string]>([
  [
    "the stricter level of an entry",
    page("spoiler_level: teased\nage: 3\n", "New.\n"),
    page("spoiler_level: hidden\n", "Old.\n"),
    page("spoiler_level: hidden\nage: 3\n", "New.\n"),
  ],
  [
    "nothing more where theirs is stricter",
    page("spoiler_level: hidden\nfield_spoilers: { age: hidden }\n"),
    page("spoiler_level: revealed\nfield_spoilers: { age: teased }\n"),
    page("spoiler_level: hidden\nfield_spoilers: { age: hidden }\n"),
  ],
  [
    "the fields that either hides",
    page("age:  3\nfield_spoilers:\n  home: teased\n"),
    page("field_spoilers:\n  age: hidden\n  home: public\n"),
    page("age:  3\nfield_spoilers:\n  home: teased\n  age: hidden\n"),
  ],
  [
    "a picture and a tie, wherever they stand by now",
    page(
      "images:\n  - path: a.png\n  - path: moved.png\n    asset_uid: b\nrelationships:\n  - person: '[[ada]]'\n    type: friend\n  - person: '[[ada]]'\n    type: lover\n",
    ),
    page(
      "images:\n  - path: b.png\n    asset_uid: b\n    spoiler_level: hidden\nrelationships:\n  - person: '[[ada]]'\n    type: lover\n    spoiler_level: revealed\n",
    ),
    page(
      "images:\n  - path: a.png\n  - path: moved.png\n    asset_uid: b\n    spoiler_level: hidden\nrelationships:\n  - person: '[[ada]]'\n    type: friend\n  - person: '[[ada]]'\n    type: lover\n    spoiler_level: revealed\n",
    ),
  ],
  [
    "a passage in a field",
    page("history: He is the heir.\n"),
    page("history: '> [spoiler:hidden] He is the heir.'\n"),
    page("history: '> [spoiler:hidden] He is the heir.'\n"),
  ],
  [
    "a level in a file without fields",
    "New.\n",
    page("spoiler_level: hidden\n"),
    "---\nspoiler_level: hidden\n---\nNew.\n",
  ],
])("keeps %s", (_what, theirs, ours, joined) => {
  expect(withHidingOf(theirs, ours)).toBe(joined);
  // A joined file must count as hiding enough already, otherwise it would be changed and sent
  // again at every sync.
  expect(withHidingOf(joined, ours)).toBe(joined);
});

// Passages need not be equal to be found again: "hair" that was mended to "heir" is still hidden,
// but a wholly new text gets no marker. Line ends, such as the \r\n in the first row, stay where
// nothing is wrapped.
test.each<[what: string, theirs: string, ours: string, joined: string]>([
  [
    "paragraphs beside a new one",
    "One.\r\n\r\nHe is the heir.\n\nNobody knows.\n\nNew.\n",
    "One.\n\n> [spoiler:hidden] He is the heir.\n>\n> Nobody knows.\n",
    "One.\r\n\r\n> [spoiler:hidden] He is the heir.\n>\n> Nobody knows.\n\nNew.\n",
  ],
  [
    "a sentence, with what was written on in its line",
    "One. He is the heir. So they say.\nTwo.",
    "One.\n\n> [spoiler:teased] He is the heir.\n\nTwo.",
    "One.\n\n> [spoiler:teased] He is the heir. So they say.\n\nTwo.",
  ],
  [
    "a name in one place alone",
    "Odo sells flour. The killer is Odo. Odo sleeps, too.",
    "Odo sells flour. The killer is\n\n> [spoiler:hidden] Odo\n\n. Odo sleeps.",
    "Odo sells flour. The killer is\n\n> [spoiler:hidden] Odo\n\n. Odo sleeps, too.",
  ],
  [
    "what was mended meanwhile, or moved",
    "Nobody may know this.\n\nOne.\n\nHe is truly the heir.",
    "One.\n\n> [spoiler:hidden] He is the hair.\n>\n> Nobody may know this.",
    "> [spoiler:hidden] Nobody may know this.\n\nOne.\n\n> [spoiler:hidden] He is truly the heir.",
  ],
  [
    "a passage that theirs shows to some",
    "> [spoiler:teased] He is the heir.\n> So be it.\n\n> [audience:party] She knows it. We all do.\n> Yes.",
    "> [spoiler:hidden] He is the heir.\n\n> [audience:dm] She knows it.",
    "> [spoiler:hidden] > [spoiler:teased] He is the heir.\n> > So be it.\n>\n> > [audience:party] She knows it. We all do.\n> > Yes.",
  ],
  [
    "what is for the game master, and no line that parts beats",
    "<!-- beat: a -->\nHe is the heir.\n<!-- beat: b -->\nTwo.",
    "<!-- beat: a -->\n> [audience:dm] He is the heir.\n<!-- beat: c -->\nTwo.",
    "<!-- beat: a -->\n> [audience:dm] He is the heir.\n\n<!-- beat: b -->\nTwo.",
  ],
  [
    "more than a passage that begins in another one, and by the stricter marker of two that may be meant",
    "> [audience:dm] One is true.\n>\n> > [spoiler:teased] Two is false.\n\nThree is the heir now.",
    "> [spoiler:hidden] One is true.\n\nTwo.\n\n> [spoiler:teased] Four is the heir.\n\n> [spoiler:hidden] Five is the heir.",
    "> [spoiler:hidden] > [audience:dm] One is true.\n> >\n> > > [spoiler:teased] Two is false.\n>\n> Three is the heir now.",
  ],
  [
    "a comment whole, also for two sentences apart",
    "<!-- Odo is dead. It rains much today. Ada did it. -->",
    "> [spoiler:hidden] Odo is dead.\n\nIt rains much today.\n\n> [spoiler:hidden] Ada did it.",
    "> [spoiler:hidden] <!-- Odo is dead. It rains much today. Ada did it. -->",
  ],
  [
    "a picture that is written into the text",
    `![](data:${"x".repeat(50_000)}) Odo`,
    `> [spoiler:hidden] ![](data:${"x".repeat(50_000)})`,
    `> [spoiler:hidden] ![](data:${"x".repeat(50_000)}) Odo`,
  ],
  [
    "nothing of a text that was written anew",
    "A mill by the river.",
    "> [spoiler:hidden] Odo did it.",
    "A mill by the river.",
  ],
])("hides %s", (_what, theirs, ours, joined) => {
  expect(withHidingOf(theirs, ours)).toBe(joined);
  expect(withHidingOf(joined, ours)).toBe(joined);
});

/** As for the random run of all else. */
const SEED = Number(process.env.TAVRO_SYNC_SEED ?? 7);
/**
 * The default of 80 gives 5 rounds, and 81 would give 6. Each round makes four changes on either
 * computer.
 */
const ROUNDS = Math.ceil(Number(process.env.TAVRO_SYNC_STEPS ?? 80) / 16);

test.for([{ history: false }, { history: true }])(
  `what two computers hide while they write is open on neither (history: $history, seed ${SEED})`,
  { timeout: 480_000 },
  async ({ history }) => {
    const { desk, laptop } = await twoComputers({ history, places: ["mill"] });
    let state = SEED;
    // The state moves on with every call, and the limit shapes just the answer: from 7 it becomes
    // 337897, so below(8) gives 1. An added or reordered call changes the whole run for a seed. A
    // seed of 0 would stay 0 forever.
    const below = (limit: number) => (state = (state * 48_271) % 2_147_483_647) % limit;
    const secrets = new Set<string>();
    const hiddenFields = new Set<string>();
    for (let round = 0; round < ROUNDS; round++) {
      for (const computer of [desk, laptop]) {
        for (let change = 0; change < 4; change++) {
          const { data, content } = parseMarkdownUncached(await computer.read(placeFile("mill")));
          const sentences = [...content.matchAll(/\w+ was \w+\./g)];
          // One more than there are sentences, so that the draw can also miss: with three, a 3
          // finds none.
          const found = sentences[below(sentences.length + 1)];
          // 0 hides a field, 1 to 3 hide the sentence found, and the rest write a new one, as do 1
          // to 3 when none was found.
          const dice = below(8);
          let body = content;
          if (dice === 0) {
            hiddenFields.add(`field${round}`);
            data["field_spoilers"] = {
              ...mappingOrEmpty(data["field_spoilers"]),
              [`field${round}`]: "hidden",
            };
          } else if (dice < 4 && found) {
            secrets.add(found[0]);
            body = hideSelected(content, { start: found.index, end: found.index + found[0].length })!.text;
          } else {
            // Computer, round and change make each sentence unique, as in "D02 was n5.", so the
            // search for secrets cannot mistake one for another. It must match the pattern above
            // to be picked later.
            const fresh = `${computer === desk ? "D" : "L"}${round}${change} was n${below(1_000_000)}.`;
            body =
              found && below(2) > 0
                ? content.replace(found[0], `${found[0]} ${fresh}`)
                : `${fresh}\n\n${content}`;
          }
          await computer.save("mill", body, "place", data);
        }
      }
      // The laptop meets the desk's changes in the second sync, and the desk gets what was joined
      // there in the third.
      for (const computer of [desk, laptop, desk, laptop]) await computer.sync();
      const text = await desk.read(placeFile("mill"));
      expect(await laptop.read(placeFile("mill"))).toBe(text);
      const { data, content } = parseMarkdownUncached(text);
      const open = stripSpoilerBlocks(content, "revealed");
      // A sentence that is gone altogether passes, too. The filter makes a failure name those that
      // are open.
      expect([...secrets].filter((words) => open.includes(words))).toEqual([]);
      // Fields are compared exactly, so a lost level fails as much as an extra one. Sorted,
      // because joining may change their order.
      expect(Object.keys(mappingOrEmpty(data["field_spoilers"])).toSorted()).toEqual(
        [...hiddenFields].toSorted(),
      );
    }
  },
);
