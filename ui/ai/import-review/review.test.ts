/*
 * Takes a review from found facts through proposals to a write plan, and in the last test to its
 * outcomes, over one small world of schemas, entries and pick lists. That world is built once and
 * shared, so tests must not change it. `proposed` turns facts into a single proposal and `planOf`
 * turns proposals into a plan; most expectations are about what would be written, not about how it
 * is shown.
 */
import { expect, test } from "vitest";

import { GREGORIAN_DEFINITION } from "../../../common/built-in-calendars.ts";
import type { FactSupport } from "../../../common/ai/proposals/extraction.ts";
import type { EnumList } from "../../../common/one-file.ts";
import type { Schema, SchemaFieldDef } from "../../../common/schemas.ts";
import type { LoadedEntry } from "../../store/loaded-entry.ts";
import { HIDDEN_BY_FILTER } from "../../store/rules/visible-entries.ts";
import { applyWritePlan } from "./apply-review.ts";
import { importWorldContext } from "./import-world.ts";
import {
  buildReviewProposals,
  changeProposalType,
  chooseFieldValue,
  countReview,
  refreshProposal,
  type ReviewProposal,
  typeFieldValue,
} from "./review-proposals.ts";
import { buildWritePlan } from "./write-plan.ts";

const schema = (id: string, fields: object[]): Schema => ({
  id,
  name: id,
  folder: id,
  sort_order: 1,
  custom: false,
  fields: fields as SchemaFieldDef[],
});
const field = (id: string, type: string, more = {}) => ({ id, name: id, type, ...more });
/**
 * Holds only the parts of a loaded entry that these tests need, hence the cast through `unknown`.
 */
const row = (type: string, id: string, name: string, more = {}) =>
  ({
    type,
    entry: { id, name, entry_type: type, ...more },
    body: "",
    parseErrors: [],
  }) as unknown as LoadedEntry;

/**
 * Each oddity serves a test: two entries share the name "Tam", "Spy" is hidden from readers at the
 * public threshold, the id `Wren` has a capital letter, and the name of `vey` contains a comma.
 */
const entries = [
  row("character", "oda", "Oda Vane", { aliases: ["The Key"], post: "Cook", born: 1201, traits: ["calm"] }),
  row("character", "tam-1", "Tam"),
  row("character", "tam-2", "Tam"),
  row("character", "spy", "Spy", { spoiler_level: "hidden", aliases: ["Gardener"], post: "Poisoner" }),
  row("place", "Wren", "Wren Quay"),
  row("character", "vey", "Vey, Lady of Ash"),
];
const { context, matcher, candidateTypes } = importWorldContext({
  schemas: [
    schema("place", [field("post", "text"), field("kind", "enum", { source: "moods", allow_other: true })]),
    schema("character", [
      field("post", "text"),
      field("age", "number"),
      field("born", "date"),
      field("traits", "tags"),
      field("knows", "link_list"),
      field("mood", "enum", { source: "moods" }),
      field("ways", "enum_list", { source: "ways" }),
      field("portrait", "image_asset"),
    ]),
  ],
  entries,
  pickLists: [
    { id: "moods", values: [{ value: "Grim" }] },
    { id: "ways", values: [{ value: "Slow, but sure" }, { value: "Sly" }] },
  ] as EnumList[],
  threshold: "public",
  calendar: GREGORIAN_DEFINITION,
});

type Fact = readonly [fieldId: string, value: string, support?: FactSupport];

/**
 * The type is always `character` and the key is the name, so two proposals of one name in a plan
 * need a key of their own. Facts without a support count as stated.
 */
function proposed(name: string, ...facts: Fact[]): ReviewProposal {
  const entity = { key: name, typeId: "character", name, aliases: [], excerpts: [], mentionChunks: [0] };
  const found = facts.map(([fieldId, value, support = "stated"]) => ({
    fieldId,
    value,
    support,
    excerpts: [],
  }));
  return buildReviewProposals([{ ...entity, facts: found }], context, matcher)[0]!;
}
/**
 * Ids of both types are taken, so a new character cannot get the id of a place.
 */
const planOf = (...proposals: ReviewProposal[]) =>
  buildWritePlan(
    proposals,
    context,
    entries.map(({ entry }) => entry.id),
  );

