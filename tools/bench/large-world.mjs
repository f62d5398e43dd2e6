/* A world in which every part is as large as its `share` says: at 1 there are 50,000 entries, 5,000 of them pictures. */
import { copyFileSync, linkSync, mkdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { dump } from "../../common/yaml.ts";
import { usedWorld } from "./undriven.mjs";

/**
 * Relative to the working directory, so the benchmark has to run from the project's own folder.
 */
const PICTURE = "resources/brand/icon.window.png";
const SENTENCE = "In that year no tide came in, and [[person-1]] ploughed the flats. ";
const PARAGRAPH = "Nobody counted the bells before the rain had gone over the harbour twice. ".repeat(5);
const SCENE =
  "INT. CHALK OFFICE - DAY\n\nThe bells are counted again. Nobody looks up from the ledgers.\n\n" +
  "HESPER\nIt is late. It was late when we came.\n\nODO\n(low)\nThen write down what you hear.\n\n";

export async function worldOfShare(share) {
  // At least two of everything, however small the share: SENTENCE links to person-1, which exists
  // only from two people on.
  const count = (most) => Math.max(2, Math.round(most * share));
  const numbers = (most) => Array.from({ length: count(most) }, (_, number) => number);
  const world = await usedWorld(count(43_000));
  // `fields` come last and so win over the derived name. The closing dashes rely on `dump` ending
  // its text with a line break.
  const write = (folder, id, fields, body = "") => {
    mkdirSync(join(world.root, folder), { recursive: true });
    const head = dump({ id, name: id.replaceAll("-", " "), ...fields });
    writeFileSync(join(world.root, folder, `${id}.md`), `---\n${head}---\n${body}`);
  };

  const pictures = join(world.root, "images/assets");
  mkdirSync(pictures, { recursive: true });
  copyFileSync(PICTURE, join(pictures, "first.png"));
  // Hard links give each picture its own name while the bytes lie on the disk once. A name that
  // already exists makes `linkSync` throw.
  for (const number of numbers(5000)) {
    const filename = `${number}.png`;
    linkSync(join(pictures, "first.png"), join(pictures, filename));
    write("assets", `picture-${number}`, {
      file_path: `images/assets/${filename}`,
      filename,
      kind: "image",
      tags: ["coast"],
    });
  }

  // Taken from the used world, which must hold at least one, or the remainder below is NaN and the
  // lookup fails.
  const factions = world.entries.filter(({ type }) => type === "faction");
  for (const number of numbers(2000)) {
    // Forty people in a generation: couples stand side by side, and their two children marry into the houses beside.
    const place = number % 40;
    // Always an even place one generation back, with the other parent next to it. Person 44 gets 4
    // and 5, person 45 gets 2 and 3, and 47 is the sibling of 44. The first forty come out
    // negative and have no parents.
    const father = number - place - 40 + (place % 2 === 0 ? place : (place + 37) % 40);
    const parents = father < 0 ? [] : [father, father + 1];
    write("characters", `person-${number}`, {
      relationships: parents.map((parent) => ({ person: `[[person-${parent}]]`, type: "parent" })),
      faction_memberships: [{ faction: `[[${factions[number % factions.length].id}]]`, role: "Reeve" }],
    });
  }
  // A tree with four offices under each: 1 to 4 report to role_0, 5 to 8 to role_1.
  const roles = numbers(500).map((number) => ({
    id: `role_${number}`,
    title: `Office ${number}`,
    ...(number > 0 && { parent_role_id: `role_${(number - 1) >> 2}` }),
  }));
  write("factions", "the-offices", { roles });
  // As many pins as people, so each link finds its person. They fill a grid of 50 by 40: pin 75
  // lies at x 0.5, y 0.025.
  const pins = numbers(2000).map((number) => ({
    id: `pin-${number}`,
    label: `Mark ${number}`,
    icon: "town",
    linked_entry: `person-${number}`,
    position: { x: (number % 50) / 50, y: (Math.floor(number / 50) % 40) / 40 },
  }));
  write("maps", "the-marks", { pins });
  write("documents", "the-novel", {}, `${PARAGRAPH}\n\n`.repeat(count(3100)));
  // Four scenes a page.
  write("documents", "the-script", { format: "screenplay" }, SCENE.repeat(count(600)));
  write("documents", "the-book", {}, `${SENTENCE.repeat(5)}\n\n`.repeat(count(5000)));
  return world;
}
