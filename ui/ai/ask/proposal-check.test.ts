/*
 * Tests the check of a proposal, the entry built from it and the name rolled for it, on one small
 * world of five rows and three pick lists. The check helper supplies that world, so a case states
 * just a type, its links and perhaps a description. Where a check passes, its result is handed on
 * to the builder or to the name roller.
 */
import { expect, test } from "vitest";
import type { ProposedEntry } from "../../../common/ai/assistant.ts";
import type { FrontMatter } from "../../../common/entries.ts";
import type { EnumList } from "../../../common/one-file.ts";
import type { LoadedEntry } from "../../store/loaded-entry.ts";
import { buildProposedEntry, type CheckedProposal, checkProposal } from "./proposal-check.ts";
import { rollProposalName } from "./proposal-name.ts";

/**
 * The name is the id in capitals, so MUTE or MIRA in a message shows that it took the name and not
 * the id.
 */
const row = (type: string, id: string, fields: FrontMatter = {}) =>
  ({ type, entry: { id, name: id.toUpperCase(), ...fields } }) as LoadedEntry;
const LABELS = ["Towns", "Family names", "Given names"];
/**
 * Quay is both a place and a faction, so a lookup that ignored the type could find the wrong one.
 */
const entries = [
  row("culture", "hull", { name_lists: LABELS.map((label) => ({ label, list: label })) }),
  row("culture", "mute"),
  row("place", "quay"),
  row("faction", "quay"),
  row("character", "mira", { cultures: ["[[hull]]"] }),
];
const pickLists = LABELS.map((id) => ({ id, name: id, values: [{ value: id.split(" ")[0] }] }) as EnumList);
const check = (type: string, links: ProposedEntry["links"], description = "") =>
  checkProposal({ type, links, description } as ProposedEntry, {
    entries,
    pickLists,
    nameOf: ({ entry }) => entry.name,
  });

test.each<[Parameters<typeof check>, string[]]>([
  [["spell", {}], ["Tavro can make"]],
  [["character", {}], ["comes from its culture"]],
  [["character", { cultures: ["mute"] }], ["MUTE has no names yet"]],
  [
    ["place", { parent_place: ["mira"], inhabitant_species: ["elf"] }],
    ["MIRA is a character, not a place", '"elf" is not in your world'],
  ],
  [["place", {}, "[[gone]] and [[gone|again]]"], ['mentions "gone"']],
  [["place", {}, "x".repeat(2001)], ["too long"]],
])("refuses proposal %#", (proposal, sentences) => {
  // The arrays must match in length too, so two mentions of "gone" have to end as one problem.
  expect(check(...proposal)).toMatchObject({
    problems: sentences.map((part) => ({ message: expect.stringContaining(part) })),
  });
});

test("builds an entry of the known fields alone, under an id that no entry has", () => {
  // A birthplace is one id, so "gone" is cut off before it is checked. Both forms of hull fold
  // into one, and the last two keys are no link fields.
  const links = {
    birthplace: ["quay", "gone"],
    cultures: ["[[hull]]", "hull"],
    factions: ["quay"],
    constructor: ["x"],
    spoiler_level: ["x"],
  };
  const checked = check("character", links, " Of [[quay]]. ") as CheckedProposal;
  // "Mira" blocks mira whatever its case, and mira-2 is taken, which leaves mira-3.
  expect(buildProposedEntry(checked, " Míra ", ["Mira", "mira-2"])).toEqual({
    type: "character",
    factions: ["quay"],
    fields: {
      id: "mira-3",
      name: "Míra",
      needs_followup: true,
      halvek_made: true,
      birthplace: "[[quay]]",
      cultures: ["[[hull]]"],
      description: "Of [[quay]].",
    },
  });
  expect(buildProposedEntry(checked, "Мира", []).fields.id).toBe("character");
  expect(() => buildProposedEntry(checked, " ", [])).toThrow("name");
});

test.each<[Parameters<typeof check>, string]>([
  [["character", { cultures: ["hull"] }], "Given Family"],
  [["place", { inhabitant_cultures: ["hull"] }], "Towns"],
  [["artifact", { current_owner: ["mira"] }], "Towns"],
  [["artifact", {}], ""],
])("names %j from its cultures' lists", (proposal, name) => {
  const { type, sources } = check(...proposal) as CheckedProposal;
  // A random source of 0 picks the first of what fits. No list is of the artifact kind, so that
  // case falls back to the first filled one, Towns.
  expect(rollProposalName(type, sources, () => 0)).toBe(name);
});