test("the model is offered only fields that can be filled, with their closed lists", () => {
  const offered = candidateTypes.flatMap(({ fields }) =>
    fields.map(({ id, options = [] }) => [id, ...options].join(":")),
  );
  // `portrait` is missing because an image cannot be filled from text, and `kind` comes without
  // its list because it allows other values.
  expect(offered).toEqual([
    "post",
    "age",
    "born",
    "traits",
    "knows",
    "mood:Grim",
    "ways:Slow, but sure:Sly",
    "post",
    "kind",
  ]);
});

// An alias matches whatever its case. Part of a name, or a name that two entries share, only lists
// candidates. "Wren Quay" is a place, not a character, and "Gardener" is the alias of a hidden
// entry, so neither gives a candidate.
test.each([
  ["the key", "update", ["oda"]],
  ["Oda", "create", ["oda"]],
  ["Tam", "create", ["tam-1", "tam-2"]],
  ["Wren Quay", "create", []],
  ["Gardener", "create", []],
])("%s starts as %s", (name, decision, ids) => {
  // Arrays are compared by length too, so an empty list asserts that there are no candidates.
  expect(proposed(name)).toMatchObject({ decision, matches: ids.map((entryId) => ({ entryId })) });
});

test("a new entry gets a free id and only what is ticked, read as its fields store it", () => {
  const wren = proposed(
    "Wren",
    ["age", "12,000"],
    ["born", "1201"],
    ["post", "Queen", "unverified"],
    ["traits", "made up", "unverified"],
    ["traits", "bold, kind"],
    ["traits", "Kind, wry"],
    ["knows", "Oda Vane, Мира"],
    ["knows", "The Key, Ash"],
    ["mood", "grim"],
    ["mood", "merry"],
    ["portrait", "x"],
  );
  // "merry" is not in the closed list and `portrait` cannot be imported.
  expect(wren.stranded.map(({ value }) => value)).toEqual(["merry", "x"]);
  // Index 3 is `traits`, after age, born and post. The unverified "made up" was found first but
  // gives way to the stated lists, which are joined: "bold, kind" and "Kind, wry" become three
  // items.
  expect(wren.fields[3]?.alternatives).toMatchObject([{ value: "made up", support: "unverified" }]);
  const { writes } = planOf(wren, { ...proposed("Ash"), key: "one" }, proposed("Ash"), proposed("Мира"));
  // The id is `wren-2` since `wren` differs from the taken `Wren` in case only. `post` is absent
  // as it was never ticked. Of the two new entries named "Ash", the link goes to the first.
  expect(writes.map((write) => write.kind === "create" && write.base)).toEqual([
    {
      id: "wren-2",
      name: "Wren",
      age: 12_000,
      born: "1201 AD",
      traits: ["bold", "kind", "wry"],
      knows: ["[[oda]]", "[[entry]]", "[[ash]]"],
      mood: "Grim",
    },
    { id: "ash", name: "Ash" },
    { id: "ash-2", name: "Ash" },
    { id: "entry", name: "Мира" },
  ]);
});

test("a name or a pick-list value with a comma in it stays one, also among others", () => {
  // Splitting at each comma would break these names. "Vey, Lady of Ash" is known from the world,
  // and "Rook, the Younger" only from the other proposal in the same plan. Vey is named twice but
  // linked once.
  const { writes } = planOf(
    proposed(
      "Ash",
      ["knows", "Oda, Vey, Lady of Ash"],
      ["knows", "Vey, Lady of Ash, Rook, the Younger"],
      ["ways", "sly"],
      ["ways", "slow, but sure"],
    ),
    proposed("Rook, the Younger"),
  );
  expect(writes[0]).toMatchObject({
    base: { knows: ["[[oda]]", "[[vey]]", "[[rook-the-younger]]"], ways: ["Sly", "Slow, but sure"] },
  });
});

test("a link follows another suggestion to its corrected name, or to the entry that was chosen for it", () => {
  const { writes } = planOf(
    proposed("Wren", ["knows", "Ash, Vane"]),
    { ...proposed("Ash"), name: "Ashling" },
    { ...proposed("Vane"), decision: "update", matchEntryId: "oda" },
  );
  // "Ash" was renamed and "Vane" was pointed at an existing entry, yet both are found by their
  // names in the text.
  expect(writes[0]).toMatchObject({ base: { knows: ["[[ashling]]", "[[oda]]"] } });
});

