/*
 * Writes a world of a given size, the same every time: entries of many types with names, tags, front matter links and
 * bodies of a few paragraphs that link to each other, as a world looks after years of evenings.
 */
import { mkdir, writeFile } from "node:fs/promises";
import { join } from "node:path";

const TYPES = [
  { type: "character", folder: "characters", share: 30 },
  { type: "place", folder: "places", share: 20 },
  { type: "event", folder: "events", share: 14 },
  { type: "faction", folder: "factions", share: 8 },
  { type: "artifact", folder: "artifacts", share: 8 },
  { type: "quest", folder: "quests", share: 8 },
  { type: "document", folder: "documents", share: 6 },
  { type: "species", folder: "species", share: 3 },
  { type: "culture", folder: "cultures", share: 3 },
];
const FIRST =
  "Hesper Iven Odile Marl Anning Sallow Wade Reeve Corvin Isolde Tamsin Bram Perrin Yara Quill Oswin Maud Edda".split(
    " ",
  );
const LAST =
  "Sallow Marsh Tessmark Merrow Chalk Ebb Harrow Thorn Wick Vane Lorn Hythe Sedge Fenn Garrow Pell Strand Moor".split(
    " ",
  );
const WORDS =
  "the sea lends back a country for eleven days at a time and nobody who walked there came home with dry shoes or an honest map of where the old bell stood before the tide took its tower and kept the rope".split(
    " ",
  );

/** A small generator with a fixed seed, so that two runs measure the same bytes. */
function randomNumbers(seed) {
  let state = seed;
  return (below) => {
    state = (Math.imul(state, 1664525) + 1013904223) >>> 0;
    return Math.floor((state / 2 ** 32) * below);
  };
}

function sentence(random, names) {
  const length = 8 + random(14);
  const words = Array.from({ length }, () => WORDS[random(WORDS.length)]);
  if (random(3) === 0) words[random(length)] = `[[${names[random(names.length)]}]]`;
  const text = words.join(" ");
  return `${text[0].toUpperCase()}${text.slice(1)}.`;
}

/** The same for the same index. Real entries have one, and a world without them is much lighter on the core. */
function objectUidOf(index) {
  return `00000000-0000-4000-8000-${index.toString(16).padStart(12, "0")}`;
}

/** Answers the `bytes` written, and the `entries` as `{ type, id, name, relativePath }`. */
export async function generateWorld(folder, count) {
  const random = randomNumbers(count);
  const total = TYPES.reduce((sum, { share }) => sum + share, 0);
  const rows = Array.from({ length: count }, (_, index) => {
    let place = (index * 37) % total;
    const kind = TYPES.find(({ share }) => (place -= share) < 0);
    const name = `${FIRST[random(FIRST.length)]} ${LAST[random(LAST.length)]} ${index}`;
    return { ...kind, name, uid: objectUidOf(index), id: name.toLowerCase().replaceAll(" ", "-") };
  });
  const ids = rows.map(({ id }) => id);
  await Promise.all(TYPES.map(({ folder: type }) => mkdir(join(folder, type), { recursive: true })));

  let bytes = 0;
  for (let first = 0; first < rows.length; first += 200) {
    await Promise.all(
      rows.slice(first, first + 200).map(async ({ folder: type, id, name, uid }) => {
        const paragraphs = Array.from({ length: 2 + random(5) }, () =>
          Array.from({ length: 3 + random(4) }, () => sentence(random, ids)).join(" "),
        );
        const text = [
          "---",
          `id: ${id}`,
          `name: ${name}`,
          `object_uid: ${uid}`,
          `tags:\n  - ${WORDS[random(WORDS.length)]}\n  - ${WORDS[random(WORDS.length)]}`,
          `summary: ${sentence(random, ids).replaceAll(/[[\]]/g, "")}`,
          "---",
          "",
          // One such apostrophe makes the whole text take two bytes a letter in memory.
          `${paragraphs.join("\n\n")} That is the sea’s way.`,
          "",
        ].join("\n");
        bytes += Buffer.byteLength(text);
        await writeFile(join(folder, type, `${id}.md`), text);
      }),
    );
  }
  const entries = rows.map(({ type, folder: home, id, name }) => ({
    type,
    id,
    name,
    relativePath: `${home}/${id}.md`,
  }));
  return { bytes, entries };
}