test("an update adds to lists, also after another one, and leaves what is there", () => {
  const first = proposed("Oda Vane", ["post", "cook"], ["traits", "Calm, bold"]);
  const all = [
    first,
    proposed("The Key", ["traits", "wry"]),
    proposed("oda vane", ["post", "Cook"], ["born", "1201"]),
  ];
  // A patch holds the whole list, so the second must carry "bold" from the first or it would undo
  // it. The third finds everything present and is skipped.
  expect(planOf(...all).writes.map((write) => ("patch" in write ? write.patch : write.kind))).toEqual([
    { traits: ["calm", "bold"] },
    { traits: ["calm", "bold", "wry"] },
    "skip",
  ]);
  // The three values already there are the post of the first proposal and the post and birth date
  // of the last.
  expect(countReview(all)).toMatchObject({ update: 2, emptyUpdate: 1, alreadyApplied: 3, conflicts: 0 });
  expect(refreshProposal({ ...first, decision: "create" }, context).fields[0]).toMatchObject({
    accepted: true,
    currentValue: "",
  });
});

test("a value that the reader cannot see is not shown, and not replaced unasked", () => {
  const spy = proposed("Spy", ["post", "Cook"]);
  // The stated value would normally be ticked. It starts off because it would replace something
  // the reader is not shown.
  expect(spy.fields).toMatchObject([{ currentValue: HIDDEN_BY_FILTER, conflicts: true, accepted: false }]);
});

test("choosing swaps with an alternative, and typing ticks only what was already there", () => {
  const oda = proposed(
    "Oda Vane",
    ["post", "Guard"],
    ["post", "Cook", "inferred"],
    ["age", "9", "unverified"],
  );
  expect(oda.fields[0]).toMatchObject({ accepted: true, conflicts: true, currentValue: "Cook" });
  const swapped = chooseFieldValue(oda, "post", "Cook", context);
  // The entry's post is already "Cook", so the swap takes the tick off.
  expect(swapped.fields[0]).toMatchObject({
    support: "inferred",
    accepted: false,
    alternatives: [{ value: "Guard" }],
  });
  const typed = typeFieldValue(typeFieldValue(swapped, "post", "Cooks", context), "age", "10", context);
  expect(typed.fields).toMatchObject([{ edited: true, accepted: true }, { accepted: false }]);
  // "old" is not a number, and one ticked field that does not fit fails the whole proposal.
  expect(planOf(typeFieldValue(proposed("Ash", ["age", "9"]), "age", "old", context)).writes).toMatchObject([
    { status: "failed" },
  ]);
});

test("changing the type strands what no longer fits, and changing back loses nothing", () => {
  const place = changeProposalType(
    proposed("Oda Vane", ["post", "Guard"], ["age", "9"], ["age", "10"]),
    "place",
    context,
  );
  // A place has `post` but no `age`, so both ages are stranded. No place has the id `oda`, so the
  // match is cleared.
  expect(place).toMatchObject({
    decision: "create",
    matchEntryId: null,
    stranded: [{ reason: "type-changed" }, {}],
  });
  // The first age becomes the proposed value again and the second its alternative.
  expect(changeProposalType(place, "character", context)).toMatchObject({
    fields: [
      { proposedValue: "Guard" },
      { proposedValue: "9", accepted: true, alternatives: [{ value: "10" }] },
    ],
    stranded: [],
  });
});

test("new entries that fail do not stop an update", async () => {
  const plan = planOf(proposed("Ash"), proposed("Oda Vane", ["age", "9"]), {
    ...proposed("Bel"),
    decision: "ignore",
  });
  // Creating always fails here while updating succeeds, which shows that the two are carried out
  // apart.
  const operations = { bulkCreate: () => Promise.reject(new Error("Full.")), updateEntry: async () => {} };
  expect(await applyWritePlan(plan, operations)).toMatchObject([
    { status: "failed", message: "Full." },
    { status: "updated", entryId: "oda" },
    { status: "ignored" },
  ]);
  // Stopped, it still tells of the new entries, and begins no update.
  expect(await applyWritePlan(plan, operations, { signal: AbortSignal.abort() })).toMatchObject([
    { status: "failed" },
    { status: "ignored" },
  ]);
});
